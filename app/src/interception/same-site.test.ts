/*
 * Checks that scheme, port and subdomain don't matter for names, while IP addresses must be equal.
 */
import { expect, test } from 'vitest'
import { isSameSite } from './same-site'

test.each([
  ['https://a.site.test', 'https://b.site.test/x', true],
  ['https://site.test', 'http://a.b.site.test:81/', true],
  ['https://one.test', 'https://other.test/', false],
  ['https://a.shop.co.uk', 'https://shop.co.uk/', true],
  ['https://shop.co.uk', 'https://bank.co.uk/', false],
  ['http://127.0.0.1:1', 'http://127.0.0.1:2/', true],
  ['http://10.0.0.1', 'http://127.0.0.1/', false],
  ['http://localhost:1', 'http://localhost:2/', true],
  ['null', 'https://site.test/', false],
])('%s and %s are one site: %s', (one, other, expected) => {
  expect(isSameSite(one, other)).toBe(expected)
})
