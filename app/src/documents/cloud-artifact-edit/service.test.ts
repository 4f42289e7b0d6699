import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import { expect, test, vi } from 'vitest'
import type { Reply } from '../../../../sandbox/artifact-store'
import { cloudAccountHash } from './account'
import { CHUNK_BYTES } from './gateway'
import { ORIGIN, refuse, setUp, watchDisk } from './service.fixture'

const CONFLICT = 'ARTIFACT_VERSION_CONFLICT'
const falsify = (change: object) => (proceed: () => Reply) => ({
  ok: true,
  result: { ...proceed().result, ...change },
})

type Case = ReturnType<typeof setUp>

test('a copy belongs to the frame that opened it, until that frame moves on', async () => {
  const { cloud, call, newOwner, open, owner, resourceIds } = setUp()
  const other = newOwner()
  const [first, second, foreign] = await Promise.all([open(), open(), open(other).catch(String)])
  expect([second, foreign]).toEqual([first, 'Error: IN_USE'])
  expect(await open()).toEqual({ ...first, restored: true })
  expect(cloud.calls).toEqual(['prepare', 'downloadChunk'])
  await expect(open(other)).rejects.toThrow('IN_USE')
  for (const by of [other, { ...owner, accountHash: 'another' }, { ...owner, url: `${ORIGIN}/b` }])
    await expect(call('status', {}, by)).rejects.toThrow('FORBIDDEN')
  Object.assign(owner.frame, { url: `${ORIGIN}/b` })
  expect(await open(other)).toMatchObject({ restored: true })
  expect(resourceIds(), 'its editor may still be open').toContain(first.resourceId)
})

test.each([
  ['prepare', { file_name: '../a.md' }, 'INVALID_FILE_NAME'],
  ['prepare', { file_name: 'con.md' }, 'INVALID_FILE_NAME'],
  ['prepare', { file_name: 'a.exe' }, 'INVALID_METADATA'],
  ['prepare', { size: 5 * 1024 ** 2 + 1 }, 'INVALID_METADATA'],
  ['prepare', { file_name: 'a.docx' }, 'UNSUPPORTED_TYPE'],
  ['prepare', { content_sha256: 'a'.repeat(64) }, 'DOWNLOAD_MISMATCH'],
  [
    'prepare',
    { download_url: `//other.test/api/filesystem/artifacts/download/${'a'.repeat(64)}` },
    'FORBIDDEN_URL',
  ],
  ['downloadChunk', { offset: 1 }, 'DOWNLOAD_MISMATCH'],
  ['downloadChunk', { data: 'AAAA' }, 'DOWNLOAD_MISMATCH'],
  ['downloadChunk', { total: 1 }, 'DOWNLOAD_MISMATCH'],
])('a gateway whose %s says %o gets %s, and no file stays', async (method, change, code) => {
  const { cloud, copy, open } = setUp()
  cloud.interfere[method] = falsify(change)
  await expect(open()).rejects.toThrow(code)
  expect(copy.all()).toEqual([])
})

test('a download that hangs is cancelled by its own frame alone, and leaves nothing', async () => {
  const { cloud, cancel, newOwner, open, root } = setUp()
  cloud.interfere.downloadChunk = () => new Promise(() => {})
  const opening = open()
  await vi.waitUntil(() => cloud.calls.includes('downloadChunk'))
  expect([cancel(newOwner()), cancel()]).toEqual([false, true])
  await expect(opening).rejects.toThrow('DOWNLOAD_CANCELLED')
  expect([cancel(), fs.readdirSync(root)]).toEqual([false, []])
})

test.each<[string, (given: Case) => unknown]>([
  ['a damaged manifest', ({ copy }) => copy.write('{"origin', 'manifest.json')],
  ['no manifest', ({ copy }) => fs.rmSync(copy.path('manifest.json'))],
  ['binary content', ({ copy }) => copy.write('a\0b')],
  ['no gateway', ({ cloud }) => Object.assign(cloud.interfere, { prepare: refuse('TIMEOUT') })],
])('a copy with %s is refused and left as it is', async (_name, damage) => {
  const given = setUp()
  await given.open()
  given.cloud.put(1, 'a.md', 'cloud 2')
  damage(given)
  const before = given.copy.all()
  await expect(given.restart()).rejects.toThrow('LOCAL_COPY_INVALID')
  expect(given.copy.all()).toEqual(before)
})

