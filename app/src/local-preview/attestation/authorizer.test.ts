/*
 * Runs the authorizer against a made-up computer whose clock, device identity, login and device
 * service the tests control, with a real proof file in a scratch folder. The closures read `world`
 * anew at each call, so a test stages a new login or the passing of time by changing a field. A
 * second `start()` shares only that world, the service mock and the file with the first, which
 * tells a stored proof from one held in memory.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { hashAuthCookieContext } from './account-key'
import { createLocalPreviewAuthorizer } from './authorizer'

const [OWN, OTHER] = ['ab'.repeat(16), 'cd'.repeat(16)]
const HOUR = 3_600_000
type Answer = { outcome: string; list?: unknown }
const listing = (...list: unknown[]): Answer => ({ outcome: 'ok', list })
const own = (id: string) => ({ id, type: 4, box_sn: 'mid_1' })

/** Each `start()` is a new process on the same computer. */
function computer() {
  const storeFile = path.join(scratchFolder(), 'identity', 'proof.json')
  const world = { time: 100 * HOUR, source: 'mid_1', account: '1'.repeat(64) }
  const fetchDevices = vi.fn(async () => listing(own(OWN)))
  const start = () =>
    createLocalPreviewAuthorizer({
      getDeviceIdSource: () => world.source,
      getAuthContextHash: async () => world.account,
      now: () => world.time,
      log: () => {},
      fetchDevices,
      storeFile,
    })
  return { world, fetchDevices, start, storeFile }
}

test.each([
  [{ ...own(OWN.toUpperCase()), status: 'reclaimed' }, true],
  [{ ...own(OWN), type: '4' }, false],
  [{ ...own(OWN), box_sn: 'mid_2' }, false],
  [own(OTHER), false],
  [null, false],
])('the listed device %j is attested: %s', async (device, expected) => {
  const { fetchDevices, start } = computer()
  fetchDevices.mockResolvedValue(listing(device))
  expect(await start().authorize(OWN)).toBe(expected)
})

test('callers share one request, whose list holds for a minute and is then replaced', async () => {
  const { world, fetchDevices, start } = computer()
  const { authorize } = start()
  // The last id has only 31 digits and is refused without a request; the upper-case one is lowered
  // first, so it matches.
  const answers = await Promise.all([OWN, OTHER, OWN.toUpperCase(), OWN.slice(1)].map(authorize))
  expect(answers).toEqual([true, false, true, false])
  fetchDevices.mockResolvedValue(listing(own(OTHER)))
  // The age is now exactly 60,000 ms, which still counts as fresh; one more millisecond makes the
  // next call fetch the new list.
  world.time += 60_000
  expect([await authorize(OWN), fetchDevices.mock.calls.length]).toEqual([true, 1])
  world.time += 1
  expect([await authorize(OWN), await authorize(OTHER)]).toEqual([false, true])
})

test.each([
  ['timeout', { time: 123 * HOUR }, true],
  ['neterr', {}, true],
  ['timeout', { time: 125 * HOUR }, false],
  ['timeout', { time: 99 * HOUR }, false],
  ['timeout', { account: '2'.repeat(64) }, false],
  ['timeout', { source: 'mid_2' }, false],
  ['http_500', {}, false],
  ['bad_body', {}, false],
])('after a restart, with %s and %j, the stored proof grants: %s', async (outcome, change, is) => {
  const { world, fetchDevices, start } = computer()
  await start().authorize(OWN)
  // The proof dates from hour 100: at hour 123 it is 23 hours old and serves, at 125 it is past
  // the 24 hours, and at 99 its age is negative, which never counts as fresh.
  Object.assign(world, change)
  fetchDevices.mockResolvedValue({ outcome })
  expect(await start().authorize(OWN)).toBe(is)
})

test('a refused login ends the offline fallback, also for the next process', async () => {
  const { fetchDevices, start, storeFile } = computer()
  await start().authorize(OWN)
  expect(fs.readFileSync(storeFile, 'utf8')).toMatch(
    /^{"version":2,"identityHash":"\w{64}","authContextHash":"1{64}","vmIds":\["(ab)+"],"updatedAt":\d+}$/,
  )
  fetchDevices
    .mockResolvedValueOnce({ outcome: 'http_401' })
    .mockResolvedValue({ outcome: 'timeout' })
  // The refusal stored an empty list, so the second process finds a fresh proof that names no
  // device.
  expect([await start().authorize(OWN), await start().authorize(OWN)]).toEqual([false, false])
})

test('signing out moves the generation and removes the proof', async () => {
  const { world, start, storeFile } = computer()
  const { authorize, getGeneration } = start()
  await authorize(OWN)
  world.account = ''
  // This call sees the login gone and moves the generation from 0 to 1; the next one finds nothing
  // changed and leaves it there.
  await authorize(OWN)
  expect([await authorize(OWN), getGeneration(), fs.existsSync(storeFile)]).toEqual([
    false,
    1,
    false,
  ])
})

test("a login change voids the request in flight, and the new login's caller gets its own", async () => {
  const { world, fetchDevices, start, storeFile } = computer()
  const { authorize, invalidate, getGeneration } = start()
  const old = Promise.withResolvers<Answer>()
  fetchDevices.mockReturnValueOnce(old.promise).mockImplementation(async () => {
    // Had the old answer been stored, this would throw; the authorizer turns that into the outcome
    // 'error', and `after` would be false.
    expect(fs.existsSync(storeFile)).toBe(false)
    return listing(own(OTHER))
  })
  const before = authorize(OWN)
  await expect.poll(() => fetchDevices.mock.calls.length).toBe(1)
  world.account = '2'.repeat(64)
  // Not awaited, since it waits for the old request, which is answered only further down.
  void invalidate()
  expect(getGeneration()).toBe(1)
  const after = authorize(OTHER)
  // Lets the new caller get as far as waiting for the old request before that is answered.
  await new Promise(setImmediate)
  old.resolve(listing(own(OWN)))
  expect([await before, await after]).toEqual([false, true])
})

test('the account key needs both login cookies, and depends on nothing else', () => {
  const [q, otherQ, t] = [
    { name: 'Q', domain: 'a', value: '1' },
    { name: 'Q', domain: 'b', value: '1' },
    { name: 'T', domain: 'a', value: '2' },
  ]
  const key = hashAuthCookieContext([q, otherQ, t])
  expect(hashAuthCookieContext([t, { name: 'x', value: '3' }, otherQ, q])).toBe(key)
  expect(hashAuthCookieContext([q, t])).not.toBe(key)
  expect(hashAuthCookieContext([q, { ...t, value: '' }])).toBe('')
})
