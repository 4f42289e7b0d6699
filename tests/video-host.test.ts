/** The editor of films as the client hosts it: its views, who may call it, and the pictures drawn in hidden windows. */
import fs from 'node:fs'
import path from 'node:path'
import { Transformer } from '@napi-rs/image'
import { afterEach, describe, expect, test } from 'vitest'
import { placeSampleFilm } from '../sandbox/sample-files.ts'
import { hurry, shareClient } from './client.ts'
import { withSampleCore } from './core.ts'
import { showOwnDevice } from './documents.ts'

const EDITOR = /video-workspace\/dist\/index\.html\?mode=/
const SESSION = { sessionId: 'sample-task' }

const films: string[] = []
const cores: ReturnType<typeof withSampleCore>[] = []
const { workspace, client } = await shareClient({
  platform: 'darwin',
  signedIn: true,
  hurry: { PREVIEW_READY_TIMEOUT_MS: 600_000 }, // on a busy machine two editors may need long
  prepare(workspace) {
    cores.push(withSampleCore(workspace))
    films.push(placeSampleFilm(workspace.stateFolder))
  },
})
const page = await showOwnDevice(workspace, client)

const startFilm = (place: string, ...options: unknown[]) =>
  page.run(`sample.film.open(...${JSON.stringify([place, ...options])})`)
const closeFilm = (place: string) => page.run(`sample.film.close('${place}')`)

async function openFilm(place: string) {
  await startFilm(place)
  await page.waitFor(`document.querySelector('#film-${place}').textContent === '已打开'`)
  return client.page(EDITOR)
}

/** From the lowest to the topmost. */
const listViews = () =>
  client.evaluate(({ mainWindow }, address) => {
    const views = mainWindow().contentView.children as Electron.WebContentsView[]
    return views
      .filter(({ webContents }) => address.test(webContents?.getURL() ?? ''))
      .map(view => ({ ...view.getBounds(), visible: view.getVisible() }))
  }, EDITOR)

afterEach(async () => {
  await closeFilm('modal')
  await closeFilm('panel')
  await expect.poll(listViews).toEqual([])
})

test('a film shows in a panel and in a modal above it, and each serves its own preview', async () => {
  const editor = await openFilm('panel')
  await openFilm('modal')
  const { width } = await client.evaluate(({ mainWindow }) => mainWindow().getContentBounds())
  const views = await listViews()
  expect(views).toMatchObject([{ visible: true }, { visible: true }])
  expect(views.map(({ x }) => x > width / 4)).toEqual([true, false])

  const { url } = await editor.run<{ url: string }>(
    `workGui.videoEdit.preview(${JSON.stringify(SESSION)})`,
  )
  /** devshell shows pages a host in place of the scheme. */
  const address = url.replace(/^https:\/\/(.*)\.orvo-video\.devshell/, 'orvo-video://$1')
  await client.evaluate(({ webContents }, address) => {
    const { session } = webContents.getAllWebContents().find(one => address.test(one.getURL()))!
    Object.assign(globalThis, { filmSession: session })
  }, EDITOR)
  const statusOf = () =>
    client.evaluate(
      (_electron, url) =>
        (globalThis as unknown as { filmSession: Electron.Session }).filmSession
          .fetch(url)
          .then(({ status }) => status),
      address,
    )
  await closeFilm('modal')
  expect(await statusOf()).toBe(200)
  await closeFilm('panel')
  await expect.poll(statusOf).toBe(404) // first the editor tells what was typed last
}, 400_000) // two editors and their pictures, on a busy machine

