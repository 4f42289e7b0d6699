/*
 * Checks the pet controller through its public calls, from choosing, listing and previewing pets
 * to account changes and task cards. A test starts with `signedIn`, which builds a separate
 * controller with the account "ann" entered, and then acts through `pets` or switches accounts
 * with `signIn`. Results are read from the reply, from the state in memory and from the settings
 * file, since a refused or undone write must leave no trace in any of them. Failures and delays
 * are put in with one-time replacements on the pretended store and windows. Where calls are
 * started without waiting, their order in the source is part of the test.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { NativeHooks, NativeSide, WindowManager } from '../../floating-ball/contracts'
import { createFloatingBallController } from '../../floating-ball/controller/controller'
import { OK, type ProductEvent } from '../../floating-ball/records'
import { deriveProfileKey } from '../../floating-ball/settings/profiles'
import { sampleContext } from '../../floating-ball/settings/samples.fixture'
import { codedError } from '../../lib/coded-error'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import type { PetAssetStore } from '../library/asset-store'
import type { PetAsset } from '../records'
import { createPetController } from './pet-controller'

/**
 * Must be derived with the same device id that the controller is given below, or `stored` would
 * look under a key that the file does not have.
 */
const ANN = deriveProfileKey('ann', 'device')!
/**
 * The form in which the settings pages are refused. Calls that return `petMutation`'s result
 * directly, such as `selectPet`, answer `{ ok: false, code }` instead.
 */
const failure = (code: string) => ({ succ: false, error: { code } })
/** In these tests a package is nothing but its pet's id. */
const packageOf = (id: string) => Buffer.from(id)
/**
 * Hashing the id's text gives the same digest as hashing `packageOf(id)`, because both take the
 * text as UTF-8.
 */
const checksumOf = (id: string) => `sha256:${createHash('sha256').update(id).digest('hex')}`
/**
 * Only `packageOf('cat')` has this checksum, so the bytes of any other id serve as a wrong package
 * for the offer.
 */
const OFFER = { catalogId: 'cat', configVersion: '1', assetChecksum: checksumOf('cat') }

function assetOf(id: string, source = 'generated', catalogId?: string) {
  const record = { petId: id, name: id, hash: id, source, catalogId }
  return { manifest: { id, displayName: id }, hash: id, record } as unknown as PetAsset
}

/** The real ball's controller with its settings file; windows, native helpers and packages are pretended. */
async function signedIn() {
  const petRoot = scratchFolder()
  const settingsPath = path.join(petRoot, 'floating-ball.json')
  const idle = () => {}
  const showBall = vi.fn()
  const windows = {
    start: idle,
    showBall,
    destroyBallWindows: idle,
    destroyWindows: idle,
    broadcastState: idle,
    dispose: idle,
  }
  const services = { monitor: { start: () => OK, stop: idle }, poller: { start: idle, stop: idle } }
  const native = {
    images: { clear: idle, clearUnclaimed: idle },
    ensureNativeServices: () => ({ ok: true, value: services }),
    services: () => services,
    applySuppression: vi.fn(),
    stopPowerListeners: idle,
    dispose: idle,
  }
  const store = {
    load: vi.fn(async (_key: string, id: string) => assetOf(id)),
    list: vi.fn(async () => [assetOf('own').record, assetOf('cat', 'preset').record]),
    preview: vi.fn(async (bytes: Buffer) => assetOf(`${bytes}`)),
    install: vi.fn(async (_key, bytes: Buffer, source: string, { catalogId }) =>
      assetOf(`${bytes}`, source, catalogId),
    ),
  }
  const events: ProductEvent[] = []
  // Filled in when the controller creates its native side. Tests change this live object to
  // pretend a full screen or a power pause.
  let system!: NativeHooks['state']
  const ball = createFloatingBallController({
    platform: 'darwin',
    deviceId: 'device',
    installChannel: 'harbor',
    settingsPath,
    createWindowManager: () => windows as unknown as WindowManager,
    createNativeSide(hooks) {
      system = hooks.state
      return native as unknown as NativeSide
    },
    createShortcut: () => ({ start: idle, dispose: idle }),
    onShortcutUnavailable: idle,
    getEntryUrl: () => null,
    openMainAction: () => 1,
    openMain: async () => OK,
    clearMainFiles: idle,
    reportProductEvent: event => events.push(event),
    onStateChanged: idle,
    log: idle,
  })
  // Registered before the start, so the controller is disposed of even when a later step or the
  // test itself fails.
  onTestFinished(ball.dispose)
  await ball.start()
  const pets = ball.attachPets(shared =>
    createPetController(shared, {
      petRoot,
      installChannel: 'harbor',
      // Hands out the same object each time, so a one-time replacement on `store` reaches the
      // controller's next call.
      petStore: () => store as unknown as PetAssetStore,
      petDecoder: { ifMade: () => undefined },
      loadAnonymousPet: async () => null,
      onPetChanged: idle,
      onPetContextChanged: idle,
      onPetPublisherGone: idle,
    }),
  )
  // A new user id changes the account; the same id with other `fields` changes only that account's
  // context. `fields` come last and so override the offer.
  const signIn = (userId: string, fields?: object) =>
    ball.setContext(sampleContext({ userId, channelDefaultPet: OFFER, ...fields }))
  await signIn('ann')
  // Reads the file anew at each call, and only Ann's profile in it, even while Bob is signed in.
  const stored = () => JSON.parse(fs.readFileSync(settingsPath, 'utf8')).profiles[ANN]
  const state = pets.getDesktopPetState
  return { ball, pets, state, signIn, store, stored, showBall, native, system, events, petRoot }
}

