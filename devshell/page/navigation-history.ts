/** Where the page has been, mirrored from Chromium after each step, and the ways back and forth. */
import type { NavigationEntry, NavigationHistory } from 'electron'
import { fromPageUrl } from '../session/session.ts'
import { withClearGaps } from '../unavailable.ts'
import type { Page } from './page.ts'

interface ChromiumEntry {
  id: number
  url: string
  title: string
}

interface ChromiumHistory {
  currentIndex: number
  entries: ChromiumEntry[]
}

const MOST_ATTEMPTS = 100

export function createHistory(page: Page) {
  let entries: ChromiumEntry[] = []
  let current = -1

  function goToIndex(index: number) {
    const entry = entries[index]
    if (entry) page.order('Page.navigateToHistoryEntry', { entryId: entry.id })
  }
  const goToOffset = (offset: number) => goToIndex(current + offset)
  const canGoToOffset = (offset: number) => entries[current + offset] !== undefined
  const describe = ({ url, title }: ChromiumEntry): NavigationEntry => ({
    url: fromPageUrl(url),
    title,
  })

  const read = (): Promise<ChromiumHistory | undefined> =>
    page.send('Page.getNavigationHistory').catch(() => undefined)

  const history = withClearGaps('navigationHistory', {
    canGoBack: () => canGoToOffset(-1),
    canGoForward: () => canGoToOffset(1),
    canGoToOffset,
    goBack: () => goToOffset(-1),
    goForward: () => goToOffset(1),
    goToIndex,
    goToOffset,
    length: () => entries.length,
    getActiveIndex: () => current,
    getEntryAtIndex: index => describe(entries[index]!),
    getAllEntries: () => entries.map(describe),
    clear() {
      page.order('Page.resetNavigationHistory')
      entries = entries.slice(current, current + 1)
      current = entries.length - 1
    },
  } satisfies Partial<NavigationHistory>)

  return {
    history: history as NavigationHistory,

    /** Ends when Chromium itself is there: the page tells of its new address a little earlier. */
    async refresh(url: string) {
      for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
        const known = await read()
        if (known?.entries[known.currentIndex]?.url !== url) continue
        // The blank page that Chromium begins with is no step of the client's.
        const isFirst = current < 0
        if (isFirst) page.order('Page.resetNavigationHistory')
        entries = isFirst ? [known.entries[known.currentIndex]!] : known.entries
        current = isFirst ? 0 : known.currentIndex
        return
      }
    },
  }
}
