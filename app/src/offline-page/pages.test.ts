/** The client's own start-up pages, each in a real page with its own policy, styles and scripts. */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { build } from 'esbuild'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Chromium, startChromium } from '../../../devshell/chromium/chromium'

const SOURCE = path.join(__dirname, '..', '..')
const TARGET = 'https://work.orvodesk.test/vude?vm_id=1&a=b'
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'pages-'))
let chromium: Chromium
let session: string
let faults: string[]

beforeAll(async () => {
  const inFolder = (file: string) => path.join(folder, 'app', file)
  for (const part of ['build', 'src/offline-page', 'src/window/startup-loading']) {
    fs.cpSync(path.join(SOURCE, part), inFolder(part), { recursive: true })
  }
  await build({
    entryPoints: [path.join(SOURCE, 'src/**/*.page.ts')],
    outbase: SOURCE,
    outdir: inFolder(''),
    bundle: true,
    format: 'iife',
  })
  chromium = startChromium({ profileFolder: path.join(folder, 'p'), headless: true, switches: [] })
  const { targetId } = await chromium.send('Target.createTarget', { url: 'about:blank' })
  const attached = await chromium.send('Target.attachToTarget', { targetId, flatten: true })
  session = attached.sessionId
  for (const domain of ['Page', 'Runtime', 'Log']) await send(`${domain}.enable`)
  chromium.listen(({ method, params }) => {
    if (method === 'Runtime.exceptionThrown') faults.push(params.exceptionDetails.text)
    if (method === 'Log.entryAdded') faults.push(params.entry.text)
  })
})
afterAll(async () => {
  await chromium.close()
  fs.rmSync(folder, { recursive: true, force: true })
})

/** `before` runs in the page ahead of its own scripts, as the bridge script does. */
async function open(page: string, before: () => void) {
  faults = []
  const source = `globalThis.calls = []; (${before})()`
  const { identifier } = await send('Page.addScriptToEvaluateOnNewDocument', { source })
  const loaded = new Promise<void>(resolve => {
    const stop = chromium.listen(({ method }) => {
      if (method !== 'Page.loadEventFired') return
      stop()
      resolve()
    })
  })
  const url = `file://${folder}/app/src/offline-page/${page}?url=${encodeURIComponent(TARGET)}`
  await send('Page.navigate', { url })
  await loaded
  await send('Page.removeScriptToEvaluateOnNewDocument', { identifier })
  const pictures = await run(() => [...document.images].map(image => image.naturalWidth > 0))
  expect(pictures).not.toContain(false)
  expect(faults).toEqual([])
}

/** What the tests leave in the page for its script to use, and for the next function to read. */
declare const calls: unknown[]
declare let answer: () => unknown

/** The state that the user sees: texts and the buttons that can be pressed. */
const look = () =>
  run(() => ({
    status: document.querySelector('[role=status]')!.textContent,
    buttons: [...document.querySelectorAll('button')]
      .filter(button => button.checkVisibility())
      .map(button => (button.disabled ? '-' : '') + (button.ariaLabel ?? button.textContent)),
  }))

const click = (id: string) => evaluate(`document.getElementById('${id}').click()`)

test('the network-error page tries again, one try at a time', async () => {
  await open('neterror.html', () => {
    addEventListener('orvodesk-page-log', event => calls.push((event as CustomEvent).detail))
    const retry = (url: string) => {
      calls.push(url)
      return new Promise(resolve => Object.assign(globalThis, { answer: resolve }))
    }
    Object.assign(globalThis, {
      neterrorPage: { retry },
      setTimeout: (callback: () => void, delay: number) => calls.push(delay) && callback(),
    })
  })
  expect(await look()).toEqual({ status: '', buttons: ['刷新重试'] })
  await run(() => {
    for (let times = 0; times < 2; times++) dispatchEvent(new Event('online'))
  })
  expect(await look()).toEqual({ status: '正在重新连接...', buttons: ['-正在刷新...'] })
  await evaluate('answer({ succ: false })')
  expect(await look()).toEqual({
    status: '刷新失败，请检查网络后重试。',
    buttons: ['刷新重试'],
  })
  await click('button_refresh')
  await evaluate('answer({ succ: true })')
  expect(await look()).toEqual({ status: '正在重新连接...', buttons: ['-正在刷新...'] })

  const record = { page: 'neterror', target_url: TARGET }
  expect(await run(() => calls)).toEqual([
    { action: 'neterror_page_view', ...record },
    ...[2000, TARGET, 2000],
    { action: 'neterror_refresh_click', ...record },
    TARGET,
  ])
})

