import { expect, test } from 'vitest'
import { isExcludedPath, isSubpageHost } from './page-hosts'

const DEVICE = 'n0123456789abcdef0123456789abcdef'

test.each([
  [`${DEVICE}.work.orvodesk.test`, true],
  [`${DEVICE}.WORK.orvodesk.test`.toUpperCase(), true],
  [`${DEVICE}0.work.orvodesk.test`, false],
  [`${DEVICE.slice(1)}.work.orvodesk.test`, false],
  [`${DEVICE}-update.work.orvodesk.test`, false],
  [`a.${DEVICE}.work.orvodesk.test`, false],
  ['work.orvodesk.test', false],
  [DEVICE, false],
])('%s is a device’s page: %s', (host, expected) => {
  expect(isSubpageHost(host, ['work.orvodesk.test'])).toBe(expected)
})

test('the APIs beside the pages are known by their path', () => {
  expect(['/api', '/api/x', '/orvo', '/orvo/x'].every(isExcludedPath)).toBe(true)
  expect(['/', '/apis', '/orvox', '/x/api'].some(isExcludedPath)).toBe(false)
})
