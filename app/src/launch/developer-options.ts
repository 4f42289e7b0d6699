/**
 * Lets developers run several clients side by side, each with its own profile, core, state and Dock
 * icon. An installed build refuses every one of these options. They act through the user-data folder
 * and the environment, so they are applied before anything reads either.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { App } from 'electron'
import { APPLICATION_FOLDER } from '../foundation/application'
import { optionOccurrences } from '../lib/command-line'
import { OPTIONS } from './options'

interface DevRuntimeOptions {
  coreAddr: string | null
  stateDir: string | null
  deviceNamespace: string | null
}

export interface DevDockIcon {
  slot: number
  path: string
}

/** Call before the single-instance lock is requested: the lock belongs to the user-data folder. */
export function configureDevUserData(
  app: Pick<App, 'isPackaged' | 'setPath'>,
  argv: readonly string[],
): string | null {
  const folder = resolveDevUserData(argv, app.isPackaged)
  if (folder) {
    fs.mkdirSync(folder, { recursive: true, mode: 0o700 })
    app.setPath('userData', folder)
  }
  return folder
}

export function resolveDevUserData(argv: readonly string[], isPackaged: boolean): string | null {
  const folder = readOption(argv, OPTIONS.userDataDir, value => {
    insist(path.isAbsolute(value), `${OPTIONS.userDataDir} 必须指定绝对路径`)
    insist(!isPackaged, `${OPTIONS.userDataDir} 仅允许未打包的开发版使用`)
  })
  return folder && path.resolve(folder)
}

/** Writes the environment only once all given options have passed, so a refusal changes nothing. */
export function configureDevRuntimeOptions(
  argv: readonly string[],
  isPackaged: boolean,
  env: NodeJS.ProcessEnv = process.env,
): DevRuntimeOptions | null {
  const coreAddr = readRuntimeOption(argv, OPTIONS.coreAddr)
  const stateDir = readRuntimeOption(argv, OPTIONS.stateDir)
  const deviceNamespace = readRuntimeOption(argv, OPTIONS.deviceNamespace)
  if (!coreAddr && !stateDir && !deviceNamespace) return null

  insist(!isPackaged, '联调运行时参数仅允许未打包的开发版使用')
  insist(!coreAddr || isLocalAddress(coreAddr), `${OPTIONS.coreAddr} 必须为本机地址和有效端口`)
  insist(!stateDir || path.isAbsolute(stateDir), `${OPTIONS.stateDir} 必须指定绝对路径`)
  insist(
    !deviceNamespace || (stateDir && /^[0-9a-f-]{36}$/.test(deviceNamespace)),
    `${OPTIONS.deviceNamespace} 必须与状态目录一起指定有效 UUID`,
  )

  const folder = stateDir && path.resolve(stateDir)
  if (coreAddr) {
    env.ORVODESK_CORE_ADDR = coreAddr
    // Programs that the core starts connect back to this core, not to the one on the default port.
    env.OVCORE_COMPAT_URL = `ws://${coreAddr}/`
  }
  if (folder) env.ORVODESK_STATE_DIR = env.DIZEVOZO_STATE_DIR = folder
  if (deviceNamespace) env.ORVODESK_DEVICE_NAMESPACE = deviceNamespace
  return { coreAddr, stateDir: folder, deviceNamespace }
}

/** A numbered icon, by which the instances are told apart in the Dock. */
export function resolveDevDockIcon(
  argv: readonly string[],
  isPackaged: boolean,
  platform: NodeJS.Platform = process.platform,
  applicationFolder: string = APPLICATION_FOLDER,
): DevDockIcon | null {
  const slot = readOption(argv, OPTIONS.dockSlot, value => {
    insist(/^[1-5]$/.test(value), `${OPTIONS.dockSlot} 只接受 1 到 5`)
    insist(
      !isPackaged && platform === 'darwin',
      `${OPTIONS.dockSlot} 仅允许未打包的 macOS 开发版使用`,
    )
  })
  if (!slot) return null
  const icon = path.join(applicationFolder, 'build', 'slot-icons', `slot-${slot}.png`)
  insist(fs.existsSync(icon), `Slot ${slot} Dock 图标不存在：${icon}`)
  return { slot: Number(slot), path: icon }
}

function readRuntimeOption(argv: readonly string[], name: string): string | null {
  return readOption(argv, name, value =>
    insist(value && !value.startsWith('--'), `${name} 缺少参数值`),
  )
}

/** The option's value, given as the next argument or after "="; a missing value is the empty string. */
function readOption(
  argv: readonly string[],
  name: string,
  check: (value: string) => void,
): string | null {
  const [value = null, ...more] = optionOccurrences(argv, name)
  if (value !== null) check(value)
  insist(more.length === 0, `${name} 不能重复指定`)
  return value
}

function isLocalAddress(value: string): boolean {
  const port = Number(/^(?:127\.0\.0\.1|localhost):(\d+)$/.exec(value)?.[1])
  return port >= 1 && port <= 65535
}

function insist(condition: unknown, message: string) {
  if (!condition) throw new Error(message)
}