/**
 * Sets the clock ahead and stops it there. A second call starts from the stopped time, so two
 * calls of 31,000 ms add up to 62,000.
 */
function advanceClock(ms: number) {
  const later = performance.now() + ms
  const clock = vi.spyOn(performance, 'now').mockReturnValue(later)
  onTestFinished(() => clock.mockRestore())
}

test('of two writes on one revision only the first counts, and none outlives its account', async () => {
  const { pets, state, signIn, stored } = await signedIn()
  const expectedRevision = state().revision
  // The five calls start in this order without waiting. The first two name the same revision, 84
  // is refused for its size before it is queued, and the write of 104 is asked for under Ann but
  // gets its turn after Bob has come.
  const replies = await Promise.all([
    pets.setDesktopPetSize({ sizePx: 144, expectedRevision }),
    pets.setDesktopPetSize({ sizePx: 96, expectedRevision }),
    pets.setDesktopPetSize({ sizePx: 84 }),
    signIn('bob'),
    pets.setDesktopPetSize({ sizePx: 104 }),
  ])
  expect(replies).toMatchObject([
    { succ: true },
    failure('REVISION_CONFLICT'),
    failure('OUT_OF_RANGE'),
    { ok: true },
    failure('NOT_AVAILABLE'),
  ])
  // Ann's profile in the file and the state after Bob's arrival both hold 144, so neither 96 nor
  // 104 was written.
  expect([stored().petSizePx, state().sizePx]).toEqual([144, 144])
})

test('a pet that the ball cannot show is rolled back in the file and in memory', async () => {
  const { ball, pets, state, stored, showBall } = await signedIn()
  await pets.selectPet('first')
  // `selectPet` ends "hidden until restart" as part of its write. Hiding the ball first gives the
  // rollback a flag to bring back, which the last check looks for.
  await ball.hideUntilRestart()
  // Fails only the first attempt to show the ball, which is the one made for "second".
  showBall.mockImplementationOnce(() => expect.unreachable('no window'))
  expect(await pets.selectPet('second')).toEqual({ ok: false, code: 'UNAVAILABLE' })
  expect([stored().selectedPetId, state().selectedPetId]).toEqual(['first', 'first'])
  expect(ball.getViewState()).toMatchObject({ hiddenUntilRestart: true, runtimeStatus: 'ready' })
})

test('a pet that is still being chosen does not bring back a ball that was hidden until the next start', async () => {
  const { ball, pets } = await signedIn()
  // Not awaited, so the hiding is asked for while the choice is still under way. The choice clears
  // the flag by default, and the later hiding must have the last word.
  const chosen = pets.selectPet('first')
  await ball.hideUntilRestart()
  expect(await chosen).toMatchObject({ ok: true })
  expect(ball.getViewState()).toMatchObject({ hiddenUntilRestart: true })
})

test('only a full screen that still lasts keeps the pet from being shown', async () => {
  const { ball, pets, stored, native, system } = await signedIn()
  const show = () => pets.setDesktopPetVisible({ visible: true })
  await pets.selectPet('own')
  // Full screen is already there when the write gets its turn, so `show` refuses before any field
  // is written.
  system.fullscreen = true
  expect(await show()).toEqual(failure('NOT_AVAILABLE'))

  await ball.setSettings({ enabled: false })
  // Full screen is raised once, while the ball is being brought back, and not before the request.
  // Showing the pet would have set `enabled` to true, so the false read below proves that the
  // refused write left nothing in the file.
  native.applySuppression.mockImplementationOnce(() => (system.fullscreen = true))
  expect(await show()).toEqual(failure('NOT_AVAILABLE'))
  expect(stored().enabled).toBe(false)
  expect(await show()).toMatchObject({ succ: true, state: { visible: true } })
})

