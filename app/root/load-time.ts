import type { LocalFileGrantStore } from '../src/bridge/files/grant-store'
import type { ResolvePath } from '../src/foundation/application'
import type { Credential } from '../src/foundation/identity/credential'
import type { createDeviceIdentity } from '../src/foundation/identity/device-identity'
import type { LogFiles } from '../src/foundation/log-files'
import type { Sls } from '../src/foundation/telemetry/sls'
import type { DevDockIcon } from '../src/launch/developer-options'
import type { MessageHandlers } from '../src/lib/message-handlers'
import type { Quit } from '../src/quit/quit'
import type { Releases } from '../src/quit/releases'
import type { MainWindowSlot } from '../src/window/main-window-slot'
import type { MessageBoxes } from '../src/window/message-boxes'
import type { VisibilityWish } from '../src/window/visibility-wish'
import type { DocumentOpen } from './documents/document-open'
import type { wireExternalOpen } from './launch/external-open'
import type { Launches } from './launch/launches'

/** What exists from the load of the main script on, before the desktop and even without one. */
export interface LoadTimeServices {
  dockIcon: DevDockIcon | null
  documentOpen: DocumentOpen
  externalOpen: ReturnType<typeof wireExternalOpen>
  /** Remembers for the next start that the graphics processor fails. */
  gpuStateFile: string
  grants: LocalFileGrantStore
  handlers: MessageHandlers
  identity: ReturnType<typeof createDeviceIdentity> & Pick<Credential, 'sealCredential'>
  /** False when another program imports a login through this process: no box may wait for a user then. */
  isAttended: boolean
  launches: Launches
  logFiles: LogFiles
  mainWindow: MainWindowSlot
  messageBoxes: MessageBoxes
  quit: Quit
  releases: Releases
  resolvePath: ResolvePath
  settingsFolder: string
  sls: Sls
  visibility: VisibilityWish
}
