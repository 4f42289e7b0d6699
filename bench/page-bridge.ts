/** What the bridge costs a page: its script in every trusted frame, a command, and a long talk with the core. */
import fs from 'node:fs'
import path from 'node:path'
import { startGateway, type TestGateway } from '../sandbox/core/gateway-fixture.ts'
import { SAMPLE_DEVICES } from '../sandbox/samples.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import type { Client } from '../tests/harness/running-client.ts'
import { createWorkspace } from '../tests/harness/workspace.ts'
import { type Bench, median } from './harness/bench.ts'

const BRIDGE_SCRIPT = path.join(BUILD_FOLDER, 'src', 'preload', 'main-window.preload.js')
const WINDOWS = 9
const COMMANDS = 25
const FRAMES = 100_000

/**
 * The bridge script, timed, and an echo beside it. In devshell every synchronous call is a round trip through the
 * debugger, so those are taken out, and the time of the page-world installer itself is put back in.
 */
const timedScript = (script: string) => `
  const { contextBridge, ipcRenderer, webUtils } = require('electron')
  let ownMs = 0
  const untimed = call => (...given) => {
    const start = performance.now()
    try { return call(...given) } finally { ownMs -= performance.now() - start }
  }
  const timeInPage = func => '(...given) => { const start = performance.now(); const result = (' + func +
    ')(...given); window.installerMs = performance.now() - start; return result }'
  const { on, off, send, invoke, sendSync } = ipcRenderer
  const modules = {
    electron: {
      webUtils,
      ipcRenderer: { on, off, send, invoke, sendSync: untimed(sendSync) },
      contextBridge: {
        exposeInMainWorld: contextBridge.exposeInMainWorld,
        executeInMainWorld: untimed(({ func, args }) =>
          contextBridge.executeInMainWorld({ func: timeInPage(func), args })),
      },
    },
  }
  const start = performance.now()
  ;(function (require) {\n${script}\n})(name => modules[name] ?? require(name))
  ownMs += performance.now() - start
  contextBridge.exposeInMainWorld('bench', {
    ownMs,
    echo(text, callback) { invoke('bench:echo', text).then(callback) },
  })`

export default async function (bench: Bench) {
  const core = await startGateway()
  const workspace = await createWorkspace({ platform: 'win32' })
  try {
    const { host, port } = core.address
    const client = await workspace.start({ env: { ORVODESK_CORE_ADDR: `${host}:${port}` } })
    await measureScript(bench, client)
    await measureCommand(bench, client)
    await measureProxy(bench, client, core)
  } finally {
    await workspace.remove()
    core.close()
  }
}

/** Each window has a new renderer process. The last one stays open. */
async function measureScript({ report, folder }: Bench, client: Client) {
  const preload = path.join(folder, 'timed.preload.js')
  fs.writeFileSync(preload, timedScript(fs.readFileSync(BRIDGE_SCRIPT, 'utf8')))
  const times: number[] = []
  for (let round = 1; round <= WINDOWS; round++) {
    const time = await client.evaluate(
      async ({ BrowserWindow }, { preload, url, isLast }) => {
        const window = new BrowserWindow({ webPreferences: { preload, sandbox: false } })
        await window.loadURL(url)
        const time: number = await window.webContents.executeJavaScript('bench.ownMs + installerMs')
        if (!isLast) window.destroy()
        return time
      },
      { preload, url: `${SAMPLE_DEVICES[0]!.url}/?bench`, isLast: round === WINDOWS },
    )
    times.push(time)
  }
  report("the bridge script's own time in a trusted frame", {
    ours: median(times),
    bare: 0,
    limit: { value: 10 },
  })
}

async function measureCommand({ compare }: Bench, client: Client) {
  await client.evaluate(({ ipcMain }) => ipcMain.handle('bench:echo', (_event, text) => text))
  const page = await client.page(/\?bench/)
  const repeat = (call: string) =>
    page.run(`(async () => {
      for (let count = 0; count < ${COMMANDS}; count++) await new Promise(done => ${call})
    })()`)
  await compare(`${COMMANDS} commands that answer from memory`, {
    ours: () => repeat("external.AppCmd('', '', 'GetVersion', '{}', '', done)"),
    bare: () => repeat("bench.echo('{}', done)"),
    rounds: 121,
    limit: { ratio: 1.2 },
  })
}

/** The page is played, so that the heap is the client's and not devshell's. Half of the frames go each way. */
async function measureProxy({ report }: Bench, client: Client, core: TestGateway) {
  core.behaviour.intercept = () => void core.requests.pop()
  const [warm, end] = await client.evaluate(
    async ({ ipcMain, mainWindow }, { url, frames }) => {
      process.getBuiltinModule('node:v8').setFlagsFromString('--expose-gc')
      const collect = process.getBuiltinModule('node:vm').runInNewContext('gc')
      let received = () => {}
      const senderFrame = { url, isDestroyed: () => false, send: () => received() }
      const event = { sender: mainWindow().webContents, senderFrame }
      const post = (action: string, data?: string) =>
        new Promise<void>(resolve => {
          received = resolve
          ipcMain.emit('local-core-ws:command', event, { id: 'bench', action, data })
        })

      async function memoryAfter(frames: number) {
        const params = { text: 'x'.repeat(500) }
        for (let id = 0; id < frames / 2; id++)
          await post('send', JSON.stringify({ type: 'req', id, method: 'sample.echo', params }))
        collect()
        collect() // buffers are counted as free only by the next collection
        const { heapUsed, external } = process.memoryUsage()
        return (heapUsed + external) / 1e6
      }
      await post('open')
      // The first round fills the inspector's store.
      return [await memoryAfter(frames), await memoryAfter(frames)]
    },
    { url: SAMPLE_DEVICES[0]!.url, frames: FRAMES },
  )
  report(`memory after ${FRAMES} more frames through the proxy`, {
    ours: end!,
    bare: warm!,
    unit: 'MB',
    limit: { ratio: 1.05 },
  })
}
