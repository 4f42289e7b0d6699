/**
 * The main-process half of the sheets editor. Each open and each save is done by a worker thread of its own, from the
 * file as it was opened, so one that crashes or runs out of memory takes nothing with it.
 */
import fs from 'node:fs'
import { Worker } from 'node:worker_threads'
import { codedError } from '../../app/src/lib/coded-error'
import { fieldsOf } from '../../app/src/lib/values'
import type { Backend, DocumentSource } from '../host/backend'
import { unreadable } from '../package/failure'
import type { Bytes } from '../package/zip'
import type { Job, Outcome } from './job'

const LIMITS = { maxOldGenerationSizeMb: 2048, maxYoungGenerationSizeMb: 96 }

export async function openSheets(
  { bytes: file, extension }: DocumentSource,
  sidecarPath: string,
  resourceLimits = LIMITS,
): Promise<Backend> {
  // Node.js refuses to load a script whose name ends in ".exe".
  const script = await fs.promises.readFile(sidecarPath, 'utf8')
  const workers = new Set<Worker>()
  let isDisposed = false

  // The workbook is read while the page loads.
  let firstReading: Promise<Bytes> | undefined = run({ file, extension })
  firstReading.catch(() => {}) // the page hears of it when it asks

  return {
    content() {
      const reading = firstReading ?? run({ file, extension })
      firstReading = undefined
      return reading
    },

    async serialize(draft) {
      if (!(draft instanceof Uint8Array)) throw new TypeError('the draft is not in bytes')
      return { bytes: await run({ file, extension, draft }) }
    },

    dispose() {
      isDisposed = true
      for (const worker of workers) void worker.terminate()
    },
  }

  async function run(job: Job): Promise<Bytes> {
    if (isDisposed) throw new Error('the workbook is closed')
    const worker = new Worker(script, { eval: true, workerData: job, resourceLimits })
    workers.add(worker)
    try {
      const outcome = await outcomeOf(worker)
      if ('bytes' in outcome) return outcome.bytes
      throw codedError(outcome.code, outcome.message)
    } finally {
      workers.delete(worker)
      void worker.terminate()
    }
  }
}

function outcomeOf(worker: Worker): Promise<Outcome> {
  return new Promise((resolve, reject) => {
    worker.on('message', resolve)
    worker.on('exit', () => reject(new Error('the sidecar ended early')))
    worker.on('error', error => {
      const isFull = fieldsOf(error).code === 'ERR_WORKER_OUT_OF_MEMORY'
      reject(isFull ? unreadable('too_large', 'the sidecar ran out of memory') : error)
    })
  })
}
