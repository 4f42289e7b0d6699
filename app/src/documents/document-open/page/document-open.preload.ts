/** The `orvoDocumentOpen` object, for the pages that may receive documents. */
import { contextBridge, webUtils } from 'electron'
import { isDocumentOrigin } from '../../../bridge/workspace-pages'
import type { PushChannel } from '../../../lib/messages'
import { ask, subscribe } from '../../../lib/messages.preload'
import {
  DOCUMENT_REQUEST,
  DOCUMENT_SELECTION,
  DOCUMENT_VIEW_STATUS,
  DOCUMENTS_CHANGED,
} from './channels'

interface LocalFiles {
  /** Also grants the path. */
  getLocalFilePath(file: unknown): string
}

/**
 * Offers the page a thin set of methods that send a method name and its input to the main process.
 * On a platform other than macOS or Windows, or a page that is not at a document origin, it
 * returns before exposing anything, so the page's scripts find no `orvoDocumentOpen` at all.
 */
export function offerDocumentOpen(files: LocalFiles) {
  const isMac = process.platform === 'darwin'
  if (!(isMac || process.platform === 'win32') || !isDocumentOrigin(location.href)) return
  contextBridge.exposeInMainWorld('orvoDocumentOpen', {
    apiVersion: 1,
    supportsStreamingUpload: true,
    office: createOffice(),
    state: named('state', 'accountKey'),
    // The order matters: `getLocalFilePath` grants the path as a side effect, so the file must
    // pass `isUsersFile` first. A failed check or an empty path gives `{ succ: false }` without a
    // message to the main process.
    async registerSelectedFile(file: unknown) {
      const localPath = isUsersFile(file) && files.getLocalFilePath(file)
      return localPath ? invoke('registerSelectedFile', { localPath }) : { succ: false }
    },
    saveLoginContinuation: whole('saveLoginContinuation'),
    consumeLoginContinuation: named('consumeLoginContinuation', 'accountKey', 'requestId'),
    activateAnalytics: named('activateAnalytics', 'fileId', 'previousOpenId'),
    claimAttachmentAnalytics: named('claimAttachmentAnalytics', 'fileOpenId'),
    acknowledgeAnalytics: named('ackAnalytics', 'ids'),
    confirmOpened: named('confirmOpened', 'fileIds'),
    acknowledge: named('ack', 'deliveryId'),
    bind: whole('bind'),
    snapshot: named('snapshot', 'fileId'),
    beginRead: named('beginRead', 'fileId'),
    readChunk: named('readChunk', 'readId'),
    // Written out rather than built with `named` so that `complete` has a default: a page that
    // passes just the id abandons the read and gets no version tag.
    endRead: (readId: unknown, complete = false) => invoke('endRead', { readId, complete }),
    openDefaults: named('defaults', 'fileId'),
    ...(isMac && {
      configureDefaults: named('configureDefaults', 'config', 'fromCache'),
      openedDefaults: named('openedDefaults', 'fileId', 'token'),
      viewDefaults: named('viewDefaults', 'fileIds', 'selected'),
      shownDefaults: named('shownDefaults', 'fileId'),
      dismissDefaults: named('dismissDefaults', 'fileId'),
      requestDefaults: named('requestDefaults', 'fileId'),
    }),
    subscribe: subscription(DOCUMENTS_CHANGED),
  })
}

/**
 * Some names differ from the method that is sent: `setTheme` sends `theme` and `showTooltip` sends
 * `tooltip`. A rename has to be made on both sides.
 */
function createOffice() {
  return {
    supportsTextEditing: true,
    supportsJsonEditing: true,
    supportsPdfEditing: true,
    supportsFileSelection: true,
    supportsSelectionBusy: true,
    configureSelection: whole('configureSelection'),
    completeSelection: whole('completeSelection'),
    checkSelection: whole('checkSelection'),
    subscribeSelection: subscription(DOCUMENT_SELECTION),
    configure: whole('configure'),
    open: whole('open'),
    status: whole('status'),
    layout: whole('layout'),
    cancelOpen: named('cancelOpen', 'requestId'),
    setTheme: whole('theme'),
    showTooltip: whole('tooltip'),
    save: named('save', 'viewId'),
    close: named('close', 'viewId'),
    discard: named('discard', 'viewId'),
    play: named('play', 'viewId'),
    requestClose: named('requestClose', 'viewId'),
    // Shares the method `requestClose` with the plain close request. The flag `backgroundSave`
    // alone makes the main process release the view instead.
    releaseForTaskSwitch: (viewId: unknown) =>
      invoke('requestClose', { viewId, backgroundSave: true }),
    subscribe: subscription(DOCUMENT_VIEW_STATUS),
  }
}

/**
 * All requests share one channel, with the method as data. The input goes out as the page gave it,
 * so its checks belong to the receiver.
 */
function invoke(method: string, input: unknown) {
  return ask(DOCUMENT_REQUEST, { method, input })
}

/** A method whose one argument is the input. */
function whole(method: string) {
  return (input: unknown) => invoke(method, input)
}

/** A method whose arguments become the input's fields of these names. */
function named(method: string, ...names: string[]) {
  // Matches by position. `consumeLoginContinuation('a')` sends `{ accountKey: 'a', requestId:
  // undefined }`, and arguments beyond the listed names are dropped.
  return (...values: unknown[]) =>
    invoke(method, Object.fromEntries(names.map((name, index) => [name, values[index]])))
}

function subscription<Payload>(channel: PushChannel<Payload>) {
  return (callback: (payload: Payload) => void) => subscribe(channel, callback)
}

/** Only a file that the user picked or dropped has a path of its own. */
function isUsersFile(file: unknown): boolean {
  try {
    // A `File` that a script built from bytes has an empty path and is refused here.
    return webUtils.getPathForFile(file as File) !== ''
  } catch {
    return false // not a File at all
  }
}
