/** The messages between the selection toolbar in a document's page and its host. None of them holds a path. */
import { push, request } from '../../../lib/messages'
import type { SelectionInput, SelectionStateMessage, SubmitAnswer } from './records'

export const SELECTION_SUBMIT = request<SelectionInput, SubmitAnswer>(
  'orvo-office-selection:submit',
)
/** An empty request id cancels whatever is pending. */
export const SELECTION_CANCEL = request<string, { succ: boolean }>('orvo-office-selection:cancel')
export const SELECTION_STATE = push<SelectionStateMessage>('orvo-office-selection:state')
