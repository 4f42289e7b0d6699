/** What the video editor costs with a film of a minute and forty texts: in the running client, and its page alone. */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { chromium, type Page } from 'playwright-core'
import type { PreviewRequest } from '../app/src/video-workspace/engine/bundle-worker-host.ts'
import type { VideoProject } from '../app/src/video-workspace/shared/videoEdit.ts'
import { findChromium } from '../devshell/chromium/chromium.ts'
import { placeSampleFilm } from '../sandbox/sample-files.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import { withSampleCore } from '../tests/core.ts'
import { showOwnDevice } from '../tests/documents.ts'
import { openFilmEditor } from '../tests/film-editor.ts'
import type { Client } from '../tests/harness/running-client.ts'
import { createWorkspace } from '../tests/harness/workspace.ts'
import { type Bench, median, timed } from './harness/bench.ts'
import { busyTime, drawn } from './harness/page-time.ts'

const PAGE = path.join(BUILD_FOLDER, 'src', 'video-workspace', 'dist')
const PROJECT: VideoProject = {
  version: 2,
  width: 1280,
  height: 720,
  fps: 30,
  scenes: ['a', 'b', 'c'].map(id => ({ id, name: id, durationFrames: 600, elements: [] })),
}
const SOURCE = (index: number) => `n${String(index).padStart(24, '0')}`
const TEXTS = Array.from({ length: 40 }, (_, index) => ({
  id: `text-${index}`,
  kind: 'text',
  sceneId: 'a',
  frame: index,
  text: `第 ${index} 段文字`,
  label: `第 ${index} 段文字`,
  sourceId: SOURCE(index),
  target: { path: [0, index], tag: 'p', signature: `p||${index}`, label: `${index}` },
}))

const ROUNDS = 7
const IDLE_MS = 15_000

export default async function (bench: Bench) {
  await measureClient(bench)
  await measurePage(bench)
}

async function measureClient({ report, folder }: Bench) {
  const workspace = await createWorkspace({ platform: 'darwin' })
  try {
    withSampleCore(workspace)
    const project = path.dirname(placeSampleFilm(workspace.stateFolder))
    const client = await workspace.start({ signedIn: true })
    const page = await showOwnDevice(workspace, client)
    const close = () => page.run(`sample.film.close('modal')`)
    const open = async () => {
      await page.run(`sample.film.open('modal')`)
      return openFilmEditor(client)
    }
    const opened: [number, number][] = []
    const listed: [number, number][] = []
    for (let round = 0; round <= ROUNDS; round++) {
      const scenes = writeFilm(project, round) // or the compiled film would be there already
      const output = path.join(folder, `preview-${round}`)
      const film = { project, revision: '0'.repeat(64), film: PROJECT, scenes, output }
      opened.push([await timed(open), await timed(() => showPreview(client, film))])
      const editor = await openFilmEditor(client)
      const list = async () => {
        await editor.press('编辑文字')
        await editor.waitFor(`document.querySelectorAll('[aria-label^=修改文字]').length === 40`)
      }
      listed.push([await timed(list), await timed(() => stepThrough(client))])
      if (round < ROUNDS) await close()
    }
    const middle = (pairs: [number, number][]) => {
      const [ours, bare] = ([0, 1] as const).map(side =>
        median(pairs.slice(1).map(one => one[side])),
      )
      return { ours: ours!, bare: bare! }
    }
    report('from opening to the first frame, against compiling and loading a preview', {
      ...middle(opened),
      limit: { ratio: 1.5 },
    })
    report('the list of all texts, against stepping through the frames', {
      ...middle(listed),
      limit: { ratio: 1.3 },
    })

    const pid = await client.evaluate(() => process.pid)
    const editor = await openFilmEditor(client)
    await editor.press('收起编辑面板')
    await editor.waitFor(() => {
      const tiles = [...document.querySelectorAll('.video-timeline__scene > span')]
      return tiles.length > 0 && tiles.every(tile => tile.firstChild)
    })
    const share = async () => {
      await sleep(IDLE_MS / 3) // what ends with a view ends soon
      const before = processorTime(pid)
      await sleep(IDLE_MS)
      return ((processorTime(pid) - before) / IDLE_MS) * 100
    }
    const withEditor = await share()
    await close()
    const bare = await share()
    const ours = Math.max(0, withEditor - bare)
    report('an idle editor, beside the client without it', {
      ...{ ours, bare, unit: '%' },
      limit: { value: 2 },
    })
  } finally {
    await workspace.remove()
  }
}