test("the channel's default is applied once, to the offer that the page saw", async () => {
  const { pets, state, stored } = await signedIn()
  const request = { ...state().channelDefaultPet, contextEpoch: state().contextEpoch }
  // Builds on the offer as the page saw it; `changed` replaces single fields to make the request
  // disagree with it.
  const apply = (id: string, changed = {}) =>
    pets.applyChannelDefaultDesktopPet(packageOf(id), { ...request, ...changed })
  expect(await apply('cat', { channelId: 'tarnnav' })).toMatchObject({ reason: 'CHANNEL_MISMATCH' })
  expect(await apply('cat', { policyRevision: 0 })).toEqual(failure('NOT_AVAILABLE'))
  // The offer is right but the bytes are not: the digest of "dog" differs from the checksum that
  // was offered for "cat". The next call must still succeed, so a refused attempt may not count as
  // the one application.
  expect(await apply('dog')).toEqual(failure('ASSET_LOAD_FAILED'))
  expect(await apply('cat')).toMatchObject({ applied: true, state: { selectedPetId: 'cat' } })
  expect(stored()).toMatchObject({
    petSelectionSource: 'channel',
    channelPetDefault: { petId: 'cat' },
  })
  // Going back to the plain ball records the source as "user", so the offer that was accepted a
  // moment ago is now turned down.
  await pets.restoreBall()
  expect(await apply('cat')).toMatchObject({ applied: false, reason: 'USER_PREFERENCE' })
})

test("a choice made while the channel's default is being installed wins", async () => {
  const { pets, state, store } = await signedIn()
  store.install.mockImplementationOnce(async () => {
    // Not awaited, because the selection has to wait for its own turn in the queue. The call
    // advances the intent revision before it first waits, and that is enough for the default to
    // give way.
    void pets.selectDesktopPet({ petId: 'own' })
    return assetOf('cat', 'preset', 'cat')
  })
  const request = { ...state().channelDefaultPet, contextEpoch: state().contextEpoch }
  expect(await pets.applyChannelDefaultDesktopPet(packageOf('cat'), request)).toMatchObject({
    applied: false,
    reason: 'USER_PREFERENCE',
  })
})

test("an account's pet comes back with it, never for the next account, and a failure keeps the selection", async () => {
  const { pets, state, signIn, store, stored } = await signedIn()
  await pets.selectPet('own')
  // Losing the cloud and getting it back makes the controller restore the pet of the same user,
  // which is how the slow load below gets started.
  await signIn('ann', { cloudAvailable: false })
  const slow = Promise.withResolvers<PetAsset>()
  store.load.mockReturnValueOnce(slow.promise)
  await signIn('ann')
  await signIn('bob')
  // Ann's pet arrives only after Bob has signed in. Awaiting a queued write next gives the late
  // result time to do harm before the selection is checked.
  slow.resolve(assetOf('own'))
  await pets.setDesktopPetSize({ sizePx: 88 })
  expect(state().selectedPetId).toBeNull()

  store.load.mockRejectedValueOnce(codedError('PACKAGE_CHANGED'))
  await signIn('ann')
  // Polled, because entering an account starts the restoring without waiting for it.
  await expect.poll(state).toMatchObject({ selectedPetId: null, errorCode: 'PACKAGE_CHANGED' })
  // The failed load leaves the selection in the file, so signing in again can bring the pet back
  // without a new choice.
  expect(stored().selectedPetId).toBe('own')
  await signIn('bob')
  await signIn('ann')
  await expect.poll(state).toMatchObject({ selectedPetId: 'own', errorCode: null, visible: true })
})

