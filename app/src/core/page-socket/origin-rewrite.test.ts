import { expect, test } from 'vitest'
import { registerVudeWsOriginRewrite } from './origin-rewrite'

const CORE = { host: '127.0.0.1', port: 20000, addr: '127.0.0.1:20000' }
const TRUSTED = 'https://work.orvodesk.test'
const GONE = {
  get origin() {
    throw new Error('Render frame was disposed')
  },
}

test.each([
  ['a trusted frame', {}, true],
  ['a frame that is gone, by its header', { frame: GONE }, true],
  ['a foreign frame, whatever its header', { frame: { origin: 'https://elsewhere.test' } }, false],
  ['an opaque frame', { frame: { origin: 'null' }, requestHeaders: { Origin: 'null' } }, false],
  ['another port', { url: 'ws://127.0.0.1:19798/' }, false],
  ['another host', { url: 'ws://localhost:20000/' }, false],
  ['another kind of request', { resourceType: 'xhr' }, false],
  ['a trusted frame, while a stranger holds the port', { isCoreVerified: false }, false],
])('the Origin of %s', (_what, change, isRewritten) => {
  const request = {
    url: `ws://${CORE.addr}/`,
    resourceType: 'webSocket',
    frame: { origin: TRUSTED },
    requestHeaders: { origin: TRUSTED, Upgrade: 'websocket' },
    ...change,
  }
  let headers: unknown
  registerVudeWsOriginRewrite(
    {
      onBeforeSendHeaders(_urls, listener) {
        headers = listener(request as never)
      },
    },
    CORE,
    () => !('isCoreVerified' in change),
  )
  const rewritten = { Origin: 'http://127.0.0.1:20000', Upgrade: 'websocket' }
  expect(headers).toEqual(isRewritten ? rewritten : undefined)
})
