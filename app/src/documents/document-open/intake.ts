/** Turns the paths and links that the system hands over into deliveries. Files that are no documents become attachments. */
import path from 'node:path'
import {
  type DownloadOptions,
  MAX_DOCUMENT_DOWNLOAD_BYTES,
} from '../../launch/external-open/downloader'
import { isRemoteFileInput } from '../../launch/external-open/remote-file'
import { errorMessage, publicErrorCode } from '../../lib/coded-error'
import { createSerialQueue } from '../../lib/serial-queue'
import { textOf } from '../../lib/values'
import { type AnalyticsLedger, openFailure } from './analytics'
import type { Announcer } from './announcer'
import { type DocumentEntries, type DocumentEntry, describeEntry } from './entries'
import { FORMATS } from './formats'
import type { DocumentDelivery } from './page/channels'

/** Files that are opened together in the Finder arrive as one event each. */
const DOCUMENT_BATCH_MS = 150
const INPUT_ERRORS = ['UNSUPPORTED_TYPE', 'NOT_A_FILE', 'INVALID_FILE', 'FILE_TOO_LARGE']

export interface IntakeOptions {
  downloader?: { download: (url: string, options: DownloadOptions) => Promise<string> }
  onDownloadError?: (code: string, maxBytes: number) => unknown
  /** Awaited before a batch with documents is delivered. */
  onDocumentsOpened?: () => unknown
  /** Fails when the files were not taken. */
  onAttachmentsOpened?: (paths: string[], contexts: { fileOpenId: string }[]) => unknown
}

interface IntakeParts {
  analytics: AnalyticsLedger
  announcer: Announcer
  entries: DocumentEntries
}

interface Attachment {
  realPath: string
  fileOpenId: string
}

export function createIntake(
  { analytics, announcer, entries }: IntakeParts,
  { downloader, onDownloadError, onDocumentsOpened, onAttachmentsOpened }: IntakeOptions,
) {
  const batch = new Set<unknown>()
  const localIngests = createSerialQueue()
  const downloads = new Set<Promise<unknown>>()
  const attachmentCycles = new Set<unknown>()
  const disposal = new AbortController()
  const { signal } = disposal
  let timer: NodeJS.Timeout | undefined

  return {
    flushBatch,
    whenIdle,
    hasLinks: () => downloads.size > 0 || [...batch].some(isRemoteFileInput),
    claimAttachmentAnalytics: (fileOpenId: unknown) => attachmentCycles.delete(fileOpenId),

    accept(inputs: readonly unknown[]) {
      if (signal.aborted) return
      for (const input of inputs) batch.add(input)
      clearTimeout(timer)
      timer = setTimeout(flushBatch, DOCUMENT_BATCH_MS).unref()
    },

    dispose() {
      disposal.abort()
      batch.clear()
      attachmentCycles.clear()
      return whenIdle()
    },
  }

  /** Waits for every local path so far, and for no download. */
  function flushBatch(): Promise<void> {
    clearTimeout(timer)
    const inputs = [...batch]
    batch.clear()
    for (const url of inputs.filter(isRemoteFileInput)) {
      const running = download(url)
        .catch(() => {}) // only the error prompt can fail here
        .finally(() => downloads.delete(running))
      downloads.add(running)
    }
    const local = inputs.filter(input => !isRemoteFileInput(input))
    return localIngests.run(() => ingest(local, !!onAttachmentsOpened))
  }

  async function whenIdle() {
    await flushBatch()
    while (downloads.size) await Promise.all(downloads)
  }

  async function download(url: string) {
    const maxBytes = MAX_DOCUMENT_DOWNLOAD_BYTES
    try {
      const copy = await downloader?.download(url, { maxBytes, formats: FORMATS, signal })
      if (!signal.aborted) await ingest([copy], false)
    } catch (error) {
      if (!signal.aborted) await onDownloadError?.(errorMessage(error), maxBytes)
    }
  }

  /** Documents come first, so that the attachments find the compose box which the documents bring into view. */
  async function ingest(inputs: unknown[], allowAttachment: boolean) {
    const { documents, attachments, errors } = await registerAll(inputs, allowAttachment)
    const files = documents.map(describeEntry)
    if (documents.length && !signal.aborted) await routeToWorkspace(documents)
    if (signal.aborted) return
    if (files.length || errors.length) announcer.deliver({ files, errors })
    if (attachments.length) await handOn(attachments)
  }

  async function registerAll(inputs: unknown[], allowAttachment: boolean) {
    const documents = new Set<DocumentEntry>()
    const attachments = new Map<string, Attachment>()
    const errors: DocumentDelivery['errors'] = []
    for (const input of inputs) {
      const cycle = analytics.cycle(input)
      analytics.start(cycle)
      try {
        const file = await entries.inspect(input)
        if (!file.kind && allowAttachment) {
          const { realPath } = file
          analytics.opened(cycle, 'unsupported_type')
          attachments.set(entries.pathKey(realPath), { realPath, fileOpenId: cycle.file_open_id })
        } else {
          const entry = entries.register(file, cycle)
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

  async function handOn(attachments: Attachment[]) {
    const paths = attachments.map(({ realPath }) => realPath)
    const contexts = attachments.map(({ fileOpenId }) => ({ fileOpenId }))
    for (const { fileOpenId } of contexts) attachmentCycles.add(fileOpenId)
    try {
      await onAttachmentsOpened?.(paths, contexts)
    } catch {
      const errors = paths.map(each => ({ name: path.basename(each), code: 'FILE_UNAVAILABLE' }))
      announcer.deliver({ files: [], errors })
    }
  }
}
