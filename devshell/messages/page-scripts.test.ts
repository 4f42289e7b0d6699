import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createHome, startScript } from '../fixture.ts'
import type { Page } from '../page/page.ts'
import { createAnswering } from './page-scripts.ts'

test('a page gets its answer also when Chromium never confirms that of the page before, which itself gets none', () => {
  const conditions: string[] = []
  const page = {
    order() {},
    send(_method: string, { condition }: { condition: string }) {
      conditions.push(condition)
      return new Promise(() => {})
    },
  } as object as Page
  const answer = createAnswering(page)
  answer({ isGone: false }, 'first', '1')
  answer({ isGone: false }, 'second', '2')
  answer({ isGone: true }, 'late', '3')
  expect(conditions).toEqual([
    expect.stringContaining(`'first' && (devshellAnswer = 1`),
    expect.stringContaining(`'second' && (devshellAnswer = 2`),
  ])
})

test('a page that waits long for its answer does not flood the main process with events', async () => {
  const home = createHome()
  const preload = path.join(home, 'preload.js')
  fs.writeFileSync(
    preload,
    `const { contextBridge, ipcRenderer } = require('electron')
    contextBridge.exposeInMainWorld('ask', delay => ipcRenderer.sendSync('question', delay))`,
  )
  const client = startScript('', { home })
  const events = await client.evaluate(async ({ BrowserWindow, ipcMain }, preload) => {
    const { webContents } = new BrowserWindow({ webPreferences: { preload } })
    await webContents.loadURL('data:text/html,')
    ipcMain.on('question', (event, delay) =>
      setTimeout(() => {
        event.returnValue = true
      }, delay),
    )
    let events = 0
    webContents.debugger.on('message', () => events++)
    webContents.debugger.attach()
    await webContents.debugger.sendCommand('Debugger.enable')
    await webContents.executeJavaScript('ask(0) && ask(500)')
    await webContents.debugger.sendCommand('Debugger.disable') // after it no event is under way
    return events
  }, preload)
  expect(events).toBeLessThan(500)
})
