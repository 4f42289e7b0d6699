/** macOS announces no clipboard changes. The monitor polls the change count, and reads the image only when it has moved. */
import { OK, type Result, refusal } from '../records'
import { createPasteboardSequenceReader } from '../system/mac-readers'
import {
  type ClipboardMonitorOptions,
  createImageGate,
  withClipboardImage,
} from './clipboard-image'
import { type ClipboardImage, isPixelSize } from './image-store'

const PASTEBOARD_POLL_MS = 500
/** Decoded, an image of this size takes 256 MiB. */
const MAX_PIXELS = 64 * 1024 * 1024

export interface MacClipboardOptions extends ClipboardMonitorOptions {
  createSequenceReader?: () => () => number
}

/** One stretch of listening, from a start or the end of a pause. */
interface Watch {
  readCount: () => number
  lastCount: number
  isReading: boolean
  timer: NodeJS.Timeout
}

export function createMacImageClipboardMonitor(options: MacClipboardOptions) {
  const { clipboard, onStatus, createSequenceReader = createPasteboardSequenceReader } = options
  let offer = createImageGate(options)
  let watch: Watch | undefined
  let isStarted = false
  let isPaused = false
  let isDisposed = false

  return {
    start(): Result {
      if (isDisposed) return refusal('UNAVAILABLE')
      if (isStarted) return OK
      isStarted = true
      return isPaused ? OK : listen()
    },

    stop,

    setPaused(paused: boolean) {
      if (isDisposed || paused === isPaused) return
      isPaused = paused
      if (!isStarted) return
      if (!paused) return void listen()
      endWatch()
      onStatus('PAUSED')
    },

    dispose() {
      stop()
      isDisposed = true
    },
  }

  /** What was copied before this moment is never read. */
  function listen(): Result {
    try {
      const readCount = createSequenceReader()
      const lastCount = readCount()
      const timer = setInterval(tick, PASTEBOARD_POLL_MS).unref()
      watch = { readCount, lastCount, isReading: false, timer }
    } catch {
      stop()
      onStatus('UNAVAILABLE')
      return refusal('UNAVAILABLE')
    }
    onStatus('LISTENING')
    return OK
  }

  function stop() {
    isStarted = false
    endWatch()
    offer = createImageGate(options)
    onStatus('DISABLED')
  }

  function endWatch() {
    clearInterval(watch?.timer)
    watch = undefined
  }

  async function tick() {
    const mine = watch
    if (!mine || mine.isReading) return
    mine.isReading = true
    try {
      const count = mine.readCount()
      if (count === mine.lastCount) return
      await withClipboardImage(clipboard, image => {
        // When the count has moved during the read, the next tick reads again.
        if (watch !== mine || mine.readCount() !== count) return
        mine.lastCount = count
        if (image.bytes.length && !fitsInMemory(image)) onStatus('TOO_LARGE')
        else offer(image)
      })
    } catch {
      if (watch === mine) onStatus('UNAVAILABLE')
    } finally {
      mine.isReading = false
    }
  }
}

function fitsInMemory({ width, height }: ClipboardImage): boolean {
  return isPixelSize(width, height) && width * height <= MAX_PIXELS
}
