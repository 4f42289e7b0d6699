/** Takes a page's request to open a file. The opening of a film can be cancelled, and says why it failed. */
import { failure, INVALID_ARGUMENT } from '../../bridge/app-commands'
import { localPreviewOpenFailure } from '../../bridge/files/preview-access'
import type { AttestedOwner } from '../../bridge/frame-owner'
import type {
  OfficeOpenRequest,
  OfficeOpenRequests,
} from '../../documents/office-preview/open-requests'
import type { Sender } from '../../lib/message-handlers'
import type { Unchecked } from '../../lib/messages'
import { describeVideoOpenFailure, isVideoOpen } from '../../video-workspace/video-opens'
import type { PreviewOpenReply, PreviewOpenRequest } from './channels'
import type { PreviewOpener } from './preview-opener'

interface PageOpensOptions {
  authenticate: (sender: Sender) => Promise<AttestedOwner | null>
  openPreview: PreviewOpener
  /** The openings of films, the only ones that a page can cancel. */
  requests: OfficeOpenRequests
}

type Request = Unchecked<PreviewOpenRequest>
export type PageOpens = ReturnType<typeof createPageOpens>

export function createPageOpens({ authenticate, openPreview, requests }: PageOpensOptions) {
  return {
    cancel: requests.cancel,
    open: (request: Request, sender: Sender): Promise<PreviewOpenReply> =>
      isVideoOpen(request.requestId) ? openVideo(request, sender) : open(request, sender),
  }

  async function openVideo(request: Request, sender: Sender): Promise<PreviewOpenReply> {
    // Registered before anything is awaited, so that a cancel sent right after the request finds
    // it. A refused request returns before the `try`, as it has no opening to finish.
    const opening = requests.begin(sender, request.requestId)
    if ('error' in opening) return failure(opening.error)
    try {
      const reply = await open(request, sender, opening).catch(localPreviewOpenFailure)
      if (reply.succ) return reply
      // After a cancel, whatever failure came back is explained by the cancel:
      // LOCAL_FILE_UNAVAILABLE stays the reply's code, with OPEN_CANCELLED as the cause. A reply
      // that succeeded has been returned above, even if a cancel came at the last moment.
      const cause = opening.current() ? reply.error : { code: 'OPEN_CANCELLED' }
      return describeVideoOpenFailure(reply, request.requestId, 'access', cause)
    } finally {
      opening.finish()
    }
  }

  async function open(
    request: Request,
    sender: Sender,
    opening?: OfficeOpenRequest,
  ): Promise<PreviewOpenReply> {
    const { localPath } = request
    if (typeof localPath !== 'string') return INVALID_ARGUMENT
    const owner = await authenticate(sender)
    if (!owner) return failure('FORBIDDEN')
    // The cancel may have come during the attestation. Other files have no `opening`, and the
    // comparison with `false` lets them through.
    if (opening?.current() === false) return failure('OPEN_CANCELLED')
    // `isCurrent` follows the spread, so a field of that name in the page's request can't replace
    // it. For other files it is `undefined`, which turns the opener's cancellation checks off.
    return openPreview({ ...request, localPath, isCurrent: opening?.current }, owner)
  }
}
