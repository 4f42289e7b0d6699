/** The messages between the workspace's image editor and the main process. No message names a file. */
import { push, request } from '../../lib/messages'

export interface ImageEditRequest {
  method: 'state' | 'read' | 'ack'
  input?: { deliveryId: unknown; opened?: unknown }
}

export const CHANNEL = request<ImageEditRequest, { succ: boolean }>('image-edit:invoke')
export const CHANGED = push('image-edit:changed')
export const FORBIDDEN = { succ: false, error: { code: 'FORBIDDEN' } }