/** Returns each scene's module. */
function writeFilm(project: string, round: number): Record<string, string> {
  const scenes = Object.fromEntries(PROJECT.scenes.map(({ id }) => [id, `src/${id}.tsx`]))
  const write = (name: string, text: string) => fs.writeFileSync(path.join(project, name), text)
  write('project.json', JSON.stringify(PROJECT))
  write('orvo-video.json', JSON.stringify({ format: 'lattice', scenes }))
  for (const [index, file] of Object.values(scenes).entries()) {
    const texts = TEXTS.filter((_, i) => i % PROJECT.scenes.length === index).map(
      ({ text }, row) =>
        `<p style={{ position: 'absolute', left: 80 + x, top: ${row * 46}, fontSize: 28 }}>${text}</p>`,
    )
    write(
      file,
      `import { Layer, ramp, useFrame } from 'lattice'
      export default function Scene() {
        const x = ramp(useFrame(), [0, 600], [0, ${400 + round}])
        return <Layer style={{ background: '#234', color: '#fff' }}>${texts.join('\n')}</Layer>
      }`,
    )
  }
  return scenes
}

/** Compiles the film and shows its first frame, without an editor around it. */
const showPreview = (client: Client, request: PreviewRequest) =>
  client.evaluate(async ({ app, load, mainWindow, WebContentsView }, request) => {
    type Layouts = typeof import('../app/src/video-workspace/runtime-layout.ts')
    type Protocol = typeof import('../app/src/video-workspace/engine/bundle-worker-host.ts')
    const { resolveVideoRuntimePaths } = load<Layouts>('src/video-workspace/runtime-layout')
    const { createBundleWorker } = load<Protocol>('src/video-workspace/engine/bundle-worker-host')
    const worker = createBundleWorker({ layout: resolveVideoRuntimePaths(app) })
    await worker.compilePreview(request)
    const view = new WebContentsView({ webPreferences: { partition: 'bare' } })
    const { children } = mainWindow().contentView
    mainWindow().contentView.addChildView(view, children.length)
    view.setBounds({ x: 0, y: 0, width: 640, height: 360 })
    await view.webContents.loadFile(`${request.output}/index.html`)
    await view.webContents.executeJavaScript(`new Promise(resolve => {
      const look = () =>
        document.documentElement.dataset.videoFrameReady === 'true' ? resolve() : setTimeout(look, 10)
      look()
    })`)
    Object.assign(globalThis, { bareView: view })
    void worker.dispose()
  }, request)

/** Every frame is drawn and laid out, as the editor's messages bring it about. */
const stepThrough = (client: Client) =>
  client.evaluate(async ({ mainWindow }) => {
    const { bareView } = globalThis as unknown as { bareView: Electron.WebContentsView }
    await bareView.webContents.executeJavaScript(`
      for (let frame = 0; frame < 1800; frame++) {
        const data = { channel: 'lattice-video', type: 'seek', frame }
        dispatchEvent(new MessageEvent('message', { data, source: window }))
        void document.body.offsetHeight
      }`)
    mainWindow().contentView.removeChildView(bareView)
    bareView.webContents.close()
  })

/** Of the process and all that it has started, in ms. */
function processorTime(root: number): number {
  const processes = fs.globSync('/proc/[0-9]*/stat').flatMap(file => {
    try {
      const [pid = '', rest = ''] = fs.readFileSync(file, 'utf8').split(/ \(.*\) /s)
      const fields = rest.split(' ')
      return { pid: Number(pid), parent: Number(fields[1]), ticks: +fields[11]! + +fields[12]! }
    } catch {
      return [] // it has just ended
    }
  })
  const timeOf = (pid: number): number => {
    const { ticks = 0 } = processes.find(one => one.pid === pid) ?? {}
    const children = processes.filter(one => one.parent === pid)
    return children.reduce((sum, child) => sum + timeOf(child.pid), ticks * 10)
  }
  return timeOf(root)
}

async function measurePage({ report }: Bench) {
  const browser = await chromium.launch({ executablePath: findChromium(), args: ['--no-sandbox'] })
  try {
    const [editor, plain] = [await browser.newPage(), await browser.newPage()]
    await openEditor(editor)
    await plain.setContent('<textarea></textarea><br><input type="range" style="width: 1200px">')

    await editor.getByRole('button', { name: '编辑文字' }).click()
    const ours = await type(editor, '[aria-label="修改文字：第 3 段文字"]')
    const bare = await type(plain, 'textarea')
    report('a keystroke in a text, against a field alone', {
      ours: median(ours),
      bare: median(bare),
      limit: { value: 50 },
    })
    report('longest step of scrubbing, against a slider alone', {
      ours: Math.max(...(await scrub(editor, '[aria-label="视频时间位置"]'))),
      bare: Math.max(...(await scrub(plain, 'input'))),
      limit: { value: 50 },
    })
  } finally {
    await browser.close()
  }
}

