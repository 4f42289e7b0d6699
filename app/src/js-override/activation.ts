/**
 * Decides, before the main script is loaded, whether a local folder replaces some of the client's
 * scripts. Only test builds allow it, and whatever goes wrong, the client starts as packaged.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { App } from 'electron'
import type { ResolvePath } from '../foundation/application'
import { normalizePackagedBuildEnv } from '../foundation/build-metadata'
import type { OPTIONS } from '../launch/options'
import { readAndValidateManifest } from './manifest'
import { installJsOverrideRuntime } from './runtime'

/** Spelt out, since a script that is loaded here can no longer be replaced. The compiler compares it with the table. */
const OPTION: typeof OPTIONS.jsOverride = '--orvo-js-override'

export type OverrideActivation =
  | { enabled: true; id: string; files: readonly string[]; resolvePath: ResolvePath }
  | { enabled: false; reason: string; resolvePath: ResolvePath }

export interface ActivationOptions {
  metadata?: { version?: unknown; buildEnv?: unknown; kilnBuildId?: unknown }
  appRoot?: string
  executablePath?: string
  app?: App
}

/** The whole decision and its record; gives the function that tells where to load a file from. */
export function applyOverrideOption(args: readonly string[]): ResolvePath {
  const requested = readOption(args)
  const override = activateOverride(requested)
  if (override.enabled) {
    const { id, files } = override
    Object.defineProperty(globalThis, '__orvoJsOverrideStatus', {
      value: Object.freeze({ enabled: true, id, files }),
    })
    logOverride('info', `enabled id=${id} files=${files.join(',')}`)
  } else if (requested !== null) {
    logOverride('warn', `rejected reason=${override.reason}`)
  }
  return override.resolvePath
}

function readOption(args: readonly string[]): string | null {
  try {
    return parseOverrideOption(args)
  } catch (error) {
    logOverride('error', `rejected reason=${(error as Error).message}`)
    return null
  }
}

/** The requested folder as it was typed, or null. */
export function parseOverrideOption(args: readonly string[]): string | null {
  const values: string[] = []
  for (let index = 0; index < args.length; index++) {
    const argument = args[index]!
    if (argument === OPTION) values.push(args[++index] ?? '')
    else if (argument.startsWith(`${OPTION}=`)) values.push(argument.slice(OPTION.length + 1))
  }
  if (values.length > 1) throw new Error('覆盖参数不能重复')
  if (values[0] === '') throw new Error('覆盖参数不能为空')
  return values[0] ?? null
}

export function activateOverride(
  requested: string | null,
  {
    metadata,
    appRoot = path.resolve(__dirname, '../..'),
    executablePath,
    app,
  }: ActivationOptions = {},
): OverrideActivation {
  if (requested === null) return refused('not_requested')
  try {
    const { version, buildEnv, kilnBuildId } = metadata ?? require('../../package.json')
    if (normalizePackagedBuildEnv(buildEnv) !== 'test') return refused('trusted_build_env_not_test')

    const { id, files } = readAndValidateManifest({
      overrideDirectory: resolveOverrideDirectory(requested, executablePath),
      appRoot,
      desktopVersion: version,
      kilnBuildId,
    })
    return {
      enabled: true,
      id,
      files: Object.freeze(files.map(file => file.target)),
      resolvePath: installJsOverrideRuntime(app ?? require('electron').app, files),
    }
  } catch (error) {
    return refused((error as Error).message)
  }
}

function refused(reason: string): OverrideActivation {
  return { enabled: false, reason, resolvePath: filePath => filePath }
}

/** The client may be started from anywhere, so a relative folder counts from its program. */
export function resolveOverrideDirectory(
  requested: string,
  executablePath: string = process.execPath,
): string {
  if (path.isAbsolute(requested)) return requested
  return path.resolve(path.dirname(executablePath), requested)
}

/** Has a log file of its own: the client's logging is not running yet. */
export function logOverride(level: 'info' | 'warn' | 'error', message: string): void {
  // A parser's message quotes the text it stumbled over, line breaks included.
  const line = message.replace(/\s*[\r\n]\s*/g, ' ')
  try {
    const folder = path.join(os.homedir(), '.orvodesk', 'logs')
    fs.mkdirSync(folder, { recursive: true })
    fs.appendFileSync(
      path.join(folder, 'js-override.log'),
      `${new Date().toISOString()} level=${level} ${line}\n`,
      { mode: 0o600 },
    )
  } catch {
    // The start matters more than its record, and the console still gets the line.
  }
  try {
    console[level](`[js-override] ${line}`)
  } catch {
    // Likewise: the streams may be closed.
  }
}
