/** Whole update runs over a real installation, against the sample update service. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startSandboxService } from '../../../../sandbox/service'
import updates from '../../../../sandbox/services/updates'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { buildZip, type ZipMember } from '../../lib/zip.fixture'
import { MARKER_FILE } from '../deployment/deployed-tree'
import { BUILTIN_RESOURCES } from '../registry'
import { errorCode } from './protocol/update-error'
import { createResourceUpdateService } from './update-service'

/**
 * The revision is there to be found again in the identity of a pending.
 */
const manifest = (artifact: string, version: string) =>
  JSON.stringify({ schemaVersion: 1, artifact, version, revision: 4 })

const NODE = { name: 'node/node.exe', content: 'program' }
const PYTHON = ['python.exe', 'Scripts/pip.exe'].map(name => ({ ...NODE, name: `python/${name}` }))

/**
 * Picks the program files by their folder, so a builtin package gets just its manifest and
 * whatever `more` adds.
 */
const archive = (artifact: string, version: string, ...more: ZipMember[]) =>
  buildZip([
    { name: `${artifact}/manifest.json`, content: manifest(artifact, version) },
    ...[NODE, ...PYTHON].filter(({ name }) => name.startsWith(`${artifact}/`)),
    ...more,
  ])

/**
 * The extra member changes the bytes and thereby the MD5, while the version stays the same.
 */
const otherBuild = (artifact: string, version: string) =>
  archive(artifact, version, { name: `${artifact}/other` })

/** Everything is installed in version 1.0.0, but for Python and the core. */
async function setUp() {
  const sample = await startSandboxService()
  onTestFinished(sample.close)
  const root = scratchFolder()
  // The executable is never written, so the core counts as not installed.
  const binaries = { corePath: path.join(root, 'win32-x64', 'ovcore.exe') }
  const nodeDir = path.join(root, 'runtime', 'win32-x64', 'managed', 'node')
  fs.mkdirSync(nodeDir, { recursive: true })
  // All three files get the same text. What the runs depend on is the manifest's version and that
  // the other two exist.
  for (const name of ['manifest.json', MARKER_FILE, 'node.exe'])
    fs.writeFileSync(path.join(nodeDir, name), manifest('node', '1.0.0'))
  for (const spec of BUILTIN_RESOURCES)
    fs.writeFileSync(path.join(root, spec.archive), archive(spec.artifact, '1.0.0'))

  // Keeps the order of the reports, so a test can compare the whole sequence.
  const counted: string[] = []
  const service = createResourceUpdateService({
    platform: 'win32',
    arch: 'x64',
    stateDir: root,
    clientVersion: '5.0.0',
    baseUrl: `http://127.0.0.1:${sample.plainPort}`,
    allowedDownloadProtocols: ['http:'],
    statistic: { report: (action, { result }) => counted.push(`${action}/${result}`) },
    sls: {
      log() {
        // A report that throws must not change any result, and every test here runs with it.
        throw new Error('must not matter')
      },
    },
    log() {},
  })
  // Turns each result into one line, with the app name where no artifact is known; `trim` removes
  // the space left by an absent code.
  const run = async (artifacts?: string[]) =>
    (await service.checkAndDownload(binaries, { artifacts })).map(
      ({ artifact, appName, state, error }) =>
        `${artifact ?? appName} ${state} ${errorCode(error, '')}`.trim(),
    )
  // Counts fetched payloads only, as the checks go to another path.
  const downloads = () => sample.requests.filter(({ url }) => url.pathname.startsWith('/updates'))
  const { offer } = sample.stateOf(updates)
  return { sample, service, root, nodeDir, counted, offer, run, downloads }
}

test('each offer is weighed against its own artifact, and no failure stops the run', async () => {
  const { service, root, offer, run } = await setUp()
  const plugins = archive('builtin_claude_plugins', '1.1.0')
  // The missing archive fails the local read, so this request ends before it is sent and is
  // reported under `agents`.
  fs.rmSync(path.join(root, 'builtin_agents.zip'))
  // Equal version, other bytes: a conflict with the installed package.
  offer('skills', otherBuild('builtin_skills', '1.0.0'), { version: '1.0.0' })
  // A second artifact in the same answer. It is newer than the installed 1.0.0 and must not suffer
  // from the conflict beside it.
  offer('skills', plugins, { artifact: 'builtin_claude_plugins', version: '1.1.0' })
  offer('node', archive('node', '0.9.0'), { version: '0.9.0' })
  // Python is absent and counts as 0.0.0, so even 0.1.0 is newer.
  offer('python', archive('python', '0.1.0'), { version: '0.1.0' })
  // The wrong architecture fails the whole answer, hence the app name in the result.
  offer('ovcore', Buffer.alloc(100), { version: '2.0.0', arch: 'arm64' })

  expect(await run()).toEqual([
    'agents check-failed UPDATE_LOCAL_RESOURCE_INVALID',
    'builtin_skills version-conflict UPDATE_VERSION_CONFLICT',
    'builtin_claude_plugins downloaded',
    'node newer-local',
    'python downloaded',
    'ovcore check-failed UPDATE_PLATFORM_MISMATCH',
  ])
  expect(fs.readFileSync(path.join(root, 'builtin_claude_plugins.zip'))).toEqual(plugins)
  // The builtin package was put in place during the run, so nothing waits any more, unlike Python
  // below.
  expect(service.getPending('builtin_claude_plugins')).toBeNull()
  expect(service.getPending('python')).toHaveProperty('identity.revision', 4)
  // The second round finds the new package with an equal sum, and takes Python from its pending.
  expect(await run(['builtin_claude_plugins', 'python'])).toEqual([
    'builtin_claude_plugins up-to-date',
    'python pending',
  ])
  await expect(run(['git'])).rejects.toMatchObject({ code: 'UPDATE_ARTIFACT_INVALID' })
})

