/** Lets the toast's page hear its notices and answer them, and do nothing else. */
import { contextBridge, ipcRenderer } from 'electron'
import type { PushChannel } from '../../lib/messages'
import {
  TOAST_ACTION,
  TOAST_CONTENT,
  TOAST_FADEOUT,
  TOAST_REPLAY_ENTRANCE,
  TOAST_RESIZE,
  type ToastBridge,
} from './toast-channels'

const bridge: ToastBridge = {
  onContent: listener => listen(TOAST_CONTENT, listener),
  onFadeout: listener => listen(TOAST_FADEOUT, listener),
  onReplayEntrance: listener => listen(TOAST_REPLAY_ENTRANCE, listener),
  send: action => ipcRenderer.send(TOAST_ACTION.name, action),
  resize: size => ipcRenderer.send(TOAST_RESIZE.name, size),
}

contextBridge.exposeInMainWorld('toastBridge', bridge)

/** Answers how to stop listening. */
function listen<Payload>(channel: PushChannel<Payload>, listener: (payload: Payload) => void) {
  if (typeof listener !== 'function') return () => {}
  const hear = (_event: unknown, payload: Payload) => {
    try {
      listener(payload)
    } catch {
      // The other listeners are still to be told.
    }
  }
  ipcRenderer.on(channel.name, hear)
  return () => {
    ipcRenderer.off(channel.name, hear)
  }
}
