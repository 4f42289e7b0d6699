/** Answers the methods of `orvoDocumentOpen`: those of the registry, and those of the views of its documents. */
import type { Shell } from 'electron'
import { publicErrorCode } from '../../../lib/coded-error'
import { isSameFrame, readFrameSnapshot, sendToFrame } from '../../../lib/frames'
import { sha256 } from '../../../lib/sha256'
import { type Fields, textOf } from '../../../lib/values'
import type { OfficePreviewManager } from '../../office-preview/contracts'
import type { OfficeOpenRequest, OfficeOpenRequests } from '../../office-preview/open-requests'
import { isShortText } from '../chat-bindings'
import { originOf } from '../entries'
import type { DocumentOpenService } from '../service'
import type { DocumentCaller } from './callers'
import { DOCUMENT_SELECTION, DOCUMENT_VIEW_STATUS } from './channels'
import { type Methods, viewMethods } from './view-methods'

/** Every other failure reads as FILE_UNAVAILABLE. */
const PAGE_ERRORS = ['FILE_TOO_LARGE', 'PREVIEW_TOO_LARGE', 'SNAPSHOT_TOO_LARGE', 'FILE_CHANGED']
/** Only these wait for the cookies, so that opening and closing never hang behind a stalled lookup. */
const SCOPED_METHODS = ['state', 'bind', 'saveLoginContinuation', 'consumeLoginContinuation']
const WINDOWS_DEFAULT_APPS = 'ms-settings:defaultapps'

interface DocumentBridgeOptions {
  service: DocumentOpenService
  office: () => OfficePreviewManager
  openRequests: OfficeOpenRequests
  /** Names the current login. */
  getScope: () => Promise<string>
  grants: { has(filePath: unknown): boolean }
  shell: Pick<Shell, 'openExternal' | 'showItemInFolder'>
}

const refusal = (code: string) => ({ succ: false, error: { code } })

export function createDocumentBridge(options: DocumentBridgeOptions) {
  const { service, office, openRequests, getScope } = options
  const { immediate, ordinary } = viewMethods(office, openRequests)
  // On equal names the later spread wins, so a registry or guide method would replace a view
  // method.
  const methods = { ...ordinary, ...registryMethods(options), ...guideMethods(options) }

  // A call passes its gates in a fixed order: immediate methods, the start of an open request, the
  // account key, the scope, the caller, and then the method itself. Refusals come back as values
  // with `succ: false`, and errors thrown inside the `try` become such values too.
  return async (method: string, input: Fields, caller: DocumentCaller): Promise<object> => {
    // Immediate methods run before any wait and skip the account and caller checks. They get an
    // empty scope, and what they throw reaches the caller of the bridge, since this lies outside
    // the `try`.
    if (Object.hasOwn(immediate, method)) return immediate[method]!(input, caller, '')
    // An open request begins before the first wait, so requests begin in the order in which the
    // calls arrive.
    const request =
      method === 'open'
        ? openRequests.begin(caller, input.requestId, { allowSameOrigin: true })
        : undefined
    if (request && 'error' in request) return refusal(request.error)
    try {
      const { accountKey } = input
      // A missing key is fine. A malformed one refuses the call even when the method makes no use
      // of the scope.
      if (accountKey !== undefined && !isShortText(accountKey, 128))
        return refusal('INVALID_ACCOUNT')
      // The registry methods that read their scope are exactly the listed ones. A new one that
      // reads it must join the list, or it would work under `guest` for every login.
      const scope = SCOPED_METHODS.includes(method) ? await scopeOf(accountKey) : 'guest'
      // The frame may have moved on during the scope lookup, and the answer would then go to
      // another page.
      if (!isStillCaller(caller)) return refusal('FORBIDDEN')
      // The `await` matters: without it `finish` would run before the view is open, and a
      // rejection would bypass the `catch`.
      if (request) return await openView(input, caller, request)
      // Only own properties count, so a name such as `toString` is refused instead of being found
      // on the prototype.
      if (!Object.hasOwn(methods, method)) return refusal('UNSUPPORTED_METHOD')
      return await methods[method]!(input, caller, scope)
    } catch (error) {
      const code = publicErrorCode(error, '')
      return refusal(PAGE_ERRORS.includes(code) ? code : 'FILE_UNAVAILABLE')
    } finally {
      request?.finish()
    }
  }

  /** The page's own name for the account holds when it gives one, because login cookies rotate during a run. */
  function scopeOf(accountKey: string | undefined) {
    // An empty key counts as none. Otherwise the scope carries the key's digest, not its text.
    if (!accountKey) return getScope()
    return `account:${sha256(accountKey)}`
  }

  /** Opens a registered document in an editor, which always lies in the page's right panel and can always save. */
  async function openView(input: Fields, owner: DocumentCaller, request: OfficeOpenRequest) {
    const { kind, theme, bounds, visible } = input
    const resourceId = textOf(input.resourceId)
    // With `preview`, a file above the limit for its type throws PREVIEW_TOO_LARGE, which the
    // bridge passes on under that code.
    const entry = await service.resolve(resourceId, owner, { preview: true })
    // Cancellation is tested before ownership, so a cancelled request reads as OPEN_CANCELLED even
    // if the file could not be resolved.
    if (!request.current()) return refusal('OPEN_CANCELLED')
    if (!entry) return refusal('FORBIDDEN')
    const result = await office().open({
      owner,
      resourceId,
      requestId: textOf(input.requestId) || undefined,
      entry,
      kind,
      theme,
      bounds,
      visible,
      mode: 'edit',
      surface: 'right-panel',
      isCurrent: request.current,
      isBySystem: service.isOpenedBySystem(resourceId),
      documentAnalytics: {
        ledger: service.analytics,
        // Passed as a function, so the context is looked up when it is needed and not fixed at the
        // time of opening.
        context: () => service.analyticsContext(resourceId),
      },
      onStatus(status) {
        // A status needs only a frame that is still attached, while a selection event also needs
        // the frame to show the page that called.
        if (readFrameSnapshot(owner.frame)?.detached === false)
          sendToFrame(owner, DOCUMENT_VIEW_STATUS, status)
      },
      onSelectionEvent(event) {
        if (isStillCaller(owner)) sendToFrame(owner, DOCUMENT_SELECTION, event)
      },
    })
    if (request.current()) return result
    // The request was cancelled while the view was opening. The page gets no `viewId` from this
    // refusal, so the view is closed here.
    if (result.succ) office().close(result.viewId, owner)
    return refusal('OPEN_CANCELLED')
  }
}

