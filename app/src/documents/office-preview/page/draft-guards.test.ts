/*
 * Checks when a change of login ends the open views, when a reload may go ahead, and when drafts
 * may return to their account. The manager and the document sources are partial mocks holding just
 * the methods that each test reaches. The account is whatever `getAccountHash` answers at that
 * moment, so the order of the reads decides each outcome.
 */
import { expect, test, vi } from 'vitest'
import type { DocumentSources, OfficePreviewManager, Saved } from '../contracts'
import { createDraftGuards } from './draft-guards'

function createGuards(getAccountHash: () => Promise<string>) {
  const dispose = vi.fn<OfficePreviewManager['dispose']>()
  const onAccountLeft = vi.fn()
  const guards = createDraftGuards({
    manager: () => ({ dispose }) as unknown as OfficePreviewManager,
    sources: () => ({ getAccountHash }) as unknown as DocumentSources,
    onAccountLeft,
  })
  return { guards, dispose, onAccountLeft }
}

// Each row gives the account at `noteAccount`, the account at the release, and how often views are
// disposed of.
test.each([
  ['a renewed login', ['one', 'one'], 0],
  ['another account', ['one', 'two'], 1],
  ['a sign-out', ['one', ''], 1],
  ['a login that nobody had before', ['', 'one'], 1],
])(
  '%s ends the views and agents of the old account, if there is one',
  async (_, accounts, count) => {
    const { guards, dispose, onAccountLeft } = createGuards(async () => accounts.shift()!)
    // Needs no await: its read starts first and so takes the first account, leaving the second for
    // the release.
    void guards.noteAccount()
    await guards.releaseAccountViews()
    expect(dispose).toHaveBeenCalledTimes(count)
    expect(onAccountLeft).toHaveBeenCalledTimes(count)
  },
)

test('a reload waits until nothing is typed any more during the save of cloud edits', async () => {
  // The first save reports typing in the meantime and the next one succeeds, hence false and then
  // true.
  const saveResources = vi.fn(async () => true as Saved).mockResolvedValueOnce('typedOn')
  const guards = createDraftGuards({
    manager: () =>
      ({
        saveResources,
        requestCloseResources: async () => true,
      }) as unknown as OfficePreviewManager,
    sources: () => ({ cloudResourceIds: () => ['a'] }) as unknown as DocumentSources,
    onAccountLeft() {},
  })
  expect([await guards.prepareReload(), await guards.prepareReload()]).toEqual([false, true])
})

test('drafts wait for who was signed in last, also when only the next account ends their views', async () => {
  let account = 'one'
  const { guards, dispose } = createGuards(async () => account)
  await guards.noteAccount()
  // The sign-out must not erase "one" as the last account, or the second release would have nobody
  // to wait for.
  for (account of ['', 'two']) await guards.releaseAccountViews()
  const isBack = () => Promise.all(dispose.mock.calls.map(([change]) => change!.isAccountBack()))
  expect(await isBack()).toEqual([false, false])
  account = 'one' // an imported login, of which nobody is told
  expect(await isBack()).toEqual([true, true])
})
