/*
 * Works on a fake page whose insertCSS promises are settled by hand, so that a restore can fall
 * between the request for a style and the arrival of its key.
 */
import { expect, test, vi } from 'vitest'
import { createDragRegions } from './drag-regions'

test('a style that lands after a restore is removed at once, and the newer one stays', async () => {
  const landings: ((key: string) => void)[] = []
  const page = {
    isDestroyed: () => false,
    insertCSS: () => new Promise<string>(resolve => landings.push(resolve)),
    removeInsertedCSS: vi.fn(async () => {}),
  }
  const regions = createDragRegions()
  regions.suppress([page])
  regions.restore()
  regions.suppress([page])
  // Starts no third insertion: the page has its entry from the moment the second one begins, even
  // without a key.
  regions.suppress([page])
  for (const [index, land] of landings.entries()) land(`style ${index}`)
  await vi.waitFor(() => expect(page.removeInsertedCSS.mock.calls).toEqual([['style 0']]))
  regions.restore()
  expect(page.removeInsertedCSS.mock.calls).toEqual([['style 0'], ['style 1']])
})
