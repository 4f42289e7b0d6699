/** Answers the pages' `embeddedBrowser` requests. The sending frame is the owner of whatever it opens. */
import type { CallerChecks } from '../bridge/frame-owner'
import { isAllowedUrl } from '../bridge/trusted-hosts'
import { isSameFrame, topFrame } from '../lib/frames'
import { type MessageHandlers, type Sender, senderIf } from '../lib/message-handlers'
import { fieldsOf } from '../lib/values'
import {
  EMBEDDED_BROWSER_API_VERSION as apiVersion,
  BROWSER_ACTION,
  BROWSER_ACTIVATE,
  BROWSER_CLOSE,
  BROWSER_LAYOUT,
  BROWSER_LAYOUT_RELAY,
  BROWSER_LIST,
  BROWSER_NAVIGATE,
  BROWSER_OPEN,
  BROWSER_REGISTER_SESSION,
  refusal,
} from './channels'
import type { EmbeddedBrowserManager } from './tabs/manager'

const FORBIDDEN = refusal('FORBIDDEN')
const NOT_DONE = { succ: false }
/**
 * Carries an empty list, so that a page can read `tabs` whether or not the request succeeded.
 */
const NO_TABS = { succ: false, tabs: [] }

/**
 * TypeScript infers a type guard from this body, so the handlers can pass the checked fields on as
 * strings without a cast. An empty string passes too.
 */
const isText = (value: unknown) => typeof value === 'string'

/** The trusted page that holds the workspace in a child frame. It may place tabs, and no more. */
const relayingFrame = senderIf(
  sender => isSameFrame(topFrame(sender.contents), sender) && isAllowedUrl(sender.url),
)

/**
 * `manager` is called anew for each request, and only once the ids that the request can't do
 * without have proved to be text.
 */
export function answerBrowserRequests(
  handlers: MessageHandlers,
  { inspectLocalPreviewEvent, inspectEmbeddedBrowserEvent }: CallerChecks,
  manager: () => EmbeddedBrowserManager,
) {
  const mayDrive = (sender: Sender) => inspectEmbeddedBrowserEvent(sender)
  // Serves hiding and closing; a layout request that does more has to pass `mayDrive` as well.
  const mayCleanUp = (sender: Sender) => inspectEmbeddedBrowserEvent(sender, true)

  handlers.answer(BROWSER_REGISTER_SESSION, inspectLocalPreviewEvent, FORBIDDEN, (input, owner) => {
    if (!isText(input.sessionId)) return FORBIDDEN
    const isRegistered = manager().registerSession(input.sessionId, owner)
    return isRegistered ? { succ: true, apiVersion } : refusal('INVALID_SESSION')
  })

  handlers.answer(BROWSER_LIST, inspectLocalPreviewEvent, NO_TABS, ({ sessionId }, owner) =>
    isText(sessionId)
      ? { succ: true, apiVersion, tabs: manager().list(sessionId, owner) }
      : NO_TABS,
  )

  // No owner is needed: the session's own page is told, and decides whether to bring its tab forward.
  handlers.answer(
    BROWSER_ACTIVATE,
    inspectLocalPreviewEvent,
    NOT_DONE,
    ({ sessionId, targetId }) => ({
      succ: isText(sessionId) && isText(targetId) && manager().activateTarget(targetId, sessionId),
    }),
  )

  handlers.answer(BROWSER_OPEN, mayDrive, FORBIDDEN, (input, owner) => {
    const { browserId } = input
    // A session id that is not text counts as none: with 42 the tab is opened without a session.
    // The checked values stand after the spread below, so the raw 42 doesn't reach the manager.
    const sessionId = isText(input.sessionId) ? input.sessionId : undefined
    // An owner with a `documentEntry` may open tabs only without a session: `{ browserId: 'a',
    // sessionId: 's' }` is forbidden to it, `{ browserId: 'a' }` is not.
    if (!isText(browserId) || (owner.documentEntry && sessionId !== undefined)) return FORBIDDEN
    return manager().open({ ...input, browserId, sessionId }, owner)
  })

  handlers.answer(BROWSER_LAYOUT, mayCleanUp, NOT_DONE, (input, owner) => {
    // Only an explicit `visible: false` gets by with the clean-up check. A request that leaves
    // `visible` out, or sends 0, counts as placing the tab.
    if (input.visible !== false && !mayDrive(owner)) return NOT_DONE
    return { succ: isText(input.browserId) && manager().layout(input.browserId, owner, input) }
  })

  // The sender is the window's top frame and doesn't act as the tab's owner, so the manager gets
  // its web contents in place of an owner.
  handlers.answer(BROWSER_LAYOUT_RELAY, relayingFrame, NOT_DONE, (input, { contents }) => ({
    succ: isText(input.browserId) && manager().layoutFromWindow(input.browserId, contents, input),
  }))

  handlers.answer(BROWSER_NAVIGATE, mayDrive, FORBIDDEN, ({ browserId, url }, owner) => {
    if (!isText(browserId) || !isText(url)) return FORBIDDEN
    return manager().navigate(browserId, owner, url) ? { succ: true } : refusal('INVALID_URL')
  })

  handlers.answer(BROWSER_ACTION, mayDrive, NOT_DONE, ({ browserId, action }, owner) => ({
    succ: isText(browserId) && manager().action(browserId, owner, action),
  }))

  handlers.answer(BROWSER_CLOSE, mayCleanUp, NOT_DONE, (input, owner) => {
    // The id may come bare or in an object: `'a'` and `{ browserId: 'a' }` close the same tab.
    const browserId = isText(input) ? input : fieldsOf(input).browserId
    return { succ: isText(browserId) && manager().close(browserId, owner) }
  })
}
