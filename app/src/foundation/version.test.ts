import { expect, test } from 'vitest'
import { CLIENT_VERSION, PACKAGE_VERSION, toClientVersion } from './version'

test('the client version has a fourth part', () => {
  expect(CLIENT_VERSION).toBe(`${PACKAGE_VERSION}.0`)
  for (const invalid of ['3.35', '3.35.0.1', '3.35.0-beta', '3.35.0\n']) {
    expect(() => toClientVersion(invalid)).toThrow(`Invalid package version: ${invalid}`)
  }
})
