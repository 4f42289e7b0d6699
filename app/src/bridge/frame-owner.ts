/**
 * The sender checks of previews, document views, cloud files and the embedded browser. Each turns the sending frame
 * into the owner of whatever the request creates, or into null.
 */
import type { BrowserWindow } from 'electron'
import { isSameFrame, readFrameSnapshot, topFrame } from '../lib/frames'
import type { Sender } from '../lib/message-handlers'
import {
  type DesktopVmOrigin,
  isDocumentBrowserEntryOrigin,
  isDocumentBrowserEntryUrl,
  type PageOrigin,
  parseCloudArtifactOrigin,
  parseElecPreviewOrigin,
} from './workspace-pages'

export interface FrameOwner extends Sender {
  win: BrowserWindow
  ownerOrigin: string
  /** The entry page, which may use the embedded browser and nothing else. */
  documentEntry?: true
}

type LocalPreviewOwner = FrameOwner & { caller: DesktopVmOrigin }
type CloudPreviewOwner = FrameOwner & { caller: PageOrigin }

export interface AttestedOwner extends LocalPreviewOwner {
  localDeviceId: string
  authorizationGeneration: number | null
}

export interface CloudArtifactOwner extends CloudPreviewOwner {
  accountHash: string
  /** Whether the same page is still there, with the same account signed in. */
  assertCurrent: () => Promise<boolean>
}

export interface VmAuthorizer {
  /** Whether the VM is this device's own. May wait for the network. */
  authorize(vmId: string): Promise<boolean>
  getIdentityHash(): string
  getGeneration?(): number
}

interface CallerCheckOptions {
  windows: Pick<typeof BrowserWindow, 'fromWebContents'>
  getMainWindow: () => BrowserWindow | null
}

export function createCallerChecks({ windows, getMainWindow }: CallerCheckOptions) {
  const inspectLocalPreviewEvent = (sender: Sender): LocalPreviewOwner | null =>
    ownerOf(sender, parseElecPreviewOrigin(sender.url))
  const inspectCloudPreviewEvent = (sender: Sender): CloudPreviewOwner | null =>
    ownerOf(sender, parseCloudArtifactOrigin(sender.url))

  return {
    inspectLocalPreviewEvent,
    inspectCloudPreviewEvent,

    inspectOfficePreviewEvent: (sender: Sender): FrameOwner | null =>
      inspectLocalPreviewEvent(sender) ?? inspectCloudPreviewEvent(sender),

    /** `cleanupOnly` is for hiding or closing a browser: the entry site may be on another of its pages by then. */
    inspectEmbeddedBrowserEvent: (sender: Sender, cleanupOnly = false): FrameOwner | null =>
      inspectLocalPreviewEvent(sender) ?? documentEntryOwner(sender, cleanupOnly),

    /** What was granted to a page during the wait never passes to the page that replaced it. */
    async authenticateLocalPreviewEvent(
      sender: Sender,
      authorizer: VmAuthorizer,
    ): Promise<AttestedOwner | null> {
      const asking = inspectLocalPreviewEvent(sender)
      const localDeviceId = asking && (await attest(authorizer, asking.caller.vmId))
      const owner = localDeviceId && isUnchanged(sender) && inspectLocalPreviewEvent(sender)
      if (!owner) return null
      const authorizationGeneration = authorizer.getGeneration?.() ?? null
      return { ...owner, localDeviceId, authorizationGeneration }
    },

    async authenticateCloudArtifactEvent(
      sender: Sender,
      getAccountHash: () => Promise<string>,
    ): Promise<CloudArtifactOwner | null> {
      const readAccount = () => orEmpty(getAccountHash)
      const accountHash = inspectCloudPreviewEvent(sender) && (await readAccount())
      const owner = accountHash && isUnchanged(sender) && inspectCloudPreviewEvent(sender)
      if (!owner) return null
      const assertCurrent = async () =>
        isUnchanged(sender) && (await readAccount()) === accountHash && isUnchanged(sender)
      return { ...owner, accountHash, assertCurrent }
    },
  }

  function ownerOf<Caller extends PageOrigin>(sender: Sender, caller: Caller | null) {
    if (!caller || sender.detached || sender.contents.isDestroyed()) return null
    const win = windows.fromWebContents(sender.contents)
    return win && !win.isDestroyed() ? { ...sender, win, caller, ownerOrigin: caller.origin } : null
  }

  function documentEntryOwner(sender: Sender, cleanupOnly: boolean): FrameOwner | null {
    const isEntry = cleanupOnly ? isDocumentBrowserEntryOrigin : isDocumentBrowserEntryUrl
    const win = getMainWindow()
    if (!isEntry(sender.url) || sender.detached || !win || win.isDestroyed()) return null
    if (win.webContents !== sender.contents) return null
    if (!isSameFrame(topFrame(sender.contents), sender)) return null
    return { ...sender, win, ownerOrigin: new URL(sender.url).origin, documentEntry: true }
  }
}

export type CallerChecks = ReturnType<typeof createCallerChecks>

/** Two frames with the same address are different owners, and so are two documents of one frame. */
export function isSameOwner(one: Sender, other: Sender): boolean {
  return one.contents === other.contents && isSameFrame(one, other)
}

/** After a wait: whether the frame is still attached, with the document and the address that it had then. */
export function isUnchanged(sender: Sender): boolean {
  const now = readFrameSnapshot(sender.frame)
  if (!now || now.detached || sender.contents.isDestroyed()) return false
  return isSameFrame(now, sender) && now.url === sender.url
}

/** This device's identity hash when the VM is its own, else the empty text. */
function attest(authorizer: VmAuthorizer, vmId: string): Promise<string> {
  return orEmpty(async () =>
    (await authorizer.authorize(vmId)) ? authorizer.getIdentityHash() : '',
  )
}

async function orEmpty(read: () => Promise<string>): Promise<string> {
  try {
    return await read()
  } catch {
    return '' // what can't be confirmed is refused
  }
}
