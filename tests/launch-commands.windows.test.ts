/** Other programs reach the client as real Windows processes, through its pipes and with Windows paths. */
import path from 'node:path'
import { expect, test } from 'vitest'
import { hasWindowsCompiler, shareWindows } from '../devshell/wine/fixture.ts'
import { openWorkspace } from './client.ts'
import { devices, PROXY_ENVELOPE, sampleFile, takeReceived } from './launch-content.ts'

type Caller = typeof import('../app/src/launch/cli/grant-files-caller.ts')

const windows = await shareWindows()

test.skipIf(!hasWindowsCompiler)(
  'an installed client answers the proxy command, and a grant on its pipe (needs mingw-w64)',
  async () => {
    const { installation, home, env } = await openWorkspace({
      platform: 'win32',
      windows,
      packaged: true,
    })
    const { executable } = installation!
    const proxy = await windows.exec(executable, ['--orvodesk-proxy', PROXY_ENVELOPE], { home })
    expect(proxy.code).toBe(0)
    expect(proxy.stdout).toMatch(
      /^\{"code":0,"data":"\{\\"ORVO_SN\\":\\"\S+\\",\\"ORVO_SN_SRC\\":\S+\}"\}\n$/,
    )

    const file = windows.path(
      sampleFile(path.join(home, '我的 文档', 'Report 一.txt'), 'text').path,
    )
    const reply = await windows.run(
      async ({ load }, { executable, file }) => {
        const { grantFilesViaDesktop } = load<Caller>('src/launch/cli/grant-files-caller')
        return grantFilesViaDesktop(executable, [file.toUpperCase()], { timeoutMs: 90_000 })
      },
      { executable: windows.path(executable), file },
      { home, env },
    )
    expect(reply).toEqual({ requestId: expect.any(String), ok: true, grantedCount: 1 })
  },
)

test('files from the Send To menu reach the page, into a cold client and into a running one', async () => {
  const workspace = await openWorkspace({ platform: 'win32', windows, devices })
  const [cold, running] = ['季度 报告.txt', 'b.txt'].map(name => {
    const file = sampleFile(path.join(workspace.home, '我的 文档', name), name)
    return { ...file, path: windows.path(file.path) }
  })
  const sendTo = ['--launch-intent=file-attach', '--file-attach-paths', '--']
  const client = await workspace.start({ signedIn: true, args: [...sendTo, cold!.path] })
  await workspace.launch(...sendTo, running!.path)
  expect(await takeReceived(await client.devicePage(), 2)).toMatchObject([
    { files: [{ ...cold, type: 'text/plain' }] },
    { files: [running] },
  ])
})
