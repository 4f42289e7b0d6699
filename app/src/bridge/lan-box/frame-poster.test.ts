/*
 * Runs the poster's script in a separate context whose window holds just the callback, after the
 * frame has changed in one respect since its snapshot.
 */
import { runInNewContext } from 'node:vm'
import type { WebFrameMain } from 'electron'
import { expect, test, vi } from 'vitest'
import { deployment } from '../../foundation/deployment'
import { readFrameSnapshot } from '../../lib/frames'
import { makeFramePoster } from './frame-poster'

const PAGE = `https://${deployment().workHost}/`
/**
 * Pasted in without escaping, this would end the string and the call, then throw. It must arrive
 * unchanged, line break included.
 */
const PAYLOAD = '"); throw 1; ("\n'

test.each([
  ['has moved within its document', { url: `${PAGE}#boxes` }, [[PAYLOAD]]],
  ['shows a foreign page', { url: 'https://foreign.example/' }, []],
  ['has another document', { routingId: 3 }, []],
  ['has moved to another process', { processId: 3 }, []],
  ['is gone', { isDestroyed: () => true }, []],
])('a late callback to a frame that %s', (_case, change, calls) => {
  const onBox = vi.fn()
  const frame = {
    url: PAGE,
    processId: 1,
    routingId: 2,
    isDestroyed: () => false,
    executeJavaScript: async (code: string) => runInNewContext(code, { window: { onBox } }),
  }
  const post = makeFramePoster(readFrameSnapshot(frame as unknown as WebFrameMain)!)
  // Changes the very object that the snapshot refers to, since the poster reads the frame again at
  // each call.
  Object.assign(frame, change)
  post('onBox', PAYLOAD)
  expect(onBox.mock.calls).toEqual(calls)
})
