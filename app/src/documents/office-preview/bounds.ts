/** From a page's CSS pixels to its window's content coordinates. */
import type { BrowserWindow } from 'electron'
import { fieldsOf } from '../../lib/values'
import type { Bounds } from './channels'

/** Whatever the page sent, the result lies inside the window and is at least 1 by 1. */
export function sanitizeBounds(win: BrowserWindow, raw: unknown): Bounds {
  const content = win.getContentBounds()
  const zoom = windowZoomFactor(win)
  const scaled = (name: keyof Bounds) => Math.trunc(numberOf(fieldsOf(raw)[name]) * zoom)
  const x = Math.max(0, Math.min(scaled('x'), content.width - 1))
  const y = Math.max(0, Math.min(scaled('y'), content.height - 1))
  return {
    x,
    y,
    width: Math.max(1, Math.min(scaled('width'), content.width - x)),
    height: Math.max(1, Math.min(scaled('height'), content.height - y)),
  }
}

export function fullscreenBounds(win: BrowserWindow): Bounds {
  const { width, height } = win.getContentBounds()
  const whole = (length: number) => Math.max(1, Math.trunc(length))
  return { x: 0, y: 0, width: whole(width), height: whole(height) }
}

function windowZoomFactor(win: BrowserWindow): number {
  const zoom = win.webContents.getZoomFactor()
  return Number.isFinite(zoom) && zoom > 0 ? zoom : 1
}

function numberOf(value: unknown): number {
  const number = typeof value === 'object' ? 0 : Number(value)
  return Number.isFinite(number) ? number : 0
}
