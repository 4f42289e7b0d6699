import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { build } from 'esbuild'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { type Chromium, startChromium } from '../../../../devshell/chromium/chromium'
import type * as Indicator from './zoom-indicator.page'
import type { ZoomState } from './zoom-messages'

/** What the script beside the page shares with the functions that the tests run there. */
declare const indicator: typeof Indicator
declare const probe: {
  root: ShadowRoot
  push: (state: Partial<ZoomState>) => void
  commands: string[]
  timers: Map<number, { run: () => void; delay?: number }>
}

let profileFolder: string
let chromium: Chromium
let session: string
let world: number
let script: string

beforeAll(async () => {
  profileFolder = fs.mkdtempSync(path.join(os.tmpdir(), 'zoom-'))
  chromium = startChromium({ profileFolder, headless: true, switches: [] })
  const { targetId } = await chromium.send('Target.createTarget', { url: 'about:blank' })
  const attached = await chromium.send('Target.attachToTarget', { targetId, flatten: true })
  session = attached.sessionId
  const bundle = await build({
    entryPoints: [path.join(__dirname, 'zoom-indicator.page.ts')],
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'indicator',
  })
  script = bundle.outputFiles[0]!.text
})
afterAll(async () => {
  await chromium.close()
  fs.rmSync(profileFolder, { recursive: true })
})

/** Loads the indicator beside a page that forbids styles, images and HTML from text. */
beforeEach(async () => {
  const page = `<!doctype html><meta http-equiv="Content-Security-Policy"
    content="default-src 'none'; require-trusted-types-for 'script'"><iframe></iframe>`
  const url = `data:text/html,${encodeURIComponent(page)}`
  const { frameId } = await send('Page.navigate', { url })
  world = (await send('Page.createIsolatedWorld', { frameId })).executionContextId
  await evaluate(`${script}; globalThis.indicator = indicator`)
  await inPage(async () => {
    if (document.readyState !== 'complete') {
      await new Promise(resolve => addEventListener('load', resolve, { once: true }))
    }
    const timers: typeof probe.timers = new Map()
    const { attachShadow } = Element.prototype
    Element.prototype.attachShadow = function (options) {
      probe.root = attachShadow.call(this, options)
      return probe.root
    }
    Object.assign(globalThis, {
      probe: { commands: [], timers },
      setTimeout(run: () => void, delay: number) {
        const id = Math.random()
        timers.set(id, { run, delay })
        return id
      },
      clearTimeout: (id: number) => timers.delete(id),
    })
  })
})

test('shows the zoom at the same place and size on screen, with the limits', async () => {
  await install()
  expect(await look()).toBeNull()
  await push({ factor: 3, percent: 300, canZoomIn: false, canZoomOut: true })
  expect(await look()).toEqual({ left: 78, top: 16, height: 40, text: '300%', disabled: ['放大'] })
  await push({ factor: 0.5, percent: 50, canZoomIn: true, canZoomOut: false })
  expect(await look()).toEqual({ left: 78, top: 16, height: 40, text: '50%', disabled: ['缩小'] })
  await push({ factor: 0, percent: 0 })
  expect(await look()).toMatchObject({ text: '50%' })
})

test('its buttons send commands, and the page notices nothing', async () => {
  await install()
  await push({ factor: 1, percent: 100, canZoomIn: true, canZoomOut: true })
  await inPage(() => {
    for (const type of ['pointerdown', 'click', 'dblclick']) {
      document.addEventListener(type, () => probe.commands.push(`the page saw a ${type}`))
    }
  })
  for (const index of [0, 1, 2]) await click(index)
  expect(await inPage(() => probe.commands)).toEqual([
    'NativeBrowserControl {"cmd":"zoom_out"}',
    'NativeBrowserControl {"cmd":"zoom_in"}',
    'NativeBrowserControl {"cmd":"zoom_reset"}',
  ])
})

test('hides two seconds after the last change, but never under the pointer', async () => {
  await movePointer(0, 0) // Chromium would hover the new panel where the last test left the pointer
  await install()
  await push({ factor: 1 })
  await push({ factor: 1.1 })
  expect(await pendingDelays()).toEqual([2000])
  await movePointer(100, 30)
  await push({ factor: 1 })
  expect(await pendingDelays()).toEqual([])
  await movePointer(0, 0)
  await expect.poll(pendingDelays).toEqual([2000])
  await inPage(() => {
    for (const { run } of probe.timers.values()) run()
  })
  expect(await look()).toBeNull()
})

test('is there once, in the top frame, when the document is', async () => {
  const answers = await inPage(() => {
    const options = { sendAppCommand() {}, onZoomChanged() {} }
    const hosts = () => document.querySelectorAll('#orvodesk-zoom-hud-host').length
    Object.defineProperty(document, 'readyState', { value: 'loading', configurable: true })
    const early = [indicator.installZoomHud(options), hosts()]
    document.dispatchEvent(new Event('DOMContentLoaded'))
    Reflect.deleteProperty(document, 'readyState')
    const again = [indicator.installZoomHud(options), hosts()]
    return { early, again, child: indicator.shouldInstallZoomHud(frames[0]!) }
  })
  expect(answers).toEqual({ early: [true, 0], again: [true, 1], child: false })
})

const install = () =>
  inPage(() => {
    indicator.installZoomHud({
      sendAppCommand(name, argument) {
        probe.commands.push(`${name} ${argument}`)
        throw new Error('nobody answers')
      },
      onZoomChanged: listener => {
        probe.push = listener as typeof probe.push
      },
    })
  })

const push = (state: Partial<ZoomState>) => evaluate(`probe.push(${JSON.stringify(state)})`)

/** What the user sees, in screen pixels at the page's last zoom. Nothing while the panel is hidden. */
const look = () =>
  inPage(() => {
    const panel = probe.root.querySelector('[role=group]')!
    const { left, top, height } = panel.getBoundingClientRect()
    if (!height) return null
    const text = panel.firstChild!.textContent!
    const zoom = Number.parseInt(text, 10) / 100
    const disabled = [...panel.querySelectorAll(':disabled')].map(button => button.ariaLabel)
    const onScreen = (length: number) => Math.round(length * zoom)
    return {
      left: onScreen(left),
      top: onScreen(top),
      height: onScreen(height),
      text,
      disabled,
    }
  })

const pendingDelays = () => inPage(() => [...probe.timers.values()].map(({ delay }) => delay))

async function click(index: number) {
  const { x, y } = await evaluate(
    `probe.root.querySelectorAll('button')[${index}].getBoundingClientRect().toJSON()`,
  )
  for (const type of ['mousePressed', 'mouseReleased']) {
    const at = { x: x + 10, y: y + 10 }
    await send('Input.dispatchMouseEvent', { type, ...at, button: 'left', clickCount: 2 })
  }
}

const movePointer = (x: number, y: number) =>
  send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y })

const inPage = <Result>(run: () => Result): Promise<Awaited<Result>> => evaluate(`(${run})()`)

async function evaluate(expression: string) {
  const { result, exceptionDetails } = await send('Runtime.evaluate', {
    expression,
    contextId: world,
    awaitPromise: true,
    returnByValue: true,
  })
  if (exceptionDetails) throw new Error(exceptionDetails.exception.description)
  return result.value
}

const send = (method: string, params: object) => chromium.send(method, params, session)
