/** Replacing the core, with real Windows programs. */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { hasWindowsCompiler, shareWindows } from '../devshell/wine/fixture.ts'

type ManagerModule = typeof import('../app/src/runtimes/updates/binary/binary-manager.ts')

const windows = await shareWindows()

const source = (version: string) => `
  #include <stdio.h>
  int main(int count, char **words) { puts("ovcore ${version}"); fflush(stdout); return count > 1 ? 0 : getchar(); }
`

test.skipIf(!hasWindowsCompiler)(
  'a running core stays as it is, and is replaced once it has ended',
  async () => {
    const corePath = windows.compile('ovcore.exe', source('1.0.0'))
    const payloadPath = windows.compile('newer.exe', source('2.0.0'))
    const newer = fs.readFileSync(payloadPath)
    const md5 = createHash('md5').update(newer).digest('hex')
    const pending = { artifact: 'ovcore', version: '2.0.0', md5, size: newer.length }

    const outcomes = await windows.run(
      async ({ load, require }, { corePath, pending, updateRoot }) => {
        const { once } = require('node:events')
        const { createBinaryUpdateManager } = load<ManagerModule>(
          'src/runtimes/updates/binary/binary-manager',
        )
        const manager = createBinaryUpdateManager({
          updateRoot,
          platform: 'win32',
          arch: 'x64',
          log() {},
        })
        const activate = async () => {
          const failure = await manager
            .activateCandidate({ corePath }, pending)
            .catch(error => error)
          return [failure.code ?? 'activated', await manager.probeBinaryVersion('ovcore', corePath)]
        }
        const running = require('node:child_process').spawn(corePath)
        await once(running.stdout, 'data')
        const whileRunning = await activate()
        running.stdin.end()
        await once(running, 'close')
        return [whileRunning, await activate()]
      },
      {
        corePath: windows.path(corePath),
        pending: { ...pending, payloadPath: windows.path(payloadPath) },
        updateRoot: windows.path(windows.folder),
      },
    )
    expect(outcomes).toEqual([
      [expect.stringMatching(/^E(PERM|BUSY|ACCES)$/), '1.0.0'],
      ['activated', '2.0.0'],
    ])
    expect(fs.globSync('ovcore.exe?*', { cwd: path.dirname(corePath) })).toEqual([])
  },
)
