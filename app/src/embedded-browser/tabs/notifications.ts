/**
 * A shown tab covers the page's session notifications, so they are drawn in an overlay above it. The page hears
 * "available" when it may ask for that, and "fallback" when it has to draw them itself again.
 */
import type { BrowserWindow } from 'electron'
import { type FrameOwner, isSameOwner } from '../../bridge/frame-owner'
import { VIEW_MODAL_EVENT } from '../../documents/office-preview/channels'
import {
  isNotificationClick,
  type OfficeModalAction,
} from '../../documents/office-preview/overlays/actions'
import type {
  CreateModalOverlay,
  OfficeModalOverlay,
} from '../../documents/office-preview/overlays/modal-overlay'
import { errorMessage } from '../../lib/coded-error'
import { sendToFrame } from '../../lib/frames'
import type { Fields } from '../../lib/values'
import { keyboardOf } from '../../window/keyboard'
import { ownerIsLive } from './owners'
import type { Tab } from './tab'

export interface NotificationOptions {
  createNotificationOverlay: CreateModalOverlay
  log: (line: string) => void
}

export function createNotifications(
  /** The open tabs, oldest first. */
  tabs: ReadonlyMap<string, Tab>,
  { createNotificationOverlay, log }: NotificationOptions,
) {
  /** A window has one overlay, which belongs to the frame that first needed it. */
  const overlays = new Map<BrowserWindow, { overlay: OfficeModalOverlay; owner: FrameOwner }>()
  const announced = new WeakSet<Tab>()

  return {
    setNotification,

    /** To be called after every change that can show or hide a tab. */
    followTab(tab: Tab) {
      if (!isShown(tab)) {
        announced.delete(tab)
        hideUnlessNeeded(tab.owner.win)
      } else if (!announced.has(tab)) {
        announced.add(tab)
        tell(tab.owner, { action: 'available' })
      }
    },

    tabClosed({ owner: { win } }: Tab) {
      const entry = overlays.get(win)
      if (!entry || tabsOf(entry.owner).length > 0) return hideUnlessNeeded(win)
      fallBack(win)
      entry.overlay.dispose()
      overlays.delete(win)
    },
  }

  /** Whether the notification is on screen afterwards, or the request to hide it was honoured. */
  async function setNotification(owner: FrameOwner, input: Fields): Promise<boolean> {
    const existing = overlays.get(owner.win)
    if (existing && !isSameOwner(existing.owner, owner)) return false
    if (input.visible !== true) {
      existing?.overlay.hide()
      return true
    }
    const tab = tabsOf(owner).findLast(isShown)
    const overlay = tab && (existing?.overlay ?? addOverlay(owner))
    if (!overlay) return false
    try {
      const isDrawn = await overlay.show(input)
      if (overlays.get(owner.win)?.overlay !== overlay) return false
      if (isShown(tab)) return isDrawn
      overlay.hide()
    } catch (error) {
      log(`notification overlay failed: ${errorMessage(error)}`)
    }
    return false
  }

  function addOverlay(owner: FrameOwner) {
    try {
      const overlay = createNotificationOverlay(owner.win, action => {
        if (isNotificationClick(action) && ownerIsLive(owner)) keyboardOf(owner.win).give()
        tell(owner, action)
      })
      overlays.set(owner.win, { overlay, owner })
      return overlay
    } catch (error) {
      log(`notification overlay unavailable: ${errorMessage(error)}`)
    }
  }

  function hideUnlessNeeded(win: BrowserWindow) {
    if (![...tabs.values()].some(tab => tab.owner.win === win && isShown(tab))) fallBack(win)
  }

  function fallBack(win: BrowserWindow) {
    const entry = overlays.get(win)
    if (!entry?.overlay.visible) return
    entry.overlay.hide()
    tell(entry.owner, { action: 'fallback' })
  }

  function tabsOf(owner: FrameOwner): Tab[] {
    return [...tabs.values()].filter(tab => isSameOwner(tab.owner, owner))
  }
}

function isShown(tab: Tab): boolean {
  return !tab.disposed && tab.desiredVisible && tab.pageReady && !tab.errorCode
}

function tell(owner: FrameOwner, action: OfficeModalAction) {
  if (ownerIsLive(owner))
    sendToFrame(owner, VIEW_MODAL_EVENT, { type: 'session-notify', ...action })
}
