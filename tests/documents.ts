/** For tests and measurements of document views. */
import fs from 'node:fs'
import path from 'node:path'
import { strictRequest } from '../sandbox/login-caller.ts'
import { loginOf, SAMPLE_DEVICES, SAMPLE_USER } from '../sandbox/samples.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import type { Client } from './harness/running-client.ts'
import type { Workspace } from './harness/workspace.ts'
import { ENTRY, encryptFor, runStrictImport } from './login.ts'
import { bindOwnDevice, OWN_DEVICE } from './previews.ts'

export const TEXT_EDITOR = /text-editor\.html/

/** Shows this computer's own device in the entry page's frame. Its page may open local files. */
export async function showOwnDevice(workspace: Workspace, client: Client) {
  await bindOwnDevice(workspace, client)
  const page = await client.showInFrame(OWN_DEVICE.url)
  await page.waitFor('!!window.sample?.documents')
  return page
}

/** Opens an artifact from the own device's page, and waits until it shows. `editor` is the oldest text view. */
export async function openText(
  client: Client,
  file: string,
  options: { mode?: string; surface?: string; theme?: string } = {},
) {
  const page = await client.page(RegExp(OWN_DEVICE.id))
  const ids = await page.run<{ viewId: string; resourceId: string }>(
    `sample.documents.open(${JSON.stringify(file)}, ${JSON.stringify(options)})`,
  )
  await page.waitFor(`document.querySelector('#documents-state').textContent === '已打开'`)
  return { ...ids, page, editor: await client.page(TEXT_EDITOR) }
}

/** Types at the caret of the oldest text view. */
export function typeText(client: Client, text: string) {
  return client.evaluate(
    async ({ findFrame, webContents }, { address, text }) => {
      const frame = findFrame(address)!
      await frame.executeJavaScript(`document.querySelector('#editor').focus()`)
      const contents = webContents.getAllWebContents().find(one => one.mainFrame === frame)
      await contents!.insertText(text)
    },
    { address: TEXT_EDITOR, text },
  )
}

/** Leaves letters at the caret of the oldest text view that the input method hasn't made a word of yet. */
export async function composeText(client: Client, text: string) {
  await client.evaluate(
    async ({ webContents }, { address, text }) => {
      const page = webContents.getAllWebContents().find(one => address.test(one.getURL()))!
      page.focus()
      page.debugger.attach()
      const caret = { selectionStart: text.length, selectionEnd: text.length }
      await page.debugger.sendCommand('Input.imeSetComposition', { text, ...caret })
      page.debugger.detach()
    },
    { address: TEXT_EDITOR, text },
  )
  await (await client.page(TEXT_EDITOR)).waitFor('orvoTextEditorState().composing')
}

/** Imports the sample user's login, and returns whether the main window was reloaded for it. */
export async function importLogin(workspace: Workspace, client: Client) {
  const page = await client.page()
  await page.run('window.isFromBeforeImport = true')
  await runStrictImport(workspace, strictRequest(encryptFor(workspace, loginOf(SAMPLE_USER))))
  return page.run<boolean>('!window.isFromBeforeImport')
}

/** Opens a second window with the recovery page, which alone offers a restart. The test must do the new start. */
export async function prepareRestart(client: Client) {
  // The entry page would bind this computer, and the main window follows to the device's page.
  const second = `${SAMPLE_DEVICES[0]!.url}#second`
  await (await client.page()).command('openUrlByNewWindow', second)
  await client.page(/#second/)
  await client.evaluate(({ app, BrowserWindow, load }, address) => {
    app.relaunch = () => void process.stdout.write('relaunch requested\n')
    const second = BrowserWindow.getAllWindows().find(({ webContents }) =>
      webContents.getURL().endsWith('#second'),
    )
    return load<typeof import('../app/src/offline-page/recovery.ts')>(
      'src/offline-page/recovery',
    ).showRecoveryPage(second, address)
  }, ENTRY)
  const page = await client.page(/recovery\.html/)
  return {
    request: () => page.run('void setTimeout(() => recoveryPage.restart())'),
    isRelaunching: () => client.output().includes('relaunch requested'),
  }
}

/** Gives an installation the office runtime, laid out as a package has it. */
export function withOfficeRuntime({ installation, platform }: Workspace) {
  const built = path.join(BUILD_FOLDER, 'vendor', 'office-preview')
  const root = path.join(installation!.resources, 'office-preview')
  for (const folder of ['runtime', 'modules'])
    fs.cpSync(path.join(built, folder), path.join(root, folder), { recursive: true })
  const native = path.join(built, 'native', `${platform}-${process.arch}`)
  fs.cpSync(native, path.join(root, 'native'), { recursive: true })
}
