import { EventEmitter } from 'node:events'
import { expect, test } from 'vitest'
import { createMainWindowKeeper, type MainWindowKeeperOptions } from './main-window'

/** Notes what is done to it, in order. */
function createFakeWindow(done: string[]) {
  const note = (name: string) => () => done.push(name)
  return Object.assign(new EventEmitter(), {
    webContents: Object.assign(new EventEmitter(), { getURL: () => '' }),
    isDestroyed: () => false,
    setSkipTaskbar: (skip: boolean) => done.push(`skip taskbar ${skip}`),
    show: note('show'),
    destroy: note('card goes'),
  })
}

test('the window behind the start-up card comes complete: with its taskbar button, then its size, then itself', () => {
  const { platform } = process
  Object.defineProperty(process, 'platform', { value: 'win32' })
  const done: string[] = []
  const main = createFakeWindow(done)
  const keeper = createMainWindowKeeper({
    createWindow: (_url: string, { show }: { show: boolean }) => {
      done.push(`created, shown ${show}`)
      return main
    },
    firstPage: () => ({}),
    isCleaningUp: () => false,
    restoreDeferredMaximize: () => done.push('maximize'),
    loopMonitor: { setStage() {} },
    whitescreenProbe: { onWindowCreated: () => false },
  } as unknown as MainWindowKeeperOptions)

  keeper.setStartupCard(createFakeWindow(done) as never)
  keeper.open()
  main.emit('ready-to-show')
  main.emit('ready-to-show')
  Object.defineProperty(process, 'platform', { value: platform })
  expect(done).toEqual([
    'created, shown false',
    'skip taskbar false',
    'maximize',
    'show',
    'card goes',
  ])
})
