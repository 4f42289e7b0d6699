/** The page's side of the overlay's layout. A child frame knows only its own coordinates, so the top frame helps. */
import { contextBridge } from 'electron'
import { ask } from '../../lib/messages.preload'
import { type Fields, fieldsOf } from '../../lib/values'
import {
  OVERLAY_LAYOUT,
  OVERLAY_LAYOUT_ACTION,
  OVERLAY_LAYOUT_RELAY,
  type OverlayAnswer,
  type OverlayLayoutInput,
  type OverlayMode,
} from './channels'

export function offerOverlayControls() {
  contextBridge.exposeInMainWorld('orvoDesktopOverlayControls', { apiVersion: 1, layout })
}

async function layout(input: OverlayLayoutInput): Promise<OverlayAnswer> {
  if (window === window.top || input?.close) return ask(OVERLAY_LAYOUT, input)
  const answer = await ask(OVERLAY_LAYOUT, { ...input, relayOnly: true })
  if (answer.status) return answer
  window.parent.postMessage({ ...input, action: OVERLAY_LAYOUT_ACTION }, '*')
  return { active: input?.visible === true }
}

/** In the top frame: passes on a child's layout in the window's coordinates. The main process checks the numbers. */
export function relayOverlayLayout(message: Fields, child: HTMLIFrameElement) {
  if (typeof message.id !== 'string' || !message.bounds) return
  const { x, y, width, height } = fieldsOf(message.bounds)
  const place = child.getBoundingClientRect()
  const scaleX = place.width / Math.max(1, child.clientWidth)
  const scaleY = place.height / Math.max(1, child.clientHeight)
  ask(OVERLAY_LAYOUT_RELAY, {
    id: message.id,
    mode: message.mode as OverlayMode,
    visible: message.visible === true,
    bounds: {
      x: place.left + Number(x) * scaleX,
      y: place.top + Number(y) * scaleY,
      width: Number(width) * scaleX,
      height: Number(height) * scaleY,
    },
  }).catch(() => {}) // the child has its answer already
}
