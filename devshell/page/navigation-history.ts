/** Where the page has been, mirrored from Chromium after each step, and the ways back and forth. */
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
    }),

    /** Ends when Chromium itself has arrived: it tells of the new address a little earlier, and then refuses to answer. */
    async refresh(url: string) {
      for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
        const known = await page.send('Page.getNavigationHistory').catch(() => undefined)
        const entry: Entry | undefined = known?.entries[known.currentIndex]
        if (entry?.url !== url) continue
        // The blank page that Chromium begins with is no step of the client's.
        const isFirst = current < 0
        if (isFirst) page.order('Page.resetNavigationHistory')
        entries = isFirst ? [entry] : known.entries
        current = entries.indexOf(entry)
        return
      }
    },
  }
}
