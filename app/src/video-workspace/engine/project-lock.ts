/** The lock of a video project: only one piece of work at a time may change it. */
import { AsyncLocalStorage } from 'node:async_hooks'
import fs from 'node:fs'
import path from 'node:path'
import { createSerialQueue, type SerialQueue } from '../../lib/serial-queue'
import { journalsIn } from './entry'

/** Runs the work while nothing else works on the project of this `.workbench` file. Without a path it just runs. */
export function withVideoEntry<Result>(
  filePath: string | undefined,
  work: () => Result | Promise<Result>,
): Promise<Result> {
  if (!filePath) return Promise.resolve().then(work)
  return withVideoProject(path.dirname(path.dirname(filePath)), work)
}

/** One piece of work inside the lock. */
interface Hold {
  workspace: string
  outer?: Hold
  finished: boolean
  /** What this work itself starts on the same project. */
  inner: SerialQueue
}

const queues = new Map<string, { queue: SerialQueue; waiting: number }>()
const holds = new AsyncLocalStorage<Hold>()

/**
 * Runs the work while nothing else works on the work folder's project. Work that runs already may call this again, and
 * so may whatever it has started, as long as it is unfinished; afterwards that waits like everybody else.
 */
export async function withVideoProject<Result>(
  folder: string,
  work: () => Result | Promise<Result>,
): Promise<Result> {
  const workspace = realPathOf(folder)
  const outer = holds.getStore()
  const holder = unfinished(outer, workspace)
  if (holder) return runIn(holder.inner, work)

  const entry = queues.get(workspace) ?? { queue: createSerialQueue(), waiting: 0 }
  queues.set(workspace, entry)
  entry.waiting++
  const release = () => {
    if (--entry.waiting === 0) queues.delete(workspace)
  }
  return runIn(
    entry.queue,
    async () => {
      await finishInterruptedWrite(workspace)
      return work()
    },
    release,
  )

  /** Returns the result at once, but keeps the lock until all that the work has started here has ended too. */
  function runIn(
    queue: SerialQueue,
    step: () => Result | Promise<Result>,
    done?: () => void,
  ): Promise<Result> {
    return new Promise((resolve, reject) => {
      queue.run(async () => {
        const hold: Hold = { workspace, outer, finished: false, inner: createSerialQueue() }
        try {
          resolve(await holds.run(hold, async () => step()))
        } catch (error) {
          reject(error)
        }
        hold.finished = true
        await hold.inner.whenIdle()
        done?.()
      })
    })
  }
}

/** At once, so that everybody waits in the order of the calls. */
function realPathOf(folder: string): string {
  try {
    return fs.realpathSync(folder)
  } catch {
    return path.resolve(folder) // the folder doesn't exist yet
  }
}

function unfinished(hold: Hold | undefined, workspace: string): Hold | undefined {
  for (; hold; hold = hold.outer) if (hold.workspace === workspace && !hold.finished) return hold
}

async function finishInterruptedWrite(workspace: string) {
  if (!journalsIn(workspace).length) return
  const { settleAll } = await import('./project/unfinished-writes.js')
  await settleAll(workspace)
}
