/** How long a page itself works on something; waiting for frames, timers or other processes doesn't count. */
import type { Page } from 'playwright-core'

/** Two frames: the second one has what the first one's layout caused. */
export async function drawn(page: Page) {
  for (let frame = 0; frame < 2; frame++)
    await page.evaluate(() => new Promise(resolve => requestAnimationFrame(resolve)))
}

/** How long the page's thread worked, in ms. Waiting doesn't count, and neither does what other programs took from it. */
export async function busyTime(page: Page, work: () => Promise<void>): Promise<number> {
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })
  const read = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000
  }
  const before = await read()
  await work()
  const time = (await read()) - before
  await devtools.detach()
  return time
}
