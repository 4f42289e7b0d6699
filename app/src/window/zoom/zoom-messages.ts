/** What pages and the main process tell each other about the page zoom. */
import { push } from '../../lib/messages'

export const ZOOM_COMMANDS = ['zoom_in', 'zoom_out', 'zoom_reset'] as const
export type ZoomCommand = (typeof ZOOM_COMMANDS)[number]

export interface ZoomState {
  factor: number
  percent: number
  canZoomIn: boolean
  canZoomOut: boolean
}

/** To the window's top frame, after every zoom command. */
export const ZOOM_CHANGED = push<ZoomState>('window:zoom-changed')
