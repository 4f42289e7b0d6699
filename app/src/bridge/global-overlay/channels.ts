/** How a page asks for its window's overlay and lays it out. */
import { request } from '../../lib/messages'

/** A page opens the overlay with `window.open(OVERLAY_PATH, OVERLAY_NAME_PREFIX + id)`. */
export const OVERLAY_NAME_PREFIX = 'orvo-global-overlay:'
export const OVERLAY_PATH = '/desktop-overlay.html'
/** The action of the window message in which a child frame hands its layout to the top frame. */
export const OVERLAY_LAYOUT_ACTION = 'orvo-global-overlay-layout'

export const OVERLAY_MODES = ['modal', 'popover', 'notification'] as const
export type OverlayMode = (typeof OVERLAY_MODES)[number]

export interface OverlayLayoutInput {
  id: string
  mode?: OverlayMode
  /** In CSS pixels of the window's top page. */
  bounds?: { x: number; y: number; width: number; height: number }
  visible?: boolean
  close?: boolean
  /** Only makes the sending child frame the owner; the geometry follows through the top frame. */
  relayOnly?: boolean
}

export interface OverlayAnswer {
  active: boolean
  /** Set once the client is quitting. */
  status?: 'closing' | 'disposed'
}

export const OVERLAY_LAYOUT = request<OverlayLayoutInput, OverlayAnswer>(
  'orvo-global-overlay:layout',
)
export const OVERLAY_LAYOUT_RELAY = request<OverlayLayoutInput, OverlayAnswer>(
  `${OVERLAY_LAYOUT.name}:relay`,
)
