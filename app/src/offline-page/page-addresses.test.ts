import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import {
  isNeterrorPageUrl,
  isRecoveryPageUrl,
  isRetryableUrl,
  NETERROR_PAGE_PATH,
  RECOVERY_PAGE_PATH,
  recoveryPageUrl,
} from './page-addresses'

test.each([
  [isNeterrorPageUrl, NETERROR_PAGE_PATH],
  [isRecoveryPageUrl, RECOVERY_PAGE_PATH],
])('%o knows its own page and no other', (isPage, filePath) => {
  const { href } = pathToFileURL(filePath)
  const cases: [address: string, platform: NodeJS.Platform, expected: boolean][] = [
    [href, 'linux', true],
    [`${href}?url=https%3A%2F%2Fa.test#top`, 'linux', true],
    [href.replace(/offline-page/, 'offline-page/../offline-page'), 'linux', true],
    [href.toUpperCase(), 'win32', true],
    [href.toUpperCase(), 'linux', false],
    [href.replace(/offline-page/, 'other'), 'linux', false],
    [href.replace(/neterror|recovery/, 'toast'), 'linux', false],
    [href.replace('file://', 'file://server'), 'linux', false],
    [href.replace('file://', 'https://work.orvodesk.test'), 'linux', false],
    [`${href}%`, 'linux', false],
    [`https://work.orvodesk.test/?page=${href}`, 'linux', false],
    ['recovery', 'linux', false],
    ['', 'linux', false],
  ]
  for (const [address, platform, expected] of cases) {
    expect([address, platform, isPage(address, platform)]).toEqual([address, platform, expected])
  }
})

test('the recovery page gets what was given', () => {
  const url = 'https://work.orvodesk.test/vude?vm_id=1&a=b#c'
  const { searchParams } = new URL(recoveryPageUrl(url, 'startup-content-blank'))
  expect([...searchParams]).toEqual([
    ['url', url],
    ['reason', 'startup-content-blank'],
  ])
  expect(recoveryPageUrl()).toBe(pathToFileURL(RECOVERY_PAGE_PATH).href)
})

test.each([
  ['https://work.orvodesk.test?vm_target=elec', true],
  ['http://127.0.0.1:3000/', true],
  ['https://login.example/', true],
  ['https://a.orvo-local-preview.invalid/', false],
  ['file:///etc/passwd', false],
  ['javascript:alert(1)', false],
  ['data:text/html,x', false],
  ['work.orvodesk.test', false],
  ['', false],
  [undefined, false],
])('%s may be tried again: %s', (address, expected) => {
  expect(isRetryableUrl(address)).toBe(expected)
})
