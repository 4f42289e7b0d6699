import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { scratchFolder } from '../../../lib/scratch-folder.fixture'
import { writeJsonAtomically } from '../atomic-files'
import { errorCode } from '../protocol/update-error'
import { createResourceUpdateService } from '../update-service'
import { executeVersion, parseBinaryVersion } from './binary-version'
import { validateBinary } from './executable-header'

afterEach(() => void vi.restoreAllMocks())

function pe({ size = 90, offset = 64, machine = 0x8664, magic = 0x020b }) {
  const file = Buffer.alloc(90)
  file.write('MZ')
  file.writeUInt32LE(offset, 60)
  file.write('PE', 64)
  file.writeUInt16LE(machine, 68)
  file.writeUInt16LE(magic, 88)
  return file.subarray(0, size)
}

/** As on Windows while another program has the files open. */
function holdFiles(names: RegExp) {
  const refuse = (paths: unknown[]) => {
    if (paths.some(file => names.test(String(file))))
      throw Object.assign(new Error('held by a scanner'), { code: 'EPERM' })
  }
  const { renameSync, rmSync } = fs
  const { rm } = fs.promises
  vi.spyOn(fs, 'renameSync').mockImplementation((...paths) => {
    refuse(paths)
    renameSync(...paths)
  })
  vi.spyOn(fs, 'rmSync').mockImplementation((file, options) => {
    refuse([file])
    rmSync(file, options)
  })
  vi.spyOn(fs.promises, 'rm').mockImplementation(async (file, options) => {
    refuse([file])
    await rm(file, options)
  })
}

test.each<[string, Buffer, string?]>([
  ['win32-x64', pe({})],
  ['win32-x64', pe({ size: 89 }), 'binary file is too small'],
  ['win32-x64', Buffer.alloc(90), 'binary DOS header is invalid'],
  ['win32-x64', pe({ offset: 63 }), 'binary PE offset is invalid'],
  ['win32-x64', pe({ offset: 65 }), 'binary PE offset is invalid'],
  ['win32-x64', pe({ magic: 0x010b }), 'binary is not a Windows x64 PE32+ executable'],
  ['win32-x64', pe({ machine: 0x014c }), 'binary is not a Windows x64 PE32+ executable'],
  ['darwin-arm64', Buffer.from('cffaedfe0c000001', 'hex')],
  ['darwin-arm64', Buffer.from('cafebabe00000002', 'hex'), 'binary is not a thin 64-bit Mach-O'],
  ['darwin-arm64', Buffer.from('cffaedfe07000001', 'hex'), 'binary is not an arm64 Mach-O'],
  ['darwin-x64', Buffer.from('anything')],
])('the header check of %s, case %#', async (target, content, problem) => {
  const file = path.join(scratchFolder(), 'ovcore')
  const [platform = '', arch = ''] = target.split('-')
  fs.writeFileSync(file, content)
  expect(await validateBinary(file, { platform, arch }).catch(error => error.message)).toBe(problem)
})

test('the version is a whole line of the output', () => {
  expect(parseBinaryVersion('ovcore', 'banner 9.9.9\r\novcore 1.2.3\r\n')).toBe('1.2.3')
  for (const output of ['ovcore v1.2.3', 'ovcore 1.2.3-beta', 'ovcore 01.2.3', ' ovcore 1.2.3'])
    expect(() => parseBinaryVersion('ovcore', output)).toThrow('output is invalid')
})