test('only the page of an open editor is served, and the preview in it gets nothing to call', async () => {
  await client.evaluate(async ({ app, BrowserWindow }) => {
    const folder = `${app.getAppPath()}/src/video-workspace`
    const preload = `${folder}/bridge.preload.js`
    const webPreferences = { preload, nodeIntegrationInSubFrames: true }
    const stranger = new BrowserWindow({ show: false, webPreferences })
    await stranger.loadFile(`${folder}/dist/index.html`, { hash: 'stranger' })
  })
  const stranger = await client.page(/#stranger/)
  const seen = await stranger.run(`(async () => {
    const frame = document.body.appendChild(document.createElement('iframe'))
    frame.src = 'about:blank'
    const refusal = await workGui.videoEdit.open(${JSON.stringify(SESSION)}).catch(String)
    const { videoEdit } = workGui
    videoEdit.open = videoEdit.more = 1
    return [refusal, typeof videoEdit.open, 'more' in videoEdit, 'workGui' in frame.contentWindow]
  })()`)
  const refused = expect.stringContaining('流光视频编辑器调用未授权')
  expect(seen).toEqual([refused, 'function', false, false])
  await client.evaluate(({ BrowserWindow }) =>
    BrowserWindow.getAllWindows()
      .find(({ webContents }) => webContents.getURL().endsWith('#stranger'))
      ?.destroy(),
  )
})

test('a film can be changed only while its task is idle', async () => {
  const editor = await openFilm('panel')
  const mayEdit = async () =>
    (
      await editor.run<{ allowed: boolean }>(
        `orvoVideoHost.editability(${JSON.stringify(SESSION)})`,
      )
    ).allowed
  await expect.poll(mayEdit).toBe(true)
  cores[0]!.behave({ tasks: { 'sample-task': { isBusy: true } } })
  await expect.poll(mayEdit).toBe(false)
  cores[0]!.behave({})
  await expect.poll(mayEdit).toBe(true)
})

test('a film opens while the tab around it is hidden', async () => {
  await page.run(`document.head.insertAdjacentHTML(
    'beforeend', '<style id="hidden-tab">body > [style*=fixed] { display: none }</style>')`)
  await openFilm('panel')
  await page.run(`document.querySelector('#hidden-tab').remove()`)
})

test.for([
  ['project.json', 'project-validation', 'PROJECT_FILE_INVALID'],
  ['src/Morning.tsx', 'preview', 'PROJECT_COMPILE_FAILED'],
])('a film whose %s is broken says so, and opens once it is whole', async ([name, stage, code]) => {
  const file = path.join(path.dirname(films[0]!), name!)
  const sound = fs.readFileSync(file)
  fs.writeFileSync(file, '{')
  await page.run(`
    window.lastStatus = undefined
    void orvoDesktopOfficePreview.subscribe(status => { window.lastStatus = status })`)
  await startFilm('panel')
  await page.waitFor(`window.lastStatus?.state === 'error'`)
  expect(await page.run('lastStatus.error')).toMatchObject({
    code: 'RENDER_INIT_FAILED',
    diagnostic: { stage, code, repairable: true },
  })
  fs.writeFileSync(file, sound)
  await openFilm('panel')
})

describe('a frame drawn in a hidden window', () => {
  /** A preview with a different colour in each quarter. It is all red if it finds stored data of an earlier one. */
  const PREVIEW = `<!doctype html><style>body { margin: 0; height: 100vh; background:
      conic-gradient(#00f 25%, #ff0 0 50%, #0ff 0 75%, #0f0 0) }</style><body><script>
    document.documentElement.dataset.videoError = 'Uncaught Error: no such scene'
    document.querySelector = () => { throw new Error('long'.repeat(1e6)) }
    if (localStorage.length) document.body.style.background = '#f00'
    localStorage.a = 1
    const frame = new URLSearchParams(location.search).get('captureFrame')
    fetch('https://a.test/').catch(() => {
      if (frame !== '404') document.body.dataset.videoFrameReady = 'true'
    })
    location.href = '/public/other.html'
  </script>`

  /** Draws all of them at once. Returns each one's size and corner colour, and the number of sessions so far. */
  async function draw(...inputs: object[]) {
    const { pictures, sessions } = await client.evaluate(
      async ({ load, BrowserWindow }, { html, inputs }) => {
        type Capture = typeof import('../app/src/video-workspace/frame-capture.ts')
        const shared = globalThis as unknown as {
          drawFrame?: ReturnType<Capture['createFrameCapture']>
          drawSessions: Set<unknown>
        }
        shared.drawSessions ??= new Set()
        shared.drawFrame ??= load<Capture>('src/video-workspace/frame-capture').createFrameCapture(
          options => {
            const window = new BrowserWindow(options)
            shared.drawSessions.add(window.webContents.session)
            return window
          },
          () => 1,
        )
        const { drawFrame } = shared
        const source = {
          resource: () => new Response(html, { headers: { 'content-type': 'text/html' } }),
        }
        const preview = { url: 'orvo-video://film/index.html', frame: 3 }
        const pictures = await Promise.all(
          inputs.map(input => drawFrame({ ...preview, ...input } as never, source).catch(String)),
        )
        return { pictures, sessions: shared.drawSessions.size }
      },
      { html: PREVIEW, inputs },
    )
    const seen = pictures.map(picture => {
      if (typeof picture === 'string') return picture
      const image = new Transformer(Buffer.from(picture))
      const { width, height } = image.metadataSync()
      return [width, height, ...image.rawPixelsSync().subarray(0, 3)].join(' ')
    })
    return { seen, sessions }
  }

  const countHiddenWindows = () =>
    client.evaluate(
      ({ BrowserWindow }) =>
        BrowserWindow.getAllWindows().filter(({ webContents }) => webContents.isOffscreen()).length,
    )

  test('has the size asked for, whatever the screen, and leaves neither window nor trace', async () => {
    await hurry(client, { 'frame-capture:CAPTURE_LIMIT_MS': 60_000 }) // for a busy machine
    const tall = { width: 1080, height: 1920, normalizeScale: true }
    const small = { width: 10, height: 6 }
    const region = (x: number, y: number, width: number, height: number) => ({
      ...small,
      region: { x, y, width, height },
    })
    const GREEN = '0 255 0'
    expect(await draw(tall, region(0, 0, 1, 1))).toEqual({
      seen: [`1080 1920 ${GREEN}`, `10 6 ${GREEN}`],
      sessions: 2,
    })
    // Calculated, their right edges are at 3.0000000000000004 and 12 pixels.
    const edges = await draw(region(0.1, 0, 0.2, 0.01), region(0.7, 0.5, 0.5, 0.5))
    expect(edges).toEqual({ seen: [`2 1 ${GREEN}`, '3 3 255 255 0'], sessions: 2 })
    await expect.poll(countHiddenWindows).toBe(0)
  })

  test('that never comes is given up, with what the film has thrown', async () => {
    await hurry(client, { 'frame-capture:CAPTURE_LIMIT_MS': 5000 })
    const { seen } = await draw({ width: 10, height: 6, frame: 404 })
    expect(seen).toEqual(['Error: 视频截图超时，请修复预览后重试：Uncaught Error: no such scene'])
    await expect.poll(countHiddenWindows).toBe(0)
  })
})
