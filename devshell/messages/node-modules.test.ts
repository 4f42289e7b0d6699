import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createHome, startScript, startServer } from '../fixture.ts'

const PRELOAD = `
  const { contextBridge } = require('electron')
  contextBridge.exposeInMainWorld('probe', async file => {
    const fs = require('node:fs')
    const path = require('path')
    const content = await fs.promises.readFile(file)
    const func = require('node:vm').runInThisContext('(function (name) { return typeof window[name] });')
    return {
      bytes: new Uint8Array(content).buffer,
      start: content.subarray(0, 3).toString('base64'),
      kinds: [fs.statSync(file).isFile(), (await fs.promises.stat(path.dirname(file))).isFile()],
      missing: await fs.promises.readFile(file + '.gone').catch(error => error.code),
      resolved: path.resolve(file, '..', '.', 'other.txt'),
      id: require('node:crypto').randomUUID(),
      compiled: contextBridge.executeInMainWorld({ func, args: ['probe'] }),
      variable: process.env.PROBE,
    }
  })`

test('a preload script has Node.js modules unless its page is sandboxed', async () => {
  const { switches } = await startServer((_request, response) =>
    response.setHeader('content-security-policy', "default-src 'none'").end(),
  )
  const home = createHome()
  const [preload, file] = [path.join(home, 'preload.js'), path.join(home, 'large.bin')]
  fs.writeFileSync(preload, PRELOAD)
  fs.writeFileSync(file, Buffer.alloc(20 * 2 ** 20, 'abc'))
  const client = startScript('', { home, args: switches, env: { PROBE: 'set' } })

  const [unsandboxed, sandboxed] = await client.evaluate(
    ({ BrowserWindow }, { preload, file }) => {
      const probe = async (preferences: Electron.WebPreferences) => {
        const { webContents } = new BrowserWindow({ webPreferences: { preload, ...preferences } })
        await webContents.loadURL('https://top.example/')
        return webContents.executeJavaScript(`probe(${JSON.stringify(file)}).then(
          seen => ({ ...seen, bytes: seen.bytes.byteLength }), error => error.message)`)
      }
      return Promise.all([probe({ sandbox: false }), probe({})])
    },
    { preload, file },
  )
  expect(unsandboxed).toEqual({
    bytes: 20 * 2 ** 20,
    start: 'YWJj',
    kinds: [true, false],
    missing: 'ENOENT',
    resolved: path.join(home, 'other.txt'),
    id: expect.stringMatching(/^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/),
    compiled: 'function',
    variable: 'set',
  })
  expect(sandboxed).toBe('module not found: node:fs')
})
