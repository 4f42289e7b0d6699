import type { WebContents } from 'electron'

/** Electron never settles a script whose page has closed or crashed. This rejects then. */
export function whilePageLives<Result>(page: WebContents, work: Promise<Result>): Promise<Result> {
  const { promise, reject } = Promise.withResolvers<never>()
  const onGone = () => reject(new Error('the page is gone'))
  page.on('render-process-gone', onGone).on('destroyed', onGone)
  return Promise.race([work, promise]).finally(() => {
    page.off('render-process-gone', onGone).off('destroyed', onGone)
  })
}
