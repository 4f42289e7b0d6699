import { expect, test, vi } from 'vitest'
import type { DocumentSources, OfficePreviewManager } from '../contracts'
import { createDraftGuards } from './draft-guards'

test.each([
  ['a renewed login', ['one', 'one'], 0],
  ['another account', ['one', 'two'], 1],
  ['a sign-out', ['one', ''], 1],
  ['a login that nobody had before', ['', 'one'], 1],
])(
  '%s ends the views and agents of the old account, if there is one',
  async (_, accounts, count) => {
    const [dispose, onAccountLeft] = [vi.fn(), vi.fn()]
    const getAccountHash = async () => accounts.shift()!
    const sources = { getAccountHash } as unknown as DocumentSources
    const manager = { dispose } as unknown as OfficePreviewManager
    const guards = createDraftGuards({
      manager: () => manager,
      sources: () => sources,
      onAccountLeft,
    })
    guards.noteAccount()
    await guards.releaseAccountViews()
    expect(dispose).toHaveBeenCalledTimes(count)
    expect(onAccountLeft).toHaveBeenCalledTimes(count)
  },
)
