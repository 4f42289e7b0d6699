/** The thread that ends a process which runs foreign code. It is told what begins and ends there. */
import fs from 'node:fs'
import net from 'node:net'
import { setTimeout as delay } from 'node:timers/promises'
import { parentPort } from 'node:worker_threads'
import { memoryOf } from '../../lib/process-memory'
import { killTreeById } from '../../lib/process-tree'
import type { GuardedWork, GuardMessage } from './process-guard'

/** What a render may take to stop its browsers and remove its files when the client has gone. */
const CLEANUP_MS = 3000
const LOOK_EVERY_MS = 1000
/** Native code, buffers and a compiler's own process come on top of the script's objects. */
const MEMORY_FACTOR = 1.5

const [limitMs, limitMib] = process.argv.slice(2).map(Number) as [number, number]
const running = new Map<number, GuardedWork>()
const children = new Set<number>()

parentPort!.on('message', (message: GuardMessage) => {
  if ('child' in message) {
    if (message.hasEnded) children.delete(message.child)
    else children.add(message.child)
    return
  }
  const { work, begins } = message
  if (!begins) return running.delete(work)
  running.set(work, begins)
  if (begins.isForeign) void watch(work)
})

// The process's standard input: the client writes nothing to it, and it closes when the client ends.
new net.Socket({ fd: 0 })
  .on('error', () => {})
  .on('close', () => {
    const hasFiles = [...running.values()].some(({ leftover }) => leftover)
    setTimeout(end, hasFiles ? CLEANUP_MS : 0)
  })
  .resume()

async function watch(work: number) {
  // The looks are counted: while the computer sleeps, the code doesn't run.
  let ranMs = 0
  for (await delay(LOOK_EVERY_MS); running.has(work); await delay(LOOK_EVERY_MS)) {
    ranMs += LOOK_EVERY_MS
    const bytes = process.memoryUsage.rss() + (await memoryOf([...children]))
    const isTooLarge = bytes > limitMib * MEMORY_FACTOR * 2 ** 20
    if (isTooLarge || ranMs > limitMs) end()
  }
}

function end() {
  for (const child of children) killTreeById(child)
  for (const { leftover } of running.values())
    if (leftover) fs.rmSync(leftover, { recursive: true, force: true, maxRetries: 10 })
  process.kill(process.pid, 'SIGKILL')
}
