import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { BrowserWindow } from 'electron'
import { expect, onTestFinished, test, vi } from 'vitest'
import { normalizeShortcut } from './accelerator'
import { createUserShortcut, type UserShortcutOptions } from './user-shortcut'

function setUp({ stored, ...options }: Partial<UserShortcutOptions> & { stored?: string } = {}) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'shortcut-'))
  // Runs after a failed test too, so fake timers and the folder don't leak into the next one.
  onTestFinished(() => {
    vi.useRealTimers()
    fs.rmSync(folder, { recursive: true })
  })
  const filePath = path.join(folder, 'entry-shortcut.json')
  if (stored) fs.writeFileSync(filePath, stored)
  const held = new Set<string>()
  const globalShortcut = {
    // A combination already in the set is refused. `add` returns the set itself, so `!!` turns a
    // success into true.
    register: (keys: string) => !held.has(keys) && !!held.add(keys),
    unregister: (keys: string) => void held.delete(keys),
  }
  const onUnavailable = vi.fn()
  const shortcut = createUserShortcut({
    platform: 'win32',
    filePath,
    globalShortcut,
    onTrigger() {},
    onUnavailable,
    ...options,
  })
  // Real emitters let a test fire `blur` or a crash by hand, and the two methods satisfy the focus
  // check that a capture begins with.
  const owner = Object.assign(new EventEmitter(), {
    webContents: new EventEmitter(),
    isDestroyed: () => false,
    isFocused: () => true,
  }) as unknown as BrowserWindow
  return { shortcut, held, filePath, onUnavailable, owner }
}

test.each([
  ['Shift+Control+K', 'Control+Shift+K'],
  ['Meta+Space', 'Super+Space'],
  ['Alt+F24', 'Alt+F24'],
  ...[
    'Control+k',
    'Control+F25',
    'K',
    'Control+Alt',
    'Meta+Super+K',
    'Cmd+K',
    'Alt',
    'AltLeft',
    'Fn',
    7,
  ].map(text => [text, null]),
])('%s reads as %s', (value, accelerator) => {
  expect(normalizeShortcut(value)).toBe(accelerator)
})

// An unknown version, a key that isn't allowed and JSON that is cut off all fall back to the
// default. `Fn` counts only with `allowFn`.
test.each([
  ['{"version":1,"shortcut":"Shift+Alt+J"}', {}, 'Alt+Shift+J'],
  ['{"version":2,"shortcut":"Alt+J"}', {}, 'Alt+Space'],
  ['{"version":1,"shortcut":"Fn"}', {}, 'Alt+Space'],
  ['{"version":1,"shortcut":"Fn"}', { allowFn: true }, 'Fn'],
  ['{"vers', { defaultShortcut: 'AltLeft', allowStandaloneAlt: true }, 'AltLeft'],
])('the file %s with %o starts as %s', (stored, options, shortcut) => {
  expect(setUp({ stored, ...options }).shortcut.start()).toEqual({
    supported: true,
    shortcut,
    registered: true,
  })
})

test('a shortcut that is taken, or that cannot be stored, leaves the old one in force', () => {
  const { shortcut, held, filePath } = setUp()
  expect(shortcut.set('Alt+J')).toMatchObject({ error: { code: 'NOT_READY' } })
  shortcut.start()
  held.add('Alt+T')
  expect(shortcut.set('Alt+T')).toMatchObject({ error: { code: 'SHORTCUT_UNAVAILABLE' } })
  // A folder in the file's place makes the write fail. By then Alt+J has been registered, so it
  // must be given back, which the last check on `held` confirms.
  fs.mkdirSync(filePath)
  expect(shortcut.set('Alt+J')).toMatchObject({
    shortcut: 'Alt+Space',
    registered: true,
    error: { code: 'SHORTCUT_WRITE_FAILED' },
  })
  expect([...held]).toEqual(['Alt+Space', 'Alt+T'])
})

test('a shortcut that another program held, or that was lost, is registered again', () => {
  let isLive = true
  const { shortcut, held, onUnavailable } = setUp({ isRegistered: () => isLive })
  held.add('Alt+Space')
  expect(shortcut.start().registered).toBe(false)
  held.clear()
  expect(shortcut.set('Alt+Space').registered).toBe(true)
  isLive = false
  // The refresh registers the keys again, but `isRegistered` still answers false, so the state
  // does too. `onUnavailable` has one call, from the failed start, because this second
  // registration was accepted.
  expect(shortcut.refresh().registered).toBe(false)
  expect(onUnavailable.mock.calls).toEqual([['Alt+Space']])
  shortcut.dispose()
  expect(held.size).toBe(0)
})

test.each<[string, (setup: ReturnType<typeof setUp>) => unknown]>([
  ['its page ends it', ({ shortcut, owner }) => shortcut.endCapture(owner, 'one')],
  ['30 s have passed', () => vi.advanceTimersByTime(30_000)],
  ['its window loses the focus', ({ owner }) => owner.emit('blur')],
  [
    'its page navigates',
    ({ owner }) => owner.webContents.emit('did-start-navigation', { isMainFrame: true }),
  ],
  ['its page crashes', ({ owner }) => owner.webContents.emit('render-process-gone')],
])('a capture suspends the shortcut until %s', (_name, end) => {
  // Must precede `beginCapture`, whose timeout would otherwise run on the real clock.
  vi.useFakeTimers()
  const stopNativeCapture = vi.fn()
  const setup = setUp({ captureShortcut: () => stopNativeCapture })
  const { shortcut, held, owner } = setup
  shortcut.start()
  expect(shortcut.beginCapture(owner, 'no token')).toMatchObject({
    error: { code: 'INVALID_ARGUMENT' },
  })
  expect(shortcut.beginCapture(owner, 'one', () => {})).toMatchObject({
    succ: true,
    registered: false,
  })
  expect(shortcut.beginCapture(owner, 'two')).toMatchObject({ error: { code: 'CAPTURE_BUSY' } })
  // The wrong token ends nothing, so the shortcut is still suspended on the next line.
  shortcut.endCapture(owner, 'two')
  expect(held.size).toBe(0)
  end(setup)
  expect([...held]).toEqual(['Alt+Space'])
  expect(stopNativeCapture).toHaveBeenCalledOnce()
})
