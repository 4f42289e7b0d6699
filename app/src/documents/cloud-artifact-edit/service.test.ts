import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { createArtifactStore, type Reply, SAMPLE_SESSION } from '../../../../sandbox/artifact-store'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { cloudAccountHash } from './account'
import type { CopyOwner } from './copy'
import { CHUNK_BYTES } from './gateway'
import { createCloudArtifactEditService } from './service'

const ORIGIN = 'https://device.test'
const TARGET = { sessionId: SAMPLE_SESSION, artifactId: 1 }
const CONFLICT = 'ARTIFACT_VERSION_CONFLICT'
const refuse = (code: string) => (): Reply => ({ ok: false, error: { code } })
const falsify = (change: object) => (proceed: () => Reply) => ({
  ok: true,
  result: { ...proceed().result, ...change },
})

function setUp() {
  const root = scratchFolder()
  const cloud = createArtifactStore()
  cloud.put(1, 'a.md', 'cloud 1')
  const newOwner = () =>
    ({
      contents: { id: 1 },
      frame: { url: ORIGIN, isDestroyed: () => false },
      url: ORIGIN,
      routingId: Math.random(),
      ownerOrigin: ORIGIN,
      accountHash: 'account',
      assertCurrent: async () => true,
      rpc: cloud.call,
    }) as unknown as CopyOwner
  const owner = newOwner()
  let service = createCloudArtifactEditService({ root })
  let resourceId = ''
  const folder = () => path.join(root, fs.readdirSync(root)[0]!)
  const editors = {
    draft: undefined as string | undefined,
    hasUnsavedChanges: async (): Promise<boolean | null> => editors.draft !== undefined,
    closeResource: vi.fn(),
    offerCopy: vi.fn(async () => {}),
    async saveOffice() {
      if (editors.draft !== undefined) copy.write(editors.draft)
      editors.draft = undefined
      return true
    },
  }
  const copy = {
    path: (name = 'a.md') => path.join(folder(), name),
    read: () => fs.readFileSync(copy.path(), 'utf8'),
    write: (text: string, name?: string) => fs.writeFileSync(copy.path(name), text),
    /** Every file under the root, with its content. */
    all: () =>
      fs
        .readdirSync(root, { recursive: true, withFileTypes: true })
        .filter(entry => !entry.isDirectory())
        .map(({ name, parentPath }) => [
          name,
          fs.readFileSync(path.join(parentPath, name), 'utf8'),
        ]),
  }
  async function open(by = owner) {
    const answer = await service.open(TARGET, by)
    resourceId = answer.resourceId
    return answer
  }
  return {
    cloud,
    copy,
    editors,
    newOwner,
    open,
    owner,
    root,
    resourceIds: () => service.resourceIds(),
    cancel: (by = owner) => service.cancel(TARGET, by),
    commits: () => cloud.calls.filter(name => name === 'uploadCommit').length,
    call: (name: 'status' | 'check' | 'useCloud' | 'sync', input = {}, by = owner) =>
      service[name]({ resourceId, ...input }, by, editors),
    restart() {
      service = createCloudArtifactEditService({ root })
      return open()
    },
  }
}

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
  ['no file', ({ copy }) => fs.rmSync(copy.path())],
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
  const { cloud, copy, open, restart } = setUp()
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
})

test.each<[string, (given: Case) => unknown, string]>([
  ['the copy is saved', ({ copy }) => copy.write('saved just now'), 'saved just now'],
  [
    'a view keeps a draft of it',
    ({ owner }) => Object.assign(owner, { isDraftKept: () => true }),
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
        expect(given.editors.offerCopy).toHaveBeenCalledWith(given.copy.path())
      } else if (typeof outcome === 'string') expect(answer).toBe(outcome)
      else expect([answer, given.copy.all().length]).toMatchObject([outcome, 2])
    }
  },
)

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

/** The cloud takes the upload, and the client hears nothing of it. */
async function loseAnUpload({ call, cloud, editors, open }: Case) {
  await open()
  editors.draft = 'mine'
  cloud.interfere = {
    uploadCommit: proceed => proceed() && refuse('GATEWAY_TIMEOUT')(),
    operation: refuse('GATEWAY_TIMEOUT'),
  }
  await expect(call('sync')).rejects.toThrow('GATEWAY_TIMEOUT')
  cloud.interfere = {}
}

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
