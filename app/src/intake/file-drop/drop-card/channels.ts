/** The messages between the drop card's page and its controller. */
import { notice, push, request } from '../../../lib/messages'

export type Submission = { succ: true; count: number } | { succ: false; error: { code: string } }

export const SUBMIT = request<{ paths: string[] }, Submission>('file-drop:submit')
export const CANCEL = notice('file-drop:cancel')
export const EXPAND = notice('file-drop:expand')
export const RESET = push('file-drop:reset')
export const HIDE = push('file-drop:hide')
