/** The clipboard's sequence number, and the windows that are told of each copy. */
import { clipboardEvents, clipboardSequence } from '../../../desktop/clipboard.ts'
import { windowOf } from '../../window-handles.ts'
import { postWindowMessage } from '../../window-messages.ts'

const WM_CLIPBOARDUPDATE = 0x031d

/** Also for tests. */
export const clipboardListeners = new Set<bigint>()

clipboardEvents.on('change', () => {
  // A closed window stays in the set and is skipped here, so its handle must be looked up at each
  // change.
  for (const handle of clipboardListeners)
    if (windowOf(handle)) postWindowMessage(handle, WM_CLIPBOARDUPDATE)
})

export const GetClipboardSequenceNumber = clipboardSequence

export function AddClipboardFormatListener(handle: bigint) {
  // Fails for a handle of no client window and for a second registration, so a listener gets one
  // message per copy.
  if (!windowOf(handle) || clipboardListeners.has(handle)) return 0
  clipboardListeners.add(handle)
  return 1
}

export const RemoveClipboardFormatListener = (handle: bigint) =>
  Number(clipboardListeners.delete(handle))
