/** Finds the 7-Zip program and runs one command of it, without crowding out the user interface. */
import { type ChildProcess, spawn } from 'node:child_process'
import os from 'node:os'
import path from 'node:path'
import { APPLICATION_FOLDER } from '../../foundation/application'
import { coreBundleRoots, runtimeKey } from '../../foundation/core/native-library'
import { errorMessage, publicErrorCode } from '../../lib/coded-error'
import { isFile } from '../../lib/file-kind'
import { ArchiveDeployError, abortReason, throwIfAborted } from './archive-error'
import type { ArchiveMember } from './member-tree'

export const MAX_SEVEN_ZIP_LIST_BYTES = 64 * 1024 * 1024
export const MAX_SEVEN_ZIP_ERROR_BYTES = 4 * 1024 * 1024
const MAX_SEVEN_ZIP_THREADS = 4
const BARE_COMMAND = '7z'

export interface SevenZipLocation {
  sevenZipPath?: string
  platform?: string
}

interface SevenZipRun extends SevenZipLocation {
  archivePath: string
  args: string[]
  signal?: AbortSignal
  maxStdoutBytes?: number
}

/** Settles only after the child has closed, so that a killed 7-Zip never outlives its run. */
export async function runSevenZipCommand(run: SevenZipRun) {
  const { archivePath, signal, maxStdoutBytes = MAX_SEVEN_ZIP_LIST_BYTES } = run
  throwIfAborted(signal)
  const executable = resolveSevenZipExecutable(archivePath, run)
  const child = await start(executable, run)

  let failure: Error | undefined
  const stop = (reason: Error) => {
    failure ??= reason
    child.kill('SIGKILL')
  }
  const onAbort = () => stop(abortReason(signal!))
  const stdout = collect(child.stdout, maxStdoutBytes, () => {
    const message = `7z output exceeded the allowed size: ${archivePath}`
    stop(new ArchiveDeployError('ARCHIVE_OUTPUT_TOO_LARGE', message))
  })
  const stderr = collect(child.stderr, MAX_SEVEN_ZIP_ERROR_BYTES)
  signal?.addEventListener('abort', onAbort)
  if (signal?.aborted) onAbort()
  const exitCode = await new Promise<number | null>(resolve => child.once('close', resolve))
  signal?.removeEventListener('abort', onAbort)

  if (failure) throw failure
  const errorText = stderr().toString().trim()
  if (exitCode === 0) return { stdout: stdout(), stderr: errorText }
  throw new ArchiveDeployError(
    'ARCHIVE_COMMAND_FAILED',
    `7z exited with code ${exitCode}: ${archivePath}${errorText && `: ${errorText}`}`,
    { detail: { executable, exitCode } },
  )
}

export function resolveSevenZipExecutable(
  archivePath: string,
  { sevenZipPath, platform = process.platform }: SevenZipLocation = {},
): string {
  if (platform !== 'win32') {
    const message = `7z archives are only supported on Windows: ${archivePath}`
    throw new ArchiveDeployError('ARCHIVE_FORMAT_UNSUPPORTED', message)
  }
  const folder = path.dirname(path.resolve(archivePath))
  const { installed } = coreBundleRoots()
  const inFolder = (...parts: string[]) => path.join(...parts, '7zip', '7z.exe')
  const candidates = [
    sevenZipPath,
    process.env.ORVODESK_7Z_PATH,
    inFolder(folder),
    path.join(folder, '7z.exe'),
    inFolder(folder, runtimeKey('win32')),
    installed && inFolder(installed, runtimeKey('win32')),
    inFolder(APPLICATION_FOLDER, 'win_setup', 'tools'),
  ]
  return candidates.find(file => file && isFile(file)) ?? BARE_COMMAND
}

/** One core stays free: a ceiling alone would limit nothing on the small machines where it matters. */
export function sevenZipThreadArg(cpuCount = os.availableParallelism()): string {
  const cores = Number.isInteger(cpuCount) && cpuCount > 0 ? cpuCount : 1
  return `-mmt=${Math.max(1, Math.min(MAX_SEVEN_ZIP_THREADS, cores - 1))}`
}

export function limitSevenZipThreads(args: string[], cpuCount?: number): string[] {
  return args.some(arg => arg.startsWith('-mmt=')) ? args : [sevenZipThreadArg(cpuCount), ...args]
}

export function lowerSevenZipPriority({ pid }: Pick<ChildProcess, 'pid'>): boolean {
  if (!pid) return false
  try {
    os.setPriority(pid, os.constants.priority.PRIORITY_BELOW_NORMAL)
    return true
  } catch {
    return false // the thread limit still applies
  }
}

/** The members of a technical listing without headers: one block for each. */
export function listSevenZipMembers(listing: Buffer, archivePath: string): ArchiveMember[] {
  const members = listing
    .toString()
    .split(/\r?\n\r?\n/)
    .flatMap(block => describeMember(block) ?? [])
  if (members.length > 0) return members
  const message = `7z archive contains no readable entries: ${archivePath}`
  throw new ArchiveDeployError('ARCHIVE_OPEN_FAILED', message)
}

/** The attributes are those of Windows, followed by a mode as in "drwxr-xr-x" when made elsewhere. */
function describeMember(block: string): ArchiveMember | null {
  const field = (name: string) =>
    new RegExp(`(?:^|\\n)${name} = ([^\\n]*?)\\r?(?:\\n|$)`).exec(block)?.[1]
  const path = field('Path')
  if (path === undefined) return null
  const attributes = field('Attributes')
  const [flags = '', mode = ''] = (attributes ?? '').split(' ')
  const size = Number(field('Size')) || 0
  const mayBeFolder = !attributes && size === 0
  const isDirectory = flags.includes('D') || mode.startsWith('d') || mayBeFolder
  return { path, isDirectory, isLink: mode.startsWith('l'), size }
}

async function start(executable: string, { archivePath, args }: SevenZipRun) {
  try {
    const child = spawn(executable, args, {
      // Windows looks for a bare name in the current folder first, which may be the user's downloads.
      cwd: executable === BARE_COMMAND ? path.dirname(archivePath) : undefined,
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
    })
    lowerSevenZipPriority(child)
    // The error listener stays: a kill that fails later is reported there too.
    await new Promise((resolve, reject) => child.once('spawn', resolve).on('error', reject))
    return child
  } catch (cause) {
    throw new ArchiveDeployError(
      publicErrorCode(cause, '') === 'ENOENT' ? 'ARCHIVE_TOOL_MISSING' : 'ARCHIVE_COMMAND_FAILED',
      `7z could not be started: ${errorMessage(cause)}`,
      { detail: { executable }, cause },
    )
  }
}

/** Drops the chunk that passes the limit, and every later one. */
function collect(stream: NodeJS.ReadableStream, maxBytes: number, onOverflow?: () => void) {
  const chunks: Buffer[] = []
  let total = 0
  stream.on('data', (chunk: Buffer) => {
    total += chunk.length
    if (total <= maxBytes) chunks.push(chunk)
    else onOverflow?.()
  })
  return () => Buffer.concat(chunks)
}