test('after a restart an unedited copy follows the cloud, and saved edits stay whatever the cloud does', async () => {
  const { call, cloud, copy, editors, open, restart } = setUp()
  await open()
  cloud.put(1, 'a.md', 'cloud 2')
  expect([(await restart()).restored, copy.read()]).toEqual([undefined, 'cloud 2'])
  cloud.put(1, 'a.md', 'cloud 3')
  for (const text of ['', 'x'.repeat(6 * 1024 ** 2), 'mine']) {
    copy.write(text)
    expect([(await restart()).restored, copy.read() === text]).toEqual([true, true])
  }
  cloud.files.get(1)!.content = undefined
  expect([(await restart()).restored, copy.read()]).toEqual([true, 'mine'])
  cloud.files.delete(1)
  expect([(await restart()).restored, copy.read()]).toEqual([true, 'mine'])
  await expect(call('sync')).rejects.toThrow('SYNC_RETRYABLE')
  expect(editors.offerCopy).toHaveBeenCalledWith(copy.path())
})

test('a new name that differs only in case names the same file on most computers', async () => {
  const { cloud, open, restart, root } = setUp()
  const disk = watchDisk(root)
  await open()
  cloud.put(1, 'A.md', 'cloud 2')
  for (const _time of [1, 2])
    expect([(await restart()).fileName, disk.read()]).toEqual(['A.md', 'cloud 2'])
})

test('a copy whose file has vanished is downloaded again, unless an editor still holds its text', async () => {
  const { cloud, copy, open, owner, restart } = setUp()
  const { resourceId } = await open()
  fs.rmSync(copy.path())
  owner.holdsDraft = async () => true
  expect(await open()).toMatchObject({ resourceId })
  owner.holdsDraft = async () => false
  cloud.put(1, 'a.md', 'cloud 2')
  for (const openAgain of [open, restart]) {
    expect([(await openAgain()).restored, copy.read()]).toEqual([undefined, 'cloud 2'])
    fs.rmSync(copy.path())
  }
})

test('what a killed client has left beside a copy goes at the next start', async () => {
  const { copy, open, restart } = setUp()
  await open()
  const id = randomUUID()
  fs.mkdirSync(copy.path(`.incoming-${id}`))
  for (const name of [`.backup-${id}`, `.download-${id}.tmp`, `manifest.json.1.${id}.tmp`])
    copy.write('old', name)
  copy.write('old', `.incoming-${id}/.download-${id}.tmp`)
  await open()
  expect(copy.all()).toHaveLength(6)
  await restart()
  expect(copy.all()).toHaveLength(2)
})

test.each<[string, (given: Case) => unknown, string]>([
  ['the copy is saved', ({ copy }) => copy.write('saved just now'), 'saved just now'],
  [
    'a view keeps a draft of it',
    ({ owner }) => Object.assign(owner, { holdsDraft: async () => true }),
    'cloud 1',
  ],
])(
  'a newer version replaces nothing when, during its download, %s',
  async (_name, happen, kept) => {
    const given = setUp()
    await given.open()
    given.cloud.put(1, 'a.md', 'cloud 2')
    given.cloud.interfere.downloadChunk = proceed => {
      happen(given)
      return proceed()
    }
    expect([(await given.restart()).restored, given.copy.read()]).toEqual([true, kept])
  },
)

