/** Opens a view for a file that the page owns already: through a local preview, or as the copy of a cloud file. */
import fs from 'node:fs'
import { failure } from '../../../bridge/app-commands'
import { type FrameOwner, isUnchanged } from '../../../bridge/frame-owner'
import { isExactElecPreviewHost } from '../../../bridge/workspace-pages'
import { sendToFrame } from '../../../lib/frames'
import type { Sender } from '../../../lib/message-handlers'
import type { Unchecked } from '../../../lib/messages'
import { describeVideoOpenFailure, withProjectOf } from '../../../video-workspace/video-opens'
import {
  type OpenRequest,
  type OpenResult,
  SELECTION_EVENT,
  VIEW_MODAL_EVENT,
  VIEW_STATUS,
} from '../channels'
import type { DocumentSources, OfficeOpenInput, OfficePreviewManager } from '../contracts'
import type { OfficeOpenRequest, OfficeOpenRequests } from '../open-requests'
import { type CreateOutbox, createAnalyticsRelay } from './analytics-relay'

/** The rich editor can stall on generated files of several megabytes. */
const LARGE_CLOUD_MARKDOWN_BYTES = 1024 * 1024

export interface PageOpenerOptions extends Pick<DocumentSources, 'findCloudCopy'> {
  manager: Pick<OfficePreviewManager, 'open' | 'close'>
  requests: OfficeOpenRequests
  /**
   * Undefined when this page has no such local file, which the opener answers with `FORBIDDEN`.
   */
  findLocalFile: (resourceId: string, owner: Sender) => { filePath: string } | undefined
  /** Cancels the preview of a film, which the page opens first, under the same request id. */
  cancelLocalOpen: (owner: Sender, requestId: unknown) => void
  createOutbox: CreateOutbox
  /** Called with every view that opens. */
  noteAccount: () => unknown
}

export function createPageOpener(options: PageOpenerOptions) {
  const { manager, requests } = options

  return {
    cancel(owner: Sender, requestId: unknown): boolean {
      // A film's preview may be running under the same id, so both are cancelled; the answer tells
      // only about the request for the view.
      options.cancelLocalOpen(owner, requestId)
      return requests.cancel(owner, requestId)
    },

    async open(input: Unchecked<OpenRequest>, owner: FrameOwner): Promise<OpenResult> {
      const { resourceId, kind } = input
      if (typeof resourceId !== 'string' || typeof kind !== 'string') return failure('FORBIDDEN')
      const request = requests.begin(owner, input.requestId)
      if ('error' in request) return failure(request.error)
      try {
        // The await matters: without it a rejection would skip the catch, and `finish` would run
        // while the view is still opening.
        return await openOwned({ ...input, resourceId, kind } as OpenRequest, owner, request)
      } catch (error) {
        return describeVideoOpenFailure(failure('NOT_READY'), input.requestId, 'view', error)
      } finally {
        // Runs on success, refusal and failure alike, so the request doesn't go on counting
        // towards its frame's limit.
        request.finish()
      }
    },
  }

  async function openOwned(input: OpenRequest, owner: FrameOwner, request: OfficeOpenRequest) {
    const { resourceId, requestId, theme, mode, bounds, visible, surface } = input
    // The page's host decides where the file is looked up: the preview host has local files, any
    // other page copies of cloud files.
    const isCloud = !isExactElecPreviewHost(owner.url)
    // A failed lookup of a cloud copy counts as not found.
    const entry = isCloud
      ? await options.findCloudCopy(owner, resourceId).catch(() => null)
      : options.findLocalFile(resourceId, owner)
    // Tested before the entry, so a request cancelled during the lookup reports that, and not a
    // forbidden file.
    if (!request.current()) return failure('OPEN_CANCELLED')
    if (!entry || !isUnchanged(owner)) return failure('FORBIDDEN')

    const { filePath } = entry
    // Made before the view, because the manager needs the ledger when opening. Events wait in it
    // until `start` supplies the view id.
    const relay = isCloud
      ? createAnalyticsRelay(options.createOutbox, { owner, resourceId, filePath })
      : undefined
    const result = await withProjectOf(filePath, () =>
      manager.open({
        ...{ resourceId, requestId, theme, mode, bounds, visible, surface },
        ...pushesTo(owner),
        owner,
        entry,
        kind: isCloud && isLargeMarkdown(input.kind, filePath) ? 'text' : input.kind,
        isCurrent: request.current,
        documentAnalytics: relay?.documentAnalytics,
      }),
    )
    // The request may have been cancelled while the manager was opening. The page never learns
    // this view's id and couldn't close it, so it is closed here.
    if (!request.current()) {
      if (result.succ) manager.close(result.viewId, owner)
      return failure('OPEN_CANCELLED')
    }
    if (result.succ) options.noteAccount()
    // Also sends the events that gathered while the view was opening.
    if (result.succ) relay?.start(result.viewId)
    return result
  }
}

export type PageOpener = ReturnType<typeof createPageOpener>

/**
 * Ties the view's events to the page that opened it, one channel for each kind.
 */
function pushesTo(owner: Sender): Partial<OfficeOpenInput> {
  return {
    onStatus: status => sendToFrame(owner, VIEW_STATUS, status),
    onModalEvent: event => sendToFrame(owner, VIEW_MODAL_EVENT, event),
    onSelectionEvent: event => sendToFrame(owner, SELECTION_EVENT, event),
  }
}

/**
 * Strictly more than the limit: 1,048,576 bytes are not large, 1,048,577 are. Other kinds don't
 * touch the disk. A file that has vanished makes `statSync` throw, which `open` reports as a
 * failure.
 */
function isLargeMarkdown(kind: string, filePath: string): boolean {
  return kind === 'markdown' && fs.statSync(filePath).size > LARGE_CLOUD_MARKDOWN_BYTES
}