function registryMethods({ service, grants }: DocumentBridgeOptions): Methods {
  // The result is spread last, so a `succ` field of its own would replace the `true`.
  const done = async (result: object) => ({ succ: true, ...(await result) })
  return {
    state: (_input, caller, scope) => done(service.state(caller, scope)),
    async registerSelectedFile({ localPath }, caller) {
      // A page can register a path only if it has been granted; the path alone is not enough.
      if (!grants.has(localPath)) return refusal('FORBIDDEN')
      const file = await service.registerSelectedFile(localPath, caller)
      // Registering takes time, so the file's description is withheld if the frame shows another
      // page by now.
      return isStillCaller(caller) ? { succ: true, file } : refusal('FORBIDDEN')
    },
    saveLoginContinuation: ({ intent }, caller, scope) => ({
      succ: service.saveLoginContinuation(intent, caller, scope),
    }),
    consumeLoginContinuation: ({ requestId }, caller, scope) =>
      done({ intent: service.consumeLoginContinuation(caller, scope, requestId) }),
    bind: (input, caller, scope) => ({ succ: service.bind(input, caller, scope) }),
    ack: ({ deliveryId }) => ({ succ: service.acknowledge(deliveryId) }),
    confirmOpened: ({ fileIds }, caller) => ({ succ: service.confirmOpened(fileIds, caller) }),
    activateAnalytics: ({ fileId, previousOpenId }, caller) =>
      done({ file: service.activateAnalytics(fileId, previousOpenId, caller) }),
    claimAttachmentAnalytics: ({ fileOpenId }) => ({
      succ: service.claimAttachmentAnalytics(fileOpenId),
    }),
    ackAnalytics: always(({ ids }) => service.analytics.ack(ids)),
    snapshot: ({ fileId }, caller) => done(service.snapshot(fileId, caller)),
    beginRead: ({ fileId }, caller) => done(service.beginRead(fileId, caller)),
    readChunk: ({ readId }, caller) => done(service.readChunk(readId, caller)),
    // Only a literal `true` marks the read as complete; a missing or other value counts as
    // incomplete.
    endRead: ({ readId, complete }, caller) =>
      done(service.endRead(readId, caller, complete === true)),
  }
}

function guideMethods({ service, shell }: DocumentBridgeOptions): Methods {
  return {
    /** Leads the user to where the default application is chosen by hand. */
    async defaults({ fileId }, caller) {
      const { platform } = process
      // This branch uses no file, so `fileId` is not checked. Elsewhere the caller must own the
      // file before its folder is shown.
      if (platform === 'win32') await shell.openExternal(WINDOWS_DEFAULT_APPS)
      else {
        const entry = await service.resolve(fileId, caller)
        if (entry) shell.showItemInFolder(entry.filePath)
      }
      // Also reported when the file could not be resolved and nothing was shown.
      return { succ: true, platform }
    },
    configureDefaults: always(({ config, fromCache }) =>
      service.configureDefaults(config, fromCache === true),
    ),
    openedDefaults: always(({ fileId, token }, caller) =>
      service.openedDefaults(fileId, token, caller),
    ),
    viewDefaults: async ({ fileIds, selected }, caller) => ({
      succ: true,
      ...(await service.viewDefaults(fileIds, selected, caller)),
    }),
    // Here `succ` carries the answer itself: it is false for a file that the caller doesn't own,
    // or without a guide.
    shownDefaults: ({ fileId }, caller) => ({ succ: service.shownDefaults(fileId, caller) }),
    dismissDefaults: always(({ fileId }, caller) => service.dismissDefaults(fileId, caller)),
    requestDefaults: always(({ fileId }, caller) => service.requestDefaults(fileId, caller)),
  }
}

/** A method that has nothing to report but its end. */
function always(work: (input: Fields, caller: DocumentCaller) => unknown) {
  // The value of `work` is dropped, so a page can't tell work that did nothing from work that did
  // something. A rejection still reaches the bridge's `catch` and becomes a refusal.
  return async (input: Fields, caller: DocumentCaller) => {
    await work(input, caller)
    return { succ: true }
  }
}

/** To be asked after each wait: whether the frame still shows the page that called, if at another path. */
function isStillCaller(caller: DocumentCaller): boolean {
  const isSameDocument = isSameFrame(readFrameSnapshot(caller.frame), caller)
  // `originOf` gives undefined for a frame that is gone or has left the document origins, which
  // never equals the caller's origin.
  return isSameDocument && originOf(caller) === new URL(caller.url).origin
}
