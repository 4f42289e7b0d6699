/** The messages between the video editor's page and the main process. */
import { push, request } from '../lib/messages'
import type { Fields } from '../lib/values'

/** Every request of the page. What comes back depends on the action, so each caller checks the fields that it uses. */
export const VIDEO_REQUEST = request<{ action: string; input?: unknown }, unknown>(
  'orvo-video-workspace:request',
)
export const VIDEO_VISIBILITY = push<boolean>('orvo-video-workspace:visibility')

/** What the page asks of its host. All other actions edit the film. */
export const VIDEO_HOST_ACTIONS = [
  'initialize',
  'editability',
  'transfer',
  'generationStatus',
  'repairRequest',
  'cancelGeneration',
  'escape',
] as const

/** A chat's page asks for the repair of a film that didn't open. */
export const VIDEO_REPAIR = request<
  { action: string; projectRef: string; diagnostic?: unknown },
  Fields
>('office-preview:video-repair-request')
