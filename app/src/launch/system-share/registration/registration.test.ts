/*
 * Exercises the start-up registrations of both systems without touching the real ones. For macOS,
 * a scratch home and a scripted `run` imitate the tools and their registry. For Windows, the Send
 * To code gets a scratch data folder and a shell that stores shortcuts as JSON, while the share
 * target is asked only for its early exits. The cases compare the reported status and, where
 * something is written, what was left behind.
 */
import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, test } from 'vitest'
import { APPLICATION_ID } from '../../../foundation/application'
import { scratchFolder } from '../../../lib/scratch-folder.fixture'
import { refreshLaunchServices } from './launch-services'
import { ensureShareExtensionsRegistered } from './mac-extensions'
import {
  SENDTO_ARGUMENTS as args,
  ensureWindowsSendTo,
  LEGACY_SENDTO_NAME,
  SENDTO_NAME,
} from './windows-send-to'
import { ensureWindowsShareTarget } from './windows-share-target'

const EXTENSION = { bundleId: `${APPLICATION_ID}.share`, bundleName: 'OrvodeskShare.appex' }

/** A Mac whose registry forgets the user's choice when a record is added anew. */
function openMac(recorded: string[], record?: { mark: string; version: string }) {
  const home = scratchFolder()
  const extension = path.join(home, 'Own.app/Contents/PlugIns', EXTENSION.bundleName)
  // path.resolve leaves the absolute `extension` as it is and puts the other names under `home`.
  for (const folder of [extension, 'Second.app', '.Trash/Old.app', '.Trash/Foreign.app'])
    fs.mkdirSync(path.resolve(home, folder), { recursive: true })
  fs.symlinkSync(path.join(home, 'Second.app'), path.join(home, '.Trash/Link.app'))
  const unregistered: string[] = []
  async function run(tool: string, [command, ...rest]: string[]) {
    // Any path with Foreign in it answers with another identifier, which must protect that copy
    // even in the Trash.
    if (tool === 'plutil') return rest.at(-1)!.includes('Foreign') ? 'other' : `${APPLICATION_ID}\n`
    if (command === '-dump')
      return recorded
        .map(name => `path:  ${home}/${name} (0x1f)\nidentifier:\t${APPLICATION_ID}\n`)
        .join('  ----------\n')
    if (command === '-u') unregistered.push(...rest.map(file => path.relative(home, file)))
    if (command === '-r') record = undefined
    // A record that was not removed first survives the adding with its old version, so an upgrade
    // that skipped `-r` would fail verification.
    if (command === '-a') record ??= { mark: ' ', version: '2.0.0' }
    if (command === '-e') record!.mark = rest[0] === 'use' ? '+' : '-'
    // A blank mark reads as 'default', an extension on which the user has not decided.
    return record
      ? `${record.mark}    ${EXTENSION.bundleId}(${record.version})\n\t    Path = ${extension}\n`
      : ''
  }
  return {
    unregistered,
    options: {
      home,
      run,
      execPath: path.join(home, 'Own.app/Contents/MacOS/Orvodesk'),
      version: '2.0.0',
    },
  }
}

describe.skipIf(process.platform === 'win32')('macOS (needs POSIX)', () => {
  test('only copies that are gone or in the Trash are unregistered, 64 at a time', async () => {
    // Each is kept for its own reason: the running bundle, a living copy, another identifier, a
    // link out of the Trash, and a path that is not normalized.
    const kept = ['Own.app', 'Second.app', '.Trash/Foreign.app', '.Trash/Link.app', 'a/../Gone.app']
    const gone = Array.from({ length: 100 }, (_, index) => `Gone${index}.app`)
    const { options, unregistered } = openMac([...kept, '.Trash/Old.app', ...gone])
    expect(await refreshLaunchServices(options)).toEqual({ status: 'refreshed', removed: 64 })
    // Old.app takes the first of the 64 places, so Gone0 to Gone62 fill the other 63.
    expect(unregistered).toEqual(['.Trash/Old.app', ...gone.slice(0, 63)])
  })

  // In the second row the record is removed, added with a blank mark, and then elected 'ignore' to
  // bring the '-' back. In the third the registry adds version 2.0.0 while 3.0.0 is expected.
  test.each([
    [undefined, '2.0.0', { status: 'registered', election: 'enabled' }],
    [
      { mark: '-', version: '1.0.0' },
      '2.0.0',
      { status: 'already-registered', election: 'disabled' },
    ],
    [{ mark: '+', version: '2.0.0' }, '3.0.0', { status: 'verification-failed' }],
  ])('the record %j, for client %s, ends as %j', async (record, version, entry) => {
    // No folder of this name exists. Its entry also shows that the second extension is handled
    // after the first has failed.
    const missing = { ...EXTENSION, bundleName: 'Missing.appex' }
    const { entries } = await ensureShareExtensionsRegistered([EXTENSION, missing], {
      ...openMac([], record).options,
      version,
    })
    expect(entries).toEqual([entry, { status: 'not-bundled' }])
  })
})

