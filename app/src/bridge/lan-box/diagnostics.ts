/**
 * The relay's own log file. It tells a request that never reached the library from one where the library never
 * reached the gateway, also in an installed client, whose console nobody sees.
 */
import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'

const MAX_PENDING_DIAG_WRITES = 256

export type Diagnose = (message: string) => void

/** The returned function never waits for the disk and never fails. */
export function createDiagnostics(
  file = path.join(os.homedir(), '.orvodesk', 'lan-discovery.log'),
): Diagnose {
  let queue = Promise.resolve()
  let pending = 0

  return message => {
    console.log(`[lan-discovery] ${message}`)
    if (pending >= MAX_PENDING_DIAG_WRITES) return
    pending++
    queue = queue.then(() => append(`${new Date().toISOString()} ${message}\n`))
  }

  async function append(line: string) {
    try {
      await fs.mkdir(path.dirname(file), { recursive: true })
      await fs.appendFile(file, line)
    } catch {
      // The console has the line.
    }
    pending--
  }
}
