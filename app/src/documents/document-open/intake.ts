/** Turns the paths and links that the system hands over into deliveries. Files that are no documents become attachments. */
import path from 'node:path'
import {
  type DownloadOptions,
  MAX_DOCUMENT_DOWNLOAD_BYTES,
} from '../../launch/external-open/downloader'
import { isRemoteFileInput } from '../../launch/external-open/remote-file'
import { errorMessage, publicErrorCode } from '../../lib/coded-error'
import { createSerialQueue } from '../../lib/serial-queue'
import { withTimeLimit } from '../../lib/time-limit'
import { textOf } from '../../lib/values'
import { FORMATS } from '../formats'
import { type AnalyticsCycle, type AnalyticsLedger, openFailure } from './analytics'
import type { Announcer } from './announcer'
import { type DocumentEntries, type DocumentEntry, describeEntry } from './entries'
import type { DocumentDelivery } from './page/channels'

/** Files that are opened together in the Finder arrive as one event each. */
const DOCUMENT_BATCH_MS = 150
/** A server may take minutes to answer, or never do so. */
const INSPECTION_LIMIT_MS = 1500
const INPUT_ERRORS = ['UNSUPPORTED_TYPE', 'NOT_A_FILE', 'INVALID_FILE', 'FILE_TOO_LARGE']

export interface IntakeOptions {
  downloader?: { download: (url: string, options: DownloadOptions) => Promise<string> }
  onDownloadError?: (code: string, maxBytes: number) => unknown
  /** Awaited before a batch with documents is delivered. */
  onDocumentsOpened?: () => unknown
  /** Rejects when no page has taken the files. They belong to the login of the time `arrivedAt`. */
  onAttachmentsOpened?: (
    paths: string[],
    contexts: { fileOpenId: string }[],
    arrivedAt: number,
  ) => unknown
}

interface IntakeParts {
  analytics: AnalyticsLedger
  announcer: Announcer
  entries: DocumentEntries
}

/** What the system handed over, while the disk is asked about it. */
interface Arrival {
  input: unknown
  /** It belongs to the login of this time. */
  at: number
  cycle: AnalyticsCycle
  file: ReturnType<DocumentEntries['inspect']>
}

interface Attachment {
  realPath: string
  fileOpenId: string
}

