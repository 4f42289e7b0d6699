/**
 * Runs the core's own service commands, one a call, and reports the result; nothing here throws. Putting them
 * together into a switch of the mode is the lifecycle manager's work.
 */
import { execFile } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import { buildCoreProcessEnv } from '../../foundation/core/core-environment'
import { resolveCoreBinaries } from '../../foundation/core/core-paths'
import { errorMessage } from '../../lib/coded-error'
import { codeOf, type FailureCode } from '../diagnostics'
import * as gitBash from '../git-bash'
import type { RunnableCore } from '../supervisor/supervision'
import { runElevatedWindows } from './elevation'
import {
  injectPortableRuntimeIntoWindowsServiceWrapper as injectServiceEnv,
  parseWindowsServiceWrapperPath,
  resolveWindowsServiceWrapperPath,
  windowsServiceWrapperHasPortableRuntime,
} from './wrapper-script'

const COMMAND_TIMEOUT_MS = 30_000
const ACTION_WAIT_ATTEMPTS = 30
const ACTION_WAIT_INTERVAL_MS = 500

type Action = 'install' | 'start' | 'stop' | 'uninstall'

export interface CommandResult {
  ok: boolean
  code?: FailureCode
  stdout?: string
  stderr?: string
  needsElevation?: boolean
  portableEnvironmentChanged?: boolean
}

export interface ServiceStatus extends CommandResult {
  installed: boolean
  running: boolean
  platform?: unknown
  unit?: unknown
  detail?: unknown
}

export interface ServiceManagerOptions {
  resolveBinaries?: () => RunnableCore | null
  platform?: NodeJS.Platform
  runCoreImpl?: typeof execCore
  elevateImpl?: (executable: string, args: string[]) => Promise<CommandResult>
  delay?: (ms: number) => Promise<unknown>
}

export type CoreServiceManager = ReturnType<typeof createCoreServiceManager>

export function createCoreServiceManager({
  resolveBinaries = resolveCoreBinaries,
  platform = process.platform,
  runCoreImpl = execCore,
  elevateImpl = runElevatedWindows,
  delay = wait,
}: ServiceManagerOptions = {}) {
  const corePath = () => resolveBinaries()?.corePath ?? null
  const action =
    (name: Action) =>
    ({ allowElevation = false } = {}) =>
      runAction(name, allowElevation)

  return {
    corePath,
    status,
    install: action('install'),
    start: action('start'),
    stop: action('stop'),
    uninstall: action('uninstall'),

    serviceEnvironmentCurrent(result?: CommandResult): CommandResult & { current: boolean } {
      const binaries = binariesWithWrapper()
      try {
        const current =
          !binaries || windowsServiceWrapperHasPortableRuntime(wrapperPathOf(result), binaries)
        return { ok: true, current }
      } catch (error) {
        return { ...failure(error, 'SERVICE_ENV_CHECK_FAILED'), current: false }
      }
    },

    ensureRuntimeEnvironment(): CommandResult & { changed?: boolean } {
      if (platform !== 'win32') return { ok: true, changed: false }
      const binaries = binariesWithWrapper()
      if (!binaries)
        return { ok: false, code: 'PORTABLE_RUNTIME_MISSING', stderr: 'portable-runtime-missing' }
      try {
        return { ok: true, changed: injectServiceEnv(wrapperPathOf(), binaries).changed }
      } catch (error) {
        return failure(error, 'SERVICE_ENV_CONFIG_FAILED')
      }
    },
  }

  async function status(): Promise<ServiceStatus> {
    const unknown = { ok: false, installed: false, running: false }
    const result = await run(['service', 'status', '--json'])
    if (!result.ok) return { ...unknown, code: result.code, detail: result }
    try {
      const { installed, running, platform, unit } = JSON.parse(result.stdout?.trim() ?? '')
      return { ok: true, installed: installed === true, running: running === true, platform, unit }
    } catch (error) {
      return { ...unknown, code: 'INVALID_STATUS_JSON', detail: errorMessage(error) }
    }
  }

  async function runAction(name: Action, allowElevation: boolean): Promise<CommandResult> {
    let result = await run(['service', name])
    const executable = corePath()
    const mayHelp = !result.ok && result.code !== gitBash.MANAGED_GIT_RUNTIME_INVALID
    if (mayHelp && allowElevation && platform === 'win32' && executable)
      result = await runElevated(executable, name)
    return name === 'install' && result.ok ? configureWindowsServiceEnvironment(result) : result
  }

  /** An elevated start or stop proves nothing: the caller judges by the core's health and its port. */
  async function runElevated(executable: string, name: Action): Promise<CommandResult> {
    const elevated = await elevateImpl(executable, ['service', name])
    if (!elevated.ok) return elevated
    if (name === 'install' || name === 'uninstall') return waitForInstalled(name === 'install')
    await delay(ACTION_WAIT_INTERVAL_MS)
    return elevated
  }

  async function waitForInstalled(expected: boolean): Promise<ServiceStatus> {
    for (let attempt = 0; attempt < ACTION_WAIT_ATTEMPTS; attempt++) {
      const current = await status()
      if (current.ok && current.installed === expected) return current
      await delay(ACTION_WAIT_INTERVAL_MS)
    }
    return { ok: false, code: 'SERVICE_STATE_TIMEOUT', installed: !expected, running: false }
  }

  async function run(args: string[]): Promise<CommandResult> {
    try {
      const binaries = resolveBinaries()
      if (!binaries)
        return { ok: false, code: 'BINARY_MISSING', stdout: '', stderr: 'binary-missing' }
      const env = buildCoreProcessEnv(process.env, binaries, platform, gitBash)
      return await runCoreImpl(binaries.corePath, args, env)
    } catch (error) {
      return { ...failure(error, 'EXEC_FAILED'), stdout: '' }
    }
  }

  /** A service without its runtimes is of no use, so a failure here fails the install. */
  function configureWindowsServiceEnvironment(result: CommandResult): CommandResult {
    const binaries = binariesWithWrapper()
    if (!binaries) return result
    try {
      const { changed } = injectServiceEnv(wrapperPathOf(result), binaries)
      return { ...result, portableEnvironmentChanged: changed }
    } catch (error) {
      return { ...failure(error, 'SERVICE_ENV_CONFIG_FAILED'), stdout: result.stdout ?? '' }
    }
  }

  function binariesWithWrapper(): RunnableCore | null {
    const binaries = platform === 'win32' ? resolveBinaries() : null
    return binaries?.portableDir ? binaries : null
  }
}

/** The code is 0 also for a program that ended without an exit status, as at the time limit. */
export function execCore(executable: string, args: string[], env: NodeJS.ProcessEnv) {
  const options = { env, windowsHide: true, timeout: COMMAND_TIMEOUT_MS }
  return new Promise<CommandResult>(resolve => {
    execFile(executable, args, options, (error, stdout, stderr) => {
      resolve({
        ok: !error,
        code: error?.code || 0,
        stdout,
        stderr: stderr || error?.message || '',
      })
    })
  })
}

function wrapperPathOf(result?: CommandResult): string {
  return parseWindowsServiceWrapperPath(result?.stdout) ?? resolveWindowsServiceWrapperPath()
}

function failure(error: unknown, fallback: string): CommandResult {
  return { ok: false, code: codeOf(error, fallback), stderr: errorMessage(error) }
}
