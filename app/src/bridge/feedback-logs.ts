/** Hands today's log to the page in one piece, for the user to attach to a feedback report. */
import fs from 'node:fs/promises'
import path from 'node:path'
import { buildDatedLogFileName, defaultLogRoot } from '../foundation/logging'
import { publicErrorCode } from '../lib/coded-error'
import { failure } from './app-commands'

/** Room for both log files of a day, each as large as the logger lets it grow. */
export const MAX_FEEDBACK_LOG_BYTES = 21 * 1024 * 1024

interface FeedbackLogOptions {
  now?: Date
  logRoot?: string
}

/** A log that is too large is refused, never cut short. */
export async function collectFeedbackLogs(options: FeedbackLogOptions = {}) {
  const { fileName, candidates } = resolveFeedbackLogPaths(options)
  try {
    const files = (await Promise.all(candidates.map(regularFile))).flat()
    if (!files.length) return failure('LOG_NOT_FOUND')
    const refusal = refuseSize(files.reduce((sum, { size }) => sum + size, 0))
    if (refusal) return refusal

    // The logger may have written or moved a file aside since the sizes were read.
    const joined = Buffer.concat(await Promise.all(files.map(file => fs.readFile(file.path))))
    const size = joined.length
    return (
      refuseSize(size) ?? {
        succ: true,
        fileName,
        mimeType: 'text/plain',
        size,
        dataBase64: joined.toString('base64'),
      }
    )
  } catch {
    return failure('LOG_READ_FAILED')
  }
}

/** The part of the day that the logger moved aside comes first. */
function resolveFeedbackLogPaths({ now, logRoot = defaultLogRoot() }: FeedbackLogOptions) {
  const current = path.join(logRoot, buildDatedLogFileName(now))
  const candidates = [current.replace(/\.log$/, '.old.log'), current]
  return { fileName: path.basename(current), candidates }
}

/** A link is skipped: through it the page could get any file. */
async function regularFile(filePath: string) {
  try {
    const stats = await fs.lstat(filePath)
    return stats.isFile() ? [{ path: filePath, size: stats.size }] : []
  } catch (error) {
    if (publicErrorCode(error, '') === 'ENOENT') return []
    throw error
  }
}

function refuseSize(size: number) {
  if (size === 0) return failure('LOG_EMPTY')
  if (size <= MAX_FEEDBACK_LOG_BYTES) return
  return { succ: false, error: { code: 'LOG_TOO_LARGE', maxBytes: MAX_FEEDBACK_LOG_BYTES } }
}
