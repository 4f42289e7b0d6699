/** Asks the workspace to show its settings, which are part of its own pages. */
import type { BrowserWindow } from 'electron'
import { allFrames, runInFrame } from '../../lib/frames'

const SHOW_SETTINGS = `try {
  window.dispatchEvent(
    new CustomEvent('config-modal-show', { detail: { show: true, initTab: 'general' } }),
  )
} catch {}`
const DEADLINE_MS = 5000

/** Returns false if there is no page that can show them. */
export function openSettingsPage(
  window: BrowserWindow | null | undefined,
  isAllowedUrl: (url: string) => boolean,
): boolean {
  if (!window || window.isDestroyed()) return false
  const frames = allFrames(window.webContents).filter(frame => isAllowedUrl(frame.url))
  for (const frame of frames)
    void runInFrame(frame, SHOW_SETTINGS, { deadlineMs: DEADLINE_MS, userGesture: true })
  return frames.length > 0
}
