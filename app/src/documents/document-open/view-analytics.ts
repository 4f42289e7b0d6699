/** Connects the parse, save and edit operations of one document view to an analytics outbox. */
import type { EventEmitter } from 'node:events'
import type { IpcMainEvent, WebContents } from 'electron'
import { isSameFrame, readFrameSnapshot, topFrame } from '../../lib/frames'
import { quietly } from '../../lib/quietly'
import { fieldsOf, isRecord } from '../../lib/values'
import type { DocumentAnalytics, Finisher } from './analytics'
import { DOCUMENT_OPERATION } from './page/channels'

/** An editor's main-process half emits this on the view's contents, and calls the operation's `finish` later. */
const HOST_OPERATION = 'orvo-document-operation'
const MAX_PENDING_PARSES = 32
const PARSE_ID = /^[\w-]{1,64}$/
const PARSE_RESULTS: unknown[] = ['success', 'partial', 'fail']

/** Each reason, with the error codes and names that mean it. */
const PARSE_FAILURES: Record<string, unknown[]> = {
  permission_denied: ['EACCES', 'EPERM'],
  not_found: ['ENOENT', 'MissingPDFException'],
  corrupted: ['InvalidPDFException'],
  encrypted: ['PasswordException'],
  too_large: ['tooLarge'],
  unsupported_parse: [],
  format_error: ['SyntaxError'],
  encoding_error: ['encoding'],
  type_mismatch: [],
  other: [],
}

/** Returns how to disconnect. */
export function attachDocumentAnalytics(
  contents: WebContents | undefined,
  analytics: DocumentAnalytics | undefined,
  editable: boolean,
): () => void {
  if (!contents || !analytics) return () => {}
  const { ledger, context } = analytics
  const events: EventEmitter = contents
  const parses = new Map<string, Finisher>()
  events.on(HOST_OPERATION, onHostOperation).on('ipc-message', onPageMessage)
  events.on('destroyed', detach)
  return detach

  function detach() {
    parses.clear()
    events.off(HOST_OPERATION, onHostOperation).off('ipc-message', onPageMessage)
    events.off('destroyed', detach)
  }

  function onHostOperation(operation: unknown) {
    if (!isRecord(operation)) return
    const { type } = operation
    if (type === 'parse' || type === 'save' || type === 'edit') operation.finish = begin(type)
  }

  function onPageMessage(event: IpcMainEvent, channel: string, message: unknown) {
    if (channel !== DOCUMENT_OPERATION.name) return
    if (!isSameFrame(readFrameSnapshot(event.senderFrame), topFrame(contents))) return
    const { type, id, result, reason } = fieldsOf(message)
    if (type === 'edit') return void begin('edit')
    if (typeof id !== 'string' || !PARSE_ID.test(id)) return
    if (type === 'parse-start' && !parses.has(id) && parses.size < MAX_PENDING_PARSES)
      parses.set(id, begin('parse'))
    if (type === 'parse-result' && PARSE_RESULTS.includes(result)) {
      parses.get(id)?.(result, parseFailure(reason))
      parses.delete(id)
    }
  }

  /** Starts measuring an operation. If that fails, the document's operation goes on all the same. */
  function begin(type: 'parse' | 'save' | 'edit'): Finisher {
    let finish: Finisher | undefined
    quietly(() => {
      const cycle = context()
      if (!cycle || (type !== 'parse' && !editable)) return
      if (type === 'edit') ledger.edit(cycle)
      else finish = ledger[type](cycle)
    })
    return (result, reason) => quietly(() => finish?.(result, parseFailure(reason)))
  }
}

function parseFailure(code: unknown): string {
  const known = Object.entries(PARSE_FAILURES).find(
    ([reason, codes]) => reason === code || codes.includes(code),
  )
  return known?.[0] ?? 'other'
}
