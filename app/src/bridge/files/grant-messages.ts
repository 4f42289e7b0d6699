/** The main process's side of a page's access to granted files. */
import type { Shell } from 'electron'
import type { MessageHandlers } from '../../lib/message-handlers'
import { GRANT_FILE, GRANT_LIST, OPEN_GRANTED_FILE } from '../channels'
import { trustedSender } from '../trusted-hosts'
import type { LocalFileGrantStore } from './grant-store'
import { normalizeGrantedPath } from './granted-path'

export function answerGrantMessages(
  handlers: MessageHandlers,
  grants: Pick<LocalFileGrantStore, 'grant' | 'has' | 'list'>,
  shell: Pick<Shell, 'openPath'>,
) {
  handlers.answerNow(GRANT_FILE, trustedSender, false, grants.grant)
  handlers.answerNow(GRANT_LIST, trustedSender, [], grants.list)
  handlers.answer(OPEN_GRANTED_FILE, trustedSender, false, async ({ path }) => {
    if (!grants.has(path)) return false
    // Opens the path that was matched, never the page's own spelling: after a link, ".." can lead the system to another
    // file.
    const problem = await shell.openPath(normalizeGrantedPath(path))
    return !problem
  })
}
