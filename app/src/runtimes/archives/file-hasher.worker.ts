/** Computes the digest of one file, sends one answer and ends. */
import type { HashAnswer, HashRequest } from './file-hasher'

// Loaded with `require`, so that Node.js can also run this file uncompiled, as the unit tests do.
const { createHash }: typeof import('node:crypto') = require('node:crypto')
const fs: typeof import('node:fs') = require('node:fs')
const { parentPort }: typeof import('node:worker_threads') = require('node:worker_threads')

parentPort!.once('message', (request: HashRequest) => parentPort!.postMessage(digestOf(request)))

function digestOf({ file, algorithm }: HashRequest): HashAnswer {
  const hash = createHash(algorithm)
  // One buffer for all reads: a stream would leave tens of megabytes to the garbage collector.
  const buffer = Buffer.allocUnsafe(1024 * 1024)
  let descriptor: number | undefined
  try {
    descriptor = fs.openSync(file, 'r')
    for (;;) {
      const length = fs.readSync(descriptor, buffer)
      if (length === 0) return { ok: true, digest: hash.digest('hex') }
      hash.update(buffer.subarray(0, length))
    }
  } catch (error) {
    const { message, code } = error as NodeJS.ErrnoException
    return { ok: false, error: { message, code } }
  } finally {
    if (descriptor !== undefined) fs.closeSync(descriptor)
  }
}
