/**
 * Extracts an archive, tests it, or reads one JSON member of it: ZIP in this process, 7z through
 * the 7-Zip program on Windows. Every operation has a time limit and can be cancelled, and fails
 * with an `ArchiveDeployError`.
 */
import fs from 'node:fs'
import path from 'node:path'
import { errorMessage, publicErrorCode } from '../../lib/coded-error'
import { openZip, ZIP_ENTRY_TOO_LARGE, type ZipArchive } from '../../lib/zip-reader'
import {
  ArchiveDeployError,
  abortReason,
  asArchiveError,
  isBareCancellation,
  throwIfAborted,
} from './archive-error'
import { normalizeMemberPath, normalizeRoot } from './member-paths'
import { type ArchiveLayout, planExtraction } from './member-tree'
import {
  limitSevenZipThreads,
  listSevenZipMembers,
  MAX_SEVEN_ZIP_ERROR_BYTES,
  runSevenZipCommand,
  type SevenZipLocation,
} from './seven-zip-runner'
import { asMemberError, extractZip, planZipExtraction } from './zip-extraction'

export const DEFAULT_EXTRACT_TIMEOUT_MS = 600_000
const MAX_MANIFEST_BYTES = 1024 * 1024
const SEVEN_ZIP_SIGNATURE = Buffer.from('377abcaf271c', 'hex')
const EMPTY_OUTPUT = Object.freeze({ stdout: '', stderr: '' })

/** Failures of a test that say nothing about the archive. */
const NO_VERDICT_CODES = [
  'ARCHIVE_EXTRACT_ABORTED',
  'ARCHIVE_EXTRACT_TIMEOUT',
  'ARCHIVE_TOOL_MISSING',
  'ARCHIVE_FORMAT_UNSUPPORTED',
]

interface ArchiveOperation extends SevenZipLocation {
  archivePath: string
  timeoutMs?: number
  signal?: AbortSignal
}

export interface ExtractOptions extends ArchiveOperation, ArchiveLayout {
  destination: string
  /** Runs once the archive is known to be extractable. */
  beforeWriting?: (fileSizes: number[]) => Promise<void>
  /** Sizes the threads of 7-Zip. */
  cpuCount?: number
}

interface TestOptions extends ArchiveOperation {
  /** Tests too whether the archive could be extracted. */
  layout?: ArchiveLayout
}

interface ReadJsonOptions extends ArchiveOperation {
  memberPath: string
}

export async function runArchiveExtract(options: ExtractOptions) {
  const extract = isSevenZipArchive(options.archivePath) ? runSevenZipExtract : runZipExtract
  try {
    await withTimeout({ ...options, destination: path.resolve(options.destination) }, extract)
    return EMPTY_OUTPUT
  } catch (error) {
    throw asFailure(error, 'ARCHIVE_EXTRACT_FAILED', 'archive extraction failed')
  }
}

export async function runArchiveTest(options: TestOptions) {
  const test = isSevenZipArchive(options.archivePath) ? runSevenZipTest : runZipTest
  try {
    await withTimeout(options, test)
    return EMPTY_OUTPUT
  } catch (cause) {
    if (cause instanceof ArchiveDeployError && NO_VERDICT_CODES.includes(cause.code)) throw cause
    const message = `archive integrity check failed: ${errorMessage(cause)}`
    throw new ArchiveDeployError('ARCHIVE_INTEGRITY_CHECK_FAILED', message, { cause })
  }
}

export async function readArchiveJson(options: ReadJsonOptions): Promise<unknown> {
  const { archivePath, memberPath } = options
  const read = isSevenZipArchive(archivePath) ? readSevenZipJson : readZipJson
  try {
    return await withTimeout(options, read)
  } catch (cause) {
    if (cause instanceof ArchiveDeployError && !isCommandFailure(cause)) throw cause
    throw new ArchiveDeployError(
      'ARCHIVE_MANIFEST_READ_FAILED',
      `archive manifest could not be read: ${archivePath}!/${memberPath}`,
      { cause, detail: isCommandFailure(cause) ? cause.detail : null },
    )
  }
}

