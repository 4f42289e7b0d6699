/**
 * Answers the pages of the floating windows. No handler runs before the request has proved that it comes from the
 * top frame of the expected kind of window, with that window's token and exactly the expected keys.
 */
import { isAllowedUrl } from '../../bridge/trusted-hosts'
import { sameUnderlyingFrame } from '../../intake/image-handoff/work-source'
import { publicErrorCode } from '../../lib/coded-error'
import { isSameFrame, topFrame } from '../../lib/frames'
import type { MessageHandlers, Sender } from '../../lib/message-handlers'
import type { RequestChannel } from '../../lib/messages'
import { fieldsOf } from '../../lib/values'
import type { MessageHost, PageRecord, WindowCallbacks } from '../contracts'
import { refusal } from '../records'
import { ballRoutes } from './ball-routes'
import { petRoutes } from './pet-routes'
import { quickChatRoutes } from './quick-chat-routes'
import { exactPayload, type Route } from './route'

const PERMISSION_DENIED = refusal('PERMISSION_DENIED')

/** Returns how to remove the handlers again. */
export function answerWindowMessages<Page extends PageRecord>(
  handlers: MessageHandlers,
  host: MessageHost<Page>,
  callbacks: WindowCallbacks,
): () => void {
  const routes = [petRoutes, ballRoutes, quickChatRoutes].flatMap(list => list(host, callbacks))
  const stops = routes.map(register)
  return () => {
    for (const stop of stops.splice(0)) stop()
  }

  function register(route: Route) {
    return handlers.answer(
      route.channel as RequestChannel<unknown, unknown>,
      sender => identify(sender, route),
      PERMISSION_DENIED,
      async (payload, { record, sender }) => {
        try {
          if (!validate(route, payload, record, sender)) return PERMISSION_DENIED
          return await route.handle(fieldsOf(payload), record, sender)
        } catch (error) {
          const isDenied = publicErrorCode(error, '') === PERMISSION_DENIED.code
          return isDenied ? PERMISSION_DENIED : refusal('INTERNAL')
        }
      },
    )
  }

  function identify(sender: Sender, { surface }: Route) {
    const record = host.recordOf(sender.contents)
    if (!record || (surface !== 'any' && record.surface !== surface)) return null
    return isTopFrame(sender, record) && !sender.contents.isDestroyed() ? { record, sender } : null
  }
}

/** Quick chat's page navigates. Its top frame then has new ids, and only its place in the frame tree is the same. */
function isTopFrame(sender: Sender, { surface }: PageRecord) {
  const top = topFrame(sender.contents)
  return surface === 'entry' ? sameUnderlyingFrame(top, sender) : isSameFrame(top, sender)
}

function validate({ keys = [] }: Route, payload: unknown, record: PageRecord, { url }: Sender) {
  const fields = fieldsOf(payload)
  return (
    fields.token === record.token &&
    exactPayload(fields, ['token', ...(typeof keys === 'function' ? keys(fields) : keys)]) &&
    (record.surface === 'entry' ? isAllowedUrl(url) : url === record.url)
  )
}
