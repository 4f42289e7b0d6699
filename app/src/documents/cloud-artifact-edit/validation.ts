/** Which cloud files can be edited here, and whether bytes really are such a file. */
import { isUtf8 } from 'node:buffer'
import path from 'node:path'
import { Worker } from 'node:worker_threads'
import { codedError } from '../../lib/coded-error'
import { withTimeLimit } from '../../lib/time-limit'
import { formatOf } from '../formats'

const MIB = 1024 ** 2
export const MAX_BYTES = 20 * MIB
const MARKDOWN_MAX_BYTES = 5 * MIB
/** Saved edits may have grown a copy past what can be uploaded; it must open all the same. */
const OFFICE_RESTORE_MAX_BYTES = 64 * MIB
const MARKDOWN_RESTORE_MAX_BYTES = 10 * MIB
const OFFICE_PARSE_LIMIT_MS = 5000

/** For each office format the member of its ZIP archive that holds the main content. */
const PARTS = new Map<string | undefined, string>([
  ['docx', 'word/document.xml'],
  ['pptx', 'ppt/presentation.xml'],
  ['xlsx', 'xl/workbook.xml'],
])

/** What Windows cannot store; refused on every system. */
const UNSAFE_NAME =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
  /^$|[<>:"/\\|?*\u0000-\u001f]|[. ]$|^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i

export const isMarkdown = (extension: string) => formatOf(extension)?.kind === 'markdown'
export const isSupported = (extension: string) => formatOf(extension)?.cloud === true

/** The most that is downloaded or uploaded. */
export const maxBytesFor = (extension: string) =>
  isMarkdown(extension) ? MARKDOWN_MAX_BYTES : MAX_BYTES

export const restoreLimitFor = (extension: string) =>
  isMarkdown(extension) ? MARKDOWN_RESTORE_MAX_BYTES : OFFICE_RESTORE_MAX_BYTES

export function safeFileName(name: unknown): string {
  if (typeof name !== 'string' || name.length > 255 || UNSAFE_NAME.test(name))
    throw codedError('INVALID_FILE_NAME')
  return name
}

/** Throws the code of what is wrong with the bytes. */
export async function validOffice(
  bytes: Uint8Array,
  extension: string,
  limit = maxBytesFor(extension),
) {
  if (bytes.length === 0 || bytes.length > limit) throw codedError('FILE_TOO_LARGE')
  if (isMarkdown(extension)) {
    if (!isUtf8(bytes) || bytes.includes(0)) throw codedError('INVALID_TEXT_FILE')
    return
  }
  const isZip = bytes[0] === 0x50 && bytes[1] === 0x4b
  const mainPart = PARTS.get(formatOf(extension)?.name)
  if (!mainPart || !isZip) throw codedError('UNSUPPORTED_TYPE')
  const failure = await inspectInWorker(bytes, mainPart)
  if (failure) throw codedError(failure)
}

/** A hostile archive can exhaust the worker's time and memory, but not the client's. */
function inspectInWorker(bytes: Uint8Array, mainPart: string): Promise<string | undefined> {
  const worker = new Worker(path.join(__dirname, 'validate-office.worker.js'), {
    workerData: { bytes, mainPart },
    resourceLimits: { maxOldGenerationSizeMb: 64, maxYoungGenerationSizeMb: 16 },
  })
  const outcome = new Promise<string | undefined>(resolve => {
    const invalid = () => resolve('INVALID_OFFICE_FILE')
    worker.on('message', ({ ok }) => (ok ? resolve(undefined) : invalid()))
    worker.on('error', invalid).on('exit', code => code !== 0 && invalid())
  })
  return withTimeLimit(outcome, OFFICE_PARSE_LIMIT_MS, () => 'OFFICE_PARSE_TIMEOUT').finally(
    () => void worker.terminate(),
  )
}
