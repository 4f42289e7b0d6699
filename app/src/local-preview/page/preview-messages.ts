/** Answers a page's requests about previews. The services behind them are loaded by the first request. */
import { failure } from '../../bridge/app-commands'
import type { AttestedOwner, CallerChecks } from '../../bridge/frame-owner'
import type { Lazy } from '../../lib/lazy'
import type { MessageHandlers, Sender } from '../../lib/message-handlers'
import type { LocalPreviewService } from '../preview-service'
import { PREVIEW_CHECK, PREVIEW_OPEN, PREVIEW_RELEASE } from './channels'
import type { PageOpens } from './page-opens'

const FORBIDDEN = failure('FORBIDDEN')

interface PreviewMessageOptions {
  handlers: MessageHandlers
  inspect: CallerChecks['inspectLocalPreviewEvent']
  authenticate: (sender: Sender) => Promise<AttestedOwner | null>
  service: Lazy<LocalPreviewService>
  opens: Lazy<PageOpens>
  /** Closes the owner's document views of a preview's file. */
  closeViews: (resourceId: string, owner: Sender, closing: 'close' | 'abandon') => void
}

export function answerPreviewMessages(options: PreviewMessageOptions) {
  const { handlers, inspect, authenticate, service, opens } = options

  handlers.answer(PREVIEW_OPEN, inspect, FORBIDDEN, (request, sender) =>
    opens().open(request, sender),
  )

  handlers.answer(PREVIEW_CHECK, inspect, FORBIDDEN, async ({ resourceId, revision }, sender) => {
    if (typeof resourceId !== 'string' || !isRevision(revision)) return FORBIDDEN
    const owner = await authenticate(sender)
    return owner
      ? { succ: true as const, ...service().check(resourceId, revision, owner) }
      : FORBIDDEN
  })

  // Giving a preview up never waits for the attestation or the network.
  handlers.answer(PREVIEW_RELEASE, inspect, { succ: false }, (resourceId, owner) => {
    if (typeof resourceId !== 'string') return { succ: false }
    const succ = service().release(resourceId, owner)
    // When the preview had ended before, the page gives it up because of that, and the user may still be writing.
    options.closeViews(resourceId, owner, succ ? 'close' : 'abandon')
    return { succ }
  })
}

function isRevision(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 1
}