test('the recovery page offers one way at a time', async () => {
  await open('recovery.html', () => {
    const call = (name: string) => (url: string) => {
      calls.push(`${name} ${url}`)
      return new Promise(resolve => Object.assign(globalThis, { answer: resolve }))
    }
    const recoveryPage = { reconnect: call('reconnect'), restart: call('restart') }
    Object.assign(globalThis, { recoveryPage })
  })
  for (const [id, progress, failure] of [
    ['button_reconnect', '正在重新连接…', '重新连接失败，请检查网络后重试。'],
    ['button_restart', '正在重启应用…', '重启失败，请手动退出后重新打开应用。'],
  ] as const) {
    await click(id)
    await click('button_restart')
    expect(await look()).toEqual({ status: progress, buttons: ['-重新连接', '-重启应用'] })
    await evaluate('answer()')
    expect(await look()).toEqual({ status: failure, buttons: ['重新连接', '重启应用'] })
  }
  expect(await run(() => calls)).toEqual([`reconnect ${TARGET}`, 'restart undefined'])
})

test.each([
  ['neterror.html', 'button_refresh', '刷新失败，请检查网络后重试。'],
  ['recovery.html', 'button_reconnect', '重新连接失败，请检查网络后重试。'],
  ['recovery.html', 'button_restart', '重启失败，请手动退出后重新打开应用。'],
])('%s says so when nobody answers %s', async (page, id, failure) => {
  await open(page, () => {})
  await click(id)
  expect((await look()).status).toBe(failure)
  await run(() => {
    const fail = () => Promise.reject(new Error('gone'))
    Object.assign(globalThis, {
      neterrorPage: { retry: fail },
      recoveryPage: { reconnect: fail, restart: fail },
    })
    document.querySelector('[role=status]')!.textContent = ''
  })
  await click(id)
  expect((await look()).status).toBe(failure)
})

test('the loading page shows how far the preparation is', async () => {
  await openLoadingPage()
  const starting = '正在检查运行环境，请稍候，完成后自动进入主界面'
  expect(await look()).toEqual({ status: starting, buttons: ['关闭'] })
  expect(await readBar()).toEqual({ value: '4', width: 0.04, phase: 'starting' })

  for (const [phase, progress, retryable, status, value, buttons] of [
    ['extracting', 45, false, '正在准备运行环境，设备性能不同，等待时长会略有差异', '45', []],
    ['cleaning', -5, false, '正在校验运行环境，请稍候', '0', []],
    ['repair-failed', 250, false, '运行环境自动修复未完成', '100', []],
    ['repair-failed', 100, true, '运行环境自动修复未完成', null, ['重新修复', '进入主界面']],
    ['repair-checking', 'soon', true, '检测到运行环境不完整，正在检查可用修复资源', '0', []],
  ] as const) {
    await report({ phase, progress, retryable })
    expect(await look()).toEqual({ status, buttons: ['关闭', ...buttons] })
    const width = Number(value) / 100
    expect(await readBar()).toEqual(value && { value, width, phase })
  }
})

test('the loading page asks for one repair at a time, and never closes itself', async () => {
  await openLoadingPage()
  const failed = { phase: 'repair-failed', progress: 100, retryable: true }
  await report(failed)
  for (const id of ['repair', 'repair', 'continue', 'close']) await click(id)
  expect(await run(() => calls)).toEqual(['repair', 'continue', 'continue'])
  expect((await look()).buttons).toEqual(['关闭', '-重新修复', '进入主界面'])
  await report(failed)
  expect((await look()).buttons).toEqual(['关闭', '重新修复', '进入主界面'])
  await click('repair')
  await evaluate('answer(Promise.reject())')
  expect((await look()).buttons).toEqual(['关闭', '重新修复', '进入主界面'])
})

declare let listener: (progress: object) => void

const openLoadingPage = () =>
  open('../window/startup-loading/startup-loading.html', () => {
    const startupLoading = {
      onProgress: (listener: unknown) => Object.assign(globalThis, { listener }),
      continueToApp: async () => calls.push('continue'),
      retryRepair() {
        calls.push('repair')
        return new Promise(resolve => Object.assign(globalThis, { answer: resolve }))
      },
    }
    Object.assign(globalThis, { startupLoading })
  })

const report = (progress: object) => evaluate(`listener(${JSON.stringify(progress)})`)

/** The progress bar once its movement has ended; nothing while hidden. */
const readBar = () =>
  run(async () => {
    const bar = document.querySelector('[role=progressbar]')!
    if (!bar.checkVisibility()) return null
    await Promise.all(document.getAnimations().map(({ finished }) => finished))
    const width = bar.firstElementChild!.clientWidth / bar.clientWidth
    const { phase } = document.querySelector('main')!.dataset
    return { value: bar.ariaValueNow, width: Math.round(width * 100) / 100, phase }
  })

const run = <Result>(inPage: () => Result): Promise<Awaited<Result>> => evaluate(`(${inPage})()`)

async function evaluate(expression: string) {
  const options = { expression, awaitPromise: true, returnByValue: true }
  const { result, exceptionDetails } = await send('Runtime.evaluate', options)
  if (exceptionDetails) throw new Error(exceptionDetails.exception.description)
  return result.value
}

const send = (method: string, params = {}) => chromium.send(method, params, session)
