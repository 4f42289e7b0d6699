/** Everything that the floating ball's pages, the quick-chat page and the main window's page say to the main process. */

import type { ActivityMode, TaskIdentity } from '../desktop-pets/records'
import { push, request } from '../lib/messages'
import type {
  CardsLayoutReport,
  CardsRevision,
  CardsState,
  ConsumedImage,
  DroppedFile,
  FilesDropNotice,
  FloatingBallViewState,
  HandoffCancellation,
  HandoffCancelReason,
  ImagePreview,
  LaunchContext,
  MenuAction,
  OpenMainTarget,
  QuickChatVisibility,
  Result,
  ScreenshotIntent,
  SessionTarget,
} from './records'

/** Arguments of a floating window's page, each followed by "=" and its value. A quick-chat window has no surface. */
export const SURFACE_ARGUMENT = '--floating-ball-surface'
/**
 * The value after this argument is the `token` that every channel made with `signed` has in its
 * payload type. The `MAIN_` channels are made with plain `request` or `push` and carry none, so
 * their payloads can be a bare string or nothing. A channel moved from one kind to the other
 * therefore changes the shape of its payload as well as its type.
 */
export const TOKEN_ARGUMENT = '--floating-ball-token'

/**
 * The payload of a request that has nothing to say beyond its token. Joined with `{ token: string
 * }` in `signed` it adds no field, so `OPEN_ENTRY` takes just `{ token }`. `Record<string, never>`
 * wouldn't do: it would turn `token` into `never`, and no request could be written. It is the
 * default, but has to be spelled out where a channel names its answer, as `GET_STATE` does,
 * because the answer is the second type argument.
 */
type Nothing = Record<never, never>
/**
 * Names one file of one drop: each read carries one index and is answered with one `DroppedFile`,
 * so two files of a drop take two reads with the same `deliveryId`. The quick chat's read and the
 * main window's share this shape, the first with a token added, so a new field here reaches both.
 * `ENTRY_ACK_DROP` has no index and so speaks for the delivery as a whole.
 */
type DropFile = { deliveryId: string; index: number }

/** A request of a floating window. Its bridge script adds the window's token, which the page never sees. */
const signed = <Payload = Nothing, Answer = Result>(name: string) =>
  request<Payload & { token: string }, Answer>(name)

/** In these names "entry" is the quick chat, as its pages know it. */
export const CHANNELS = Object.freeze({
  PET_IMAGE: signed<Nothing, Result<ImagePreview & { manifest: unknown }>>(
    'floating-ball:pet-image',
  ),
  PET_OPEN_TASK: signed<{ index: number } | TaskIdentity>('floating-ball:pet-open-task'),
  PET_DISMISS_TASK: signed<TaskIdentity | (CardsRevision & { identities: TaskIdentity[] })>(
    'floating-ball:pet-dismiss-task',
  ),
  PET_CARDS_LAYOUT: signed<CardsLayoutReport>('floating-ball:pet-cards-layout'),
  PET_ACTIVITY_MODE: signed<CardsRevision & { mode: ActivityMode }>(
    'floating-ball:pet-activity-mode',
  ),
  PET_HOVER: signed<{ hovered: boolean }>('floating-ball:pet-hover'),
  GET_STATE: signed<Nothing, Result<FloatingBallViewState | CardsState>>('floating-ball:get-state'),
  OPEN_ENTRY: signed('floating-ball:open-entry'),
  BALL_DRAG: signed<{ phase: 'down' | 'up' }>('floating-ball:drag'),
  MENU_ACTION: signed<{ action: MenuAction }, Result<unknown>>('floating-ball:menu-action'),
  PROMPT_PREVIEW: signed<Nothing, Result<ImagePreview>>('floating-ball:prompt-preview'),
  PROMPT_ACTION: signed<{ intent: ScreenshotIntent }>('floating-ball:prompt-action'),
  PROMPT_CLOSE: signed('floating-ball:prompt-close'),
  PROMPT_CHANGED: push('floating-ball:prompt-changed'),
  ENTRY_ACK_ACTION: signed<{ requestId: string }>('floating-ball:entry-ack-action'),
  MAIN_ACK_ACTION: request<string, Result>('floating-ball:main-ack-action'),
  ENTRY_GET_CONTEXT: signed<Nothing, Result<LaunchContext>>('floating-ball:entry-get-context'),
  ENTRY_GET_VISIBILITY: signed<Nothing, Result<QuickChatVisibility>>(
    'floating-ball:entry-get-visibility',
  ),
  ENTRY_RESIZE: signed<{ phase: string; edge: string }>('floating-ball:entry-resize'),
  ENTRY_VOICE_COMMAND: signed<
    { requestId: string; type: string; code: string | null },
    Result<unknown>
  >('floating-ball:entry-voice-command'),
  ENTRY_CONSUME_IMAGE: signed<{ imageHandle: string }, Result<ConsumedImage>>(
    'floating-ball:entry-consume-image',
  ),
  ENTRY_CONSUME_IMAGE_HANDOFF: signed<{ fileToken: string }, unknown>(
    'image-handoff:entry-consume',
  ),
  ENTRY_REPORT_IMAGE_HANDOFF_RECEIPT: signed<Record<string, unknown>, unknown>(
    'image-handoff:entry-report-receipt',
  ),
  ENTRY_CANCEL_IMAGE_HANDOFF: signed<{ reason: HandoffCancelReason }, unknown>(
    'image-handoff:entry-cancel',
  ),
  ENTRY_COLLAPSE: signed('floating-ball:entry-collapse'),
  ENTRY_OPEN_MAIN: signed<{ target: OpenMainTarget }>('floating-ball:entry-open-main'),
  ENTRY_CONTEXT_CHANGED: push<LaunchContext | HandoffCancellation>(
    'floating-ball:entry-context-changed',
  ),
  ENTRY_VISIBILITY_CHANGED: push<QuickChatVisibility>('floating-ball:entry-visibility-changed'),
  ENTRY_FILES_DROP: push<FilesDropNotice>('floating-ball:entry-files-drop'),
  ENTRY_READ_DROP: signed<DropFile, Result<DroppedFile>>('floating-ball:entry-read-drop'),
  ENTRY_ACK_DROP: signed<{ deliveryId: string }, { ok: boolean }>('floating-ball:entry-ack-drop'),
  STATE_CHANGED: push<FloatingBallViewState | CardsState>('floating-ball:state-changed'),
  MAIN_ACTION_CHANGED: push('floating-ball:main-action-changed'),
  MAIN_READ_DROP: request<DropFile, Result<DroppedFile>>('floating-ball:main-read-drop'),
  MAIN_ACK_DROP: request<string, { ok: boolean }>('floating-ball:main-ack-drop'),
  MAIN_GET_ACTION: request<void, Result<LaunchContext>>('floating-ball:main-get-action'),
  MAIN_CONSUME_IMAGE: request<string, Result<ConsumedImage>>('floating-ball:main-consume-image'),
  MAIN_OPEN_SESSION: push<SessionTarget>('floating-ball:main-open-session'),
})