/** The built page with a host and a preview that answer at once. */
async function openEditor(page: Page) {
  await page.setViewportSize({ width: 1280, height: 800 })
  const serve = (file: string, contentType: string) =>
    page.route(`http://editor.localhost/${file}`, route =>
      route.fulfill({ contentType, body: fs.readFileSync(path.join(PAGE, file)) }),
    )
  await serve('workbench.js', 'text/javascript')
  await serve('workbench.css', 'text/css')
  const html = (body: string) => ({ contentType: 'text/html; charset=utf-8', body })
  await page.route('http://editor.localhost/', route =>
    route.fulfill(
      html(`<!doctype html><link rel="stylesheet" href="workbench.css"><div id="root"></div>
        <script>(${host})(${JSON.stringify(PROJECT)})</script><script src="workbench.js"></script>`),
    ),
  )
  await page.route('http://preview.localhost/**', route =>
    route.fulfill(html(`<script>(${preview})(${JSON.stringify(TEXTS)})</script>`)),
  )
  await page.goto('http://editor.localhost/')
  await page.locator('[data-video-preview-revision]').waitFor()
}

/** Crosses into the page as text. */
function host(project: VideoProject) {
  const revision = '1'.repeat(64)
  const idle = { status: 'idle', progress: 0 }
  const typography = new Proxy({}, { get: () => true })
  const fields = { text: true, fontSize: true, color: true, opacity: true, move: true }
  const answers: Record<string, unknown> = {
    open: { revision, project, canUndo: false, canRedo: false },
    preview: { revision, url: 'http://preview.localhost/' },
    inspect: { revision, typography, fields },
    thumbnail: { image: 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEAAAAALAAAAAABAAEAAAI=' },
    exportStatus: idle,
  }
  const videoEdit = new Proxy({}, { get: (_, name) => async () => answers[String(name)] })
  Object.assign(window, {
    workGui: { videoEdit },
    orvoVideoHost: {
      initialize: async () => ({ sessionId: 'task', theme: 'light', visible: true }),
      onTheme: () => () => {},
      onVisibility: () => () => {},
      editability: async () => ({ allowed: true }),
    },
  })
}

/** As the film's page: ready at once, and able to select a text. */
function preview(texts: typeof TEXTS) {
  const [reports, proof] = [new MessageChannel(), new MessageChannel()]
  const send = (type: string, more: object = {}) => {
    const message = { channel: 'lattice-video', revision: '1'.repeat(64), type, ...more }
    reports.port1.postMessage(JSON.stringify(message))
  }
  parent.postMessage(undefined, '*', [reports.port2, proof.port2])
  addEventListener('message', ({ data }) => {
    if (typeof data === 'string') return proof.port1.postMessage(data)
    const { type, frame, requestId, target } = data
    if (type === 'seek') send('frame', { frame })
    if (type === 'seek') send('frame-ready', { frame, ready: true })
    if (type === 'index-contents')
      send('contents-index', { requestId, items: texts, complete: true })
    if (type !== 'select-target') return
    const { sourceId, text } = texts.find(one => one.target.signature === target.signature)!
    const selection = { text, tag: 'p', styles: { fontSize: '40px' } }
    const region = { x: 0.1, y: 0.1, width: 0.2, height: 0.1 }
    const ids = { sourceId, writeSourceId: sourceId }
    send('select', { frame, requestId, target, region, contentKind: 'text', selection, ...ids })
  })
  send('ready')
}

async function type(page: Page, selector: string) {
  await page.locator(selector).focus()
  await page.keyboard.type('开始') // the first one selects the text
  await page.waitForTimeout(500)
  return times(20, () =>
    busyTime(page, async () => {
      await page.keyboard.insertText('字')
      await drawn(page)
    }),
  )
}

async function scrub(page: Page, selector: string) {
  const box = (await page.locator(selector).boundingBox())!
  const y = box.y + box.height / 2
  await page.mouse.move(box.x + 5, y)
  await page.mouse.down()
  const steps = await times(60, step =>
    busyTime(page, async () => {
      await page.mouse.move(box.x + 5 + (step / 60) * (box.width - 10), y)
      await drawn(page)
    }),
  )
  await page.mouse.up()
  return steps
}

async function times(count: number, measure: (step: number) => Promise<number>) {
  const figures: number[] = []
  for (let step = 0; step < count; step++) figures.push(await measure(step))
  return figures
}
