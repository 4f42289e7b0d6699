/** One line for the log: how a window stood when something was decided about it. */
import type { BrowserWindow } from 'electron'

const QUERIES = {
  windowVisible: 'isVisible',
  windowFocused: 'isFocused',
  windowMinimized: 'isMinimized',
  windowDestroyed: 'isDestroyed',
} as const

type DescribedWindow = Partial<Pick<BrowserWindow, (typeof QUERIES)[keyof typeof QUERIES]>>

/** Never throws, not even for a window that is gone. */
export function describeWindowState(window: DescribedWindow | null | undefined): string {
  return Object.entries(QUERIES)
    .map(([label, query]) => `${label}=${window ? answer(window, query) : null}`)
    .join(' ')
}

function answer(window: DescribedWindow, query: keyof DescribedWindow): string {
  try {
    return String(window[query]?.() ?? 'n/a')
  } catch {
    return 'err'
  }
}
