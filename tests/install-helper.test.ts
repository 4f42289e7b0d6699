/** The install helper as a real process, started from a lone copy by a user without privileges. */
import { execFileSync, spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { scratchFolder } from '../app/src/lib/scratch-folder.fixture.ts'
import { buildZip } from '../app/src/lib/zip.fixture.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import { until } from './client.ts'

const HELPER = path.join(BUILD_FOLDER, 'src', 'app-update', 'install', 'install-helper.js')
const DEVSHELL = path.join(import.meta.dirname, '..', 'devshell', 'register.cjs')
/** Root may write anywhere. */
const USER = process.getuid?.() === 0 ? 65534 : undefined
const ENDED_PROCESS = 2 ** 30
/** Loaded into the helper: records each file that doesn't exist yet when it is renamed into place. */
const RENAME_WATCH = `const fs = require('node:fs'), { renameSync } = fs
fs.renameSync = (from, to) => {
  if (!fs.existsSync(to)) fs.appendFileSync(__dirname + '/created', to + '\\n')
  renameSync(from, to)
}`

const script = (text: string) => Buffer.from(`#!/bin/sh\n${text}\n`)
/** An application that notes each of its starts. */
const application = (version: string) =>
  script(`echo "${version}$ELECTRON_RUN_AS_NODE" >> "$HOME/started"`)
const bundle = (name: string) => ({
  name: `${name}/Contents/MacOS/Orvodesk`,
  content: application('new'),
  mode: 0o100755,
})
const NEW_BUNDLE = buildZip([bundle('Orvodesk.app'), { name: 'Readme.txt' }])

function setUp(platform: 'darwin' | 'win32', installer: Buffer, changes: object = {}) {
  const home = scratchFolder()
  const isMac = platform === 'darwin'
  const root = path.join(home, 'updates')
  const applications = path.join(home, 'Applications')
  const appBundle = isMac ? path.join(applications, 'Orvodesk.app') : null
  const appPath = appBundle
    ? `${appBundle}/Contents/MacOS/Orvodesk`
    : `${applications}/Orvodesk.exe`
  const md5 = createHash('md5').update(installer).digest('hex')
  const request = {
    schemaVersion: 1,
    updateRoot: root,
    operationId: 'op',
    targetVersion: '1.1.0',
    md5,
    size: installer.length,
    parentPid: ENDED_PROCESS,
    installerPath: `${root}/Orvodesk_setup_1.1.0.${isMac ? 'zip' : 'exe'}`,
    appPath,
    appBundle,
    resultPath: `${root}/install-result.json`,
    logPath: `${root}/install-helper.log`,
    heartbeatPath: `${root}/install-heartbeat-op.json`,
  }
  for (const [file, content] of [
    [appPath, application('old')],
    [request.installerPath, installer],
    [`${root}/helper.cjs`, fs.readFileSync(HELPER)],
    [`${root}/watch.cjs`, RENAME_WATCH],
    [`${root}/request.json`, JSON.stringify({ ...request, ...changes })],
  ] as const) {
    fs.mkdirSync(path.dirname(file), { recursive: true })
    fs.writeFileSync(file, content, { mode: 0o755 })
  }
  if (USER) execFileSync('chown', ['-R', String(USER), home])
  onTestFinished(() => void execFileSync('chmod', ['-R', 'u+w', home]))

  const options = {
    '--config': `${root}/request.json`,
    '--root': root,
    '--operation': 'op',
    '--target': '1.1.0',
    '--md5': md5.toUpperCase(),
    '--size': String(installer.length),
    '--app': appPath,
    ...(appBundle && { '--platform': platform, '--app-bundle': appBundle }),
  }
  const read = (file: string) => (fs.existsSync(file) ? fs.readFileSync(file, 'utf8') : '')

  return {
    ...request,
    applications,
    read,
    result: () => JSON.parse(read(request.resultPath)),
    /** Which version was started afterwards. */
    relaunched: async () => (await until('a start', () => read(`${home}/started`))).trim(),

    /** Resolves to the exit code. */
    async run(otherOptions: Record<string, string> = {}) {
      const args = Object.entries({ ...options, ...otherOptions }).flat()
      const asMac = isMac && { DEVSHELL_PLATFORM: platform, ELECTRON_RUN_AS_NODE: '1' }
      const played = ['--require', isMac ? DEVSHELL : `${root}/watch.cjs`]
      const helper = spawn(process.execPath, [...played, `${root}/helper.cjs`, ...args], {
        env: { PATH: process.env.PATH, HOME: home, ...asMac },
        stdio: 'ignore',
        uid: USER,
      })
      return (await once(helper, 'exit'))[0]
    },
  }
}

test('the installer runs only after the client has ended, under a heartbeat', async () => {
  const client = spawn('sleep', ['600'])
  onTestFinished(() => void client.kill())
  const installer = script('[ "$*" = -UPDATE=1 ] && sed -i s/old/new/ ~/Applications/Orvodesk.exe')
  const { run, read, result, relaunched, ...files } = setUp('win32', installer, {
    parentPid: client.pid,
  })
  const ended = run()
  const firstBeat = await until('a heartbeat', () => read(files.heartbeatPath))
  await until('the next one', () => read(files.heartbeatPath) !== firstBeat)
  expect(read(files.appPath)).toContain('old')

  client.kill()
  expect(await ended).toBe(0)
  expect(result()).toMatchObject({ operationId: 'op', state: 'success', code: null, exitCode: 0 })
  expect([await relaunched(), read(files.heartbeatPath)]).toEqual(['new', ''])
  // If a client started while the heartbeat was missing, it would think that the installation was interrupted.
  const created = read(`${files.updateRoot}/created`).trim().split('\n')
  expect(created).toEqual([files.heartbeatPath, files.resultPath])
})

type Files = ReturnType<typeof setUp>
const replaceWithLink = ({ installerPath }: Files) => {
  fs.renameSync(installerPath, `${installerPath}.real`)
  fs.symlinkSync(`${installerPath}.real`, installerPath)
}
const tamper = (files: Files) => fs.writeFileSync(files.installerPath, script('exit 1'))
const lockFolder = (files: Files) => fs.chmodSync(files.applications, 0o555)
const TWO_BUNDLES = buildZip([bundle('Orvodesk.app'), bundle('Other.APP')])

test.each<[string, number | null, Parameters<typeof setUp>, ((files: Files) => void)?]>([
  ['PARENT_ALIVE', null, ['win32', script('exit'), { parentPid: process.pid, parentWaitMs: 1 }]],
  ['INSTALLER_INVALID', null, ['win32', script('exit 0')], tamper],
  ['INSTALLER_INVALID', null, ['win32', script('exit 0')], replaceWithLink],
  ['INSTALL_SPAWN_FAILED', null, ['win32', Buffer.from('#!/missing\n')]],
  ['INSTALL_TIMEOUT', null, ['win32', script('exec sleep 600'), { installTimeoutMs: 1 }]],
  ['INSTALL_EXIT_NONZERO', 3, ['win32', script('exit 3')]],
  ['MAC_EXTRACT_FAILED', null, ['darwin', Buffer.from('no archive')]],
  ['MAC_BUNDLE_NOT_FOUND', null, ['darwin', TWO_BUNDLES]],
  ['MAC_BUNDLE_NOT_FOUND', null, ['darwin', buildZip([bundle('deeper/Orvodesk.app')])]],
  ['MAC_SWAP_FAILED', null, ['darwin', NEW_BUNDLE], lockFolder],
])('after %s the old version is started again', async (code, exitCode, given, spoil) => {
  const files = setUp(...given)
  spoil?.(files)
  expect(await files.run()).toBe(0)
  expect(files.result()).toMatchObject({ state: 'failed', code: `APP_UPDATE_${code}`, exitCode })
  expect([await files.relaunched(), files.read(files.heartbeatPath)]).toEqual(['old', ''])
  expect(fs.readdirSync(files.applications)).toHaveLength(1)
})

test('a bundle is in place also when its backup cannot be deleted', async () => {
  const { run, result, relaunched, appPath, applications } = setUp('darwin', NEW_BUNDLE)
  fs.chmodSync(path.dirname(appPath), 0o555)
  await run()
  expect([result().state, await relaunched()]).toEqual(['success', 'new'])
  expect(fs.readdirSync(applications)).toEqual([
    'Orvodesk.app',
    expect.stringContaining('.backup-'),
  ])
})

test('the client is started also when the result cannot be written', async () => {
  const { run, relaunched, resultPath } = setUp('darwin', NEW_BUNDLE)
  fs.mkdirSync(resultPath)
  expect([await run(), await relaunched()]).toEqual([1, 'new'])
})

test.each([
  ['requires --target', {}, { '--target': '' }],
  ['request metadata is invalid', { size: String(NEW_BUNDLE.length) }, {}],
  ['request metadata is invalid', { operationId: '../op' }, { '--operation': '../op' }],
  ['request path is invalid', { installerPath: '/tmp/Orvodesk_setup_1.1.0.zip' }, {}],
  ['request path is invalid', {}, { '--app-exe': 'Other' }],
  ['mac app bundle is invalid', { appBundle: '/Other.app' }, { '--app-bundle': '/Other.app' }],
])('install-helper %s: %j %j', async (message, changes, options) => {
  const { run, read, updateRoot, resultPath, logPath } = setUp('darwin', NEW_BUNDLE, changes)
  expect(await run(options)).toBe(1)
  expect(read(`${updateRoot}/install-helper-crash.log`)).toContain(`install-helper ${message}`)
  expect(read(resultPath) + read(logPath)).toBe('')
})
