/** A page command that answers from memory, beside a bare request on an echo channel. */
import fs from 'node:fs'
import path from 'node:path'
import { openProbePage, serveProbePage } from '../tests/harness/probe-page.ts'
import { createWorkspace } from '../tests/harness/workspace.ts'
import type { Bench } from './harness/bench.ts'

const SITE = 'https://work.orvodesk.test'
const CALLS = 100

const ECHO_SCRIPT = `const { contextBridge, ipcRenderer } = require('electron')
contextBridge.exposeInMainWorld('echo', (text, callback) => void ipcRenderer.invoke('echo', text).then(callback))`

const repeat = (call: string) => `(async () => {
  for (let count = 0; count < ${CALLS}; count++) await new Promise(answered => ${call})
})()`

export default async function ({ compare, folder }: Bench) {
  const preload = path.join(folder, 'echo.js')
  fs.writeFileSync(preload, ECHO_SCRIPT)
  const workspace = await createWorkspace({ platform: 'win32' })
  try {
    serveProbePage(workspace)
    const client = await workspace.start()
    const page = await openProbePage(client, SITE)
    await client.evaluate(
      async ({ BrowserWindow, ipcMain }, { preload, address }) => {
        ipcMain.handle('echo', (_event, text) => text)
        await new BrowserWindow({ webPreferences: { preload, sandbox: false } }).loadURL(address)
      },
      { preload, address: `${SITE}/probe?bare` },
    )
    const barePage = await client.page(/probe\?bare/)
    await compare(`${CALLS} times GetVersion`, {
      ours: () => page.run(repeat(`external.AppCmd('', '', 'GetVersion', '', '', answered)`)),
      bare: () => barePage.run(repeat(`echo('GetVersion', answered)`)),
      rounds: 21,
      limit: { ratio: 1.2 },
    })
  } finally {
    await workspace.remove()
  }
}
