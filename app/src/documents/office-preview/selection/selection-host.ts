/**
 * The main-process half of the selection assistant. It installs the toolbar in a document's page and hands the chosen
 * action, with the selection, to the page that owns the view. It never changes the document.
 */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import {
  isSameFrame,
  readFrameSnapshot,
  runInFrame,
  sendToFrame,
  topFrame,
} from '../../../lib/frames'
import type { MessageHandlers, Sender } from '../../../lib/message-handlers'
import { pageScript } from '../../../lib/page-script'
import { quietly } from '../../../lib/quietly'
import { type Fields, fieldsOf, textOf } from '../../../lib/values'
import { extensionOf, formatOf } from '../../formats'
import type { OfficeSelectionEvent, Theme } from '../channels'
import type { OfficeViewRecord, SelectionHost } from '../contracts'
import { SELECTION_CANCEL, SELECTION_STATE, SELECTION_SUBMIT } from './channels'
import type { SelectionConfig, SelectionStateMessage, SubmitAnswer } from './records'
import { isText, normalizeSelectionConfig } from './selection-config'
import { createSelectionImages, decodeSelectionImage } from './selection-image'
import {
  type Choice,
  describeSelection,
  MAX_SELECTION_ID,
  readChoice,
  readSnapshot,
} from './selection-request'

/**
 * complete accepts these outcomes from the owner. With another word it returns false and the
 * request stays pending.
 */
const STATUSES = ['unavailable', 'done', 'sent', 'failed', 'cancelled', 'busy']
/** Encoding a large picture takes seconds; a page that hangs must not keep the request pending for ever. */
const SNAPSHOT_DEADLINE_MS = 30_000
/**
 * The same answer stands for every refusal, so the page does not learn which check failed.
 */
const REFUSED = { succ: false }

interface SelectionHostOptions {
  handlers: Pick<MessageHandlers, 'answer'>
  images?: ReturnType<typeof createSelectionImages>
  installScript?: (config: SelectionConfig) => string
}

/**
 * What the host keeps for one view, from attach to detach. The fields change in place, so a submit
 * that is waiting sees what the other calls did meanwhile.
 */
interface Entry {
  record: OfficeViewRecord
  /** Which of the owner's menus applies. */
  extension: string
  /**
   * Goes into analytics events only. Decisions about what is allowed use `extension`, the name of
   * the format.
   */
  fileType: string
  /**
   * Undefined until a valid configuration arrives, and again after an invalid one. Without it,
   * install and sync do nothing and submit refuses.
   */
  config?: SelectionConfig
  /** The id of the one request in progress. */
  pending?: string
  /**
   * Set before the script has run, so it also covers an installation under way.
   */
  isInstalled: boolean
}

