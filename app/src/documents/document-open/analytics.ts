/**
 * Measures how opening, parsing, editing and saving documents goes. The records hold neither content nor paths; they
 * wait in memory until the workspace page has reported and acknowledged them.
 */
import { randomUUID } from 'node:crypto'
import { quietly } from '../../lib/quietly'
import { fieldsOf } from '../../lib/values'
import { extensionOf, formatOf } from '../formats'

/**
 * When the page never acknowledges, the oldest records are dropped beyond this count.
 */
const MAX_PENDING_RECORDS = 2000
/**
 * Keys are system error codes or the app's own coded messages; whatever is not listed is reported
 * as "other".
 */
const OPEN_FAILURES = new Map<unknown, string>([
  ['ENOENT', 'not_found'],
  ['EACCES', 'permission_denied'],
  ['EPERM', 'permission_denied'],
  ['UNSUPPORTED_TYPE', 'unsupported_type'],
])

/** One open of one file. */
export interface AnalyticsCycle {
  /**
   * Joins the records of one open, and is the key by which repeated results and edits are
   * recognised.
   */
  file_open_id: string
  file_type: string
}

interface DocumentAnalyticsEvent {
  id: string
  fields: Record<string, string>
}

/** Only its first call with a known result counts. */
export type Finisher = (result: unknown, reason?: string) => void

/**
 * May be empty, so callers need not check whether a cycle exists: nothing is recorded then.
 */
type Context = AnalyticsCycle | null | undefined

export function createDocumentAnalytics(publish: () => void = () => {}) {
  // Keeps insertion order, which pending() and the dropping of the oldest record rely on.
  const records = new Map<string, DocumentAnalyticsEvent>()
  const opened = new Set<string>()
  const edited = new Set<string>()

  return {
    // Records nothing by itself. Opening the same path again gives a new id, so its first edit is
    // counted anew.
    cycle: (filePath: unknown): AnalyticsCycle => ({
      file_open_id: randomUUID(),
      file_type: fileType(filePath),
    }),

    start: (context: Context) => record('file_open_start', context),

    // The first outcome of a cycle wins: a failure told after a success is ignored, and so is the
    // reverse.
    opened(context: Context, failure?: string) {
      if (!isFirst(opened, context)) return
      const outcome = failure ? { result: 'fail', fail_reason: failure } : { result: 'success' }
      record('file_open_result', context, outcome)
    },

    edit(context: Context) {
      if (isFirst(edited, context)) record('file_edit_start', context)
    },

    parse(context: Context): Finisher {
      // The start and the result share this copy, so they carry the same parse_request_id even if
      // the view has moved on to another cycle before the parse ends. Two parses of one open stay
      // distinguishable.
      const parse = context && { ...context, parse_request_id: randomUUID() }
      record('file_parse_start', parse)
      return once(['success', 'partial', 'fail'], (result, reason) => {
        const failure = result === 'fail' && { fail_reason: reason || 'other' }
        record('file_parse_result', parse, { result, ...failure })
      })
    },

    save(context: Context): Finisher {
      // Copied now, so the result belongs to the document as it was when the save began.
      const save = context && { ...context }
      return once(['success', 'fail'], result => record('file_save_result', save, { result }))
    },

    pending: () => [...records.values()],

    // Comes from the page, hence the array check. An id that is unknown or already dropped has no
    // effect.
    ack(ids: unknown) {
      if (Array.isArray(ids)) for (const id of ids) records.delete(id)
    },
  }

  // Fields of `own` are spread last and would replace context fields of the same name.
  function record(name: string, context: Context, own: object = {}) {
    if (!context?.file_open_id) return
    const id = randomUUID()
    // "arrt" is how the statistics service spells it.
    records.set(id, { id, fields: { action: 'act', arrt: name, ...context, ...own } })
    // The first key is the oldest: adding record 2001 removes record 1. One deletion is enough, as
    // records are added one at a time.
    if (records.size > MAX_PENDING_RECORDS) records.delete(records.keys().next().value!)
    quietly(publish)
  }
}

export type AnalyticsLedger = ReturnType<typeof createDocumentAnalytics>

/** What a view gets: the outbox, and the cycle that is current whenever it asks. */
export interface DocumentAnalytics {
  ledger: AnalyticsLedger
  context: () => AnalyticsCycle | undefined
}

export function fileType(filePath: unknown): string {
  const format = typeof filePath === 'string' ? formatOf(extensionOf(filePath)) : undefined
  return format?.name ?? 'unknown'
}

export function openFailure(error: unknown): string {
  const { code, message } = fieldsOf(error)
  // The message is looked up only when there is no code, so an error whose message is
  // UNSUPPORTED_TYPE is still recognised.
  return OPEN_FAILURES.get(code || message) ?? 'other'
}

/**
 * Asking also marks the cycle as seen, so ask only when the record is written right after.
 */
function isFirst(seen: Set<string>, context: Context): boolean {
  if (!context || seen.has(context.file_open_id)) return false
  seen.add(context.file_open_id)
  return true
}

function once(results: unknown[], finish: Finisher): Finisher {
  let isFinished = false
  return (result, reason) => {
    // A result outside the list does not use up the finisher, so a valid one may still follow.
    if (isFinished || !results.includes(result)) return
    isFinished = true
    finish(result, reason)
  }
}
