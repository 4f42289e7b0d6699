import { EventEmitter } from 'node:events'
import { expect, onTestFinished, test } from 'vitest'
import { createMainWindowKeeper, type MainWindowKeeperOptions } from './main-window-keeper'
import { createMainWindowSlot } from './main-window-slot'
import { createVisibilityWish } from './visibility-wish'

/** Records in `done` what is done to the window. */
function createFakeWindow(done: string[]) {
  const note = (name: string) => () => done.push(name)
  return Object.assign(new EventEmitter(), {
    webContents: Object.assign(new EventEmitter(), { getURL: () => '' }),
    isDestroyed: () => false,
    isVisible: () => false,
    isFullScreen: () => false,
    blur() {},
    hide: note('hide'),
    setSkipTaskbar: (skip: boolean) => done.push(`skip taskbar ${skip}`),
    show: note('show'),
    destroy: note('card goes'),
  })
}

/** The client on Windows, where most happens, with its start-up card. */
function setUp() {
  const { platform } = process
  Object.defineProperty(process, 'platform', { value: 'win32' })
  onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }))
  const done: string[] = []
  const main = createFakeWindow(done)
  const keeper = createMainWindowKeeper({
    createWindow: (_url: string, { show }: { show: boolean }) => {
      done.push(`created, shown ${show}`)
      return main
    },
    mainWindow: createMainWindowSlot(),
    visibility: createVisibilityWish(true),
    isQuitting: () => false,
    restoreDeferredMaximize: () => done.push('maximize'),
    scheduleStartupTask() {},
    loopMonitor: { setStage() {}, snapshot: () => ({}) },
    whitescreenProbe: { onWindowCreated: () => false, onFinishLoad() {} },
    coreReadyReloader: { onWindowLoaded() {} },
    timeline: { mark() {}, setContext() {}, markUsable() {} },
    statistic: { report() {} },
    sls: { log() {} },
  } as unknown as MainWindowKeeperOptions)
  keeper.setStartupCard(createFakeWindow(done) as never)
  return { keeper, main, done }
}

function openBehindCard() {
  const { keeper, main, done } = setUp()
  keeper.setFirstPage('https://work.example/')
  keeper.open()
  return { main, done }
}

test('a window that was asked for before its page was chosen opens with that page', () => {
  for (const isAwaited of [false, true]) {
    const { keeper, done } = setUp()
    if (isAwaited) keeper.open()
    keeper.setFirstPage('https://work.example/')
    expect(done).toEqual(isAwaited ? ['created, shown false'] : [])
  }
})

test('the window behind the start-up card comes complete and once: with its taskbar button, then its size, then itself', () => {
  const { main, done } = openBehindCard()
  main.emit('ready-to-show')
  main.webContents.emit('did-finish-load')
  expect(done).toEqual([
    'created, shown false',
    'skip taskbar false',
    'maximize',
    'show',
    'card goes',
  ])
})

test('a window that was sent to the tray stays there when its page has loaded, and the card goes all the same', () => {
  const { main, done } = openBehindCard()
  main.emit('close', { preventDefault() {} })
  done.length = 0
  main.webContents.emit('did-finish-load')
  expect(done).toEqual(['card goes'])
})
