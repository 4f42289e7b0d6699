/** Reads what a page asks of the overlay: to open it, and where to show it. */
import type { HandlerDetails, Rectangle } from 'electron'
import type { Unchecked } from '../../lib/messages'
import { fieldsOf } from '../../lib/values'
import { isAllowedUrl } from '../trusted-hosts'
import {
  OVERLAY_MODES,
  OVERLAY_NAME_PREFIX,
  OVERLAY_PATH,
  type OverlayLayoutInput,
  type OverlayMode,
} from './channels'

const OVERLAY_ID = /^[A-Za-z0-9-]{1,80}$/

export interface OverlayRequest {
  id: string
  url: string
  /** The address of the page that asked. */
  source: string
}

export interface Layout {
  mode: OverlayMode
  bounds: Rectangle
  visible: boolean
}

/** Null for every window opening but a trusted page's own overlay. */
export function overlayRequest(
  details: Pick<HandlerDetails, 'frameName' | 'referrer' | 'url'>,
): OverlayRequest | null {
  const { frameName, referrer } = details
  const id = frameName.slice(OVERLAY_NAME_PREFIX.length)
  if (!frameName.startsWith(OVERLAY_NAME_PREFIX) || !OVERLAY_ID.test(id)) return null
  const url = URL.parse(details.url)
  if (!url || !isAllowedUrl(referrer.url)) return null
  const source = new URL(referrer.url)
  if (url.origin !== source.origin || url.pathname !== OVERLAY_PATH) return null
  if (url.search || url.hash || url.username || url.password) return null
  return { id, url: url.href, source: source.href }
}

export function readLayout(input: Unchecked<OverlayLayoutInput>): Layout | undefined {
  const mode = OVERLAY_MODES.find(known => known === input.mode)
  const { x, y, width, height } = fieldsOf(input.bounds) as Record<keyof Rectangle, number>
  if (!mode || ![x, y, width, height].every(Number.isFinite) || width <= 0 || height <= 0) return
  return { mode, bounds: { x, y, width, height }, visible: input.visible === true }
}

/** From the page's CSS pixels to the window's, with at least one pixel inside the window. */
export function viewBounds(bounds: Rectangle, zoom: number, content: Rectangle): Rectangle {
  const fit = (value: number, min: number, max: number) =>
    Math.max(min, Math.min(Math.round(value * zoom), max))
  const x = fit(bounds.x, 0, content.width - 1)
  const y = fit(bounds.y, 0, content.height - 1)
  return {
    x,
    y,
    width: fit(bounds.width, 1, content.width - x),
    height: fit(bounds.height, 1, content.height - y),
  }
}
