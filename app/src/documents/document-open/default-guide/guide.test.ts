/*
 * Drives the default-application guide against a fake Mac and a record file in a scratch folder.
 * Changing the fields of `mac` plays the user's consent, a helper that fails, or the next day;
 * `open` then selects and opens a file, waits for the queued checks and tells whether the
 * invitation is visible. Passing an earlier recordPath to setUp plays a restart.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder } from '../../../lib/scratch-folder.fixture'
import { createDefaultGuide } from './guide'

function setUp(recordPath = path.join(scratchFolder(), 'guide.json')) {
  const mac = { known: true, isDefault: false, consents: true, sets: 0, day: 9 }
  const results: unknown[] = []
  const guide = createDefaultGuide({
    recordPath,
    now: () => new Date(2026, 2, mac.day),
    onChange: result => result && results.push(result),
    async native(operation) {
      if (!mac.known) throw new Error('no helper')
      if (operation === 'set') Object.assign(mac, { sets: mac.sets + 1, isDefault: mac.consents })
      // A "set" claims success even when the user refuses, so the guide must query again to learn
      // the truth.
      return { known: true, isDefault: operation === 'set' || mac.isDefault }
    },
  })
  // Each open has a fresh token unless one is given, and therefore counts.
  async function open(id: string, token: string = crypto.randomUUID()) {
    await guide.view(['a', 'b'], id)
    await guide.opened(id, token, `/${id}.PDF`)
    await guide.whenIdle()
    return guide.snapshot().visible
  }
  return { guide, mac, open, recordPath, results }
}

test.each([
  [{ pdf: 3 }, false, [0, 0, 0, 1, 1]],
  [{ pdf: 3 }, true, [0, 0, 0, 0, 0]],
  [{ pdf: '3' }, false, [0, 0, 0, 0, 0]],
])('with %o (cached: %s) the system is asked by itself: %o', async (counts, fromCache, sets) => {
  const { guide, mac, open } = setUp()
  mac.consents = false
  guide.configure(JSON.stringify({ default_pop: counts }), fromCache)
  const seen = []
  // The repeated token "1" is not counted, so the counts are 1, 1, 2, 3, 4 and a threshold of 3 is
  // met at the fourth step only. The string "3" still allows the invitation but never triggers a
  // request.
  for (const token of ['1', '1', '2', '3', '4']) {
    expect(await open('a', token)).toBe(true)
    seen.push(mac.sets)
  }
  expect(seen).toEqual(sets)
})

test('it invites for one file a type and day, also after a restart, until the record is deleted', async () => {
  const first = setUp()
  expect(await first.open('a')).toBe(false) // not in scope yet
  first.guide.configure({ default_pop: { PDF: 0, 'no ext': 1 } })
  expect([await first.open('a'), await first.open('b')]).toEqual([true, true])
  // b was opened last and is selected, so a may not show its invitation.
  expect([first.guide.shown('a'), first.guide.shown('b')]).toEqual([false, true])
  // b has used up today's invitation for PDF files, so a gets none.
  expect([await first.open('a'), first.guide.shown('a')]).toEqual([false, false])
  // Four opens are counted, including the one before the configuration. The threshold 0 is stored
  // as null, and the key that is no extension is left out.
  expect(fs.readFileSync(first.recordPath, 'utf8')).toBe(
    '{"counts":{"pdf":4},"shown":{"pdf":"2026-03-09"},"config":{"pdf":null}}',
  )

  const { guide, mac, open, recordPath } = setUp(first.recordPath)
  expect(await open('a')).toBe(false)
  fs.rmSync(recordPath)
  // Deleting the file forgets that an invitation was shown today, and the revision tells the page
  // about it.
  expect([await open('a'), guide.snapshot().recordRevision]).toEqual([true, 1])
  guide.dismiss('a')
  expect(await open('a')).toBe(false)
  // A dismissal holds for the day; the next day's open clears it.
  mac.day++
  expect(await open('a')).toBe(true)
})

test.each([
  ['consents', {}, true],
  ['refuses', { consents: false }, false],
  ['cannot be asked', { known: false }, false],
])(
  'a request runs once and reports what is read back when the user %s',
  async (_name, change, success) => {
    const { guide, mac, open, results } = setUp()
    guide.configure({ default_pop: { pdf: null } })
    await open('a')
    guide.shown('a')
    Object.assign(mac, change)
    // The second call joins the running request, so one result is reported for both.
    const requests = [guide.request('a'), guide.request('a')]
    expect(guide.snapshot().pending).toBe(true)
    await Promise.all(requests)
    expect(results).toEqual([{ fileId: 'a', success }])
    expect(guide.snapshot()).toMatchObject({ visible: !success, pending: false })
  },
)
