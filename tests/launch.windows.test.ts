/** The whole client as a true Windows process. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { hasWindowsCompiler, shareWindows } from '../devshell/wine/fixture.ts'
import { openWorkspace, quit } from './client.ts'

const windows = await shareWindows()

test('from launch to quit, with Windows paths, a local page and a second launch', async () => {
  const workspace = await openWorkspace({ platform: 'win32', windows, offline: true })
  const client = workspace.open({ signedIn: true })
  const failure = await client.page(/neterror\.html/)
  workspace.behaviour.offline = false
  await failure.click('button')
  expect(await (await client.devicePage()).text('h1')).toBe('示例工作区')
  expect(await client.evaluate(({ app }) => app.getPath('userData'))).toBe(
    windows.path(workspace.userData),
  )

  expect((await workspace.launch()).code).toBe(0)
  await client.written('[main] show-main-window')

  expect(await quit(client)).toBe(0)
  expect(client.log()).not.toMatch(/native .* unavailable|not available in devshell/)
  expect(fs.existsSync(path.join(workspace.stateFolder, 'identity', 'device.json'))).toBe(true)
})

test.skipIf(!hasWindowsCompiler)(
  "the installer's command creates the identity (needs mingw-w64)",
  async () => {
    const { installation, home, stateFolder } = await openWorkspace({
      platform: 'win32',
      windows,
      packaged: true,
    })
    const { code } = await windows.exec(installation!.executable, ['--init-device-identity'], {
      home,
    })
    expect(code).toBe(0)
    expect(fs.existsSync(path.join(stateFolder, 'identity', 'device.json'))).toBe(true)
  },
)