test.each<[string, (given: Case) => unknown, unknown]>([
  ['renamed', ({ cloud }) => cloud.put(1, 'b.md', 'cloud 2'), { fileName: 'b.md' }],
  ['emptied', ({ cloud }) => cloud.put(1, 'a.md', ''), 'INVALID_METADATA'],
  [
    'let grow too large',
    ({ cloud }) => cloud.put(1, 'a.md', 'x'.repeat(6 * 1024 ** 2)),
    'INVALID_METADATA',
  ],
])(
  'when the task has %s its file, an unedited copy gives way, and an edited one opens',
  async (_name, change, outcome) => {
    for (const isEdited of [false, true]) {
      const given = setUp()
      await given.open()
      if (isEdited) given.copy.write('mine')
      change(given)
      const answer = await given.restart().catch(error => error.message)
      if (isEdited) {
        expect([answer.restored, given.copy.read()]).toEqual([true, 'mine'])
        await expect(given.call('sync')).rejects.toThrow(CONFLICT)
        // A renamed file can still be synced.
        const offers = typeof outcome === 'string' ? [[given.copy.path()]] : []
        expect(given.editors.offerCopy.mock.calls).toEqual(offers)
      } else if (typeof outcome === 'string') expect(answer).toBe(outcome)
      else expect([answer, given.copy.all().length]).toMatchObject([outcome, 2])
    }
  },
)

test.each<[string, (given: Case, remoteVersion: string) => unknown]>([
  ['overwritten', ({ call }, confirmedVersion) => call('sync', { confirmedVersion })],
  ['used', ({ call }, remoteVersion) => call('useCloud', { discardLocal: true, remoteVersion })],
])('a version under another name can be %s', async (_name, answer) => {
  const given = setUp()
  const { call, cloud, copy, open, restart } = given
  await open()
  copy.write('mine')
  const remoteVersion = cloud.put(1, 'b.md', 'cloud 2')
  expect(await call('check')).toMatchObject({ conflict: true, remoteVersion })
  await answer(given, remoteVersion)
  expect(copy.read()).toBe(`${cloud.files.get(1)!.content}`)
  expect(await restart()).toMatchObject({ fileName: 'b.md' })
})

test.each([
  ['grown too large', 'x'.repeat(6 * 1024 ** 2), 1],
  ['been emptied', '', 0],
])('a text that has %s is not synced', async (_name, text, offers) => {
  const { call, copy, editors, open } = setUp()
  await open()
  copy.write(text)
  await expect(call('sync')).rejects.toThrow('FILE_TOO_LARGE')
  expect(editors.offerCopy).toHaveBeenCalledTimes(offers)
})

test('a text that has grown too large to be opened again can be kept at another place', async () => {
  const { copy, editors, open, restart } = setUp()
  await open()
  copy.write('x'.repeat(11 * 1024 ** 2))
  await expect(restart()).rejects.toThrow('FILE_TOO_LARGE')
  expect(editors.offerCopy).toHaveBeenCalledWith(copy.path())
})

test('syncs, checks and replacements wait for a slow sync; status, open and the ids do not', async () => {
  const { call, cloud, commits, editors, open, resourceIds } = setUp()
  const { resourceId } = await open()
  const reached = Promise.withResolvers<void>()
  const goOn = Promise.withResolvers<void>()
  cloud.interfere.uploadCommit = async proceed => {
    reached.resolve()
    await goOn.promise
    return proceed()
  }
  editors.draft = 'one'
  const first = call('sync')
  await reached.promise
  cloud.interfere = {}
  editors.draft = 'two'
  const later = [call('sync'), call('check'), call('useCloud', { discardLocal: true })]
  expect([await call('status'), (await open()).restored, resourceIds()]).toEqual([
    { succ: true, dirty: true },
    true,
    [resourceId],
  ])
  expect(commits()).toBe(1)
  goOn.resolve()
  expect(await Promise.all([first, ...later])).toMatchObject([
    { succ: true },
    { succ: true, dirty: false },
    { remoteChanged: false, conflict: false },
    { refreshed: false },
  ])
  expect(`${cloud.files.get(1)!.content}`).toBe('two')
})

test.each<[string, (given: Case) => unknown]>([
  [
    'SAVE_FAILED',
    ({ editors }) => Object.assign(editors, { saveOffice: vi.fn(async () => false) }),
  ],
  [
    'GATEWAY_TIMEOUT',
    ({ cloud }) => {
      cloud.interfere.uploadBegin = cloud.interfere.operation = refuse('GATEWAY_TIMEOUT')
    },
  ],
])('after %s, neither the user nor the gateway is asked a second time', async (code, fail) => {
  const given = setUp()
  await given.open()
  given.copy.write('mine')
  fail(given)
  const saveOffice = vi.spyOn(given.editors, 'saveOffice')
  await expect(given.call('sync')).rejects.toThrow(code)
  expect([saveOffice.mock.calls.length, given.cloud.calls.includes('inspect')]).toEqual([1, false])
})

