/** All that a modal overlay's page can do: report an action. */
import { contextBridge } from 'electron'
import { tell } from '../../../../lib/messages.preload'
import { MAX_ACTION_LENGTH, OFFICE_MODAL_OVERLAY_ACTION_CHANNEL } from '../actions'

contextBridge.exposeInMainWorld('orvoOfficeModalOverlay', {
  emit(action: unknown) {
    if (typeof action === 'string' && action.length <= MAX_ACTION_LENGTH)
      tell(OFFICE_MODAL_OVERLAY_ACTION_CHANNEL, action)
  },
})
