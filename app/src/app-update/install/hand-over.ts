/** Hands a verified installer to the install helper, which runs from copies because the installation is about to be replaced. */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { resolvePortableRuntime } from '../../foundation/core/core-environment'
import { resolveCoreBinaries } from '../../foundation/core/core-paths'
import { removeLeftover } from '../../lib/atomic-file'
import { isFile } from '../../lib/file-kind'
import { writeJsonAtomically } from '../../runtimes/updates/atomic-files'
import type { Chain } from '../chains'
import { type AppUpdatePending, markInstalling, restoreReady } from '../pending'
import { AppUpdateError } from '../update-error'
import { type Cleanup, safeOperationId } from './cleanup'

export const HELPER_PROGRAM = path.join(__dirname, 'install-helper.js')

interface HandOver {
  chain: Chain
  cleanup: Cleanup
  pending: AppUpdatePending
  runner: string
  helperSourcePath: string
}

type HelperFiles = ReturnType<typeof nameHelperFiles>

/** The program that runs the helper. The rest of the managed runtime may be broken: the update would cure that. */
export function resolveRunner({ platform, appPath }: Chain): string | null {
  if (platform === 'darwin') return appPath
  const runtimeDir = resolveCoreBinaries()?.runtimeDir
  if (!runtimeDir) return null
  const node = resolvePortableRuntime(runtimeDir)?.nodeBinary
  const loneNode = path.join(runtimeDir, 'node', 'node.exe')
  return node ?? (isFile(loneNode) ? loneNode : null)
}

/** From now on the helper waits for this process to end. `undo` is for when that doesn't happen. */
export async function handOver(
  options: HandOver,
): Promise<{ helperPid: number; undo: () => Promise<void> }> {
  const { chain, cleanup, pending, runner } = options
  const files = nameHelperFiles(chain, pending)
  await cleanup.withdraw(Object.values(files))
  await placeFiles(options, files)

  let helper: ChildProcess | undefined
  async function undo() {
    if (helper?.pid) helper.kill()
    restoreReady(chain, pending.operationId)
    removeLeftover(chain.resultPath) // it may have given up waiting, which the next start would report
    await cleanup.cleanupWithRetry(Object.values(files))
  }
  try {
    helper = spawnHelper(files.nodePath ?? runner, chain, pending, files)
    await once(helper, 'spawn')
    const helperPid = helper.pid!
    const startedAt = new Date().toISOString()
    markInstalling(chain, pending.operationId, { pid: helperPid, startedAt, ...files })
    helper.unref()
    return { helperPid, undo }
  } catch (cause) {
    await undo()
    const message = 'failed to start app update helper'
    throw new AppUpdateError('APP_UPDATE_HELPER_SPAWN_FAILED', message, { cause })
  }
}

/** True also when the helper was killed, and its record is gone. */
export function wasHandedOver(chain: Chain, pending: AppUpdatePending): boolean {
  return isFile(nameHelperFiles(chain, pending).requestPath)
}

function nameHelperFiles({ platform, updateRoot }: Chain, { operationId }: AppUpdatePending) {
  const named = (name: string, extension: string) =>
    path.join(updateRoot, `${name}-${safeOperationId(operationId)}.${extension}`)
  return {
    nodePath: platform === 'darwin' ? null : named('node', 'exe'),
    // A package.json somewhere above the user's home must not decide the copy's module format.
    scriptPath: named('install-helper', 'cjs'),
    requestPath: named('install-request', 'json'),
    heartbeatPath: named('install-heartbeat', 'json'),
  }
}

async function placeFiles(options: HandOver, files: HelperFiles) {
  const { chain, pending, runner, helperSourcePath } = options
  await fs.promises.mkdir(chain.updateRoot, { recursive: true })
  if (files.nodePath) await copyAnew(runner, files.nodePath)
  await copyAnew(helperSourcePath, files.scriptPath)
  for (const stale of [chain.resultPath, files.heartbeatPath]) fs.rmSync(stale, { force: true })
  writeJsonAtomically(files.requestPath, {
    schemaVersion: 1,
    updateRoot: chain.updateRoot,
    operationId: pending.operationId,
    targetVersion: pending.targetVersion,
    md5: pending.md5,
    size: pending.size,
    parentPid: process.pid,
    installerPath: pending.installerPath,
    appPath: chain.appPath,
    platform: chain.platform,
    appBundle: chain.appBundle,
    resultPath: chain.resultPath,
    logPath: path.join(chain.updateRoot, 'install-helper.log'),
    heartbeatPath: files.heartbeatPath,
  })
}

/** An earlier attempt's copy may have run, or be read-only like its original. */
async function copyAnew(source: string, target: string) {
  await fs.promises.rm(target, { force: true })
  await fs.promises.copyFile(source, target)
}

function spawnHelper(runner: string, chain: Chain, pending: AppUpdatePending, files: HelperFiles) {
  const options = {
    '--config': files.requestPath,
    '--root': chain.updateRoot,
    '--operation': pending.operationId,
    '--target': pending.targetVersion,
    '--md5': pending.md5,
    '--size': String(pending.size),
    '--app': chain.appPath,
    '--prefix': chain.installerPrefix,
    '--app-exe': path.basename(chain.appPath),
    '--platform': chain.platform,
    ...(chain.appBundle && { '--app-bundle': chain.appBundle }),
  }
  const asScriptRunner = chain.platform === 'darwin' && { ELECTRON_RUN_AS_NODE: '1' }
  return spawn(runner, [files.scriptPath, ...Object.entries(options).flat()], {
    detached: true,
    cwd: chain.homeDir, // Windows can't replace a folder that is some program's working folder
    stdio: 'ignore',
    windowsHide: true,
    env: { ...process.env, ...asScriptRunner },
  }).on('error', () => {}) // a failed start is seen by whoever waits for it, and a failed kill changes nothing
}
