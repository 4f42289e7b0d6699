/**
 * For a process that runs foreign code. It ends with all that it has started when its client has gone, and when the code
 * takes too much time or memory. A thread of its own sees to that: whatever blocks this one blocks its timers too.
 */
import type { ChildProcess } from 'node:child_process'
import { subscribe } from 'node:diagnostics_channel'
import path from 'node:path'
import { Worker } from 'node:worker_threads'

/** What the guarding thread needs to know of a piece of work. */
export interface GuardedWork {
  /** Foreign code runs, so that the process's limits hold. */
  isForeign?: boolean
  /** A folder that must not stay when the process is ended. */
  leftover?: string
}

export type GuardMessage =
  { work: number; begins?: GuardedWork } | { child: number; hasEnded: boolean }

export function startGuard() {
  const script = path.join(path.dirname(process.argv[1]!), 'process-guard.worker.js')
  const guard = new Worker(script, { argv: process.argv.slice(2) })
  guard.unref()
  const tell = (message: GuardMessage) => guard.postMessage(message)
  const children = new Set<ChildProcess>()
  // Libraries start processes of their own and tell nobody.
  subscribe('child_process', message => {
    const { process: child } = message as { process: ChildProcess }
    child.once('spawn', () => {
      children.add(child)
      tell({ child: child.pid!, hasEnded: false })
    })
    child.once('exit', () => {
      children.delete(child)
      tell({ child: child.pid!, hasEnded: true })
    })
  })
  process.once('exit', () => {
    for (const child of children) child.kill('SIGKILL')
  })
  let last = 0

  return {
    /** Returns what to call when the work is done. */
    begin(begins: GuardedWork): () => void {
      const work = ++last
      tell({ work, begins })
      return () => tell({ work })
    },
  }
}
