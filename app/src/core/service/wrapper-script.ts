/**
 * The batch file through which Windows runs the core as a service. The core writes it; the client owns one block of
 * it, which gives the service the runtimes that a child core gets through its environment.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import {
  BUNDLED_PYTHON_ENV,
  type CoreRuntimeRecord,
  prependToPath,
  resolveCorePathDirs,
  resolvePortableRuntime,
  sharedRuntimeEntries,
} from '../../foundation/core/core-environment'
import { normalizeInstallChannel } from '../../foundation/install-channel/install-channel'
import { CLIENT_VERSION, PACKAGE_VERSION } from '../../foundation/version'
import * as gitBash from '../git-bash'

const BEGIN = 'rem ORVODESK_PORTABLE_RUNTIME_BEGIN'
const END = 'rem ORVODESK_PORTABLE_RUNTIME_END'
const OLD_BLOCK = new RegExp(`${BEGIN}[^]*?${END}(?:\r\n|\r|\n)?`)
const ECHO_OFF = /^@echo off\r?\n/i
/** cmd.exe reads a batch file in the console's code page, which would garble a folder with a Chinese name. */
const SWITCH_TO_UTF8 = 'chcp 65001 >nul\r\n'

export function resolveWindowsServiceWrapperPath(env: NodeJS.ProcessEnv = process.env): string {
  const folder = env.OVCORE_CONFIG_DIR?.trim() || path.join(os.homedir(), '.orvodesk')
  return path.join(folder, 'ovcore-daemon.cmd')
}

/** The path that the core's install command has printed, if any. */
export function parseWindowsServiceWrapperPath(output = ''): string | null {
  return /^[ \t]*Wrapper:[ \t]*(\S.*)$/im.exec(output)?.[1]?.trimEnd() ?? null
}

export function injectPortableRuntimeIntoWindowsServiceWrapper(
  wrapperPath: string,
  binaries: CoreRuntimeRecord,
) {
  const { block, runtime } = buildBlock(binaries)
  const script = fs.readFileSync(wrapperPath, 'utf8')
  const { before, after } = splitAtBlock(script)
  const needsSwitch = /\P{ASCII}/u.test(block) && !before.endsWith(SWITCH_TO_UTF8)
  const updated = `${before}${needsSwitch ? SWITCH_TO_UTF8 : ''}${block}\r\n${after}`
  const changed = updated !== script
  if (changed) fs.writeFileSync(wrapperPath, updated)
  return { wrapperPath, runtime, changed }
}

export function windowsServiceWrapperHasPortableRuntime(
  wrapperPath: string,
  binaries: CoreRuntimeRecord,
): boolean {
  const { block } = buildBlock(binaries)
  return fs.readFileSync(wrapperPath, 'utf8').includes(block)
}

/** By index: a text replacement would take a "$" in a folder's name for a pattern. */
function splitAtBlock(script: string): { before: string; after: string } {
  const old = OLD_BLOCK.exec(script)
  if (old)
    return { before: script.slice(0, old.index), after: script.slice(old.index + old[0].length) }
  const echoOff = ECHO_OFF.exec(script)
  if (echoOff) return { before: '@echo off\r\n', after: script.slice(echoOff[0].length) }
  return { before: '', after: script }
}

function buildBlock(binaries: CoreRuntimeRecord) {
  const managedDir = binaries.portableDir || binaries.runtimeDir
  const runtime = resolvePortableRuntime(managedDir, 'win32')
  const bash = gitBash.requireGitBashRuntime(managedDir, process.env, 'win32')
  const pathDirs = prependToPath({}, resolveCorePathDirs(binaries, 'win32', gitBash, bash), 'win32')
  const bashEntries: NodeJS.ProcessEnv = {}
  gitBash.projectManagedGitBashEnvironment(bashEntries, bash)
  const entries = {
    CLAUDE_BIN: runtime?.claudeBinary,
    [BUNDLED_PYTHON_ENV]: runtime?.pythonBinary,
    ...bashEntries,
    ...sharedRuntimeEntries(binaries),
    ORVODESK_INSTALL_CHANNEL: normalizeInstallChannel(process.env.ORVODESK_INSTALL_CHANNEL),
    ORVODESKPC_VERSION: CLIENT_VERSION,
    ORVODESKPC_VERSION_CODE: PACKAGE_VERSION,
  }

  const lines = [
    BEGIN,
    `set "PATH=${literal(pathDirs.join(';'))};%PATH%"`,
    ...gitBash.MANAGED_GIT_BASH_ENV_KEYS.map(key => `set "${key}="`),
    ...Object.entries(entries).flatMap(([key, value]) =>
      value ? `set "${key}=${literal(value)}"` : [],
    ),
    END,
  ]
  return { block: lines.join('\r\n'), runtime }
}

function literal(value: string): string {
  return value.replaceAll('%', '%%')
}
