/*
 * Feeds addresses to `isAllowedUrl` with an explicit environment, so a setting on the developer's
 * computer cannot change the results.
 */
import { expect, test } from 'vitest'
import { isAllowedUrl } from './trusted-hosts'

test.each([
  ['https://orvodesk.test/', true],
  ['http://a.b.orvodesk.test:8443/x?y', true],
  ['https://velk.test', true],
  ['https://evilorvodesk.test/', false],
  ['https://orvodesk.test.evil.test/', false],
  ['https://orvodesk.test./', false],
  ['https://orvodesk.test@evil.test/', false],
  ['file:///orvodesk.test/', false],
  ['blob:https://orvodesk.test/1', false],
  ['about:blank', false],
  ['no url', false],
  [undefined, false],
])('%s is trusted: %s', (url, trusted) => {
  expect(isAllowedUrl(url, {})).toBe(trusted)
})

test.each([
  ['http://localhost:3000/?a=b', 'https://localhost/', true],
  ['http://localhost:3000/', 'http://127.0.0.1:3000/', false],
  ['http://[::1]:3000/', 'http://[::1]/', true],
  ['https://evil.test/', 'https://evil.test/', false],
  ['ftp://localhost/', 'https://localhost/', false],
])('a workspace served from %s admits %s: %s', (entry, url, trusted) => {
  // The spaces around the entry show that the setting is trimmed before it is parsed.
  expect(isAllowedUrl(url, { ORVO_CLOUD_ENTRY_URL: ` ${entry} ` })).toBe(trusted)
})
