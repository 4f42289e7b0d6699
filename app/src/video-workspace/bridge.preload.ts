/** The bridge script of the video editor's page. The preview in a frame of that page is foreign code and gets nothing. */
import { contextBridge } from 'electron'
import { THEME_CHANGED } from '../documents/office-preview/editor-channels'
import { ask, subscribe } from '../lib/messages.preload'
import { VIDEO_HOST_ACTIONS, VIDEO_REQUEST, VIDEO_VISIBILITY } from './channels'
import { VIDEO_EDIT_CHANNELS } from './shared/videoEditApi'

if (window === top) {
  contextBridge.exposeInMainWorld('workGui', {
    videoEdit: requestsFor(Object.keys(VIDEO_EDIT_CHANNELS)),
  })
  contextBridge.exposeInMainWorld('orvoVideoHost', {
    ...requestsFor(VIDEO_HOST_ACTIONS),
    onVisibility: (callback: unknown) =>
      typeof callback === 'function'
        ? subscribe(VIDEO_VISIBILITY, isVisible => callback(isVisible === true))
        : () => {},
    onTheme: (callback: (theme: unknown) => void) => subscribe(THEME_CHANGED, callback),
  })
}

/** Passed on as they are: the main process checks what the page sends. */
function requestsFor(actions: readonly string[]) {
  return Object.fromEntries(
    actions.map(action => [action, (input: unknown) => ask(VIDEO_REQUEST, { action, input })]),
  )
}