test("a finished task returns with its account until it is deleted, and old cards' clicks are refused", async () => {
  const { pets, state, signIn, petRoot } = await signedIn()
  const task = { taskId: 'report', turnId: '1', title: '', message: '' }
  pets.updatePetStatus({ ...task, state: 'success', eventSeq: 1, viewGeneration: 0 })
  // Kept from before the account change. Sent back later, it acts as a click on a card that
  // belongs to an earlier epoch.
  const before = pets.getPetState()
  await signIn('bob')
  expect(pets.getPetState().cards).toEqual([])
  await signIn('ann')
  expect(pets.getPetState().cards).toMatchObject([task])
  expect(pets.side.onPetActivityMode({ ...before, mode: 'expanded' })).toMatchObject({
    code: 'STALE',
  })

  await pets.deletePetTasks({ contextEpoch: state().contextEpoch, taskIds: ['report'] })
  // Searches the file's whole text, so the deleted task may not survive in any part of it.
  expect(fs.readFileSync(path.join(petRoot, ANN, 'status.json'), 'utf8')).not.toContain('report')
})

test('listings keep to their source, their epoch and their revision', async () => {
  const { pets, state, store, system } = await signedIn()
  expect(await pets.listDesktopPets('preset')).toMatchObject({ pets: [{ id: 'cat' }] })
  // One epoch behind the present one, as a page would send it that has not heard of an account
  // change.
  const old = { progressive: true, contextEpoch: state().contextEpoch - 1 }
  expect(await pets.listAllDesktopPets(old)).toEqual(failure('NOT_AVAILABLE'))
  await pets.selectPet('own')
  store.list.mockImplementationOnce(async () => {
    // The pause begins while the store is being read, so the revision noted before the listing no
    // longer matches the one after it.
    system.powerPauses.add('lock')
    return []
  })
  expect(await pets.listAllDesktopPets()).toEqual(failure('REVISION_CONFLICT'))
})

test('a preview that came too late advances the revision, once for each pet', async () => {
  // Both loads must return this one object, since announced pets are remembered by object and the
  // store's usual `load` makes a new one.
  const { pets, state, store } = await signedIn()
  const asset = assetOf('own')
  store.load.mockImplementation(async () => {
    // Moves the clock during the load, so 31 seconds seem to pass between the request and the
    // answer, one more than the page waits.
    advanceClock(31_000)
    return asset
  })
  const { revision, contextEpoch } = state()
  await pets.getDesktopPetPreview({ petId: 'own', contextEpoch })
  await pets.getDesktopPetPreview({ petId: 'own', contextEpoch })
  // Both previews are late, yet the sum is one and not two.
  expect(state().revision).toBe(revision + 1)
})

test('a staged pet is registered only unaltered, among the last four, within half an hour', async () => {
  const { pets, state, store } = await signedIn()
  // Five pets are staged where four have room, so "a" has been pushed out and "b" is the oldest
  // that remains.
  const results = await Promise.all([...'abcde'].map(id => pets.previewPet(packageOf(id))))
  const [evicted, kept] = results.flatMap(result => (result.ok ? result.value.pet : []))
  // Three ways to be refused: pushed out, another checksum, another source. The last two alter a
  // pet that is still staged.
  for (const pet of [evicted!, { ...kept, assetChecksum: 'other' }, { ...kept, source: 'preset' }])
    expect(await pets.registerUserDesktopPet(pet)).toEqual(failure('NOT_AVAILABLE'))
  expect(store.install).not.toHaveBeenCalled()
  expect(await pets.registerUserDesktopPet(kept!)).toMatchObject({ succ: true, pet: { id: 'b' } })
  // Registering adds the pet to the library but does not select it.
  expect(state().selectedPetId).toBeNull()
  // 30 × 60,000 ms is exactly half an hour, and the pet that could be registered a moment ago is
  // refused.
  advanceClock(30 * 60_000)
  expect(await pets.registerUserDesktopPet(kept!)).toEqual(failure('NOT_AVAILABLE'))
})

test("an agent's registration is reported, unless the account has changed meanwhile", async () => {
  const { pets, signIn, store, events } = await signedIn()
  store.preview.mockRejectedValueOnce(codedError('OPAQUE_BACKGROUND'))
  await pets.registerGeneratedPet(packageOf('bad'))
  await pets.registerGeneratedPet(packageOf('good'))
  // Bob signs in during the preview, so the result comes back under another account. The list
  // below must have exactly two events, which shows that this third attempt was not reported.
  store.preview.mockImplementationOnce(() => signIn('bob').then(() => assetOf('late')))
  expect(await pets.registerGeneratedPet(packageOf('late'))).toEqual(failure('NOT_AVAILABLE'))
  expect(events).toMatchObject([
    { result: 'fail', fail_reason: 'ASSET_LOAD_FAILED', pet_id: '' },
    { result: 'success', fail_reason: '', pet_id: 'good' },
  ])
})