const GOOD = archive('node', '2.0.0')

// The first two cases lie about size or MD5. The next four match their offer and fail in the
// archive itself: cut short, a wrong checksum, no `node` folder, a link. The last is sound but
// names 2.0.1 where 2.0.0 was offered.
test.each<[string, Buffer, object?]>([
  ['UPDATE_SIZE_MISMATCH', GOOD, { size: GOOD.length + 1 }],
  ['UPDATE_HASH_MISMATCH', GOOD, { md5: '0'.repeat(32) }],
  ['ARCHIVE_INTEGRITY_CHECK_FAILED', GOOD.subarray(0, -10)],
  ['ARCHIVE_INTEGRITY_CHECK_FAILED', archive('node', '2.0.0', { name: 'node/a', crc32: 7 })],
  ['ARCHIVE_INTEGRITY_CHECK_FAILED', archive('python', '2.0.0')],
  ['ARCHIVE_INTEGRITY_CHECK_FAILED', archive('node', '2.0.0', { name: 'node/a', linkTo: 'b' })],
  ['UPDATE_MANIFEST_MISMATCH', archive('node', '2.0.1')],
])('a download with %s leaves no file (case %#)', async (code, content, lie) => {
  const { service, counted, offer, run } = await setUp()
  offer('node', content, { version: '2.0.0', ...lie })
  expect(await run(['node'])).toEqual([`node download-failed ${code}`])
  // The version folder remains, but neither a partial file nor a record may be in it.
  expect(fs.readdirSync(path.join(service.updateRoot, 'node', '2.0.0'))).toEqual([])
  expect(counted).toEqual([
    'res_update_check/found',
    'res_update_download/start',
    'res_update_download/fail',
  ])
})

test('a newer download removes what older ones left, and no newer one', async () => {
  const { service, offer, run } = await setUp()
  const leftover = (version: string) => path.join(service.updateRoot, 'node', version, 'node.zip')
  // Two older versions, a newer one, and a name that is no version at all.
  for (const version of ['1.9.0', '1.10.0', '2.0.1', 'other']) {
    fs.mkdirSync(path.dirname(leftover(version)), { recursive: true })
    // The name an interrupted download would leave behind.
    fs.writeFileSync(`${leftover(version)}.partial`, 'cut off')
  }
  offer('node', GOOD, { version: '2.0.0' })
  expect(await run(['node'])).toEqual(['node downloaded'])
  const left = fs.readdirSync(path.join(service.updateRoot, 'node'))
  expect(left.sort()).toEqual(['2.0.0', '2.0.1', 'other'])
})

test('a pending is reused while it is intact and agrees with the offer', async () => {
  const { service, offer, run, downloads } = await setUp()
  offer('node', archive('node', '3.0.0'), { version: '3.0.0' })
  const [remote] = await service.check('node', '1.0.0')
  // Two calls at once share one download, which the count of 1 below confirms.
  const [pending] = await Promise.all([1, 2].map(() => service.downloadResource(remote!)))
  // The service now offers less than what waits: 3.0.0 satisfies an offer of 2.0.0, so nothing is
  // fetched.
  offer('node', GOOD, { version: '2.0.0' })
  expect([await run(['node']), downloads().length]).toEqual([['node pending'], 1])

  // The appended bytes change the MD5. The damaged 3.0.0 is discarded and the offered 2.0.0
  // fetched, the second download.
  fs.appendFileSync(path.join(service.updateRoot, 'node', pending!.version, 'node.zip'), 'damage')
  expect([await run(['node']), downloads().length]).toEqual([['node downloaded'], 2])
  expect(service.getPending('node')?.version).toBe('2.0.0')

  // Now the waiting 2.0.0 disagrees with the offer of the same version. It is removed, and the
  // count stays at 2.
  offer('node', otherBuild('node', '2.0.0'), { version: '2.0.0' })
  expect(await run(['node'])).toEqual(['node version-conflict UPDATE_VERSION_CONFLICT'])
  expect([service.getPending('node'), downloads().length]).toEqual([null, 2])
})

test.each(['node.exe', MARKER_FILE])(
  'a repair downloads the same version again without %s',
  async name => {
    const { nodeDir, offer, run } = await setUp()
    offer('node', archive('node', '1.0.0'), { version: '1.0.0' })
    expect(await run(['node'])).toEqual(['node up-to-date'])
    fs.rmSync(path.join(nodeDir, name))
    // Without a filter the damaged runtime still counts as 1.0.0. The other requests have no
    // offers and add no lines.
    expect(await run()).toEqual(['node up-to-date'])
    // Named explicitly, it counts as 0.0.0, so the same 1.0.0 is newer.
    expect(await run(['node'])).toEqual(['node downloaded'])
  },
)
