/*
 * Checks which sending frames become owners of previews, cloud files and the embedded browser.
 * `pageAt` builds a fake window, its top frame and a sender, and the tests then change the frame
 * or the account while a check is waiting. A check has to compare the sender with the frame as it
 * is after the wait, and give null or false if they differ.
 */
import { expect, test } from 'vitest'
import { createCallerChecks } from './frame-owner'

const ID = 'ab'.repeat(16)
const DESKTOP = `https://n${ID}.vm.orvodesk.test`
const CLOUD = `https://p${ID}.agents.velk.test`
const ENTRY = 'https://desktop.orvodesk.test'

/** A window's top frame, and the sender of a message that it has just sent. */
function pageAt(url: string) {
  const isDestroyed = () => false
  const frame = { url, processId: 1, routingId: 1, detached: false, isDestroyed }
  const contents = { mainFrame: frame, isDestroyed }
  const win = { webContents: contents, isDestroyed }
  const checks = createCallerChecks({
    windows: { fromWebContents: () => win as never },
    getMainWindow: () => win as never,
  })
  // The sender copies the frame's fields but also keeps the live frame. Changing `frame` later
  // leaves the copied address and ids as they were when the message was sent, and `isUnchanged`
  // compares the two.
  return { frame, contents, checks, sender: { ...frame, frame, contents } as never }
}

test("a desktop device's page owns previews once its VM is attested", async () => {
  const { checks, sender } = pageAt(`${DESKTOP}/chat`)
  const authorizer = {
    authorize: async (vmId: string) => vmId === ID,
    getIdentityHash: () => 'hash',
  }
  // The generation is null because this authorizer has no `getGeneration`.
  expect(await checks.authenticateLocalPreviewEvent(sender, authorizer)).toMatchObject({
    ownerOrigin: DESKTOP,
    localDeviceId: 'hash',
    authorizationGeneration: null,
  })
})

// In the last three cases the authorizer agrees, since `!!` turns the assigned frame into true,
// but it changes the frame first. Only the check after the wait can notice that.
test.each([
  ['is refused', () => false, 'hash'],
  ['has no identity', () => true, ''],
  ['fails', () => Promise.reject(new Error('offline')), 'hash'],
  [
    'outlasts the address',
    (frame: object) => !!Object.assign(frame, { url: `${DESKTOP}/b` }),
    'hash',
  ],
  ['outlasts the document', (frame: object) => !!Object.assign(frame, { routingId: 2 }), 'hash'],
  ['outlasts the frame', (frame: object) => !!Object.assign(frame, { detached: true }), 'hash'],
])('an attestation that %s makes no owner', async (_, authorize, hash) => {
  const { checks, frame, sender } = pageAt(DESKTOP)
  const authorizer = { authorize: async () => authorize(frame), getIdentityHash: () => hash }
  expect(await checks.authenticateLocalPreviewEvent(sender, authorizer)).toBeNull()
})

test("a cloud device's page owns its files only while its account and its document stay", async () => {
  const { checks, frame, sender } = pageAt(CLOUD)
  let account = ''
  const authenticate = () => checks.authenticateCloudArtifactEvent(sender, async () => account)
  expect(checks.inspectLocalPreviewEvent(sender)).toBeNull()
  expect(checks.inspectOfficePreviewEvent(sender)?.ownerOrigin).toBe(CLOUD)
  // An empty account hash means that nobody is confirmed as signed in, so there is no owner.
  expect(await authenticate()).toBeNull()

  account = 'one'
  const owner = (await authenticate())!
  expect(await owner.assertCurrent()).toBe(true)
  account = 'other'
  expect(await owner.assertCurrent()).toBe(false)
  account = 'one'
  // Both calls pass their first look at the page and stop at the account. The document changes
  // before they go on, so the look after the wait must refuse them, although the account matches.
  const late = [owner.assertCurrent(), authenticate()]
  frame.routingId++
  expect(await Promise.all(late)).toEqual([false, null])
})

// Clean-up widens the accepted addresses from the entry page to its whole site, so `/login`
// passes. It doesn't lift the rule that the sender must be the top frame.
test.each([
  ['/chat', false, true, true],
  ['/login', false, true, undefined],
  ['/login', true, true, true],
  ['/chat', true, false, undefined],
])('the entry page %s (clean-up: %s, top: %s) has a browser: %s', (path, cleanUp, isTop, has) => {
  const { checks, contents, frame, sender } = pageAt(ENTRY + path)
  // Another routing id in the main frame makes the sender a frame below it.
  if (!isTop) contents.mainFrame = { ...frame, routingId: 9 }
  expect(checks.inspectEmbeddedBrowserEvent(sender, cleanUp)?.documentEntry).toBe(has)
  expect(checks.inspectOfficePreviewEvent(sender)).toBeNull()
})
