/** `webContents.navigationHistory`. Its getters are synchronous, so Chromium's history is copied after each commit. */
import type { NavigationHistory } from 'electron'
import { shellObject } from '../shell-object.ts'
import type { Page } from './page.ts'

interface Entry {
  id: number
  url: string
}

const MOST_ATTEMPTS = 100

export function createHistory(page: Page) {
  let entries: Entry[] = []
  let current = -1

  function go(offset: number) {
    const entry = entries[current + offset]
    if (entry) page.order('Page.navigateToHistoryEntry', { entryId: entry.id })
  }

  return {
    history: shellObject<NavigationHistory>('navigationHistory', {
      canGoBack: () => current > 0,
      canGoForward: () => current < entries.length - 1,
      goBack: () => go(-1),
      goForward: () => go(1),
      clear() {
        if (current < 0) return
        page.order('Page.resetNavigationHistory')
        entries = entries.slice(current, current + 1)
        current = 0
      },
    }),

    /** Asks until the history shows the address: Chromium reports a commit a little before its history has it. */
    async refresh(url: string) {
      for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
        const known = await page.send('Page.getNavigationHistory').catch(() => undefined)
        const entry: Entry | undefined = known?.entries[known.currentIndex]
        if (entry?.url !== url) continue
        // Chromium's initial blank page is not part of Electron's history.
        const isFirst = current < 0
        if (isFirst) page.order('Page.resetNavigationHistory')
        entries = isFirst ? [entry] : known.entries
        current = entries.indexOf(entry)
        return
      }
    },
  }
}