test.each([
  ['10.0.18363', 'unsupported-os'],
  ['10.0.19041', 'not-bundled'],
])('the share target on Windows %s without its files: %s', async (release, status) => {
  expect(await ensureWindowsShareTarget({ release, resourcesPath: scratchFolder() })).toEqual({
    status,
  })
})

const [EXE, OLD] = ['C:\\新\\Orvodesk.exe', 'C:\\Old\\Orvodesk.exe']
/**
 * The same bytes as the code writes, byte order mark included, since the record is compared as a
 * buffer.
 */
const ini = (target: string) => Buffer.from(`\ufeff[SendTo]\r\nTarget=${target}\r\n`, 'utf16le')
const [CURRENT, MOVED] = [EXE, OLD].map(target => ({ args, target, icon: target }))
const FOREIGN = { args: '--other', target: OLD }

type SendTo = { shortcut?: object; legacy?: object; record?: Buffer | 'locked' }

// The last column names only what differs from the state before, so {} means that nothing was
// changed or that it was put back. `legacy: undefined` demands that the old shortcut is gone;
// without a record naming its owner it stays.
test.each<[string, SendTo, string, SendTo]>([
  ['a first start', {}, 'registered', { shortcut: CURRENT, record: ini(EXE) }],
  ['a later start', { shortcut: CURRENT }, 'already-registered', { record: ini(EXE) }],
  ['a moved client', { shortcut: MOVED }, 'registered', { shortcut: CURRENT, record: ini(EXE) }],
  ['a foreign shortcut', { shortcut: FOREIGN }, 'conflict', {}],
  [
    'an own earlier shortcut',
    { legacy: MOVED, record: ini(OLD.toUpperCase()) },
    'registered',
    { shortcut: CURRENT, legacy: undefined, record: ini(EXE) },
  ],
  [
    "another installation's",
    { legacy: MOVED },
    'registered',
    { shortcut: CURRENT, record: ini(EXE) },
  ],
  ['a damaged record', { legacy: MOVED, record: ini('') }, 'failed', {}],
  ['a locked record, new shortcut', { record: 'locked' }, 'failed', {}],
  ['a locked record, old shortcut', { shortcut: MOVED, record: 'locked' }, 'failed', {}],
])('Send To with %s', async (_case, before, status, changed) => {
  const appData = scratchFolder()
  const [shortcut, legacy] = [SENDTO_NAME, LEGACY_SENDTO_NAME].map(name =>
    path.join(appData, 'Microsoft/Windows/SendTo', name),
  ) as [string, string]
  const record = path.join(appData, 'Orvodesk/system-share/sendto.ini')
  const read = (file: string) =>
    fs.existsSync(file) ? JSON.parse(fs.readFileSync(file, 'utf8')) : undefined
  // The list keeps just these three keys in a fixed order, so `cwd` and the description drop out
  // of the comparison. writeFileSync returns undefined, which becomes the true that means success.
  const write = (file: string, _operation: unknown, link: unknown) =>
    fs.writeFileSync(file, JSON.stringify(link, ['args', 'target', 'icon'])) ?? true
  for (const file of [shortcut, record]) fs.mkdirSync(path.dirname(file), { recursive: true })
  if (before.shortcut) write(shortcut, '', before.shortcut)
  if (before.legacy) write(legacy, '', before.legacy)
  // A folder in the record's place makes both reading and writing it fail.
  if (before.record === 'locked') fs.mkdirSync(record)
  else if (before.record) fs.writeFileSync(record, before.record)

  const shell = { readShortcutLink: read, writeShortcutLink: write as never }
  expect(await ensureWindowsSendTo({ appData, shell, execPath: EXE })).toEqual({ status })
  const stored =
    before.record === 'locked' || !fs.existsSync(record) ? before.record : fs.readFileSync(record)
  expect({ shortcut: read(shortcut), legacy: read(legacy), record: stored }).toEqual({
    ...before,
    ...changed,
  })
})
