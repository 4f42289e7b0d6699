/** The notifications of the user's session: lock, log-off, disconnect and their ends. */
import { windowOf } from '../../window-handles.ts'
import { postWindowMessage } from '../../window-messages.ts'

const WM_WTSSESSION_CHANGE = 0x02b1

const registered = new Set<bigint>()

export const WTSRegisterSessionNotification = (handle: bigint) =>
  Number(!!windowOf(handle) && !!registered.add(handle))

export const WTSUnRegisterSessionNotification = (handle: bigint) =>
  Number(registered.delete(handle))

/** For tests: 7 locks the session, 8 unlocks it. */
export function changeSession(code: number) {
  for (const handle of registered)
    if (windowOf(handle)) postWindowMessage(handle, WM_WTSSESSION_CHANGE, code)
}
