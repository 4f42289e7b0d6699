/*
 * Follows the default pet of a user without an account through its three stages: picking it from
 * catalogue data, downloading it, and polling until it is applied. The download tests use real
 * Response streams, so that they can see whether the body was cancelled. The polling tests run on
 * fake timers, with the loader and the install step as spies around a small mutable profile. The
 * descriptor and preset at the top are shared by all stages.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { loadAnonymousChannelPet, parseAnonymousChannelPet } from './catalog'
import { createAnonymousPetPolling } from './polling'

const MIB = 1024 * 1024
const assetChecksum = `sha256:${'a'.repeat(64)}`
const descriptor = { channelId: 'harbor', catalogId: 'cat', configVersion: '3', assetChecksum }
const default_pet_config = { harbor: { enabled: '1', catalog_id: 'cat' } }
/**
 * The padded version and the upper-case checksum must come out as in descriptor, which shows that
 * both are normalised.
 */
const preset = (changes = {}) => ({
  id: 'cat',
  enabled: true,
  asset_version: ' 3 ',
  asset_checksum: ` ${assetChecksum.toUpperCase()} `,
  asset_package_url: 'https://pets.test/cat.zip',
  ...changes,
})
const inBucket = (bucket: object) => ({ assistant_orvodesk_pet_config: bucket })
const catalog = (...preset_pets: object[]) => inBucket({ default_pet_config, preset_pets })

// The first layout holds a disabled twin, which must not count as a duplicate. The second puts
// everything under map, with pet_config nested twice.
test.each([
  catalog(preset({ enabled: 0 }), preset()),
  inBucket({
    map: { default_pet_config, pet_config: { pet_config: { preset_pets: [preset()] } } },
  }),
])('finds the default pet in layout %#', data => {
  expect(parseAnonymousChannelPet(data)).toEqual({
    ...descriptor,
    url: 'https://pets.test/cat.zip',
  })
  expect(parseAnonymousChannelPet(data, 'tarnnav')).toBeNull()
})

test.each([
  ['no catalogue', null],
  ['two presets of the id', catalog(preset(), preset())],
  ['a blank version', catalog(preset({ asset_version: ' ' }))],
  ['a short checksum', catalog(preset({ asset_checksum: 'sha256:aa' }))],
  ['plain http', catalog(preset({ asset_package_url: 'http://pets.test/cat.zip' }))],
  ['a user name', catalog(preset({ asset_package_url: 'https://me@pets.test/cat.zip' }))],
])('finds none with %s', (_what, data) => {
  expect(parseAnonymousChannelPet(data)).toBeNull()
})

// The last column steers the body: 0 sends nothing, a positive number sends a chunk of that size
// at each pull without end, and -1 aborts while the body is silent.
test.each([
  ['an error status', { status: 404 }, 0],
  ['a declared 21 MiB', { headers: { 'content-length': `${21 * MIB}` } }, 0],
  ['an endless body', {}, MIB],
  ['an abort while the body hangs', {}, -1],
])('the download fails on %s, and is cancelled', async (_what, init, chunkBytes) => {
  const abort = new AbortController()
  const cancel = vi.fn()
  const pull = (stream: ReadableStreamDefaultController) => {
    if (chunkBytes > 0) stream.enqueue(new Uint8Array(chunkBytes))
    // Delayed, so that the download is already waiting in a read when the abort comes.
    if (chunkBytes < 0) setImmediate(() => abort.abort())
  }
  const loading = loadAnonymousChannelPet({
    fetchConfig: async () => catalog(preset()),
    fetch: async () => new Response(new ReadableStream({ pull, cancel }), init),
    signal: abort.signal,
  })
  await expect(loading).rejects.toMatchObject({ code: 'PET_DOWNLOAD_FAILED' })
  // On an abort both the listener and the finally block cancel the reader, yet a stream that is
  // already closed doesn't pass the second call on.
  expect(cancel).toHaveBeenCalledOnce()
})

function setUpPolling(installChannel = 'harbor') {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const profile = { petSelectionSource: null as string | null, selectedPetId: null }
  const spies = {
    loadAnonymousPet: vi.fn(async (_signal: AbortSignal) => ({
      descriptor,
      bytes: Buffer.from('PK'),
    })),
    apply: vi.fn(async () => {
      profile.petSelectionSource = 'channel'
      return { succ: true }
    }),
    log: vi.fn(),
  }
  const state = {
    isAnonymous: () => true,
    profile: () => profile,
    contextEpoch: () => 4,
    adopt: () => 7,
  }
  return { ...spies, ...createAnonymousPetPolling({ installChannel, ...state, ...spies }) }
}

test('a poll gives up after 20 s, comes back a minute later, and ends with a pet', async () => {
  const { refreshAnonymousPet, loadAnonymousPet, apply, log } = setUpPolling()
  // Only the first load hangs, until its signal aborts; the next one falls back to the loader that
  // succeeds.
  loadAnonymousPet.mockImplementationOnce(
    signal => new Promise((_resolve, reject) => signal.addEventListener('abort', reject)),
  )
  void refreshAnonymousPet()
  // The second call finds a poll in flight and returns. A second poll would show up as another log
  // line.
  void refreshAnonymousPet()
  // The first poll is aborted at 20,000 ms and the next is set 60,000 ms later, at 80,000. One
  // millisecond before that, only the failure has been logged.
  await vi.advanceTimersByTimeAsync(79_999)
  expect(log.mock.calls).toEqual([['anonymous channel pet unavailable']])
  expect(apply).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  const request = { ...descriptor, contextEpoch: 4, policyRevision: 7 }
  expect(apply.mock.calls).toEqual([[Buffer.from('PK'), request]])
  expect(vi.getTimerCount()).toBe(0)
})

test('a cancelled poll applies nothing and does not come back', async () => {
  const { refreshAnonymousPet, cancelAnonymousPet, apply } = setUpPolling()
  const polling = refreshAnonymousPet()
  // The load still resolves, but its signal is aborted, so nothing is applied. The poll is no
  // longer the one in flight either, so it sets no new timer.
  cancelAnonymousPet()
  await polling
  expect([apply.mock.calls, vi.getTimerCount()]).toEqual([[], 0])
})

test('a channel without a default pet never asks', async () => {
  const { refreshAnonymousPet, loadAnonymousPet } = setUpPolling('official')
  await refreshAnonymousPet()
  expect(loadAnonymousPet).not.toHaveBeenCalled()
})
