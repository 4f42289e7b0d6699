/** Keeps a profile's task cards in its `status.json`, for the next time that its account signs in. */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { Log } from '../../floating-ball/contracts'
import { createSerialQueue } from '../../lib/serial-queue'
import { parseJson } from '../../lib/values'

export function createStatusFile(petRoot: string, log: Log) {
  const statusWrites = createSerialQueue()
  const fileOf = (profileKey: string) => path.join(petRoot, profileKey, 'status.json')

  return {
    whenWritten: statusWrites.whenIdle,

    write(profileKey: string, snapshot: unknown) {
      const text = JSON.stringify(snapshot)
      statusWrites
        .run(() => replaceFile(fileOf(profileKey), text))
        .catch(() => log('pet status persistence unavailable'))
    },

    /** Synchronous, so that no status that arrives meanwhile is overwritten by the stored one. */
    read(profileKey: string): unknown {
      try {
        return parseJson(fs.readFileSync(fileOf(profileKey), 'utf8'))
      } catch {
        return undefined // the account starts without cards
      }
    },
  }
}

/** Neither flushed nor on the main thread: a running task changes its card many times a second. */
async function replaceFile(filePath: string, text: string) {
  const folder = path.dirname(filePath)
  const temporary = path.join(folder, `status.${randomUUID()}.tmp`)
  await fs.promises.mkdir(folder, { recursive: true })
  try {
    await fs.promises.writeFile(temporary, text, { mode: 0o600 })
    await fs.promises.rename(temporary, filePath)
  } finally {
    await fs.promises.rm(temporary, { force: true })
  }
}
