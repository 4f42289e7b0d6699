/** The bridge script for the pages of all editors. */
import { contextBridge } from 'electron'
import { DOCUMENT_OPERATION } from '../../app/src/documents/document-open/page/channels'
import {
  DOCS_CLOSE_CHECK,
  DOCS_CLOSE_CHECK_RESULT,
  MARKDOWN_DIRTY_CHANGED,
  MENU_COMMAND,
  OFFICE_PREVIEW_RENDERER_STATUS_CHANNEL,
  SLIDE_SHOW_STARTED,
  THEME_CHANGED,
  WORKBOOK_PENDING_EDITS,
} from '../../app/src/documents/office-preview/editor-channels'
import { offerOfficeSelection } from '../../app/src/documents/office-preview/selection/view-selection.preload'
import { ask, subscribe, tell } from '../../app/src/lib/messages.preload'
import { CONFIRM, ESCAPE, GET_THEME, type HostBridge, MODEL_CALL, OPEN, SAVE } from './channels'

// Gives the isolated page a fixed set of functions instead of access to Electron's messaging.
// Calls that need an answer go through `ask` and return its promise, one-way reports go through
// `tell`, and events from the host arrive through `subscribe`.
contextBridge.exposeInMainWorld('orvoOfficeHost', {
  open: () => ask(OPEN),
  save: (draft, background) => ask(SAVE, { draft, background }),
  getTheme: () => ask(GET_THEME),
  confirm: question => ask(CONFIRM, question),
  escape: () => tell(ESCAPE),
  callModel: message => ask(MODEL_CALL, { message }),

  reportStatus: status => tell(OFFICE_PREVIEW_RENDERER_STATUS_CHANNEL, status),
  reportOperation(type, reason) {
    // For other types `outcome` is false, and spreading false adds no fields. A reason alone turns
    // the result into a failure.
    const outcome = type === 'parse-result' && { result: reason ? 'fail' : 'success', reason }
    tell(DOCUMENT_OPERATION, { type, id: 'open', ...(outcome as object) })
  },
  reportDirty(kind, isDirty) {
    // The workbook's channel takes a number, so true is sent as 1. Kinds other than these two send
    // nothing.
    if (kind === 'xlsx') tell(WORKBOOK_PENDING_EDITS, Number(isDirty))
    if (kind === 'markdown') tell(MARKDOWN_DIRTY_CHANGED, isDirty)
  },
  reportSlideShow: () => tell(SLIDE_SHOW_STARTED),

  onThemeChanged: listener => void subscribe(THEME_CHANGED, listener),
  onMenuCommand: listener => void subscribe(MENU_COMMAND, listener),
  answerCloseCheck(isDirty) {
    // `isDirty` is called at each check, so the answer reflects that moment and not the time of
    // registration.
    subscribe(DOCS_CLOSE_CHECK, () => tell(DOCS_CLOSE_CHECK_RESULT, isDirty()))
  },
} satisfies HostBridge)
offerOfficeSelection()
