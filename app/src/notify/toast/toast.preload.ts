/** Lets the toast's page hear its notifications and answer them, and do nothing else. */
import { contextBridge } from 'electron'
import { subscribe, tell } from '../../lib/messages.preload'
import {
  TOAST_ACTION,
  TOAST_CONTENT,
  TOAST_FADEOUT,
  TOAST_REPLAY_ENTRANCE,
  TOAST_RESIZE,
  type ToastBridge,
} from './toast-channels'

const bridge: ToastBridge = {
  onContent: listener => subscribe(TOAST_CONTENT, listener),
  onFadeout: listener => subscribe(TOAST_FADEOUT, listener),
  onReplayEntrance: listener => subscribe(TOAST_REPLAY_ENTRANCE, listener),
  send: action => tell(TOAST_ACTION, action),
  resize: size => tell(TOAST_RESIZE, size),
}

contextBridge.exposeInMainWorld('toastBridge', bridge)
