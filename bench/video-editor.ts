/** What typing and scrubbing cost the video editor's page, with a film of a minute and forty texts. */
import fs from 'node:fs'
import path from 'node:path'
import { chromium, type Page } from 'playwright-core'
import type { VideoProject } from '../app/src/video-workspace/shared/videoEdit.ts'
import { findChromium } from '../devshell/chromium/chromium.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import { type Bench, median } from './harness/bench.ts'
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

export default async function ({ report }: Bench) {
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
  const send = (type: string, more: object = {}) =>
    parent.postMessage({ channel: 'lattice-video', revision: '1'.repeat(64), type, ...more }, '*')
  addEventListener('message', ({ data }) => {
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
