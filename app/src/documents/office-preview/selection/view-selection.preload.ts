/** Gives a document's page the way to the selection host. Every editor's preload calls it. */
import { contextBridge } from 'electron'
import { ask, subscribe } from '../../../lib/messages.preload'
import { SELECTION_CANCEL, SELECTION_STATE, SELECTION_SUBMIT } from './channels'
import type { SelectionBridge } from './records'

export function offerOfficeSelection() {
  contextBridge.exposeInMainWorld('orvoOfficeSelection', {
    submit: input => ask(SELECTION_SUBMIT, input),
    cancel: requestId => ask(SELECTION_CANCEL, requestId),
    onState: listener => subscribe(SELECTION_STATE, listener),
  } satisfies SelectionBridge)
}
