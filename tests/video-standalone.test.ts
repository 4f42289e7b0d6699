/** The video editor without the client: installed from what the build makes, and opened in an ordinary browser. */
import { execFileSync, execSync, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import os from 'node:os'
import path from 'node:path'
import { setTimeout } from 'node:timers/promises'
import {
  type BrowserContext,
  type BrowserContextOptions,
  chromium,
  type Page,
  type Request,
  type Route,
} from 'playwright-core'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import {
  createProject,
  ELEMENT_TARGET,
  ENDLESS,
  endlessTarget,
  HEADING,
} from '../app/src/video-workspace/engine/project.fixture.ts'
import { PICTURES_KEY } from '../app/src/video-workspace/shared/storedPictures.ts'
import { ENTRIES_PATH } from '../app/src/video-workspace/standalone/editor-entries.ts'
import { withProjectLock } from '../app/src/video-workspace/standalone/project-lock.ts'
import type { LocalTask } from '../app/src/video-workspace/ui/video/state.ts'
import { findHeadlessChromium } from '../devshell/chromium/chromium.ts'
import { HEADLESS_SHELL } from '../devshell/chromium/headless-shell.ts'
import { prepareStandaloneEditor } from '../sandbox/video/skill/installation.ts'
import { stageNativeRuntime } from '../scripts/video-runtime.ts'
import { stageStandaloneEditor } from '../scripts/video-standalone.ts'
import {
  callTrap,
  FOUND,
  filmThatLooksAround,
  listenForCalls,
  makeFilmFiles,
} from './film-limits.ts'

/** Itself, and not a version manager's `python3`, which takes a second to find it. */
const PYTHON = execFileSync('python3', ['-c', 'import sys; print(sys.executable)'])
  .toString()
  .trim()
/** The oldest that an agent's computer may have. npm keeps it, so that only the first run waits for the download. */
const OLDEST_NODE = `node-${process.platform}-${process.arch}@20.19.0`
const NODE = execSync(`npm exec --yes --package=${OLDEST_NODE} -- node -p process.execPath`)
  .toString()
  .trim()
const LOCK_HELPER = path.join(import.meta.dirname, '../sandbox/video/skill/project_lock.py')
const CLOSED_NETWORK = `
  const { Socket } = require('node:net')
  const { connect } = Socket.prototype
  Socket.prototype.connect = function (...args) {
    const { host, path } = Array.isArray(args[0]) ? args[0][0] : Object(args[0])
    if (!path && host !== '127.0.0.1') throw new Error('The network is closed: ' + host)
    return connect.apply(this, args)
  }`

const folder = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'video-standalone-')))
afterAll(() => fs.rmSync(folder, { recursive: true, force: true, maxRetries: 10 }))
const root = path.join(folder, '流光 视频编辑器')
const nativeRoot = path.join(folder, 'native')
const script = (name: string) => path.join(root, 'video-workspace', 'standalone', name)
fs.writeFileSync(path.join(folder, 'closed-network.cjs'), CLOSED_NETWORK)
const environment = {
  ...process.env,
  NODE_OPTIONS: `--require=${path.join(folder, 'closed-network.cjs')}`,
}

await stageStandaloneEditor(root)
prepareStandaloneEditor(root)
stageNativeRuntime(nativeRoot, process.platform)
expect(install()).toMatchObject({ stderr: '', status: 0 })

function install() {
  return spawnSync(NODE, [script('install.js')], { env: environment, encoding: 'utf8' })
}

function runCli(input: string) {
  const options = { env: environment, input, encoding: 'utf8' } as const
  return spawnSync(NODE, [script('cli.js')], options)
}

