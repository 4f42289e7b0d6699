/** The browsing session of the floating ball's own pages: in memory, apart from the workspace's, and without any permission. */
import type { Session } from 'electron'
import { quietly } from '../../lib/quietly'

export const LOCAL_PARTITION = 'orvodesk-floating-local-v2'

/** Returns how to undo it. */
export function refuseAllPermissions(session: Session): () => void {
  session.setPermissionRequestHandler((_page, _permission, answer) => answer(false))
  session.setPermissionCheckHandler(() => false)
  return () => {
    quietly(() => session.setPermissionRequestHandler(null))
    quietly(() => session.setPermissionCheckHandler(null))
  }
}
