/*
 * Checks one address per row: the normalised form that comes back, or null if it must not be
 * opened.
 */
import { expect, test } from 'vitest'
import { resolveExternalPopupUrl } from './external-url'

const START = 'https://example.test/'

// The length limit is inclusive: 16,384 characters pass and one more gives null. The title's
// `%.60s` keeps these long addresses short in the test report.
test.each([
  ['HTTPS://Example.TEST/A?b#c', 'https://example.test/A?b#c'],
  ['http://example.test', 'http://example.test/'],
  [START.padEnd(16_384, 'a'), START.padEnd(16_384, 'a')],
  [START.padEnd(16_385, 'a'), null],
  ['https://user@example.test/', null],
  ['https://:secret@example.test/', null],
  ['mailto:a@example.test', null],
  ['file:///etc/passwd', null],
  ['orvodesk://open', null],
  ['https://a.Orvo-Local-Preview.INVALID./x', null],
  ['https://orvo-local-preview.invalid/', null],
  ['https://notorvo-local-preview.invalid/', 'https://notorvo-local-preview.invalid/'],
  ['/relative', null],
  ['', null],
  [undefined, null],
])('%.60s opens %.60s', (value, expected) => {
  expect(resolveExternalPopupUrl(value)).toBe(expected)
})