async function openHost(workspace: string, options: object = {}, settings: NodeJS.ProcessEnv = {}) {
  const temporary = fs.mkdtempSync(path.join(folder, 'tmp-'))
  const host = spawn(NODE, [script('cli.js')], {
    env: { ...environment, TMPDIR: temporary, ...settings },
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  onTestFinished(() => void host.kill('SIGKILL'))
  const ended = once(host, 'exit')
  const lock = { python: PYTHON, lockHelper: LOCK_HELPER }
  const input = { action: 'open', nativeRoot, workspace, ...lock }
  host.stdin.end(JSON.stringify({ ...input, ...options }))
  const [line] = await once(host.stdout, 'data')
  const { url } = JSON.parse(line)
  const { origin, hash } = new URL(url)

  // biome-ignore lint/suspicious/noExplicitAny: each route has an answer of its own
  async function ask(route: string, body?: object): Promise<any> {
    const response = await fetch(`${origin}/api/${route}`, {
      method: body ? 'POST' : 'GET',
      headers: { Authorization: `Bearer ${hash.slice(1)}`, 'Content-Type': 'application/json' },
      body: body && JSON.stringify(body),
    })
    return response.json()
  }
  return {
    ask,
    request: (action: string, input: object) => ask('workbench', { action, input }),
    url,
    process: host,
    ended,
    temporary,
    /** The command lines of the host and of all it has started. */
    processes: () =>
      fs.globSync('/proc/[0-9]*').flatMap(process => {
        try {
          const read = (name: string) => fs.readFileSync(path.join(process, name), 'utf8')
          const command = read('cmdline')
          return (command + read('environ')).includes(temporary) ? [command] : []
        } catch {
          return [] // it has just ended
        }
      }),
  }
}

const launch = (...switches: string[]) =>
  chromium.launch({ executablePath: findHeadlessChromium(), args: ['--no-sandbox', ...switches] })

const browser = await launch()
afterAll(() => browser.close())

/** Pages of one context share their storage; another context is another browser. */
async function openContext(options?: BrowserContextOptions, from = browser) {
  const context = await from.newContext(options)
  onTestFinished(() => context.close())
  context.setDefaultTimeout(100_000)
  await context.route('**/api/workbench', answerTimeline)
  return context
}

const EMPTY_PICTURE = 'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg"/>'

/** In place of the host, which would start a browser for the timeline and open a page of it for every picture. */
function answerTimeline(route: Route, request: Request) {
  const { action, input } = request.postDataJSON()
  const isForTimeline = action === 'thumbnail' && !input.purpose
  return isForTimeline ? route.fulfill({ json: { image: EMPTY_PICTURE } }) : route.fallback()
}

const openPage = async (options?: BrowserContextOptions) => (await openContext(options)).newPage()

const lockOf = (workspace: string) => path.join(workspace, '.video-project.lock')

test('a browser opens the editor, changes a text and saves the film', async () => {
  const scene = `const Name = ({ text }) => <h2>{text}</h2>
    export default () => <><h1>你好</h1><Name text="小明" /></>`
  const { workspace, project, read } = createProject({ 'src/Intro.tsx': scene })
  const host = await openHost(workspace)
  const context = await openContext()
  const page = await context.newPage()

  await page.goto(host.url)
  await page.waitForSelector('[data-video-preview-revision]')
  expect(page.url()).toBe(`${new URL(host.url).origin}/`)
  await page.reload()
  await page.getByText('编辑文字').click()
  await page.getByLabel('修改文字：你好').fill('早上好')
  await page.getByLabel('修改文字：小明').fill('小红')
  await page.getByRole('button', { name: '生成新版' }).click()
  // A notice goes after three seconds.
  const notice = page.getByText('视频已保存').waitFor()
  await Promise.all([notice, page.getByRole('button', { name: '保存视频' }).click()])

  expect(read('src/Intro.tsx')).toContain('早上好')
  expect(read('src/Intro.tsx')).toContain('text="小红"')
  const [film] = fs.readdirSync(path.join(project, 'exports'))
  expect(film).toMatch(/^video-[0-9a-f]{20}\.mp4$/)
  const frames = ['-count_frames', '-show_entries', 'stream=nb_read_frames', '-of', 'csv=p=0']
  const probe = ['-v', 'error', '-select_streams', 'v', ...frames]
  const count = execFileSync('ffprobe', [...probe, path.join(project, 'exports', film!)])
  expect(count.toString().trim()).toBe('12')

  await context.unroute('**/api/workbench')
  await page.reload()
  await page.locator('.video-timeline img[src^="data:image/png"]').first().waitFor()

  const stranger = await context.newPage()
  await stranger.goto(page.url())
  await stranger.getByText('编辑会话已失效，请重新打开').waitFor()
}, 400_000)

test('changes that are in no version yet are there when the editor is opened again', async () => {
  const { workspace } = createProject()
  const open = async () => {
    const host = await openHost(workspace)
    const page = await openPage()
    await page.goto(host.url)
    await page.waitForSelector('[data-video-preview-revision]')
    await page.getByText('编辑文字').click()
    return { host, page, field: page.getByLabel('修改文字：你好') }
  }
  const first = await open()
  const { revision } = await first.host.ask('state')
  const note = { revision, sceneId: 'intro', frame: 2, note: '换成晚安' }
  const item = await first.host.request('annotate', { ...note, includeScreenshot: false })
  const copy = { batchId: crypto.randomUUID(), revision, items: [{ ...item, number: 1 }] }
  await first.host.request('transfer', copy)
  await first.field.fill('早上好')
  const stored = path.join(workspace, '.video-editor.json')
  await vi.waitFor(() => expect(fs.readFileSync(stored, 'utf8')).toContain('早上好'), 60_000)
  await first.host.ask('close', {})
  await first.host.ended
  await first.page.getByRole('status').getByText('编辑服务已结束').waitFor()

  const second = await open()
  expect(await second.field.inputValue()).toBe('早上好')
  // This host knows nothing of a note that was copied before, until the user copies it again.
  const { editingId, projectPath } = await second.host.ask('agent/prepare', {
    revision,
    frames: [0],
  })
  const scene = 'export default () => <h1>晚安</h1>'
  fs.writeFileSync(path.join(projectPath, 'src/Intro.tsx'), scene)
  const commit = { editingId, annotationPaths: [item.contextPath] }
  expect((await second.host.ask('agent/commit', commit)).error).toContain('请重新复制')
  const again = await second.host.request('annotate', { ...note, includeScreenshot: false })
  const batch = { batchId: crypto.randomUUID(), revision, items: [{ ...again, number: 1 }] }
  await second.host.request('transfer', batch)
  const annotationPaths = [again.contextPath]
  expect(await second.host.ask('agent/commit', { editingId, annotationPaths })).toMatchObject({
    resolvedAnnotationIds: [again.annotation.id],
  })
}, 300_000)

test('the editor says that changes are not being kept, and stores them as soon as it can', async () => {
  const { workspace } = createProject()
  const stored = path.join(workspace, '.video-editor.json')
  fs.mkdirSync(stored) // no file can be written in its place
  const host = await openHost(workspace)
  const page = await openPage()
  await page.goto(host.url)
  await page.getByText('编辑文字').click()
  await page.getByLabel('修改文字：你好').fill('早上好')
  const warning = page.getByRole('alert').getByText('修改暂时无法保存')
  await warning.waitFor()
  await page.route(`**${ENTRIES_PATH}`, route => route.abort())
  const failed = new Set<string>()
  const isAgain = (request: Request) => {
    const entries = request.postData()
    return entries !== null && (failed.has(entries) || !failed.add(entries))
  }
  await page.waitForEvent('requestfailed', isAgain)

  await page.unroute(`**${ENTRIES_PATH}`)
  fs.rmdirSync(stored)
  await warning.waitFor({ state: 'detached' })
  expect(fs.readFileSync(stored, 'utf8')).toContain('早上好')
}, 200_000)

const LIST = 'lattice-video-annotations:standalone'
const FOUR_TEXTS = `export default () => <><p>一</p><p>二</p><p>三</p><p>四</p></>`

/** The changed words that the host has stored. */
function storedWords(workspace: string): string[] {
  const entries = JSON.parse(fs.readFileSync(path.join(workspace, '.video-editor.json'), 'utf8'))
  const tasks: LocalTask[] = JSON.parse(entries[LIST] || '[]')
  return tasks.flatMap(({ localEdit }) => localEdit?.patch.text ?? []).sort()
}

async function openTexts(context: BrowserContext, host: Host) {
  const page = await context.newPage()
  await page.goto(host.url)
  await page.waitForSelector('[data-video-preview-revision]')
  await page.getByText('编辑文字').click()
  const field = (text: string) => page.getByLabel(`修改文字：${text}`)
  await field('四').waitFor()
  const texts = () => Promise.all(['一', '二', '三', '四'].map(text => field(text).inputValue()))
  return { page, field, texts }
}

type Texts = Awaited<ReturnType<typeof openTexts>>

const ELSEWHERE = '影片已在另一个页面中打开'

test('only the page that was opened last has the film, and any other stands still until the user goes on there', async () => {
  const { workspace } = createProject({ 'src/Intro.tsx': FOUR_TEXTS })
  const expectStored = (words: string[]) =>
    vi.waitFor(() => expect(storedWords(workspace)).toEqual(words), 60_000)
  const context = await openContext()
  const firstHost = await openHost(workspace)
  const first = await openTexts(context, firstHost)
  const { page } = first
  await first.field('一').fill('1')
  await expectStored(['1'])

  const second = await openTexts(context, await openHost(workspace))
  expect(await second.texts()).toEqual(['1', '二', '三', '四'])
  await second.field('二').fill('2')
  await second.field('三').fill('3')
  await expectStored(['1', '2', '3'])

  // Not its button, which the next space of a sentence would press.
  const cover = page.locator('dialog:focus', { hasText: ELSEWHERE })
  await cover.waitFor()
  await page.keyboard.press('Escape')
  await cover.waitFor() // it comes back a moment after Escape has closed it
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await page.getByText('编辑文字').click()
  await first.field('四').fill('4')
  await expectStored(['1', '2', '3', '4'])
  await second.page.getByText(ELSEWHERE).waitFor()

  const third = await openTexts(context, await openHost(workspace))
  expect(await third.texts()).toEqual(['1', '2', '3', '4'])
  await page.getByText(ELSEWHERE).waitFor()
  await firstHost.ask('close', {})
  await firstHost.ended
  await page.getByRole('button', { name: '在此继续' }).click()
  await page.getByText('编辑服务已结束').last().waitFor()
}, 400_000)

test('what the host has not heard of is kept for the next page, whatever others have changed meanwhile', async () => {
  const { workspace } = createProject({ 'src/Intro.tsx': FOUR_TEXTS })
  const host = await openHost(workspace)
  const [one, other] = await Promise.all([openContext(), openContext()])
  const expectStored = (words: string[]) =>
    vi.waitFor(() => expect(storedWords(workspace)).toEqual(words), 60_000)
  const change = async ({ page, field }: Texts, text: string, words: string) => {
    await page.route(`**${ENTRIES_PATH}`, route => route.abort())
    await field(text).fill(words)
    const list = () => page.evaluate(key => localStorage.getItem(key), LIST)
    await vi.waitFor(async () => expect(await list()).toContain(`"${words}"`), 60_000)
    await page.close()
  }

  const first = await openTexts(one, host)
  await first.field('一').fill('1')
  await first.field('二').fill('2')
  await expectStored(['1', '2'])
  await change(first, '三', '3')
  const second = await openTexts(one, host)
  expect(await second.texts()).toEqual(['1', '2', '3', '四'])
  await expectStored(['1', '2', '3'])

  await change(second, '二', 'two')
  const third = await openTexts(other, host)
  expect(await third.texts()).toEqual(['1', '2', '3', '四'])
  // The list doesn't wait for the pictures.
  await third.page.route(`**${ENTRIES_PATH}`, (route, request) => {
    if (!request.postData()!.includes(PICTURES_KEY)) return route.continue()
  })
  await third.page.evaluate(key => localStorage.setItem(key, '{}'), `${PICTURES_KEY}standalone`)
  await third.field('一').fill('一')
  await third.field('四').fill('4')
  await expectStored(['2', '3', '4'])
  const fourth = await openTexts(one, host)
  expect(await fourth.texts()).toEqual(['一', 'two', '3', '4'])
  await expectStored(['3', '4', 'two'])
}, 400_000)

const NO_LIBRARY = `echo "$0: error while loading shared libraries: libnss3.so: cannot open" >&2; exit 127`
/** As Chromium does for an ordinary user where the system refuses its sandbox. */
const NO_SANDBOX = `case "$*" in *--no-sandbox*) exec ${HEADLESS_SHELL} "$@";; esac
  echo '[1:1:FATAL:zygote_host_impl_linux.cc(128)] No usable sandbox! Update your kernel' >&2
  echo '#0 0x55d0c8f0 base::debug::CollectStackTrace()' >&2
  exit 1`

test.each([
  ['a library is missing', NO_LIBRARY, 'off', /^浏览器缺少系统库 libnss3.so，.+$/],
  ['its sandbox is refused', NO_SANDBOX, '', /^系统不允许.+ORVODESK_FILM_BROWSER_SANDBOX=off.+$/],
  ['the user does without the sandbox', NO_SANDBOX, 'off', undefined],
])(
  'pictures and films of a browser: %s',
  async (_name, launcher, setting, reason) => {
    const runtime = fs.mkdtempSync(path.join(folder, 'native-'))
    fs.cpSync(nativeRoot, runtime, { recursive: true })
    fs.writeFileSync(path.join(runtime, 'browser/headless-shell'), `#!/bin/sh\n${launcher}`)
    const ordinaryUser = path.join(folder, 'ordinary-user.cjs')
    fs.writeFileSync(ordinaryUser, 'process.getuid = () => 1000')
    const { ask, request } = await openHost(
      createProject().workspace,
      { nativeRoot: runtime },
      { NODE_OPTIONS: `--require=${ordinaryUser}`, ORVODESK_FILM_BROWSER_SANDBOX: setting },
    )
    const { revision } = await ask('state')
    const picture = await request('thumbnail', { revision, frame: 0 })
    await ask('export', { revision })
    await vi.waitFor(
      async () => expect((await ask('status')).status).not.toBe('rendering'),
      100_000,
    )
    const film = await ask('status')
    if (reason)
      expect([picture, film]).toEqual(
        Array(2).fill(expect.objectContaining({ error: expect.stringMatching(reason) })),
      )
    else expect([picture.image, film.status]).toEqual([expect.any(String), 'done'])
  },
  200_000,
)

/** The middle of a text in the picture. Playwright doesn't see that the editor scales the film's frame. */
async function findInPicture(page: Page, text: string): Promise<[x: number, y: number]> {
  const frame = page.locator('iframe').first()
  const film = page.frameLocator('iframe').first()
  const node = await film.getByText(text).evaluate(node => {
    const words = new Range()
    words.selectNodeContents(node)
    return words.getBoundingClientRect().toJSON()
  })
  const { x, y, width } = (await frame.boundingBox())!
  const scale = width / (await frame.evaluate(frame => (frame as HTMLElement).offsetWidth))
  return [x + (node.x + node.width / 2) * scale, y + (node.y + node.height / 2) * scale]
}

test('one key closes one thing, one drag is one step, and everything can be reached', async () => {
  const film = `import { useFrame } from 'lattice'
    export default () => <><h1>你好</h1><p>{useFrame() / 10}%</p></>`
  const host = await openHost(createProject({ 'src/Intro.tsx': film }).workspace)
  const page = await openPage({ viewport: { width: 640, height: 400 } })
  const { keyboard, mouse } = page
  const panel = page.getByLabel('文字设置')
  const font = panel.getByRole('button', { name: '字体', exact: true })
  const fonts = page.getByRole('listbox', { name: '字体' })
  const focused = () => page.evaluate(() => document.activeElement!.ariaLabel)
  await page.goto(host.url)
  await page.waitForSelector('[data-video-preview-revision]')

  await page.getByText('编辑文字').click()
  const texts = panel.locator('article textarea')
  await texts.first().waitFor()
  expect(await texts.count()).toBe(3) // the running number once, and the last scene's text
  const { y, height } = (await panel.boundingBox())!
  expect([y < 100, height]).toEqual([true, 140])

  await page.setViewportSize({ width: 1280, height: 800 })
  const notice = page.locator('.video-notices').getByText('此属性由动画或程序计算').waitFor()
  await mouse.dblclick(...(await findInPicture(page, '%')))
  await notice
  await mouse.click(...(await findInPicture(page, '你好')))
  await panel.getByRole('tab', { name: '样式' }).click()
  await font.click()
  await fonts.getByRole('option', { name: '等宽' }).click()
  expect(await focused()).toBe('字体')
  await keyboard.press('Enter')
  await fonts.waitFor()
  await keyboard.press('Tab')
  expect([await fonts.count(), await focused()]).toEqual([0, '重置字体'])
  await font.click()
  await page.evaluate(() => (document.activeElement as HTMLElement).blur())
  await keyboard.press('Escape')
  expect([await fonts.count(), await panel.count()]).toEqual([0, 1])

  const spacing = panel.getByLabel('字间距', { exact: true })
  const slider = (await panel.getByLabel('字间距滑块').boundingBox())!
  const drag = (to: number, steps: number) =>
    mouse.move(slider.x + to * slider.width, slider.y + slider.height / 2, { steps })
  await drag(0.2, 1)
  await mouse.down()
  await drag(0.9, 20)
  await mouse.up()
  expect(Number(await spacing.inputValue())).toBeGreaterThan(10)
  await spacing.focus()
  await keyboard.press('Control+z')
  await expect.poll(() => spacing.inputValue()).toBe('0')
})

test('the user picks, types, drags and undoes in the picture, and a film does nothing of it alone', async () => {
  const film = `
    const revision = new URLSearchParams(location.search).get('revision')
    const undo = { channel: 'lattice-video', revision, type: 'history', direction: 'undo', frame: 0 }
    const forge = ({ data }) => {
      if (data.type !== 'seek') return // the editor listens now
      removeEventListener('message', forge)
      parent.postMessage(undo, '*')
    }
    addEventListener('message', forge)
    export default () => <h1 style={{ width: 200 }}>你好</h1>`
  const { workspace, read } = createProject({ 'src/Intro.tsx': film })
  const host = await openHost(workspace)
  const { revision } = await host.ask('state')
  await host.ask('edit', { revision, elementId: 'bye', patch: { text: '明天见' } })
  const page = await openPage()
  const { keyboard, mouse } = page
  const field = page.frameLocator('iframe').first().getByRole('textbox')
  const patch = () =>
    page.evaluate(() => {
      const list = localStorage.getItem('lattice-video-annotations:standalone')
      return JSON.parse(list ?? '[]')[0]?.localEdit.patch
    })
  await page.goto(host.url)
  await page.waitForSelector('[data-video-preview-revision]')

  await mouse.dblclick(...(await findInPicture(page, '你好')))
  await field.waitFor()
  await keyboard.type('Hi')
  await keyboard.insertText('早')
  await vi.waitFor(async () => expect(await patch()).toEqual({ text: 'Hi早' }))
  await keyboard.press('Escape')
  await field.waitFor({ state: 'detached' })
  await keyboard.press('Control+z')
  await vi.waitFor(async () => expect(await patch()).toEqual({ text: 'Hi' }))

  const [x, y] = await findInPicture(page, 'Hi')
  await mouse.move(x, y)
  await mouse.down()
  await mouse.move(x + 50, y, { steps: 5 })
  await mouse.up()
  await vi.waitFor(async () => expect(await patch()).toHaveProperty('translate'))

  // All of it is selected when it opens.
  const end = await findInPicture(page, 'Hi')
  await mouse.dblclick(...end)
  await field.waitFor()
  await mouse.move(...end)
  await mouse.down()
  await mouse.move(end[0] - 300, end[1], { steps: 5 })
  await mouse.up()
  await keyboard.type('A')
  await vi.waitFor(async () => expect(await patch()).toMatchObject({ text: 'Ai' }))
  expect(read('project.json')).toContain('明天见')
}, 200_000)

test('a click on the picture begins a note, and no picture that is pasted empties it', async () => {
  const host = await openHost(createProject().workspace)
  const page = await openPage()
  const { keyboard, mouse } = page
  await page.goto(host.url)
  await page.waitForSelector('[data-video-preview-revision]')
  const note = page.getByLabel('修改标记位置')
  const canvas = page.locator('.video-canvas')
  const picture = (await (await canvas.locator('iframe').elementHandle())!.contentFrame())!
  const { x, y, width, height } = (await canvas.boundingBox())!
  for (const [word, part] of [
    ['再亮', 0.7],
    ['一点', 0.3],
  ] as const) {
    await mouse.click(x + width * part, y + height * 0.8)
    // The click has moved the keyboard to the picture. The field may still look as if it had it.
    await picture.waitForFunction(() => !document.hasFocus())
    await page.locator('textarea:focus').waitFor()
    await keyboard.insertText(word)
    expect(await note.inputValue()).toBe(word)
  }
  expect(await page.locator('[data-video-pending-count]').textContent()).toBe('2')

  await page.evaluate(() =>
    addEventListener('copy', event => {
      event.clipboardData!.setData('text/html', '<img>')
      event.preventDefault()
    }),
  )
  for (const key of ['a', 'c', 'v']) await keyboard.press(`Control+${key}`)
  expect(await note.inputValue()).toBe('一点')
}, 200_000)

test('an agent publishes a change, and its notes count as done', async () => {
  const { workspace, read } = createProject()
  const { ask, request } = await openHost(workspace)
  const { revision, annotationMode } = await ask('state')
  expect(annotationMode).toBe('copy')
  const note = { revision, sceneId: 'intro', frame: 2, note: '换成晚安' }
  const item = await request('annotate', { ...note, includeScreenshot: false })
  const batch = { batchId: crypto.randomUUID(), revision, items: [{ ...item, number: 7 }] }
  const { status, summary, text } = await request('transfer', batch)
  expect({ status, summary }).toEqual({ status: 'copy', summary: '7. 换成晚安\n开场 · 第 2 帧' })
  expect(text).toContain(item.contextPath)

  const { editingId, projectPath } = await ask('agent/prepare', { revision, frames: [0] })
  const write = (text: string) => fs.writeFileSync(path.join(projectPath, 'src/Intro.tsx'), text)
  const scene = 'export default () => <h1>晚安</h1>'
  write(`queueMicrotask(() => { throw new Error('too late') })\n${scene}`)
  const { error } = await ask('agent/commit', { editingId })
  expect(error).toBe('目标帧校验失败：too late')
  write(`export default () => { throw new Error('no price') }`)
  expect((await ask('agent/commit', { editingId })).error).toMatch(/^目标帧校验失败：no price/)
  write(scene)
  const foreign = await ask('agent/commit', { editingId, annotationPaths: ['/etc/passwd'] })
  expect(foreign.error).toContain('当前工程未发布')
  expect(read('src/Intro.tsx')).toContain('你好')

  const annotationPaths = [item.contextPath]
  const published = await ask('agent/commit', { editingId, annotationPaths })
  expect(published.resolvedAnnotationIds).toEqual([item.annotation.id])
  expect(read('src/Intro.tsx')).toContain('晚安')
  expect(await request('open', {})).toMatchObject({
    revision: published.publishedRevision,
    resolvedAnnotationIds: [item.annotation.id],
  })
  expect(published).not.toHaveProperty('warnings')

  const next = { revision: published.publishedRevision, frames: [0] }
  const blank = await ask('agent/prepare', next)
  fs.writeFileSync(path.join(blank.projectPath, 'src/Intro.tsx'), 'export default () => null')
  const { warnings } = await ask('agent/commit', { editingId: blank.editingId })
  expect(warnings).toEqual([expect.stringMatching(/^场景“开场”.*没有任何内容/)])
})

test('a picture shows ten long changes that are not written yet', async () => {
  const { workspace } = createProject()
  const { ask, request } = await openHost(workspace)
  const { revision } = await ask('state')
  const picture = { revision, frame: 7, purpose: 'annotation' }
  const target = { ...ELEMENT_TARGET.target, signature: 'div|||再见' }
  const designs = Array.from({ length: 10 }, (_, index) => ({
    ...ELEMENT_TARGET,
    target,
    patch: { text: '明天见'.repeat(100 + index) },
  }))
  const before = await request('thumbnail', picture)
  const after = await request('thumbnail', { ...picture, designs })
  expect(after.image).toMatch(/^data:image\/png/)
  expect(after.image).not.toBe(before.image)
})

test('a film reaches nothing but its own files, in a browser and in pictures', async () => {
  const reached: string[] = []
  const outside = http.createServer((request, response) => {
    reached.push(request.url!)
    response.end()
  })
  outside.on('upgrade', (request, socket) => {
    reached.push(request.url!)
    socket.destroy()
  })
  await once(outside.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void outside.close())
  const { port } = outside.address() as { port: number }
  const film = `
    const outside = '127.0.0.1:${port}'
    fetch('http://' + outside + '/fetch', { mode: 'no-cors' }).catch(() => {})
    new Image().src = 'http://' + outside + '/image'
    navigator.sendBeacon('http://' + outside + '/beacon', 'x')
    try { new WebSocket('ws://' + outside + '/socket') } catch {}
    const worker = "new WebSocket('ws://" + outside + "/worker')"
    try { new Worker(URL.createObjectURL(new Blob([worker]))) } catch {}
    window.open('http://' + outside + '/window')
    export default () => <h1>你好</h1>`
  const { workspace } = createProject({ 'src/Intro.tsx': film })
  const host = await openHost(workspace)
  const { revision } = await host.ask('state')
  const { image } = await host.request('thumbnail', { revision, frame: 0 })
  expect(image).toMatch(/^data:image\/png/)

  const page = await openPage()
  await page.goto(host.url)
  await page.frameLocator('iframe').first().getByText('你好').waitFor()
  expect(reached).toEqual([])
})

test('a film makes no calls, keeps no cookies, and uses its own files as ever', async () => {
  const trap = await listenForCalls()
  onTestFinished(trap.close)
  const { workspace, project } = createProject({ 'src/Intro.tsx': filmThatLooksAround(trap.port) })
  makeFilmFiles(path.join(project, 'public'))
  const host = await openHost(workspace)
  const { revision } = await host.ask('state')
  const { image } = await host.request('thumbnail', { revision, frame: 0 })
  expect(image).toMatch(/^data:image\/png/)

  const playing = await launch('--autoplay-policy=no-user-gesture-required')
  onTestFinished(() => playing.close())
  const context = await openContext({}, playing)
  const page = await context.newPage()
  await page.goto(host.url)
  const found = await page
    .getByText(/found /)
    .first()
    .textContent({ timeout: 60_000 })
  expect(JSON.parse(found!.replace(/^.*?found /, ''))).toEqual(FOUND)
  expect(await context.cookies()).toEqual([])
  expect(trap.heard()).toEqual([])

  const ordinary = await context.newPage()
  await ordinary.goto(new URL('/bridge.js', host.url).href)
  await ordinary.evaluate(callTrap, trap.port)
  expect(trap.heard()).not.toEqual([])
})

test('a film whose script never ends leaves the editor around it usable', async () => {
  const film = `
    reportError(new Error('begun'))
    window.runForEver = () => { for (;;) {} }
    ${HEADING}`
  const host = await openHost(createProject({ 'src/Intro.tsx': film }).workspace)
  const own = await launch() // its end also ends the script
  onTestFinished(() => own.close())
  const page = await (await openContext({}, own)).newPage()
  await page.goto(host.url)
  await page.getByText('begun').waitFor()
  await page.frames()[1]!.evaluate('void setTimeout(runForEver)')
  const answers = () =>
    Promise.race([page.frames()[1]!.evaluate(() => true), setTimeout(500, false)])
  await vi.waitFor(async () => expect(await answers()).toBe(false))
  await page.getByText('编辑文字').click()
  await page.getByLabel('收起编辑面板').click()
})

test('a change waits for the lock that a script of the skill holds, and what only reads does not', async () => {
  const { workspace } = createProject()
  const { ask, request } = await openHost(workspace)
  const { revision } = await ask('state')
  const order: string[] = []
  let edited: Promise<unknown> | undefined
  await withProjectLock(PYTHON, LOCK_HELPER, lockOf(workspace), async () => {
    const change = { revision, elementId: 'bye', patch: { text: '明天见' } }
    edited = ask('edit', change).then(() => order.push('edited'))
    for (let i = 0; i < 20; i++) {
      expect((await ask('state')).revision).toBe(revision)
      expect((await request('exportStatus', {})).status).toBe('idle')
    }
    order.push('released')
  })
  await edited
  expect(order).toEqual(['released', 'edited'])
})

type Host = Awaited<ReturnType<typeof openHost>>

test.each<{ name: string; options?: object; end(host: Host): unknown; isKilled?: boolean }>([
  { name: 'its own interface', end: ({ ask }) => ask('close', {}) },
  { name: 'idleness', options: { idleMs: 5000 }, end: () => {} },
  { name: 'SIGTERM', end: ({ process }) => process.kill('SIGTERM') },
  {
    name: 'SIGTERM while it follows a value for ever',
    async end({ ask, request, process }) {
      const { revision } = await ask('state')
      request('inspect', { revision, ...endlessTarget() }).catch(() => {})
      await ask('ping')
      process.kill('SIGTERM')
    },
  },
  { name: 'SIGINT', end: ({ process }) => process.kill('SIGINT') },
  { name: 'SIGKILL', end: ({ process }) => process.kill('SIGKILL'), isKilled: true },
])('ended by $name, a host leaves nothing behind', async ({ options, end, isKilled }) => {
  const { workspace, project } = createProject(ENDLESS)
  fs.mkdirSync(path.join(project, 'public'))
  fs.writeFileSync(path.join(project, 'public', 'long.mp4'), Buffer.alloc(2 ** 25))
  const host = await openHost(workspace, options)
  const { revision, preview } = await host.ask('state')
  if (!options) await host.request('thumbnail', { revision, frame: 0 })
  // Like a paused player, which stops reading in the middle of the file.
  const halfRead = http.get(new URL('public/long.mp4', preview)).on('error', () => {})
  await once(halfRead, 'response').catch(() => options) // the idle host may have gone already

  await end(host)
  const [code] = await host.ended
  expect(code).toBe(isKilled ? null : 0)
  await vi.waitFor(() => expect(host.processes()).toEqual([]))
  if (!isKilled) expect(fs.readdirSync(host.temporary)).toEqual([])
  await withProjectLock(PYTHON, LOCK_HELPER, lockOf(workspace), async () => {})
})

test('killed while it waits for the lock, a host leaves no process behind', async () => {
  const { workspace } = createProject()
  const host = await openHost(workspace)
  const { revision } = await host.ask('state')
  await withProjectLock(PYTHON, LOCK_HELPER, lockOf(workspace), async () => {
    const change = { revision, elementId: 'bye', patch: { text: '明天见' } }
    host.ask('edit', change).catch(() => {})
    await vi.waitFor(() => expect(host.processes().join()).toContain(LOCK_HELPER))
    host.process.kill('SIGKILL')
    await vi.waitFor(() => expect(host.processes()).toEqual([]))
  })
})

test('the command line says what is wrong with its input', () => {
  const { stdout, status } = runCli(JSON.stringify({ action: 'context', nativeRoot }))
  expect(status).toBe(0)
  const engineRoot = path.join(root, 'video-workspace', 'engine')
  expect(JSON.parse(stdout)).toMatchObject({ status: 'ready', engineRoot })

  const refused = (input: string) => {
    const { stdout, stderr, status } = runCli(input)
    expect({ stdout, status }).toEqual({ stdout: '', status: 1 })
    return stderr.trim()
  }
  expect(refused(' '.repeat(65_537))).toBe('启动参数过大')
  expect(JSON.parse(refused('{"action":"context"}'))).toMatchObject({ success: false })
  const unknown = JSON.stringify({ action: 'stop', nativeRoot }).padEnd(65_536)
  expect(JSON.parse(refused(unknown))).toEqual({
    success: false,
    error: '独立编辑器启动动作无效',
  })
})

/** The last test, as it damages the installation. */
test('a failed installation gets no manifest, and the next one repairs it', () => {
  const manifest = path.join(root, 'standalone-manifest.json')
  const damages = [
    ['source-manifest.json', '{"commonSourceHash":"A"}', '视频公共运行时布局不匹配'],
    ['video-workspace/ui/main.tsx', 'import "./gone"', 'Could not resolve "./gone"'],
  ]
  for (const [name, content, reason] of damages) {
    const file = path.join(root, name!)
    const before = fs.readFileSync(file)
    fs.writeFileSync(file, content!)
    expect(install()).toMatchObject({ status: 1, stderr: expect.stringContaining(reason!) })
    expect(fs.existsSync(manifest)).toBe(false)
    fs.writeFileSync(file, before)
  }
  expect(install().status).toBe(0)
  const { platform, arch } = process
  expect(JSON.parse(fs.readFileSync(manifest, 'utf8'))).toMatchObject({ platform, arch })
})
