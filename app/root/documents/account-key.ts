import { session } from 'electron'

type AccountKeyModule = typeof import('../../src/local-preview/attestation/account-key')
type AccountModule = typeof import('../../src/startup/first-page/account-api')

/** The key of the account that is signed in; the empty text without one. */
export async function readAccountKey(): Promise<string> {
  const keys: AccountKeyModule = require('../../src/local-preview/attestation/account-key')
  const { MY_DEVICES_URL }: AccountModule = require('../../src/startup/first-page/account-api')
  return keys.hashAuthCookieContext(
    await session.defaultSession.cookies.get({ url: MY_DEVICES_URL }),
  )
}
