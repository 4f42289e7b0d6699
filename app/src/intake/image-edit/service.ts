/** Keeps the images that other programs ask the client to edit, until a document page of the main window has taken them. */
import { randomUUID } from 'node:crypto'
import type { BrowserWindow } from 'electron'
import { documentRecipientFrames } from '../../documents/document-open/recipient-frames'
import type { DownloadOptions } from '../../launch/external-open/downloader'
import { isHttpsFileUrl } from '../../launch/external-open/remote-file'
import { publicErrorCode } from '../../lib/coded-error'
import { isSameFrame, sendToFrame } from '../../lib/frames'
import { createHold } from '../../lib/hold'
import type { Sender } from '../../lib/message-handlers'
import { createSerialQueue } from '../../lib/serial-queue'
import { CHANGED } from './channels'
import type { ImageEditIntent } from './launch-intent'
import { FORMATS, type ImageSnapshot, MAX_IMAGE_BYTES, takeSnapshot } from './snapshot'

const MAX_PENDING = 8
const RETENTION_MS = 600_000
const EXPIRY_SWEEP_MS = 30_000
const SNAPSHOT_CODES = [
  'INVALID_ARGUMENTS',
  'UNSUPPORTED_TYPE',
  'NOT_A_FILE',
  'IMAGE_TOO_LARGE',
  'FILE_CHANGED',
  'INVALID_IMAGE',
]

export interface ImageEditServiceOptions {
  downloader: { download(url: string, options: DownloadOptions): Promise<string> }
  /** Tells the user. The page hears nothing of a failed download. */
  onDownloadError: (code: string, maxBytes: number) => unknown
  now?: () => number
}

interface Delivery {
  deliveryId: string
  /** It belongs to the login of this time. */
  arrivedAt: number
  expires: number
  ready: boolean
  image?: ImageSnapshot
  error?: { code: string }
  /** The frame that has listed it last. */
  owner?: Sender
  isForgotten?: boolean
}

export type ImageEditService = ReturnType<typeof createImageEditService>

export function createImageEditService({
  downloader,
  onDownloadError,
  now = () => performance.now(),
}: ImageEditServiceOptions) {
  const held = new Map<string, Delivery>()
  /** Each of these has a place reserved. */
  const preparing = new Map<Delivery, Promise<void>>()
  const localSnapshots = createSerialQueue()
  const disposal = new AbortController()
  const { signal } = disposal
  const sweep = setInterval(dropExpired, EXPIRY_SWEEP_MS).unref()
  const { isHeld, holdFor } = createHold(notify)
  let attached: BrowserWindow | undefined
  let hasOpenedImage = false

  return {
    /** False when there is no room. With `waitForReady` the page sees the image only once that has settled. */
    accept(intent: ImageEditIntent, { waitForReady }: { waitForReady?: Promise<unknown> } = {}) {
      dropExpired()
      if (signal.aborted || held.size + preparing.size >= MAX_PENDING) return false
      const arrivedAt = now()
      const delivery: Delivery = {
        deliveryId: randomUUID(),
        arrivedAt,
        expires: arrivedAt + RETENTION_MS,
        ready: !waitForReady,
      }
      const reveal = () => {
        delivery.ready = true
        delivery.arrivedAt = now() // it belongs to the login that came with it
        if (held.has(delivery.deliveryId)) notify()
      }
      waitForReady?.then(reveal, reveal)
      preparing.set(
        delivery,
        prepare(delivery, intent).finally(() => preparing.delete(delivery)),
      )
      return true
    },

    /** Gives the page nothing until the given work is done, after which it may be another. */
    holdFor,

    /** Makes the caller the owner of all that it lists. */
    state(owner: Sender) {
      dropExpired()
      const visible = [...held.values()].filter(delivery => delivery.ready && !isHeld())
      for (const delivery of visible) delivery.owner = owner
      return visible.map(({ deliveryId, image, error }) =>
        image
          ? { deliveryId, image: { name: image.name, mime: image.mime, size: image.size } }
          : { deliveryId, error },
      )
    },

    /** Undefined unless the caller owns the delivery and it holds an image. */
    read(deliveryId: string, caller: Sender) {
      const image = ownedBy(caller, deliveryId)?.image
      return image && { bytes: image.bytes.toString('base64') }
    },

    acknowledge(deliveryId: string, caller: Sender, opened: boolean): boolean {
      const delivery = ownedBy(caller, deliveryId)
      if (opened && delivery?.image) hasOpenedImage = true
      return !!delivery && held.delete(deliveryId)
    },

    /** Drops the images that came no later than `time`. Returns whether there were any. */
    forgetUntil(time: number): boolean {
      const old = [...preparing.keys(), ...held.values()].filter(
        ({ arrivedAt, ready, isForgotten }) => ready && !isForgotten && arrivedAt <= time,
      )
      for (const delivery of old) {
        delivery.isForgotten = true
        held.delete(delivery.deliveryId)
      }
      return old.length > 0
    },

    /** Stays true once an image has been opened: the page never says when its editor closes. */
    hasImages() {
      dropExpired()
      return hasOpenedImage || held.size + preparing.size > 0
    },

    attachWindow(window: BrowserWindow) {
      attached = window
      window.webContents.on('did-frame-finish-load', notify)
      notify()
    },

    whenIdle,

    dispose() {
      disposal.abort()
      clearInterval(sweep)
      held.clear()
      attached = undefined
      return whenIdle()
    },
  }

  /** A download runs beside everything else, so that a slow one holds no local image back. */
  async function prepare(delivery: Delivery, intent: ImageEditIntent) {
    const source = intent.ok ? intent.path : '' // which the snapshot refuses as INVALID_ARGUMENTS
    if (!isHttpsFileUrl(source)) return localSnapshots.run(() => hold(delivery, source))
    const copy = await download(source).catch(() => undefined) // only the message box has failed
    if (copy) await hold(delivery, copy)
  }

  async function download(url: string): Promise<string | undefined> {
    try {
      return await downloader.download(url, { maxBytes: MAX_IMAGE_BYTES, formats: FORMATS, signal })
    } catch (error) {
      if (!signal.aborted)
        await onDownloadError(publicErrorCode(error, 'DOWNLOAD_FAILED'), MAX_IMAGE_BYTES)
    }
  }

  async function hold(delivery: Delivery, filePath: string) {
    if (signal.aborted) return
    try {
      delivery.image = await takeSnapshot(filePath)
    } catch (error) {
      const code = publicErrorCode(error, '')
      delivery.error = { code: SNAPSHOT_CODES.includes(code) ? code : 'FILE_UNAVAILABLE' }
    }
    if (signal.aborted || delivery.isForgotten) return
    held.set(delivery.deliveryId, delivery)
    notify()
  }

  function ownedBy(caller: Sender, deliveryId: string): Delivery | undefined {
    dropExpired()
    const delivery = held.get(deliveryId)
    const owner = delivery?.owner
    const isOwner =
      owner?.contents === caller.contents &&
      isSameFrame(owner, caller) &&
      new URL(owner.url).origin === new URL(caller.url).origin
    return isOwner ? delivery : undefined
  }

  function notify() {
    if (!attached || attached.isDestroyed()) return
    for (const frame of documentRecipientFrames(attached.webContents))
      sendToFrame(frame, CHANGED, undefined)
  }

  function dropExpired() {
    for (const [id, { expires }] of held) if (expires <= now()) held.delete(id)
  }

  async function whenIdle() {
    await Promise.all(preparing.values())
  }
}
