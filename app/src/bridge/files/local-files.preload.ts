/** Connects a frame's access to granted files with the grant store in the main process. */
import { webUtils } from 'electron'
import { ask, askNow } from '../../lib/messages.preload'
import { GRANT_FILE, GRANT_LIST, OPEN_GRANTED_FILE } from '../channels'
import { createLocalFileAccess } from './local-file-access'

/** `deliveredPaths` knows the files that the desktop itself handed to the page. */
export function connectLocalFileAccess(deliveredPaths: WeakMap<object, string>) {
  return createLocalFileAccess({
    pathOfFile: file => deliveredPaths.get(file as object) ?? webUtils.getPathForFile(file as File),
    openLocalPath: path => ask(OPEN_GRANTED_FILE, { path }),
    onGrantPath: path => askNow(GRANT_FILE, path),
    restoreGrantedPaths: () => askNow(GRANT_LIST),
  })
}
