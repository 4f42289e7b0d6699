/*
 * Sends command names to the command table and checks the answer, the window method that was
 * called and the drag state. The fake window's methods write their names into a list, which also
 * shows when a command did nothing. Moves run through the real drag code, for which the window has
 * emitters and bounds.
 */
import { EventEmitter } from 'node:events'
import type { BrowserWindow } from 'electron'
import { expect, test } from 'vitest'
import { createWindowCommands } from './window-commands'

// Success and effect are separate: the maximized query answers false because this window is not
// maximized, while a move with an action other than down or up does nothing and still succeeds.
// The constructor row needs the lookup of own properties, since a plain object inherits that name.
test.each([
  ['window_minimize', 'minimize', true],
  ['window_maximize', 'maximize', true],
  ['window_restore', 'unmaximize', true],
  ['window_close', 'close', true],
  ['window_is_maximized', '', false],
  ['window_move', '', true],
  ['window_explode', '', false],
  ['constructor', '', false],
])('%s does "%s" and answers %s', (cmd, effect, succ) => {
  const { commands, window, done } = createScene()
  expect(commands.applyWindowCommand(window, cmd, 'sideways')).toEqual({ succ })
  expect(done.join()).toBe(effect)
  expect(commands.isDragging(window)).toBe(false)
})

test('a page learns that its window is maximized', () => {
  const { commands, window } = createScene({ isMaximized: true })
  expect(commands.applyWindowCommand(window, 'window_is_maximized')).toEqual({ succ: true })
})

test('a drag lasts from the press to the release', () => {
  const { commands, window } = createScene()
  const move = (action: string) => commands.applyWindowCommand(window, 'window_move', action)
  // The first release comes without a press and must succeed too.
  for (const action of ['up', 'down', 'up']) {
    expect(move(action)).toEqual({ succ: true })
    expect(commands.isDragging(window)).toBe(action === 'down')
  }
})

test('without a living window nothing is done', () => {
  const { commands, window, done } = createScene({ isDestroyed: true })
  for (const gone of [null, undefined, window]) {
    expect(commands.applyWindowCommand(gone, 'window_close')).toEqual({ succ: false })
    expect(commands.isDragging(gone)).toBe(false)
  }
  expect(done).toEqual([])
})

function createScene({ isMaximized = false, isDestroyed = false } = {}) {
  const done: string[] = []
  const act = (name: string) => () => void done.push(name)
  const window = Object.assign(new EventEmitter(), {
    webContents: new EventEmitter(),
    isDestroyed: () => isDestroyed,
    isMaximized: () => isMaximized,
    getBounds: () => ({ x: 0, y: 0, width: 900, height: 700 }),
    minimize: act('minimize'),
    maximize: act('maximize'),
    unmaximize: act('unmaximize'),
    close: act('close'),
  }) as unknown as BrowserWindow
  // The cursor never moves, so a started drag writes no bounds and the window can do without
  // setBounds.
  const screen = { getCursorScreenPoint: () => ({ x: 10, y: 10 }) }
  return { commands: createWindowCommands({ screen }), window, done }
}
