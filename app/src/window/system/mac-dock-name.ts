/**
 * Corrects the client's name in the macOS Dock. The client once had other names, and a tile that the user has pinned
 * still shows them. Only this tile's name changes.
 */

import { execFile } from 'node:child_process'
import path from 'node:path'
import { promisify } from 'node:util'
import { APPLICATION_ID } from '../../foundation/application'
import { macTool } from '../../lib/system-tools'
import { APP_DISPLAY_NAME } from '../application-menu'
import { createDockNameScript, type DockNameResult, type DockNameTarget } from './mac-dock-script'

const TOOL_LIMITS = {
  encoding: 'utf8',
  timeout: 5000,
  killSignal: 'SIGKILL',
  maxBuffer: 64 * 1024,
} as const

export interface MacDockNameOptions {
  isPackaged: boolean
  platform?: NodeJS.Platform
  executablePath?: string
  userId?: number
  runTool?: RunTool
}

type RunTool = (
  file: string,
  args: string[],
  limits: typeof TOOL_LIMITS,
) => Promise<{ stdout: string }>

/** Never rejects. */
export async function refreshMacDockName({
  isPackaged,
  platform = process.platform,
  executablePath = process.execPath,
  userId = process.getuid?.(),
  runTool = promisify(execFile),
}: MacDockNameOptions): Promise<DockNameResult> {
  if (platform !== 'darwin' || !isPackaged) return { status: 'skipped' }
  const appBundle = macAppBundle(executablePath)
  if (!appBundle) return { status: 'invalid-bundle' }

  const target: DockNameTarget = {
    appBundle,
    bundleId: APPLICATION_ID,
    displayName: APP_DISPLAY_NAME,
  }
  const args = ['-l', 'JavaScript', '-e', createDockNameScript(), JSON.stringify(target)]
  try {
    const { stdout } = await runTool(macTool('osascript'), args, TOOL_LIMITS)
    const result: DockNameResult = JSON.parse(stdout)
    if (result.status !== 'updated') return result
    return (await restartDock(userId, runTool)) ? result : { status: 'updated-reload-failed' }
  } catch {
    return { status: 'failed' }
  }
}

/** Restarts the Dock of this user only. */
async function restartDock(userId: number | undefined, runTool: RunTool): Promise<boolean> {
  if (!userId || !Number.isSafeInteger(userId) || userId < 0) return false
  try {
    await runTool(macTool('killall'), ['-u', String(userId), 'Dock'], TOOL_LIMITS)
    return true
  } catch {
    return false // the new name shows when the Dock starts next
  }
}

/** The application bundle that contains the executable, if there is one. */
export function macAppBundle(executablePath: string): string | undefined {
  const folder = path.posix.dirname(executablePath)
  const contents = path.posix.dirname(folder)
  const bundle = path.posix.dirname(contents)
  const isInBundle =
    path.posix.isAbsolute(executablePath) &&
    path.posix.basename(folder) === 'MacOS' &&
    path.posix.basename(contents) === 'Contents' &&
    bundle.endsWith('.app')
  return isInBundle ? bundle : undefined
}