export function createSelectionHost({
  handlers,
  images = createSelectionImages(),
  installScript = config =>
    pageScript(path.join(__dirname, 'page', 'selection-renderer.page.js'), config),
}: SelectionHostOptions): SelectionHost {
  const entries = new Map<string, Entry>()
  // Both channels serve all views. The entry comes from the sender, not from the payload, so a
  // page can act on its own view only.
  handlers.answer(SELECTION_SUBMIT, entryOf, REFUSED, submit)
  handlers.answer(SELECTION_CANCEL, entryOf, REFUSED, (requestId, entry) => ({
    succ: cancel(entry, textOf(requestId)),
  }))

  return {
    attach(record, filePath) {
      const fileType = extensionOf(filePath)
      const extension = formatOf(fileType)?.name
      // A view of an unknown format gets no entry, and configure returns false for it.
      if (!extension) return
      entries.set(record.viewId, { record, extension, fileType, isInstalled: false })
    },

    ready(viewId) {
      const entry = entries.get(viewId)
      if (entry) entry.isInstalled = false // a page that was loaded again has lost its toolbar
      return install(viewId)
    },
    configure,

    sync(viewId, theme) {
      const entry = entries.get(viewId)
      if (!entry?.config) return
      const config = { ...entry.config, theme, active: isActive(entry) }
      // Stored as well as sent, so that an installation after a reload starts with the current
      // theme.
      entry.config = config
      // A request does not survive the view being hidden or played back.
      if (!config.active) cancel(entry)
      tellToolbar(entry, { type: 'configure', config })
    },

    complete(viewId, input) {
      const entry = entries.get(viewId)
      const { requestId, status } = fieldsOf(input)
      // finish clears the pending id, so a repeated or late completion gets false and cannot end a
      // newer request.
      if (!entry?.pending || entry.pending !== requestId) return false
      if (!STATUSES.includes(textOf(status))) return false
      finish(entry, entry.pending, textOf(status))
      return true
    },

    detach(viewId) {
      const entry = entries.get(viewId)
      // Must come before the delete, while the entry can still tell the owner of the cancelled
      // request.
      if (entry) cancel(entry)
      entries.delete(viewId)
    },
  }

  function entryOf(sender: Sender): Entry | null {
    const entry = [...entries.values()].find(({ record }) => record.page === sender.contents)
    // Only the page's top frame is answered. A frame embedded in the document gets null, although
    // it shares the page.
    return entry && isSameFrame(topFrame(sender.contents), sender) ? entry : null
  }

  // Returns whether a configuration is now in force. Input that does not pass normalization takes
  // the earlier one away.
  function configure(viewId: string, input: unknown, theme: Theme): boolean {
    const entry = entries.get(viewId)
    if (!entry) return false
    const { extension, record, config: previous } = entry
    const view = { extension, kind: record.kind, theme, active: isActive(entry) }
    const config = normalizeSelectionConfig(input, view)
    // Only a login that is newly required needs a cancel: while it was required before, submit let
    // no request start.
    if (!config || (config.requiresLogin && !previous?.requiresLogin)) cancel(entry)
    entry.config = config
    // An installed toolbar is emptied, not removed: it gets no actions and becomes inactive, but
    // keeps its last labels.
    const empty = { actions: [], labels: previous?.labels ?? {}, active: false, theme }
    // The first configuration travels inside the script, later ones as messages to the toolbar it
    // left in the page.
    if (config && !entry.isInstalled) install(viewId)
    else tellToolbar(entry, { type: 'configure', config: config ?? empty })
    return !!config
  }

  async function install(viewId: string) {
    const entry = entries.get(viewId)
    if (!entry?.config || entry.isInstalled || !isAlive(entry)) return
    // Set before the wait, so that a second configure during the installation does not run the
    // script twice.
    entry.isInstalled = true
    try {
      await entry.record.page.executeJavaScript(installScript(entry.config), true)
    } catch {
      entry.isInstalled = false // the next configuration tries again
    }
  }

  // Serves three kinds of message from the toolbar: a wish to log in, a note that it was opened,
  // and a chosen action. Only the last reserves `pending` and takes a snapshot.
  async function submit(payload: unknown, entry: Entry): Promise<SubmitAnswer> {
    const input = fieldsOf(payload)
    const { config } = entry
    if (!config || entry.pending || !isAlive(entry) || !isActive(entry)) return REFUSED
    // The owner hears of the login here, but the click itself is refused and not kept for later.
    if (config.requiresLogin) tellOwner(entry, { type: 'login', ...idsOf(entry) })
    if (config.requiresLogin || input.requestLogin === true) return REFUSED
    if (input.opened === true) return { succ: noteOpened(entry, input) }
    const choice = readChoice(input, config.actions)
    if (!choice) return REFUSED

    // Reserved before the first wait, so that a second click starts no second request.
    const requestId = randomUUID()
    entry.pending = requestId
    // Asked again after the waits. Comparing ids matters because a cancel and a new click may have
    // put another request in `pending`.
    const isWanted = () => entry.pending === requestId && isAlive(entry) && isActive(entry)
    // A deadline, a malformed sheet selection and a failed write of the picture all end as a plain
    // refusal.
    const taken = await takeSelection(entry, choice.selectionId, isWanted).catch(() => undefined)
    if (!taken || !isWanted()) {
      // Only its own reservation is released, as a newer request may hold `pending` by now.
      if (entry.pending === requestId) entry.pending = undefined
      // Nobody received the path of a saved picture, so its file goes at once.
      await taken?.remove?.()
      return REFUSED
    }
    handOver(entry, requestId, choice, taken.selection)
    return { succ: true, requestId }
  }

  async function takeSelection(entry: Entry, selectionId: string, isWanted: () => boolean) {
    const frame = topFrame(entry.record.page)
    // JSON.stringify turns the id into a string literal, whatever quotes it contains. Without the
    // controller in the page the result is undefined, which ends in a refusal.
    const code = `window.orvoOfficeSelectionController?.snapshot(${JSON.stringify(selectionId)})`
    const answer = frame && (await runInFrame(frame, code, { deadlineMs: SNAPSHOT_DEADLINE_MS }))
    const snapshot = readSnapshot(answer, selectionId)
    if (!snapshot || !isWanted()) return
    if (snapshot.type !== 'image') return { selection: describeSelection(snapshot) }

    // A function, because the configuration can change while the file is being written. It is
    // asked before the decoding and after the saving.
    const allowsPictures = () => entry.extension === 'docx' && entry.config?.supportsImageSelection
    const picture = allowsPictures() && decodeSelectionImage(fieldsOf(answer).image)
    if (!picture) return
    const { image, remove } = await images.saveSelectionImage(picture)
    if (allowsPictures())
      return { selection: { ...describeSelection(snapshot, picture), image }, remove }
    await remove()
  }
}

