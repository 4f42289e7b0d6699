/**
 * Notes which process is the core that a client uses. Any account can answer on the core's port, and can name any pid
 * there; this file only the user's own programs can write.
 */
import fs from 'node:fs'
import { writeJsonAtomic } from '../../lib/atomic-file'
import { fieldsOf, parseJson } from '../../lib/values'

/** A pid can be reused. Together with its start time it names exactly one process. */
export interface NotedProcess {
  pid: number
  startTime: string
}

export interface CoreRecord {
  core: NotedProcess
  client: NotedProcess
}

export function createCoreRecordFile(filePath: string) {
  return {
    read(): CoreRecord | undefined {
      try {
        const { core, client } = fieldsOf(parseJson(fs.readFileSync(filePath, 'utf8')))
        if (isNotedProcess(core) && isNotedProcess(client)) return { core, client }
      } catch {
        // No client has started a core yet.
      }
    },

    write(record: CoreRecord) {
      writeJsonAtomic(filePath, record)
    },
  }
}

function isNotedProcess(value: unknown): value is NotedProcess {
  const { pid, startTime } = fieldsOf(value)
  return Number.isInteger(pid) && typeof startTime === 'string'
}
