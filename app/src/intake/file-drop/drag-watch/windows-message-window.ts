/** The hidden window to which the native hook reports drags. */
import { errorMessage } from '../../../lib/coded-error'
import { type FileDropDragMessage, parseFileDropMessagePayload } from '../drag-message'
import { FILE_DROP_WINDOW_CLASS } from './contract'
import { createMessageWindow, namedEventExists } from './message-window-calls'

const COPYDATA_DRAG_START = 0x0200
const COPYDATA_DRAG_END = 0x0201
const TYPES = new Map([
  [COPYDATA_DRAG_START, 'start'],
  [COPYDATA_DRAG_END, 'end'],
])

export interface MessageWindowOptions {
  /** Gets every end, and the start of each drag that still lasts. */
  onDrag: (message: FileDropDragMessage) => void
  log: (line: string) => void
}

/** Throws when Windows refuses the window. */
export function createWindowsFileDropMessageWindow({ onDrag, log }: MessageWindowOptions) {
  let isDisposed = false
  const destroy = createMessageWindow(FILE_DROP_WINDOW_CLASS, takeCopyData)
  log(`message window ready class=${FILE_DROP_WINDOW_CLASS}`)

  return {
    isDragSessionActive,

    dispose() {
      if (isDisposed) return
      isDisposed = true
      destroy()
      log('message window disposed')
    },
  }

  function takeCopyData(kind: number, bytes: Uint8Array): boolean {
    if (!TYPES.has(kind)) return false
    const message = parseFileDropMessagePayload(bytes)
    if (!message) log(`invalid WM_COPYDATA payload type=${kind}`)
    else if (message.type !== TYPES.get(kind))
      log(`mismatched WM_COPYDATA payload copyDataType=${kind} type=${message.type}`)
    else return !!setImmediate(handle, message) // the sender waits for this answer
    return false
  }

  function handle(message: FileDropDragMessage) {
    if (isDisposed) return
    if (message.type === 'end' || isDragSessionActive(message.stateEvent)) onDrag(message)
    else log(`ignore ended drag session=${message.stateEvent}`)
  }

  function isDragSessionActive(stateEvent: string): boolean {
    try {
      return namedEventExists(stateEvent)
    } catch (error) {
      log(`drag event check failed: ${errorMessage(error)}`)
      return false
    }
  }
}