export function createIntake(
  { analytics, announcer, entries }: IntakeParts,
  { downloader, onDownloadError, onDocumentsOpened, onAttachmentsOpened }: IntakeOptions,
) {
  /** What waits for the rest of its batch, with the time at which it came. */
  const batch = new Map<unknown, number>()
  const localIngests = createSerialQueue()
  const arriving = new Set<Promise<void>>()
  const downloads = new Set<Promise<unknown>>()
  const attachmentCycles = new Set<unknown>()
  const disposal = new AbortController()
  const { signal } = disposal
  let timer: NodeJS.Timeout | undefined
  let forgottenUntil = -Infinity

  return {
    flushBatch,
    whenIdle,
    hasLinks: () => downloads.size > 0 || [...batch.keys()].some(isRemoteFileInput),
    claimAttachmentAnalytics: (fileOpenId: unknown) => attachmentCycles.delete(fileOpenId),

    accept(inputs: readonly unknown[]) {
      if (signal.aborted) return
      for (const input of inputs) batch.set(input, performance.now())
      clearTimeout(timer)
      timer = setTimeout(flushBatch, DOCUMENT_BATCH_MS).unref()
    },

    /** What came no later than `time` is no longer delivered, even if it is on its way. */
    forgetUntil(time: number) {
      forgottenUntil = time
    },

    dispose() {
      disposal.abort()
      batch.clear()
      attachmentCycles.clear()
      return whenIdle()
    },
  }

  /** Waits for every local path so far whose disk answers in time, and for no download. */
  async function flushBatch(): Promise<void> {
    clearTimeout(timer)
    const inputs = [...batch]
    batch.clear()
    for (const [url, at] of inputs) {
      if (!isRemoteFileInput(url)) continue
      const running = download(url, at)
        .catch(() => {}) // only the error prompt can fail here
        .finally(() => downloads.delete(running))
      downloads.add(running)
    }
    const local = inputs.filter(([input]) => !isRemoteFileInput(input))
    const ingesting = ingestInTime(local.map(([input, at]) => inspect(input, at))).finally(() =>
      arriving.delete(ingesting),
    )
    arriving.add(ingesting)
    await Promise.all(arriving)
  }

  /** A file whose disk is slow holds up neither the others nor the client's start: it follows by itself. */
  async function ingestInTime(arrivals: Arrival[]) {
    const known = new Set<Arrival>()
    const ingestLocal = (arrivals: Arrival[]) =>
      localIngests.run(() => ingest(arrivals, !!onAttachmentsOpened))
    const inspections = arrivals.map(async arrival => {
      await arrival.file.catch(() => {}) // reported with the delivery
      known.add(arrival)
    })
    await withTimeLimit(Promise.all(inspections), INSPECTION_LIMIT_MS, () => undefined)
    for (const [index, arrival] of arrivals.entries())
      if (!known.has(arrival)) void inspections[index]!.then(() => ingestLocal([arrival]))
    await ingestLocal(arrivals.filter(arrival => known.has(arrival)))
  }

  function inspect(input: unknown, at: number): Arrival {
    const cycle = analytics.cycle(input)
    analytics.start(cycle)
    return { input, at, cycle, file: entries.inspect(input) }
  }

  async function whenIdle() {
    await flushBatch()
    while (downloads.size) await Promise.all(downloads)
  }

  async function download(url: string, at: number) {
    const maxBytes = MAX_DOCUMENT_DOWNLOAD_BYTES
    try {
      const copy = await downloader?.download(url, { maxBytes, formats: FORMATS, signal })
      if (!signal.aborted) await ingest([inspect(copy, at)], false)
    } catch (error) {
      if (!signal.aborted) await onDownloadError?.(errorMessage(error), maxBytes)
    }
  }

  /** Documents come first, so that the attachments find the compose box which the documents bring into view. */
  async function ingest(all: Arrival[], allowAttachment: boolean) {
    const arrivals = all.filter(({ at }) => at > forgottenUntil)
    if (signal.aborted || !arrivals.length) return
    const { documents, attachments, errors } = await registerAll(arrivals, allowAttachment)
    const files = documents.map(describeEntry)
    if (documents.length && !signal.aborted) await routeToWorkspace(documents)
    if (signal.aborted) return
    const arrivedAt = Math.max(...arrivals.map(({ at }) => at))
    if (files.length || errors.length) announcer.deliver({ files, errors }, arrivedAt)
    if (attachments.length) await handOn(attachments, arrivedAt)
  }

  async function registerAll(arrivals: Arrival[], allowAttachment: boolean) {
    const documents = new Set<DocumentEntry>()
    const attachments = new Map<string, Attachment>()
    const errors: DocumentDelivery['errors'] = []
    for (const { input, at, cycle, ...arrival } of arrivals) {
      try {
        const file = await arrival.file
        if (!file.kind && allowAttachment) {
          const { realPath } = file
          analytics.opened(cycle, 'unsupported_type')
          attachments.set(entries.pathKey(realPath), { realPath, fileOpenId: cycle.file_open_id })
        } else {
          const entry = entries.register(file, cycle, at)
          entry.systemOpenPending = true
          documents.add(entry)
        }
      } catch (error) {
        analytics.opened(cycle, openFailure(error))
        const code = INPUT_ERRORS.find(known => known === publicErrorCode(error, ''))
        errors.push({ name: path.basename(textOf(input)), code: code ?? 'FILE_UNAVAILABLE' })
      }
    }
    return { documents: [...documents], attachments: [...attachments.values()], errors }
  }

  async function routeToWorkspace(documents: DocumentEntry[]) {
    try {
      await onDocumentsOpened?.()
    } catch {
      for (const entry of documents) analytics.opened(entry.analytics, 'launch_error')
    }
  }

  async function handOn(attachments: Attachment[], arrivedAt: number) {
    const paths = attachments.map(({ realPath }) => realPath)
    const contexts = attachments.map(({ fileOpenId }) => ({ fileOpenId }))
    for (const { fileOpenId } of contexts) attachmentCycles.add(fileOpenId)
    try {
      await onAttachmentsOpened?.(paths, contexts, arrivedAt)
    } catch {
      const errors = paths.map(each => ({ name: path.basename(each), code: 'FILE_UNAVAILABLE' }))
      announcer.deliver({ files: [], errors }, arrivedAt)
    }
  }
}