/**
 * Index and label must fit the first action of the current menu. True means that the note was
 * valid, even if analytics are off and nothing is reported.
 */
function noteOpened(entry: Entry, { selectionId, index, label }: Fields): boolean {
  if (!selectionId || !isText(selectionId, MAX_SELECTION_ID)) return false
  if (index !== 0 || label !== entry.config?.actions[0]?.label) return false
  report(entry, { eventId: randomUUID(), phase: 'open', actionIndex: 0, actionLabel: label })
  return true
}

/** The request stays pending until the owner completes it or it is cancelled. */
function handOver(entry: Entry, requestId: string, choice: Choice, selection: { type: string }) {
  const { record, extension } = entry
  const { index, label, prompt, instruction } = choice
  // Text in a docx can be replaced and undone. A picture, or anything in a pdf, can only be read.
  const isWritable = selection.type !== 'image' && extension !== 'pdf'
  const capabilities = { read: true, replace: isWritable, undo: isWritable }
  const about = { ...idsOf(entry), requestId, fileName: record.fileName, extension }
  report(entry, { eventId: requestId, phase: 'submit', actionIndex: index, actionLabel: label })
  // Sent before the owner is called: an owner that completes at once would otherwise have
  // "complete" reach the toolbar before "started".
  tellToolbar(entry, { type: 'started', requestId })
  // A listener that throws has not taken the request, so it is finished as failed and the toolbar
  // is free again.
  try {
    const request = { ...about, label, prompt, instruction, selection, capabilities }
    record.onSelectionEvent?.({ type: 'submit', request })
  } catch {
    finish(entry, requestId, 'failed')
  }
}

/**
 * Without an id it ends whatever is pending. A given id must match, so a late cancel leaves a
 * newer request alone.
 */
function cancel(entry: Entry, askedId = ''): boolean {
  const requestId = entry.pending
  if (!requestId || (askedId && askedId !== requestId)) return false
  // `pending` is already clear when the owner hears of it, so a complete call in response returns
  // false.
  finish(entry, requestId, 'cancelled')
  tellOwner(entry, { type: 'cancel', ...idsOf(entry), requestId })
  return true
}

function finish(entry: Entry, requestId: string, status: string) {
  entry.pending = undefined
  tellToolbar(entry, { type: 'complete', requestId, status })
}

function report(entry: Entry, fields: Fields) {
  if (!entry.config?.supportsSelectionAnalytics) return
  tellOwner(entry, { type: 'analytics', ...idsOf(entry), ...fields, fileType: entry.fileType })
}

function tellOwner({ record }: Entry, event: OfficeSelectionEvent) {
  quietly(() => record.onSelectionEvent?.(event))
}

/**
 * Messages for a view that is no longer alive are dropped, so finish can also be called during a
 * detach.
 */
function tellToolbar(entry: Entry, message: SelectionStateMessage) {
  if (isAlive(entry)) sendToFrame(topFrame(entry.record.page), SELECTION_STATE, message)
}

/**
 * Two pages must exist: the document's own and the one that owns the view. An owner frame that
 * cannot be read counts as gone.
 */
function isAlive({ record }: Entry): boolean {
  if (record.life === 'gone' || record.state !== 'ready' || record.page.isDestroyed()) return false
  return readFrameSnapshot(record.owner.frame)?.detached === false
}

/**
 * Whether the user can select now. isAlive asks whether the pages are there at all; a hidden view
 * may be alive but not active.
 */
function isActive({ record }: Entry): boolean {
  return record.state === 'ready' && record.desiredVisible && !record.playback
}

function idsOf({ record: { viewId, resourceId } }: Entry) {
  return { viewId, resourceId }
}
