/** Another program on Windows asks for quick chat: at a cold start with a login, and later with files. */
import path from 'node:path'
import { expect, test } from 'vitest'
import { loginOf, SAMPLE_USER } from '../sandbox/samples.ts'
import { openWorkspace } from './client.ts'
import { withSampleCore } from './core.ts'
import { floatingWindowsOf } from './floating-windows.ts'
import { attachArguments, DRAFT, sampleFile } from './launch-content.ts'
import { askForDeviceData, BINDING, encryptFor, signOut } from './login.ts'

const SMALL = ['--launch-intent', 'invoke_client_small']
const ANY_CHAT = /orvodesk_surface=floating_/
const ACCOUNT_CHAT = /\.work\.orvodesk\.test.*floating_work/

test('the window opens once the import has settled; with files it waits for the login, and they arrive once', async () => {
  const workspace = await openWorkspace({ platform: 'win32', binding: BINDING })
  withSampleCore(workspace)
  await askForDeviceData(workspace)
  const login = `--import-qt=${encryptFor(workspace, loginOf(SAMPLE_USER))}`
  // After a while without a login the client would ask for one, and a busy machine needs longer for the import.
  const hurry = { READINESS_TIMEOUT_MS: 600_000 }
  const client = await workspace.start({ args: [...SMALL, login], hurry })
  const { shown } = floatingWindowsOf(client)

  await shown(ANY_CHAT)
  expect(client.output()).toMatch(/completed bind_state=newly_bound.*small stage=opened/s)
  expect(await client.evaluate(({ mainWindow }) => mainWindow().isVisible())).toBe(false)

  await client.settled()
  await signOut(workspace, client)
  const file = sampleFile(path.join(workspace.home, 'notes.txt'), 'notes')
  await workspace.launch(...SMALL, ...attachArguments({ ...DRAFT, paths: [file.path] }))
  await (await client.page()).waitFor(() => document.getElementById('notice')!.textContent)
  expect(client.output().match(/small stage=\w+/g)).toEqual([
    'small stage=opened',
    'small stage=awaiting_login',
  ])

  await workspace.launch(login)
  await client.written('completed bind_state=', 2)
  const page = await client.devicePage()
  await page.click('#ball-context')
  await client.written('small stage=opened', 2)
  // The anonymous work page is kept, and moves to the device by itself once it finds the login.
  const device = await page.run(() => location.origin)
  await (await client.page(ANY_CHAT)).run(
    `setTimeout(() => location.assign('${device}/' + location.search))`,
  )
  await shown(ACCOUNT_CHAT)
  const chat = await client.page(ACCOUNT_CHAT)
  await chat.run(`window.attached = []
    window.desktopFilesDropCapabilities = { protocolVersion: 2, directPayload: true, optionalFilesForDirectAction: true }
    window.onDesktopFilesDrop = files => void attached.push(files.map(file => file.name)); 0`)
  await client.written('[file-attach] completed')
  expect([await chat.run('attached'), await page.run('sample.received')]).toEqual([
    [['notes.txt']],
    [],
  ])
})
