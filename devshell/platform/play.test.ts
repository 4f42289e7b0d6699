import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createHome, startScript } from '../fixture.ts'
import { openMachine } from './machine.ts'
import { installPackage } from './package.ts'

const KOFFI = JSON.stringify(import.meta.resolve('koffi').replace(/^file:\/\/(.*)\.js$/, '$1.cjs'))

test('threads and own child processes play along, with tools, libraries and pipes of the played system', async () => {
  const home = createHome()
  const machine = openMachine(path.join(home, '.devshell'))
  machine.write('registry', { 'HKCU\\Software\\Sample': { Name: '100% 欧沃\\n' } })
  const client = startScript(
    String.raw`
    const { execFile, execFileSync, spawn, spawnSync } = require('node:child_process')
    const { once } = require('node:events')
    const net = require('node:net')
    const { Worker } = require('node:worker_threads')
    const REG = 'C:\\Windows\\System32\\reg.exe'
    const pipe = '\\\\.\\pipe\\sample'
    const failure = run => { try { run() } catch (error) { return error.message } }

    globalThis.look = async () => {
      const worker = new Worker('require("node:worker_threads").parentPort.postMessage(process.platform)', { eval: true })
      const thread = once(worker, 'message')
      const child = spawn(process.execPath, ['-p', 'process.platform'], { env: { ELECTRON_RUN_AS_NODE: '1' } })
      const printed = once(child.stdout, 'data')
      net.createServer(socket => socket.end('through')).listen(pipe)
      const piped = once(net.connect(pipe), 'data')

      const parent = spawn('sh', ['-c', 'sleep 600 & echo started; wait'])
      await once(parent.stdout, 'data')
      spawnSync('taskkill', ['/pid', String(parent.pid), '/T', '/F'])
      await once(parent, 'close') // not before the grandchild has let go of the streams

      const user32 = require(${KOFFI}).load('user32.dll')
      const window = new electron.BrowserWindow({ x: 10, y: 20, width: 300, height: 200 })
      const rect = Buffer.alloc(16)
      user32.func('int GetWindowRect(intptr_t, void *)')(window.getNativeWindowHandle().readBigInt64LE(), rect)
      return {
        platforms: [process.platform, ...(await thread), String(await printed).trim()],
        piped: String(await piped),
        value: execFileSync(REG, ['query', 'HKCU\\Software\\Sample', '/v', 'name'], { encoding: 'utf8' }),
        missing: await new Promise(resolve => execFile(REG, ['query', 'HKCU\\None'], error => resolve(error.code))),
        rect: [...new Int32Array(rect.buffer)],
        refused: ['int GetWindowRect(HWND)', 'int Unheard()'].map(text => failure(() => user32.func(text))),
        image: electron.nativeImage.createFromPath(${JSON.stringify(path.resolve('app/build/tray-icon-16.png'))}).resize({ width: 8 }).getSize().width,
      }
    }`,
    { home, platform: 'win32' },
  )
  expect(await client.evaluate('() => look()')).toEqual({
    platforms: ['win32', 'win32', 'win32'],
    piped: 'through',
    value: expect.stringContaining('    Name    REG_SZ    100% 欧沃\\n\r\n'),
    missing: 1,
    rect: [10, 20, 310, 220],
    refused: [expect.stringContaining('HWND'), 'not available in devshell: Unheard of user32.dll'],
    image: 8,
  })
  expect(machine.calls('reg').map(([, key]) => key)).toEqual([
    'HKCU\\Software\\Sample',
    'HKCU\\None',
  ])

  machine.forceAnswer('reg', { hang: true })
  const hanging = `() => process.getBuiltinModule('child_process').spawnSync('reg.exe', { timeout: 50 }).error.code`
  expect(await client.evaluate(hanging)).toBe('ETIMEDOUT')
})

test('the executable of an installation starts a packaged client, whose arguments name no script', () => {
  const home = createHome()
  const script = path.join(home, 'main.js')
  fs.writeFileSync(
    script,
    `const { app } = require('electron')
    console.log(JSON.stringify([app.isPackaged, app.getAppPath(), process.resourcesPath, ...process.argv]))
    app.exit()`,
  )
  const { executable, resources } = installPackage(home, { platform: 'darwin', script })
  const { stdout } = spawnSync(executable, ['--one', 'two'], { env: { HOME: home } })
  expect(JSON.parse(String(stdout))).toEqual([true, home, resources, executable, '--one', 'two'])
})
