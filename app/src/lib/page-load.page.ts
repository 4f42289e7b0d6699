/** Whether this page has taken the place of an earlier one of the same document, which showed an older state of it. */
export function wasLoadedAgain(): boolean {
  const [navigation] = performance.getEntriesByType('navigation')
  return (navigation as PerformanceNavigationTiming | undefined)?.type === 'reload'
}
