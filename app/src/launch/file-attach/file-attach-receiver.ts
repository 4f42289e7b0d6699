/** Runs in the bridge script: reads the files of each attach, hands them to the page once, and acknowledges them. */
import type { DeliveredFile, FileIntake, PageFileDelivery } from '../../bridge/page/file-delivery'
import { publicErrorCode } from '../../lib/coded-error'
import { createDeliveryInbox } from '../../lib/delivery-inbox'
import { type Fields, fieldsOf, textOf } from '../../lib/values'
import {
  FILE_ATTACH,
  FILE_UNAVAILABLE,
  type FileAttachMessage,
  type PagePort,
} from '../delivery/channels'
import { DIRECT_FILE_ATTACH_ACTION_KEY, normalizePayload } from './payload'

const RETRY_INTERVAL_MS = 250
/** The program that shares a file may still be writing it, or a virus scanner holds it. */
const REREAD_INTERVAL_MS = 1000
const MAX_READS = 3

interface Entry extends FileAttachMessage {
  failedReads: number
}

interface ReadFile {
  /** Its place among the entry's paths. */
  index: number
  record: DeliveredFile
}

/** The receiver lives as long as its document. */
export function installDesktopFileAttachPageBridge({
  port,
  delivery,
  onFileCreated,
}: FileIntake & { port: PagePort }) {
  let lastUnsupportedId = ''
  const report = (stage: string, deliveryId = '', error = '') =>
    port.tell(FILE_ATTACH.diagnostic, { stage, deliveryId, error })
  const take = createDeliveryInbox<Entry>({
    offer,
    acknowledge: (deliveryId, error) =>
      port.tell(FILE_ATTACH.completed, { deliveryId, ...(error && { error }) }),
    onReceived: ({ deliveryId }) => report('received', deliveryId),
    retryIntervalMs: RETRY_INTERVAL_MS,
  })

  port.subscribe(FILE_ATTACH.deliver, message => {
    const entry = readEntry(fieldsOf(message))
    if (entry) take(entry)
  })
  report('installed')

  async function offer(entry: Entry, complete: (error?: string) => void) {
    if (!delivery.isReady() || !isSupported(entry)) return
    // The report goes first: with the acknowledgement this page stops being the one that the main process listens to.
    const finish = (stage: string, error?: string) => {
      report(stage, entry.deliveryId, error)
      complete(error)
    }
    let files: ReadFile[]
    try {
      files = await readFiles(entry)
    } catch (error) {
      const isFinal =
        ++entry.failedReads >= MAX_READS || publicErrorCode(error, '') === 'NOT_A_FILE'
      if (isFinal) return void finish('file-open-failed', FILE_UNAVAILABLE)
      report('file-open-retry', entry.deliveryId, FILE_UNAVAILABLE)
      return REREAD_INTERVAL_MS
    }
    if (await handOver(entry, files))
      finish('callback-finished', files.length < entry.paths.length ? FILE_UNAVAILABLE : undefined)
  }

  /** An entry that the page cannot take waits for a reload that brings a newer page. */
  function isSupported(entry: Entry): boolean {
    const missing = missingCapability(entry, delivery)
    if (missing && entry.deliveryId !== lastUnsupportedId)
      report('callback-unavailable', entry.deliveryId, missing)
    lastUnsupportedId = missing ? entry.deliveryId : ''
    return !missing
  }

  /** Without a time limit: the page may wait for its user to sign in. */
  async function handOver(entry: Entry, files: ReadFile[]): Promise<boolean> {
    const { paths, types, failedReads, systemFileOpen, ...params } = entry
    const opened = systemFileOpen && {
      systemFileOpen: files.map(file => systemFileOpen[file.index]),
    }
    report('callback-start', entry.deliveryId)
    try {
      for (const { index, record } of files) onFileCreated(record, paths[index]!)
      const records = files.map(file => file.record)
      await delivery.deliver(records, { ...params, ...opened })
      return true
    } catch {
      report('callback-failed', entry.deliveryId, 'PAGE_CALLBACK_FAILED')
      return false
    }
  }
}

function readEntry(message: Fields): Entry | undefined {
  const { deliveryId, source, systemFileOpen, types, ...content } = message
  if (typeof deliveryId !== 'string' || !deliveryId) return
  try {
    const payload = normalizePayload(content)
    const entry = { ...payload, deliveryId, types: listOf(types).map(textOf), failedReads: 0 }
    if (source !== 'system-file-open') return { ...entry, source: 'external-cli' }
    const opened = listOf(systemFileOpen).map(item => ({
      fileOpenId: textOf(fieldsOf(item).fileOpenId),
    }))
    const isSound = opened.length === payload.paths.length && opened.every(item => item.fileOpenId)
    return { ...entry, source, ...(isSound && { systemFileOpen: opened }) }
  } catch {
    return // the main process has checked the payload, so this is no message of its queue
  }
}

function missingCapability(entry: Entry, page: PageFileDelivery): string | undefined {
  if (entry.actionKey === DIRECT_FILE_ATTACH_ACTION_KEY && !page.supportsDirectPayload())
    return 'DIRECT_PAYLOAD_UNSUPPORTED'
  if (entry.skills && !page.supportsSkills()) return 'SKILLS_UNSUPPORTED'
  if (entry.transmissionParams && !page.supportsTransmissionParams())
    return 'TRANSMISSION_PARAMS_UNSUPPORTED'
}

/** Rejects when a file can't be read. Documents that the system opened go on without such a file at the last try. */
async function readFiles({ paths, types, systemFileOpen, failedReads }: Entry) {
  // Late, since every page starts this script and few get a file.
  const { readFileRecord } = await import('./file-record.js')
  const reads = paths.map(
    async (file, index): Promise<ReadFile> => ({
      index,
      record: await readFileRecord(file, types[index] ?? ''),
    }),
  )
  if (!systemFileOpen) return Promise.all(reads)
  const outcomes = await Promise.allSettled(reads)
  const files = outcomes.flatMap(outcome => (outcome.status === 'fulfilled' ? outcome.value : []))
  const isEnough = failedReads >= MAX_READS - 1 && files.length > 0
  if (files.length < paths.length && !isEnough) throw new Error(FILE_UNAVAILABLE)
  return files
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}
