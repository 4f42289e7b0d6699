/** The messages by which shared cards and attached files reach the page. None carries a file's content. */
import { type NoticeChannel, notice, type PushChannel, push } from '../../lib/messages'
import type { FileAttachPayload } from '../file-attach/payload'
import type { ShareOpenPayload } from '../share-open/share-card'

/** The one error that an acknowledgement can carry. */
export const FILE_UNAVAILABLE = 'FILE_UNAVAILABLE'

export interface FileAttachContent extends FileAttachPayload {
  source?: 'external-cli' | 'system-file-open'
  /** For documents that the system opened with the client: one for each path, by which the page claims it. */
  systemFileOpen?: { fileOpenId: string }[]
}

export interface FileAttachMessage extends FileAttachContent {
  deliveryId: string
  /** The media type of each path. The table of types is too large for a script that every frame loads. */
  types: string[]
}

export interface ShareOpenMessage extends ShareOpenPayload {
  deliveryId: string
}

export interface DeliveryChannels<Message> {
  deliver: PushChannel<Message>
  completed: NoticeChannel<{ deliveryId: string; error?: string }>
  diagnostic: NoticeChannel<{ stage: string; deliveryId: string; error: string }>
}

/** How a receiver in the bridge script reaches the main process. */
export interface PagePort {
  subscribe<Payload>(channel: PushChannel<Payload>, listener: (payload: unknown) => void): unknown
  tell<Payload extends object>(channel: NoticeChannel<Payload>, payload: Payload): void
}

export const FILE_ATTACH: DeliveryChannels<FileAttachMessage> = {
  deliver: push('file-attach:deliver'),
  completed: notice('file-attach:completed'),
  diagnostic: notice('file-attach:diagnostic'),
}

export const SHARE_OPEN: DeliveryChannels<ShareOpenMessage> = {
  deliver: push('share-open:deliver'),
  completed: notice('share-open:completed'),
  diagnostic: notice('share-open:diagnostic'),
}
