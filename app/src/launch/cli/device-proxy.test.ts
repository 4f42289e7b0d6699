/*
 * Checks which command lines are accepted as a proxy request, and which codes a caller gets when
 * one is refused or fails.
 */
import { expect, test } from 'vitest'
import { dispatchProxyRequest, parseProxyRequest } from './device-proxy'

const REQUEST = { method: 'GetDeviceData', param1: '', params2: '' }
const envelope = (change = {}) => JSON.stringify({ ...REQUEST, ...change })
/**
 * `文` is one character but three bytes, hence the 2 taken off. The request of 16,385 bytes has
 * only 16,383 characters, so it is refused only if bytes are counted.
 */
const ofBytes = (bytes: number) =>
  envelope({ param1: '文'.padEnd(bytes - envelope().length - 2, 'a') })

test.each([
  [undefined, [envelope(), '--orvodesk-state-dir', 'folder']],
  [undefined, [ofBytes(16_384)]],
  ['PAYLOAD_TOO_LARGE', [ofBytes(16_385)]],
  ['INVALID_JSON', ['{']],
  ['INVALID_ARGUMENT', ['--orvodesk-state-dir=folder']],
  ['INVALID_ARGUMENT', [envelope(), `--orvodesk-proxy=${envelope()}`]],
  ['INVALID_ARGUMENT', [envelope(), 'more']],
  ['INVALID_ARGUMENT', [envelope(), '--orvodesk-dock-slot=1']],
  ['INVALID_ARGUMENT', [envelope({ fourth: '' })]],
  ['INVALID_ARGUMENT', [envelope({ param1: 1 })]],
  ['INVALID_ARGUMENT', [envelope({ method: ' ' })]],
])('command line %$ gives the error %s', (error, rest) => {
  expect(parseProxyRequest(['app', 'script', '--orvodesk-proxy', ...rest]).error).toBe(error)
})

test("a failure's own text never reaches the caller", () => {
  const failing = () => {
    throw new Error('secret path')
  }
  expect(dispatchProxyRequest(REQUEST, failing)).toEqual({
    code: 'DEVICE_DATA_UNAVAILABLE',
    data: '{"error":"DEVICE_DATA_UNAVAILABLE"}',
  })
  // The same failing callback is passed, yet the code differs: the method is what gets refused
  // here.
  expect(dispatchProxyRequest({ ...REQUEST, method: 'AppCmd' }, failing).code).toBe(
    'METHOD_NOT_ALLOWED',
  )
})
