/** Lets the preview's page hear what to show and tell what it shows and what the user does, and nothing else. */
import { contextBridge } from 'electron'
import { subscribe, tell } from '../../../lib/messages.preload'
import * as channels from '../channels'

const bridge: channels.PreviewBridge = {
  onSource: listener => void subscribe(channels.SOURCE, listener),
  // Unpacks the record into the argument order of the display's showPicture, which the page passes
  // in directly as the listener.
  onFrame: listener =>
    void subscribe(channels.FRAME, ({ id, frame, revision }) => listener(id, frame, revision)),
  onActivationFailed: listener => void subscribe(channels.ACTIVATION_FAILED, listener),
  onStop: listener => void subscribe(channels.STOP, listener),
  stopped: () => tell(channels.STOPPED),
  activate: () => tell(channels.ACTIVATE),
  dismiss: () => tell(channels.DISMISS),
  lost: (id, revision) => tell(channels.LOST, { id, revision }),
  // The page's positional arguments become one named record; the id and revision tell which target
  // the report is about.
  streamState: (ready, id, mode, revision) =>
    tell(channels.STREAM_STATE, { ready, id, mode, revision }),
  sourceSize: (id, width, height, revision) =>
    tell(channels.SOURCE_SIZE, { id, width, height, revision }),
  dragStart: (x, y) => tell(channels.DRAG_START, { x, y }),
  dragMove: (x, y) => tell(channels.DRAG_MOVE, { x, y }),
  dragEnd: completed => tell(channels.DRAG_END, completed),
}

// The page receives these functions alone and reads them under exactly this name. The channels and
// Electron's own messaging stay on this side.
contextBridge.exposeInMainWorld('computerUsePreview', bridge)
