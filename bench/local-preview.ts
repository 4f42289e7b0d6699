/** How fast a preview streams, beside a plain file stream through the same interception, and what previews leave behind. */
import { createWorkspace } from '../tests/harness/workspace.ts'
import { bindOwnDevice, OWN_DEVICE, writeArtifact } from '../tests/previews.ts'
import type { Bench } from './harness/bench.ts'

const MIB = 1024 ** 2
const download = (url: string) =>
  `fetch('${url}').then(answer => answer.body.pipeTo(new WritableStream()))`

export default async function ({ compare, report }: Bench) {
  const workspace = await createWorkspace({ platform: 'darwin' })
  try {
    const client = await workspace.start({ signedIn: true })
    await bindOwnDevice(workspace, client)
    const file = writeArtifact(workspace, 'film.mp4', Buffer.alloc(256 * MIB, 1))
    await client.evaluate(async ({ BrowserWindow, load, session }, file) => {
      const { Readable } = process.getBuiltinModule('stream')
      const fs = process.getBuiltinModule('fs')
      type Scheme = typeof import('../app/src/interception/scheme-handler.ts')
      type Hooks = typeof import('../app/src/interception/request-hooks.ts')
      const bare = session.fromPartition('bare')
      const handler = load<Scheme>('src/interception/scheme-handler').createSchemeHandler(
        async ({ url }) => ({
          status: 200,
          headers: { 'content-type': 'text/html' },
          body: url.endsWith('film') ? (Readable.toWeb(fs.createReadStream(file)) as never) : null,
        }),
        load<Hooks>('src/interception/request-hooks').createRequestHooks(bare.webRequest),
        console.log,
        async () => true,
      )
      bare.protocol.handle('https', handler)
      const window = new BrowserWindow({ show: false, webPreferences: { session: bare } })
      await window.loadURL('https://bare.test/')
    }, file)
    const page = await client.show(OWN_DEVICE.url)
    const bare = await client.page(/bare\.test/)
    const open = (localPath: string) =>
      `orvoDesktopLocalPreview.open(${JSON.stringify({ localPath })})`
    const { previewUrl } = await page.run<{ previewUrl: string }>(open(file))

    const memory = () => client.evaluate(() => process.memoryUsage.rss())
    const sizes = [memory()]
    const watch = setInterval(() => sizes.push(memory()), 50)
    for (let count = 0; count < 4; count++) await page.run(download(previewUrl))
    clearInterval(watch)
    const [before = 0, ...later] = await Promise.all(sizes)
    const growth = (Math.max(...later) - before) / 1e6
    report('growth for 1 GiB', { ours: growth, bare: 0, unit: 'MB', limit: { value: 100 } })

    await compare('a file of 256 MiB', {
      ours: () => page.run(download(previewUrl)),
      bare: () => bare.run(download('/film')),
      rounds: 5,
      limit: { ratio: 1.25 },
    })

    const countHeld = () =>
      client.evaluate(({ mainWindow }) => {
        const { libuv } = process.report.getReport() as { libuv: Record<string, unknown>[] }
        const watchers = libuv.filter(({ type, is_active }) => is_active && /^fs_/.test(`${type}`))
        const { webContents } = mainWindow()
        const listeners = webContents.eventNames().flatMap(name => webContents.listeners(name))
        return watchers.length + listeners.length
      })
    const held = await countHeld()
    await page.run(`(async () => {
      for (let count = 0; count < 200; count++) {
        const { resourceId } = await ${open(writeArtifact(workspace, 'site/index.html', ''))}
        await orvoDesktopLocalPreview.release(resourceId)
      }
    })()`)
    const left = (await countHeld()) - held
    report('watchers and listeners after 200', {
      ours: left,
      bare: 0,
      unit: '',
      limit: { value: 0 },
    })
  } finally {
    await workspace.remove()
  }
}
