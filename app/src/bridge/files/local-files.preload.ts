/** Connects a frame's access to granted files with the grant store in the main process. */
import { webUtils } from 'electron'
import { lazy } from '../../lib/lazy'
import { ask, askNow } from '../../lib/messages.preload'
import { GRANT_FILE, GRANT_LIST, OPEN_GRANTED_FILE } from '../channels'

type AccessModule = typeof import('./local-file-access')

/** `deliveredPaths` knows the files that the desktop itself handed to the page. */
export function connectLocalFileAccess(deliveredPaths: WeakMap<object, string>) {
  // Loaded with the first file, as every page starts this script.
  const access = lazy(() => {
    const { createLocalFileAccess }: AccessModule = require('./local-file-access')
    return createLocalFileAccess({
      pathOfFile: file =>
        deliveredPaths.get(file as object) ?? webUtils.getPathForFile(file as File),
      openLocalPath: path => ask(OPEN_GRANTED_FILE, { path }),
      onGrantPath: path => askNow(GRANT_FILE, path),
      restoreGrantedPaths: () => askNow(GRANT_LIST),
    })
  })
  return {
    getLocalFilePath: (file: unknown) => access().getLocalFilePath(file),
    readLocalFileDataUrl: (path: unknown) => access().readLocalFileDataUrl(path),
    readLocalFileBlob: (path: unknown) => access().readLocalFileBlob(path),
    readLocalFileSize: (path: unknown) => access().readLocalFileSize(path),
    openLocalFile: (path: unknown) => access().openLocalFile(path),
  }
}
