/*
 * Runs the permission handlers against a fake session that only keeps the two callbacks it is
 * given. Each question goes through both the request handler and the check handler, which have to
 * agree, so a row of the table covers both paths. The last test follows the microphone question,
 * which depends on state kept per registration.
 */
import type { Session } from 'electron'
import { expect, test, vi } from 'vitest'
import { registerPermissionHandlers } from './permissions'

const TRUSTED = 'https://work.orvodesk.test/chat'
const FOREIGN = 'https://other.test/'

function install(askForMicrophone = async () => {}) {
  let request: Parameters<Session['setPermissionRequestHandler']>[0] = null
  let check: Parameters<Session['setPermissionCheckHandler']>[0] = null
  const session = {
    setPermissionRequestHandler: (handler: typeof request) => {
      request = handler
    },
    setPermissionCheckHandler: (handler: typeof check) => {
      check = handler
    },
  }
  const isAllowedUrl = (url?: string) => url === TRUSTED
  registerPermissionHandlers(session as Session, { isAllowedUrl, askForMicrophone })

  return (permission: string, url: string | undefined, isMainFrame: boolean, topUrl?: string) => {
    const contents = topUrl ? { mainFrame: { url: topUrl, isDestroyed: () => false } } : null
    const answer = vi.fn()
    request!(contents as never, permission as never, answer, { requestingUrl: url!, isMainFrame })
    const checked = check!(contents as never, permission as never, url!, { isMainFrame })
    // The request handler answers through the callback, the check handler by its return value;
    // answering twice, or differently from the check, fails here.
    expect(answer).toHaveBeenCalledExactlyOnceWith(checked)
    return checked
  }
}

test.each([
  ['media', TRUSTED, false, true],
  ['media', FOREIGN, false, false],
  ['fullscreen', FOREIGN, false, true],
  ['pointerLock', FOREIGN, true, true],
  ['clipboard-read', FOREIGN, true, false],
  ['fullscreen', 'null', true, false],
  ['fullscreen', 'https://a.orvo-local-preview.invalid/', false, false],
  ['fullscreen', undefined, false, false],
  ['notifications', '', false, false],
  ['fullscreen', undefined, true, true],
  ['something-new', TRUSTED, true, true],
])('%s for %s (main frame: %s): %s', (permission, url, isMainFrame, isAllowed) => {
  // The top page is trusted in every row, so a refusal shows that the named address counts before
  // the page: media for the foreign frame stays refused.
  expect(install()(permission, url, isMainFrame, TRUSTED)).toBe(isAllowed)
})

test('a request that names nobody is judged by the page that it comes from', () => {
  const ask = install()
  expect(ask('media', undefined, true, TRUSTED)).toBe(true)
  expect(ask('media', undefined, true, FOREIGN)).toBe(false)
  expect(ask('media', undefined, true)).toBe(false)
})

test('the system is asked for the microphone once, by the first page that may use it', () => {
  // The handler has to swallow the rejection. The second media request comes before the first one
  // has settled, so the flag must be set when asking and not on success.
  const askForMicrophone = vi.fn(() => Promise.reject(new Error('not now')))
  const ask = install(askForMicrophone)
  ask('media', FOREIGN, false)
  ask('notifications', TRUSTED, true)
  expect(askForMicrophone).not.toHaveBeenCalled()
  ask('media', TRUSTED, true)
  ask('media', TRUSTED, true)
  expect(askForMicrophone).toHaveBeenCalledOnce()
})
