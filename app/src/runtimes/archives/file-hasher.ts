/** Digests of large files: on worker threads, a few at a time, and abandoned at once at the quit. */
import os from 'node:os'
import path from 'node:path'
import { Worker } from 'node:worker_threads'
import { codedError } from '../../lib/coded-error'
import { lazy } from '../../lib/lazy'
import { createLimitedQueue, type LimitedQueue } from '../../lib/limited-queue'

/** More readers than this only fight over the disk. */
const MAX_HASH_CONCURRENCY = 4
const WORKER_SCRIPT = path.join(__dirname, `file-hasher.worker${path.extname(__filename)}`)

export interface HashRequest {
  file: string
  algorithm: string
}

export type HashAnswer =
  { ok: true; digest: string } | { ok: false; error: { message?: string; code?: string } }

interface HashOptions {
  signal?: AbortSignal
  limiter?: LimitedQueue
}

const sharedLimiter = lazy(() => createHashLimiter(defaultHashConcurrency()))

export function md5File(file: string, options?: HashOptions): Promise<string> {
  return hashFileInWorker(file, 'md5', options)
}

/** The digest in lower-case hexadecimal. */
export function hashFileInWorker(
  file: string,
  algorithm = 'md5',
  { signal, limiter = sharedLimiter() }: HashOptions = {},
): Promise<string> {
  return limiter.run(() => runWorker({ file: path.resolve(file), algorithm }, signal))
}

export const createHashLimiter = (limit: number) => createLimitedQueue(Math.max(1, limit))

/** Leaves one processor to the user interface. */
export function defaultHashConcurrency(cpuCount = os.availableParallelism()): number {
  const cores = Number.isInteger(cpuCount) && cpuCount > 0 ? cpuCount : 1
  return Math.max(1, Math.min(MAX_HASH_CONCURRENCY, cores - 1))
}

async function runWorker(request: HashRequest, signal?: AbortSignal): Promise<string> {
  if (signal?.aborted) throw abortFailure(signal)
  const worker = new Worker(WORKER_SCRIPT)
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  const onAbort = () => {
    void worker.terminate()
    reject(abortFailure(signal!))
  }
  worker
    .once('message', (answer: HashAnswer) => {
      if (answer.ok) return resolve(answer.digest)
      const { message, code } = answer.error
      reject(Object.assign(new Error(message || 'file hash worker failed'), { code }))
    })
    .on('error', reject)
    .once('exit', code => reject(new Error(`file hash worker exited with code ${code}`)))
    .postMessage(request)
  signal?.addEventListener('abort', onAbort)
  return promise.finally(() => signal?.removeEventListener('abort', onAbort))
}

function abortFailure({ reason }: AbortSignal): Error {
  return reason instanceof Error ? reason : codedError('FILE_HASH_ABORTED', 'file hash was aborted')
}
