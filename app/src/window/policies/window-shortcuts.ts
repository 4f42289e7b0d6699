/** The keys that the client takes for itself before the page sees them, whichever frame has the focus. */
import type { BrowserWindow, Input } from 'electron'
import { applyZoomCommand, resolveZoomShortcut } from '../zoom/zoom'
import { openSettingsPage } from './settings-page'

export interface WindowShortcutOptions {
  isAllowedUrl: (url: string) => boolean
  /** Decides who may open the inspector. If absent, the page receives the key. */
  requestOpenInspector?: () => unknown
  platform?: NodeJS.Platform
}

interface Shortcut {
  matches: (input: Input) => boolean
  run: (input: Input) => unknown
}

export function registerWindowShortcuts(
  window: BrowserWindow,
  { isAllowedUrl, requestOpenInspector, platform = process.platform }: WindowShortcutOptions,
) {
  const page = window.webContents
  const isMac = platform === 'darwin'
  // The main modifier is Cmd on macOS and Ctrl elsewhere; hasOther is the reverse, so that
  // Ctrl+Cmd+, isn't taken for the settings key.
  const hasPrimary = ({ control, meta }: Input) => (isMac ? meta : control)
  const hasOther = ({ control, meta }: Input) => (isMac ? control : meta)

  /** The first match wins. */
  const shortcuts: Shortcut[] = [
    {
      // With Alt and Shift held, J may give another character, as on a Mac, so the physical key
      // counts as well. Without an inspector this entry never matches, and the search goes on.
      matches: input =>
        !!requestOpenInspector &&
        hasPrimary(input) &&
        input.alt &&
        input.shift &&
        (input.code === 'KeyJ' || input.key.toLowerCase() === 'j'),
      run: () => requestOpenInspector?.(),
    },
    {
      matches: input =>
        input.key === ',' && hasPrimary(input) && !hasOther(input) && !input.alt && !input.shift,
      run: () => openSettingsPage(window, isAllowedUrl),
    },
    {
      matches: input => !!resolveZoomShortcut(input, platform),
      run: input => applyZoomCommand(window, resolveZoomShortcut(input, platform)),
    },
    {
      // The comparison is case-sensitive: with Shift the key arrives as R and doesn't match. F5
      // reloads whatever modifiers are held.
      matches: input => input.key === 'F5' || (hasPrimary(input) && input.key === 'r'),
      run: () => page.reload(),
    },
    {
      // This asks for Ctrl itself on every platform, not for the main modifier.
      matches: input => input.control && input.key === 'F12',
      run: () => page.toggleDevTools(),
    },
  ]

  page.on('before-input-event', (event, input) => {
    if (input.type !== 'keyDown') return
    const shortcut = shortcuts.find(candidate => candidate.matches(input))
    if (!shortcut) return
    // Only a matched key is withheld; the others reach the page.
    event.preventDefault()
    shortcut.run(input)
  })
}
