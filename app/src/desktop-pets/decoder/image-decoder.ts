/**
 * Decodes sprite sheets, one at a time. Electron's `nativeImage` reads PNG; a WebP goes through a
 * hidden page, which stays open for the next one.
 */
import type Electron from 'electron'
import { steadyNow } from '../../lib/clock'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { quietly } from '../../lib/quietly'
import { createSerialQueue } from '../../lib/serial-queue'
import { withTimeLimit } from '../../lib/time-limit'
import { validateImageHeader } from '../package/image-header'
import { type DecoderWindow, openDecoderWindow } from './decoder-window'

const INITIALIZE_TIMEOUT_MS = 60_000
const DECODE_TIMEOUT_MS = 5000
/**
 * Counts the first try, so there is one retry.
 */
const MAX_ATTEMPTS = 2
/**
 * Failures of the window or of loading, which a fresh window may cure. Other codes, such as
 * INVALID_IMAGE, end the decode at the first attempt.
 */
const RETRYABLE = [
  'DECODE_INIT_TIMEOUT',
  'DECODE_TIMEOUT',
  'DECODE_WINDOW_CLOSED',
  'DECODE_RENDERER_GONE',
  'ERR_FAILED',
  'ERR_ABORTED',
]

/** A cold start of the window never eats into the time for the image. */
const STAGES = {
  initialize: { limitMs: INITIALIZE_TIMEOUT_MS, timeoutCode: 'DECODE_INIT_TIMEOUT' },
  image: { limitMs: DECODE_TIMEOUT_MS, timeoutCode: 'DECODE_TIMEOUT' },
}

export interface PetImageDecoderOptions {
  electron: Pick<typeof Electron, 'nativeImage' | 'BrowserWindow'>
  log?: (line: string) => void
}

/**
 * The generation is the one current when decode was called; a reset since then makes the request
 * unwanted.
 */
interface Request {
  id: number
  bytes: Buffer
  generation: number
}

export type PetImageDecoder = ReturnType<typeof createPetImageDecoder>

export function createPetImageDecoder({ electron, log }: PetImageDecoderOptions) {
  const queue = createSerialQueue()
  // Outlives a request, so that the next WebP finds a loaded page. A destroyed window stays here
  // until isUsable turns it down and another replaces it.
  let active: DecoderWindow | undefined
  let generation = 0
  let requestCount = 0
  let disposed = false

  return {
    decode(bytes: Buffer): Promise<Electron.NativeImage> {
      const request = { id: ++requestCount, bytes, generation }
      const queuedAt = steadyNow()
      return queue.run(() => {
        report(request, `stage=queue duration_ms=${steadyNow() - queuedAt}`)
        // The request may have been reset while it waited in the queue.
        checkWanted(request)
        validateImageHeader(bytes)
        // nativeImage doesn't throw on a format it can't read but gives an empty image, which is
        // the sign to use the page.
        const image = electron.nativeImage.createFromBuffer(bytes)
        return image.isEmpty() ? decodeWithRetry(request) : image
      })
    },

    reset,

    dispose() {
      // A reset alone would not stop later requests, as they carry the new generation.
      disposed = true
      reset()
    },
  }

  /** Fails every queued and running decode with `DISABLED`. */
  function reset() {
    // Queued requests meet the new number when their turn comes; the running one is woken by the
    // loss of its window, and then finds itself unwanted instead of retrying.
    generation++
    active?.destroy('DISABLED')
  }

  async function decodeWithRetry(request: Request) {
    // Has no end condition: each pass returns, throws or goes on to the next attempt.
    for (let attempt = 1; ; attempt++) {
      try {
        return await decodeInPage(request, attempt)
      } catch (error) {
        const code = publicErrorCode(error, 'INVALID_IMAGE')
        // The page may still be busy with the failed image, so it is given up after every failure,
        // even one that isn't retried.
        active?.destroy(code)
        checkWanted(request)
        // A DECODE_TIMEOUT on attempt 1 leads to attempt 2; the same code on attempt 2 is thrown
        // to the caller.
        if (attempt === MAX_ATTEMPTS || !RETRYABLE.includes(code)) throw error
        report(request, `attempt=${attempt} stage=retry code=${code}`)
      }
    }
  }

  async function decodeInPage(request: Request, attempt: number) {
    if (!active?.isUsable()) {
      // Stored before it has loaded, so that a reset can destroy it during the load.
      active = openDecoderWindow(electron.BrowserWindow)
      await runStage('initialize', request, attempt, active.load())
      checkWanted(request)
    }
    const dataUrl = await runStage('image', request, attempt, active.decode(request.bytes))
    checkWanted(request)
    const image = electron.nativeImage.createFromDataURL(dataUrl)
    if (image.isEmpty()) throw codedError('INVALID_IMAGE')
    return image
  }

  // The work has already begun when it is passed in, and a timeout only stops the waiting. Ending
  // the work is left to decodeWithRetry, which destroys the window.
  async function runStage<Value>(
    stage: keyof typeof STAGES,
    request: Request,
    attempt: number,
    work: Promise<Value>,
  ): Promise<Value> {
    const { limitMs, timeoutCode } = STAGES[stage]
    const startedAt = steadyNow()
    const tell = (outcome: string) =>
      report(request, `attempt=${attempt} stage=${stage} outcome=${outcome}`)
    tell('start')
    try {
      const value = await withTimeLimit(work, limitMs, () =>
        Promise.reject(codedError(timeoutCode)),
      )
      tell(`success duration_ms=${steadyNow() - startedAt}`)
      return value
    } catch (error) {
      // This code is for the log alone; the error itself goes on unchanged, so that
      // decodeWithRetry can judge it.
      const code = publicErrorCode(error, (error instanceof Error && error.name) || 'UNKNOWN')
      tell(`failed code=${code} duration_ms=${steadyNow() - startedAt}`)
      throw error
    }
  }

  function checkWanted(request: Request) {
    if (disposed || request.generation !== generation) throw codedError('DISABLED')
  }

  function report({ id }: Request, pairs: string) {
    quietly(() => log?.(`pet_decode request_id=${id} ${pairs}`))
  }
}