test('a second click on "overwrite" finds no new conflict', async () => {
  const { call, cloud, editors, open } = setUp()
  await open()
  editors.draft = 'mine'
  const confirmedVersion = cloud.put(1, 'a.md', 'cloud 2')
  await call('check')
  const clicks = [call('sync', { confirmedVersion }), call('sync', { confirmedVersion })]
  expect(await Promise.all(clicks)).toMatchObject([{ succ: true }, { succ: true }])
  await expect(call('sync', { confirmedVersion })).rejects.toThrow(CONFLICT)
})

test('a conflict is overwritten only with the version of the last check', async () => {
  const { cloud, call, commits, editors, open, restart } = setUp()
  await open()
  cloud.put(1, 'a.md', 'cloud 1')
  expect(await call('check')).toMatchObject({ remoteChanged: false }) // only renumbered
  const mine = 'x'.repeat(CHUNK_BYTES + 1)
  editors.draft = mine
  const confirmedVersion = cloud.put(1, 'a.md', 'cloud 2')
  await expect(call('sync')).rejects.toThrow(CONFLICT)
  await restart()
  await expect(call('sync', { confirmedVersion })).rejects.toThrow(CONFLICT)
  expect(await call('check')).toMatchObject({ conflict: true, remoteVersion: confirmedVersion })
  await expect(call('sync')).rejects.toThrow(CONFLICT)
  expect(await call('sync', { confirmedVersion })).toMatchObject({ succ: true, dirty: false })
  expect([`${cloud.files.get(1)!.content}` === mine, commits()]).toEqual([true, 1])
  expect(await call('status')).toEqual({ succ: true, dirty: false })
})

test('a conflict is told also when no editor is open, and edits that the cloud refuses can be kept', async () => {
  const { call, cloud, copy, editors, open } = setUp()
  await open()
  copy.write('mine')
  cloud.put(1, 'a.md', 'cloud 2')
  expect(await call('check')).toMatchObject({ conflict: true })
  cloud.put(1, 'a.md', '')
  editors.saveOffice = async () => false
  await expect(call('sync')).rejects.toThrow(CONFLICT)
  expect(editors.offerCopy).toHaveBeenCalledWith(copy.path())
})

/** The cloud takes the upload, and the client hears nothing of it. */
async function loseAnswer({ call, cloud }: Case, input = {}) {
  cloud.interfere = {
    uploadCommit: proceed => proceed() && refuse('GATEWAY_TIMEOUT')(),
    operation: refuse('GATEWAY_TIMEOUT'),
  }
  await expect(call('sync', input)).rejects.toThrow('GATEWAY_TIMEOUT')
  cloud.interfere = {}
}

async function loseAnUpload(given: Case) {
  await given.open()
  given.editors.draft = 'mine'
  await loseAnswer(given)
}

test("the user's own upload is no conflict with what he has typed since", async () => {
  const given = setUp()
  const { call, copy, editors } = given
  await loseAnUpload(given)
  await editors.saveOffice()
  editors.draft = 'mine, and more'
  expect(await call('check')).toMatchObject({ dirty: true, remoteChanged: false, conflict: false })
  expect(await call('useCloud', { discardLocal: true })).toMatchObject({ refreshed: false })
  expect(copy.read()).toBe('mine, and more')
})

test('"overwrite" replaces what somebody has saved over an upload whose answer was lost', async () => {
  const given = setUp()
  const { call, cloud, commits } = given
  await loseAnUpload(given)
  const confirmedVersion = cloud.put(1, 'a.md', 'cloud 3')
  await expect(call('sync', { confirmedVersion })).rejects.toThrow(CONFLICT)
  expect(await call('check')).toMatchObject({ conflict: true })

  cloud.interfere = { uploadBegin: refuse('GATEWAY_TIMEOUT') }
  await expect(call('sync', { confirmedVersion })).rejects.toThrow('SYNC_RETRYABLE')
  await loseAnswer(given, { confirmedVersion })
  expect(await call('sync', { confirmedVersion })).toMatchObject({ succ: true, dirty: false })
  expect([`${cloud.files.get(1)!.content}`, commits()]).toEqual(['mine', 2])
})

