/*
 * Runs the installer's identity step with a mock in its place and checks the receipt file that is
 * left. Each test gets a scratch folder that already holds a receipt of an earlier success, so a
 * stale file that survives would show. The platform is passed in as Windows, which lets the tests
 * run on other systems.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { type InstallIdentityOptions, prepareInstallIdentity } from './install-identity-receipt'

const FLAG = '--prewarm-resources'

function setUp() {
  const folder = scratchFolder()
  const receipt = path.join(folder, 'identity.ini')
  fs.writeFileSync(receipt, 'code=0 of an earlier run')
  const [initialize, log] = [vi.fn(() => 0), vi.fn()]
  const option = `--install-identity-result=${receipt}`
  const run = (changes?: Partial<InstallIdentityOptions>) =>
    prepareInstallIdentity({ argv: [FLAG, option], platform: 'win32', initialize, log, ...changes })
  return { folder, receipt, option, initialize, log, run }
}

test('the receipt tells of a failure, and no older one is there meanwhile', () => {
  const { folder, receipt, initialize, run } = setUp()
  let filesMeanwhile: string[] | undefined
  // Looks into the folder while the identity step runs: the old receipt must be gone before, not
  // merely overwritten after.
  initialize.mockImplementation(() => {
    filesMeanwhile = fs.readdirSync(folder)
    throw new Error('no identity')
  })
  run()
  expect(filesMeanwhile).toEqual([])
  const form = /^\[identity\]\r\nschema=1\r\ncode=21\r\nelapsed_ms=\d+\r\n$/
  expect(fs.readFileSync(receipt, 'utf8')).toMatch(form)
})

test('a left-over pending file fails one receipt, and leaves nothing to be misread', () => {
  const { folder, receipt, log, run } = setUp()
  // The pending file is created with the `wx` flag, which fails if it exists. The clean-up then
  // removes it, so that a later run can succeed.
  fs.writeFileSync(`${receipt}.pending`, '')
  run()
  expect(log.mock.lastCall![0]).toMatch(/code=0 elapsed_ms=\d+ receipt=failed$/)
  expect(fs.readdirSync(folder)).toEqual([])
})

test('the identity is left alone unless a Windows prewarm names an absolute path', () => {
  const { option, initialize, run } = setUp()
  run({ platform: 'darwin' })
  run({ argv: [`${FLAG}=1`, option] })
  // The first result option counts: its relative path ends the matter, though an absolute one
  // follows.
  run({ argv: [FLAG, '--install-identity-result=identity.ini', option] })
  run({ argv: [FLAG] })
  expect(initialize).not.toHaveBeenCalled()
})
