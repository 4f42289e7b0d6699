/** Writes the output of a process that exits right afterwards. What Node.js's streams still held then would be lost. */
import fs from 'node:fs'
import { pause } from './atomic-file'
import { codedError, publicErrorCode } from './coded-error'

const FULL_PIPE_LIMIT_MS = 5000

/** Throws the code when the descriptor takes nothing. A full pipe gets some time to drain. */
export function writeAllSync(descriptor: number, text: string, failureCode: string) {
  const bytes = Buffer.from(text)
  const deadline = performance.now() + FULL_PIPE_LIMIT_MS
  for (let offset = 0; offset < bytes.length; ) {
    try {
      const written = fs.writeSync(descriptor, bytes, offset)
      if (written === 0) throw codedError(failureCode)
      offset += written
    } catch (error) {
      if (publicErrorCode(error, '') !== 'EAGAIN' || performance.now() > deadline) throw error
      pause(5)
    }
  }
}
