/**
 * Collects what the subsystems offer to a trusted frame. A feature adds one line here; where it is not for every
 * trusted frame, it tests the frame itself (bridge/workspace-pages.ts).
 */
import { contextBridge } from 'electron'
import { WINDOW_OPEN } from '../bridge/channels'
import { createExternal } from '../bridge/external.preload'
import { connectLocalFileAccess } from '../bridge/files/local-files.preload'
import {
  OVERLAY_LAYOUT_ACTION,
  OVERLAY_NAME_PREFIX,
  OVERLAY_PATH,
} from '../bridge/global-overlay/channels'
import {
  offerOverlayControls,
  relayOverlayLayout,
} from '../bridge/global-overlay/overlay-controls.preload'
import type { DesktopBridge, PageWorldSettings } from '../bridge/page/compatibility.page'
import type { FileIntake } from '../bridge/page/file-delivery'
import { type FrameRelays, relayChildMessages } from '../bridge/page/frame-relay.preload'
import { seedOwnGateway } from '../bridge/page/gateway-seed.preload'
import { type ClientIdentity, queryIdentity } from '../bridge/page/identity.preload'
import { vmDomains } from '../bridge/workspace-pages'
import { createLocalFirst } from '../core/page-socket/local-first.preload'
import { createLocalCoreWsTransport } from '../core/page-socket/transport.preload'
import { offerDesktopPets } from '../desktop-pets/bridge/pets.preload'
import { offerVoiceCapture } from '../desktop-voice/page/voice-offers.preload'
import { createCloudArtifactEditApi } from '../documents/cloud-artifact-edit/page/cloud-edits.preload'
import { offerDocumentOpen } from '../documents/document-open/page/document-open.preload'
import {
  createOfficePreview,
  OFFICE_RELAYS,
} from '../documents/office-preview/page/office-preview.preload'
import { createEmbeddedBrowser, relayBrowserLayout } from '../embedded-browser/browser.preload'
import { BROWSER_LAYOUT_ACTION } from '../embedded-browser/channels'
import {
  offerDesktopImport,
  offerFloatingBallHost,
  receiveOpenedSessions,
} from '../floating-ball/messages/workspace-offers.preload'
import { parseCoreAddr } from '../foundation/core/core-address'
import { receiveDroppedFiles } from '../intake/file-drop/file-drop-receiver.preload'
import { offerImageEdit } from '../intake/image-edit/image-edit.preload'
import { receiveLaunchContent } from '../launch/delivery/receivers.preload'
import { ask } from '../lib/messages.preload'
import { createLocalPreviewApi } from '../local-preview/page/local-preview.preload'
import { relayHeartbeat } from '../startup/recovery/heartbeat.preload'
import { tellTaps, tellTextClicks } from '../window/text-clicks.preload'
import { showZoomIndicator } from '../window/zoom/zoom.preload'
import { installPageWorld } from './page-world.page'

type LocalFileAccess = ReturnType<typeof connectLocalFileAccess>

/** Each gives the page a global object of its own. */
const PAGE_OBJECTS: ((files: LocalFileAccess) => void)[] = [
  offerFloatingBallHost,
  offerDesktopImport,
  offerDesktopPets,
  offerImageEdit,
  offerDocumentOpen,
  offerOverlayControls,
  offerVoiceCapture,
]

/** What only the top frame does. */
const TOP_FRAME_DUTIES = [receiveOpenedSessions, relayHeartbeat, showZoomIndicator]

/** What the top frame passes on for its child frames. */
const FRAME_RELAYS: FrameRelays = {
  [OVERLAY_LAYOUT_ACTION]: relayOverlayLayout,
  [BROWSER_LAYOUT_ACTION]: relayBrowserLayout,
  ...OFFICE_RELAYS,
}

/** Each takes what the desktop sends to the page; they start once the page's world is set up. */
const RECEIVERS: ((intake: FileIntake) => void)[] = [receiveDroppedFiles, receiveLaunchContent]

export function offerToTrustedFrame() {
  const deliveredPaths = new WeakMap<object, string>()
  const files = connectLocalFileAccess(deliveredPaths)

  for (const offer of PAGE_OBJECTS) offer(files)
  if (window === window.top) {
    for (const start of TOP_FRAME_DUTIES) start()
    relayChildMessages(FRAME_RELAYS)
  }
  seedOwnGateway()
  tellTextClicks()
  tellTaps()
  contextBridge.exposeInMainWorld('orvoDesktopBridge', createDesktopBridge(queryIdentity(), files))

  // The installer reads the objects above from the page's window.
  const settings: PageWorldSettings = {
    localWsUrl: `ws://${parseCoreAddr().addr}`,
    vmDomains: vmDomains(),
    overlay: { path: OVERLAY_PATH, namePrefix: OVERLAY_NAME_PREFIX },
  }
  // The page's content security policy binds this world's `eval` too, but no function that is sent over.
  const delivery = contextBridge.executeInMainWorld({ func: installPageWorld, args: [settings] })
  const intake: FileIntake = {
    delivery,
    onFileCreated(record, filePath) {
      deliveredPaths.set(record, filePath)
      record.localPath = files.getLocalFilePath(record)
    },
  }
  for (const receive of RECEIVERS) receive(intake)
}

function createDesktopBridge(identity: ClientIdentity, files: LocalFileAccess): DesktopBridge {
  return {
    external: createExternal(identity, files),
    localPreview: createLocalPreviewApi(),
    cloudArtifactEdit: createCloudArtifactEditApi(),
    officePreview: createOfficePreview(),
    embeddedBrowser: createEmbeddedBrowser(),
    openWindow: url => ask(WINDOW_OPEN, { url }),
    localWs: createLocalCoreWsTransport(),
    ...createLocalFirst(identity.ensureLocalMid),
  }
}