test('an upload of unknown outcome is asked about, and typing since then is saved and counts', async () => {
  const given = setUp()
  const { call, cloud, commits, copy, editors } = given
  await loseAnUpload(given)
  for (const change of [{ status: 'pending' }, { result: { new_version: 'r2' } }]) {
    cloud.interfere = { operation: falsify(change) }
    await expect(call('sync')).rejects.toThrow('RESULT_UNKNOWN')
  }
  cloud.interfere = {}
  editors.draft = 'mine, and more'
  expect(await call('sync')).toMatchObject({ succ: true, dirty: true })
  expect([copy.read(), commits()]).toEqual(['mine, and more', 1])
})

test('an upload that never arrived is sent anew', async () => {
  const { call, cloud, commits, editors, open } = setUp()
  await open()
  editors.draft = 'mine'
  cloud.interfere = { uploadChunk: falsify({ offset: 0 }) }
  await expect(call('sync')).rejects.toThrow('SYNC_RETRYABLE')
  cloud.interfere = {}
  expect([await call('sync'), commits()]).toMatchObject([{ dirty: false }, 1])
})

test("the cloud's version replaces the copy only with consent, and ends the old id and upload", async () => {
  const given = setUp()
  const { call, cloud, copy, editors, restart } = given
  await loseAnUpload(given)
  const remoteVersion = cloud.put(1, 'a.md', 'cloud 3')
  for (const input of [{}, { discardLocal: true, remoteVersion: 'r1' }])
    await expect(call('useCloud', input)).rejects.toThrow(CONFLICT)
  const taken = await call('useCloud', { discardLocal: true, remoteVersion })
  expect([copy.read(), copy.all().length]).toEqual(['cloud 3', 2])
  expect(editors.closeResource).toHaveBeenCalledOnce()
  await expect(call('status')).rejects.toThrow('FORBIDDEN')
  expect(await call('status', taken)).toEqual({ succ: true, dirty: false })
  expect(await restart()).toMatchObject({ baseVersion: remoteVersion, restored: true })
})

test.each<[string, (given: Case) => unknown, string]>([
  ['the user types', ({ editors }) => Object.assign(editors, { draft: 'mine' }), 'cloud 1'],
  ['the cloud moves on', ({ cloud }) => cloud.put(1, 'a.md', 'cloud 3'), 'cloud 1'],
  [
    'the editor saves while it is asked',
    ({ copy, editors }) => {
      editors.hasUnsavedChanges = async () => {
        copy.write('saved just now')
        return false
      }
    },
    'saved just now',
  ],
])('nothing is replaced when, at the last moment, %s', async (_name, happen, kept) => {
  const given = setUp()
  const { call, cloud, copy, editors, open } = given
  await open()
  cloud.put(1, 'a.md', 'cloud 2')
  cloud.interfere.inspect = proceed => {
    if (cloud.calls.at(-2) === 'downloadChunk' && cloud.calls.length > 3) happen(given)
    return proceed()
  }
  await expect(call('useCloud')).rejects.toThrow(CONFLICT)
  expect([copy.read(), copy.all().length]).toEqual([kept, 2])
  expect(editors.closeResource).not.toHaveBeenCalled()
})

test('the key of an account outlasts its login, and needs both cookies', () => {
  const keyOf = (Q: string, T: string) =>
    cloudAccountHash(Object.entries({ Q, T }).map(([name, value]) => ({ name, value })))
  expect(keyOf('qid%3D1%26id%3Da', 'a')).toBe(keyOf('qid%3D1%26id%3Db', 'b'))
  const others = [keyOf('qid=1', 'a'), keyOf('qid=2', 'a'), keyOf('%', 'a'), keyOf('%', 'b')]
  expect(new Set([...others, '']).size).toBe(5)
  expect(keyOf('qid=1', '')).toBe('')
})
