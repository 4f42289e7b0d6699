/** Changes the page zoom in the steps that browsers have. Only the page itself stores the present factor. */
import type { BrowserWindow, Input } from 'electron'
import { sendToFrame, topFrame } from '../../lib/frames'
import { ZOOM_CHANGED, ZOOM_COMMANDS, type ZoomCommand, type ZoomState } from './zoom-messages'

export const ZOOM_FACTORS = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3]
const SMALLEST = ZOOM_FACTORS.at(0)!
const LARGEST = ZOOM_FACTORS.at(-1)!
/** Electron calculates factors from logarithmic levels, so they are slightly inexact. */
const EPSILON = 0.001

export type ZoomAnswer = { succ: false } | ({ succ: true } & ZoomState)

/** Also notifies the page when the zoom is at its limit already, so that the page can show that. */
export function applyZoomCommand(
  window: Pick<BrowserWindow, 'isDestroyed' | 'webContents'> | null | undefined,
  command: unknown,
): ZoomAnswer {
  if (!window || window.isDestroyed() || !isZoomCommand(command)) return { succ: false }
  try {
    const { webContents } = window
    const factor = nextZoomFactor(webContents.getZoomFactor(), command)
    webContents.setZoomFactor(factor)
    const state = buildZoomState(factor)
    sendToFrame(topFrame(webContents), ZOOM_CHANGED, state)
    return { succ: true, ...state }
  } catch {
    return { succ: false } // the page went away meanwhile
  }
}

export function nextZoomFactor(current: number, command: ZoomCommand): number {
  const from = current > 0 && Number.isFinite(current) ? current : 1
  if (command === 'zoom_in') return ZOOM_FACTORS.find(step => step > from + EPSILON) ?? LARGEST
  if (command === 'zoom_out') {
    return ZOOM_FACTORS.findLast(step => step < from - EPSILON) ?? SMALLEST
  }
  return 1
}

export function buildZoomState(factor: number): ZoomState {
  return {
    factor,
    percent: Math.round(factor * 100),
    canZoomIn: factor < LARGEST - EPSILON,
    canZoomOut: factor > SMALLEST + EPSILON,
  }
}

/** Keys by the character that they type, then by their position, for the keypad and for other layouts. */
const SHORTCUTS: Record<ZoomCommand, string[]> = {
  zoom_in: ['+', '=', 'Equal', 'NumpadAdd'],
  zoom_out: ['-', 'Minus', 'NumpadSubtract'],
  zoom_reset: ['0', 'Digit0', 'Numpad0'],
}

export function resolveZoomShortcut(
  input: Pick<Input, 'key' | 'code' | 'alt' | 'control' | 'meta'>,
  platform: NodeJS.Platform,
): ZoomCommand | null {
  const hasModifier = platform === 'darwin' ? input.meta : input.control
  if (!hasModifier || input.alt) return null
  const means = (command: ZoomCommand) =>
    SHORTCUTS[command].includes(input.key) || SHORTCUTS[command].includes(input.code)
  return ZOOM_COMMANDS.find(means) ?? null
}

export function isZoomCommand(command: unknown): command is ZoomCommand {
  return ZOOM_COMMANDS.includes(command as ZoomCommand)
}
