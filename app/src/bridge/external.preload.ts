/** The operations of the page's `external` object: the client's identity, its commands, and the user's files. */
import { APP_UPDATE_STATUS, type AppUpdateStatusSnapshot } from '../app-update/channels'
import { ask, subscribe } from '../lib/messages.preload'
import { randomUuid } from '../lib/random-uuid.preload'
import { APP_COMMAND } from './channels'
import type { connectLocalFileAccess } from './files/local-files.preload'
import type { ClientIdentity } from './page/identity.preload'
import { supportsAppCmd } from './supported-commands'

export function createExternal(
  identity: ClientIdentity,
  files: ReturnType<typeof connectLocalFileAccess>,
) {
  const sid = randomUuid()
  return {
    GetSID: () => sid,
    GetVersion: identity.ensureVersion,
    GetMID: identity.ensureLocalMid,
    IsTarn: () => identity.isTarn,
    AppCmd,
    SupportsAppCmd: supportsAppCmd,
    GetLocalFilePath: files.getLocalFilePath,
    ReadLocalFileDataUrl: files.readLocalFileDataUrl,
    ReadLocalFileBlob: files.readLocalFileBlob,
    GetLocalFileSize: files.readLocalFileSize,
    OpenLocalFile: files.openLocalFile,
    onAppUpdateStatus: (callback: (snapshot: AppUpdateStatusSnapshot) => void) =>
      subscribe(APP_UPDATE_STATUS, callback),
  }
}

type CommandCallback = (status: 0 | -1, answer: string) => void

/** Older pages give a session and a module first, which nobody reads any more. */
function AppCmd(
  _session: unknown,
  _module: unknown,
  eventName: string,
  p1?: string,
  p2?: string,
  callback?: CommandCallback,
) {
  ask(APP_COMMAND, { eventName, p1, p2 })
    .then(answer => {
      // Not returned: a promise from the page's callback may fail, which is no failure of the command.
      callback?.(0, typeof answer === 'string' ? answer : JSON.stringify(answer ?? ''))
    })
    .catch(() => callback?.(-1, ''))
    .catch(() => {}) // the page's own fault
}
