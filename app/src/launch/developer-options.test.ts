import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import {
  configureDevRuntimeOptions,
  configureDevUserData,
  resolveDevDockIcon,
  resolveDevUserData,
} from './developer-options'

const NAMESPACE = '0f8fad5b-d9cb-469f-a165-70867728950e'

let folder: string
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'developer-'))
  return () => fs.rmSync(folder, { recursive: true })
})

test('gives an instance its own private profile', () => {
  const profile = path.join(folder, 'instances', 'one')
  const paths: Record<string, string> = {}
  const app = {
    isPackaged: false,
    setPath: (name: string, value: string) => {
      paths[name] = value
    },
  }
  expect(configureDevUserData(app, ['client', '--orvodesk-user-data-dir', profile])).toBe(profile)
  expect(paths).toEqual({ userData: profile })
  if (process.platform !== 'win32') expect(fs.statSync(profile).mode & 0o777).toBe(0o700)
})

test('points an instance at its own core and state', () => {
  const env = {}
  const argv = [
    '--orvodesk-core-addr=localhost:19798',
    '--orvodesk-state-dir',
    '/tmp/two/../one',
    `--orvodesk-device-namespace=${NAMESPACE}`,
  ]
  expect(configureDevRuntimeOptions(argv, false, env)).toEqual({
    coreAddr: 'localhost:19798',
    stateDir: path.resolve('/tmp/one'),
    deviceNamespace: NAMESPACE,
  })
  expect(env).toEqual({
    ORVODESK_CORE_ADDR: 'localhost:19798',
    OVCORE_COMPAT_URL: 'ws://localhost:19798/',
    ORVODESK_STATE_DIR: path.resolve('/tmp/one'),
    DIZEVOZO_STATE_DIR: path.resolve('/tmp/one'),
    ORVODESK_DEVICE_NAMESPACE: NAMESPACE,
  })
})

test('finds the icon of a Dock slot', () => {
  const icon = path.join(folder, 'build', 'slot-icons', 'slot-3.png')
  const resolve = () => resolveDevDockIcon(['--orvodesk-dock-slot=3'], false, 'darwin', folder)
  expect(resolve).toThrow(`Slot 3 Dock 图标不存在：${icon}`)
  fs.mkdirSync(path.dirname(icon), { recursive: true })
  fs.writeFileSync(icon, '')
  expect(resolve()).toEqual({ slot: 3, path: icon })
})

test('an installed build without these options starts as usual', () => {
  const argv = ['client', '--orvodesk-core-address=elsewhere']
  expect(resolveDevUserData(argv, true)).toBeNull()
  expect(configureDevRuntimeOptions(argv, true, {})).toBeNull()
  expect(resolveDevDockIcon(argv, true, 'win32')).toBeNull()
})

const ADDRESS = '--orvodesk-core-addr 必须为本机地址和有效端口'
const UUID = '--orvodesk-device-namespace 必须与状态目录一起指定有效 UUID'

test.each([
  ['--orvodesk-core-addr=10.0.0.1:80', ADDRESS],
  ['--orvodesk-core-addr=localhost:0', ADDRESS],
  ['--orvodesk-core-addr=localhost:70000', ADDRESS],
  ['--orvodesk-core-addr=localhost:80/path', ADDRESS],
  [
    '--orvodesk-core-addr=localhost:1 --orvodesk-state-dir=here',
    '--orvodesk-state-dir 必须指定绝对路径',
  ],
  ['--orvodesk-state-dir --orvodesk-core-addr=localhost:1', '--orvodesk-state-dir 缺少参数值'],
  ['--orvodesk-core-addr', '--orvodesk-core-addr 缺少参数值'],
  ['--orvodesk-state-dir=/a --orvodesk-state-dir /b', '--orvodesk-state-dir 不能重复指定'],
  [`--orvodesk-device-namespace=${NAMESPACE}`, UUID],
  [`--orvodesk-state-dir=/a --orvodesk-device-namespace=${NAMESPACE.toUpperCase()}`, UUID],
])('refuses %s and changes nothing', (line, message) => {
  const env = {}
  expect(() => configureDevRuntimeOptions(line.split(' '), false, env)).toThrow(new Error(message))
  expect(env).toEqual({})
})

test('refuses the profile and Dock options where they are not for', () => {
  const userData = (value: string) => () =>
    resolveDevUserData(['--orvodesk-user-data-dir', value], true)
  expect(userData('here')).toThrow('必须指定绝对路径')
  expect(userData('/here')).toThrow('仅允许未打包的开发版使用')
  expect(() => configureDevRuntimeOptions(['--orvodesk-core-addr=localhost:1'], true, {})).toThrow(
    '联调运行时参数仅允许未打包的开发版使用',
  )
  const dock = (slot: string, packaged: boolean, platform: NodeJS.Platform) => () =>
    resolveDevDockIcon(['--orvodesk-dock-slot', slot], packaged, platform, folder)
  expect(dock('6', false, 'win32')).toThrow('只接受 1 到 5')
  expect(dock('1', false, 'win32')).toThrow('仅允许未打包的 macOS 开发版使用')
  expect(dock('1', true, 'darwin')).toThrow('仅允许未打包的 macOS 开发版使用')
})