/** By name, else by signature: a download is stored under a fixed name whatever its format. */
export function isSevenZipArchive(archivePath: string): boolean {
  if (/\.7z(\.exe)?$/i.test(archivePath)) return true
  const head = Buffer.alloc(SEVEN_ZIP_SIGNATURE.length)
  let file: number | undefined
  try {
    file = fs.openSync(archivePath, 'r')
    fs.readSync(file, head, 0, head.length, 0)
  } catch {
    return false // opening it as a ZIP reports the reason
  } finally {
    if (file !== undefined) fs.closeSync(file)
  }
  return head.equals(SEVEN_ZIP_SIGNATURE)
}

/** An operation's options, with the signal that also fires at the time limit. */
type Timed<Options> = Options & { signal: AbortSignal }

async function withTimeout<Options extends ArchiveOperation, Result>(
  options: Options,
  operation: (options: Timed<Options>) => Promise<Result>,
): Promise<Result> {
  const { archivePath, timeoutMs = DEFAULT_EXTRACT_TIMEOUT_MS, signal: caller } = options
  throwIfAborted(caller)
  const controller = new AbortController()
  const { signal } = controller
  const forward = () => controller.abort(abortReason(caller!))
  const timer = setTimeout(() => {
    const message = `archive operation timed out after ${timeoutMs}ms: ${archivePath}`
    controller.abort(new ArchiveDeployError('ARCHIVE_EXTRACT_TIMEOUT', message))
  }, timeoutMs).unref()
  caller?.addEventListener('abort', forward)
  try {
    return await operation({ ...options, archivePath: path.resolve(archivePath), signal })
  } catch (error) {
    throw signal.aborted && isBareCancellation(error) ? signal.reason : error
  } finally {
    clearTimeout(timer)
    caller?.removeEventListener('abort', forward)
  }
}

const isForWindows = ({ platform = process.platform }: ArchiveOperation) => platform === 'win32'

function runZipExtract(options: Timed<ExtractOptions>) {
  const windows = isForWindows(options)
  return inZip(options, archive => extractZip(archive, { ...options, windows }))
}

function runZipTest(options: Timed<TestOptions>) {
  const { archivePath, layout, signal } = options
  const target = { destination: path.dirname(archivePath), windows: isForWindows(options), signal }
  return inZip(options, async archive => {
    if (layout) await planZipExtraction(archive, { ...target, ...layout })
    for (const entry of archive.entries.filter(entry => !entry.isDirectory)) {
      throwIfAborted(signal)
      try {
        for await (const _ of archive.chunks(entry, { signal }));
      } catch (error) {
        throw asMemberError(error, entry)
      }
    }
  })
}

function readZipJson(options: Timed<ReadJsonOptions>) {
  const { archivePath, memberPath, signal } = options
  const wanted = normalizeMemberPath(memberPath)
  const failure = (code: string, problem: string) =>
    new ArchiveDeployError(code, `archive manifest is ${problem}: ${archivePath}!/${memberPath}`)
  return inZip(options, async archive => {
    const entry = archive.entries.find(entry => normalizeMemberPath(entry.path) === wanted)
    if (!entry || entry.isDirectory) throw failure('ARCHIVE_MANIFEST_READ_FAILED', 'missing')
    const bytes = await archive
      .read(entry, { maxBytes: MAX_MANIFEST_BYTES, verify: false, signal })
      .catch(error => {
        const isTooLarge = publicErrorCode(error, '') === ZIP_ENTRY_TOO_LARGE
        throw isTooLarge ? failure('ARCHIVE_MANIFEST_INVALID', 'too large') : error
      })
    return parseMember(bytes, memberPath)
  })
}