describe.skipIf(process.platform === 'win32')('with shell scripts as cores (needs POSIX)', () => {
  const core = (version: string, first = '') => `#!/bin/sh\n${first}\necho ovcore ${version}\n`
  const [OLD, NEW, NEWER] = [core('1.0.0'), core('2.0.0'), core('3.0.0')]

  /** In the scripts, CORE stands for the installed executable's path. */
  function setUp(installed: string, candidate: string, lie: object = {}) {
    const stateDir = scratchFolder()
    const options = { stateDir, platform: 'darwin', arch: 'x64', clientVersion: '5.0.0', log() {} }
    const service = createResourceUpdateService(options)
    const corePath = path.join(stateDir, 'installed', 'ovcore')
    const payloadPath = path.join(service.updateRoot, 'ovcore', '2.0.0', 'ovcore')
    const write = (file: string, script: string) => {
      const content = script.replaceAll('CORE', corePath)
      fs.mkdirSync(path.dirname(file), { recursive: true })
      fs.writeFileSync(file, content, { mode: 0o755 })
      return { size: content.length, md5: createHash('md5').update(content).digest('hex') }
    }
    write(corePath, installed)
    const record = { schemaVersion: 1, artifact: 'ovcore', version: '2.0.0', state: 'ready' }
    const pending = { ...record, ...write(payloadPath, candidate), kind: 'binary', payloadPath }
    writeJsonAtomically(path.join(path.dirname(payloadPath), 'pending.json'), {
      ...pending,
      ...lie,
    })
    return { service, corePath }
  }

  const FAILS_IN_PLACE = core('2.0.0', '[ "$0" = "CORE" ] && exit 1')
  const LEAVES_A_TRACE = core('2.0.0', 'touch "CORE.ran"')
  const MEETS_AN_INSTALLER = core('2.0.0', `printf '%s' '${NEWER}' > "CORE"`)

  test.each<[string, string, string, string, object?]>([
    ['activated', OLD, NEW, NEW],
    ['activated', core('2.0.0', '# another build'), NEW, NEW],
    ['activated', '', NEW, NEW],
    ['stale-pending-discarded', NEWER, NEW, NEWER],
    ['stale-pending-discarded', OLD, MEETS_AN_INSTALLER, NEWER],
    ['UPDATE_BINARY_INSTALLED_VERSION_UNKNOWN', core('unknown'), NEW, core('unknown')],
    ['UPDATE_BINARY_VERSION_FAILED', OLD, FAILS_IN_PLACE, OLD],
    ['UPDATE_BINARY_VERSION_MISMATCH', OLD, NEWER, OLD],
    ['UPDATE_HASH_MISMATCH', OLD, LEAVES_A_TRACE, OLD, { md5: '0'.repeat(32) }],
    ['UPDATE_SIZE_MISMATCH', OLD, LEAVES_A_TRACE, OLD, { size: 1 }],
  ])('an activation ends with %s (case %#)', async (outcome, installed, candidate, after, lie) => {
    const { service, corePath } = setUp(installed, candidate, lie)
    const [result] = await service.activatePendingBinaries({ corePath })
    expect(errorCode(result?.error, result?.state)).toBe(outcome)
    expect(fs.readFileSync(corePath, 'utf8')).toBe(after)
    expect(fs.readdirSync(path.dirname(corePath))).toEqual(['ovcore'])
    expect(service.hasPendingUpdates()).toBe(outcome.startsWith('UPDATE_'))
  })

  test.each([
    ['the old core', /\.backup-[\d-]+$/, false],
    ['the record of versions', /binary-state\.json$/, false],
    ['the download', /2\.0\.0$/, false],
    ["the download's record", /pending\.json$/, true],
  ])('a core in place is activated, though a scanner holds %s', async (_what, held, stays) => {
    const { service, corePath } = setUp(OLD, NEW)
    holdFiles(held)
    const [result] = await service.activatePendingBinaries({ corePath })
    vi.restoreAllMocks()
    expect([result?.state, service.hasPendingUpdates()]).toEqual(['activated', stays])
    const { version } = await service.binaryManager.readInstalledState({ corePath }, 'ovcore')
    expect([version, fs.readFileSync(corePath, 'utf8')]).toEqual(['2.0.0', NEW])
  })

  test('the installed core is run for its version only after it has changed', async () => {
    const { service, corePath } = setUp(core('1.0.0 >&2', 'echo >> "CORE.runs"'), NEW)
    const read = async () => {
      const { version } = await service.binaryManager.readInstalledState({ corePath }, 'ovcore')
      return `${version} after ${fs.statSync(`${corePath}.runs`).size}`
    }
    expect([await read(), await read()]).toEqual(['1.0.0 after 1', '1.0.0 after 1'])
    fs.writeFileSync(corePath, fs.readFileSync(corePath, 'utf8').replace('1.0.0', '1.0.1'))
    expect(await read()).toBe('1.0.1 after 2')
  })

  test('a version run that hangs is ended', async () => {
    const { corePath } = setUp(core('1.0.0', "trap '' TERM; exec sleep 600"), NEW)
    await expect(executeVersion(corePath, 100)).rejects.toThrow('failed to read version')
  })
})