async function inZip<Result>(
  { archivePath, signal }: Timed<ArchiveOperation>,
  use: (archive: ZipArchive) => Promise<Result>,
): Promise<Result> {
  const archive = await openZip(archivePath).catch(error => {
    throw asArchiveError(
      error,
      'ARCHIVE_OPEN_FAILED',
      `archive could not be opened: ${archivePath}`,
    )
  })
  try {
    throwIfAborted(signal)
    return await use(archive)
  } finally {
    await archive.close()
  }
}

async function runSevenZipExtract(options: Timed<ExtractOptions>) {
  const { archivePath, destination, stripRoot, cpuCount } = options
  // 7-Zip drops a root folder only where it repeats the name of the output folder.
  const folderName = path.basename(destination).toLowerCase()
  if (stripRoot && normalizeRoot(stripRoot).toLowerCase() !== folderName) {
    const message = `7z stripRoot must match the destination directory name: ${stripRoot}`
    throw new ArchiveDeployError('ARCHIVE_SPEC_INVALID', message)
  }
  const { fileSizes } = await planSevenZipExtraction(options, options)
  await options.beforeWriting?.(fileSizes)
  await fs.promises.mkdir(destination, { recursive: true })
  const dropRoot = stripRoot ? ['-spe'] : []
  const args = ['x', '-y', '-bd', '-sccUTF-8', `-o${destination}`, ...dropRoot, archivePath]
  await runSevenZip(options, limitSevenZipThreads(args, cpuCount), MAX_SEVEN_ZIP_ERROR_BYTES)
}

async function planSevenZipExtraction(options: ArchiveOperation, layout: ArchiveLayout) {
  const { archivePath } = options
  const listing = await runSevenZip(options, ['l', '-slt', '-ba', '-sccUTF-8', archivePath])
  const { stripRoot, requiredFiles } = layout
  return planExtraction(listSevenZipMembers(listing, archivePath), {
    destination: path.dirname(archivePath),
    stripRoot,
    requiredFiles,
    windows: true, // the only system on which 7z archives are read
  })
}

async function runSevenZipTest(options: Timed<TestOptions>) {
  if (options.layout) await planSevenZipExtraction(options, options.layout)
  const args = ['t', '-bd', '-sccUTF-8', options.archivePath]
  await runSevenZip(options, args, MAX_SEVEN_ZIP_ERROR_BYTES)
}

async function readSevenZipJson(options: Timed<ReadJsonOptions>) {
  const { archivePath, memberPath } = options
  const args = ['e', '-so', '-bd', '-sccUTF-8', archivePath, normalizeMemberPath(memberPath)]
  return parseMember(await runSevenZip(options, args, MAX_MANIFEST_BYTES), memberPath)
}

async function runSevenZip(options: ArchiveOperation, args: string[], maxStdoutBytes?: number) {
  const run = { ...options, args: limitSevenZipThreads(args), maxStdoutBytes }
  return (await runSevenZipCommand(run)).stdout
}

function parseMember(bytes: Buffer, memberPath: string): unknown {
  try {
    return JSON.parse(bytes.toString().replace(/^\uFEFF/, ''))
  } catch (cause) {
    const message = `archive manifest is not valid JSON: ${memberPath}`
    throw new ArchiveDeployError('ARCHIVE_MANIFEST_INVALID', message, { cause })
  }
}

/** Gives a failed 7-Zip command the code of the operation that needed it. */
function asFailure(cause: unknown, code: string, prefix: string): ArchiveDeployError {
  if (!isCommandFailure(cause)) return asArchiveError(cause, code, prefix)
  return new ArchiveDeployError(code, `${prefix}: ${cause.message}`, {
    cause,
    detail: cause.detail,
  })
}

function isCommandFailure(
  error: unknown,
): error is ArchiveDeployError & { code: 'ARCHIVE_COMMAND_FAILED' } {
  return error instanceof ArchiveDeployError && error.code === 'ARCHIVE_COMMAND_FAILED'
}
