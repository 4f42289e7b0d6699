/** Each case is what the user does, in order: "+key" down, "-key" up, a number waits that many milliseconds. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { HidEvent, KeyState } from './mac-hid'
import { createMacFnShortcut, createMacModifierShortcut } from './mac-holds'
import { createWindowsAltShortcut } from './windows-alt'

// Holds and queued events run on timers, so the cases move a fake clock instead of really waiting.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * A step that isn't a number, such as "+left", goes to `act` as its sign and its name. The clock
 * then moves by 0 ms, which still runs work that is due at once, so an event queued with
 * setImmediate arrives before the next step. A step like "250" only moves the clock, and a lone
 * "*" acts with an empty name.
 */
function play(steps: string, act: (sign: string, key: string) => void) {
  for (const step of steps.split(' ')) {
    if (!Number(step)) act(step[0]!, step.slice(1))
    vi.advanceTimersByTime(Number(step) || 0)
  }
}

function watchLeftAlt() {
  const VIRTUAL_KEYS: Record<string, number> = { left: 0xa4, right: 0xa5, tab: 9, mouse: 1 }
  const down = new Set<number>()
  const seen: string[] = []
  const alt = createWindowsAltShortcut({
    isKeyDown: key => down.has(key),
    onKey: event => seen.push(event),
  })
  alt.register('AltLeft', () => seen.push('press'))
  function act(sign: string, name: string) {
    const key = VIRTUAL_KEYS[name]!
    // The set changes before `handle` runs, so `isKeyDown` already answers with the new state. A
    // mouse button never reaches `handle`.
    down[sign === '+' ? 'add' : 'delete'](key)
    if (name === 'mouse') return void alt.isDown('AltLeft') // as the watchdog of a recording asks
    // Both Alt keys arrive as 0x12, and the second argument tells them apart: 1 for going up, plus
    // 2 for the right side, so "-right" passes 3.
    alt.handle(name === 'tab' ? key : 0x12, Number(sign === '-') | (name === 'right' ? 2 : 0))
  }
  return { alt, act, seen }
}

// The times lie on both sides of the limits: 299 ms alone gives nothing, 300 ms gives a press. A
// repeated "+left" doesn't restart the wait, as 200 + 100 ms still ends in a press. A mouse button
// cancels at 900 ms, but no longer at 1400 ms.
test.each([
  ['+left 299 -left 500', ''],
  ['+left 200 +left 100 +left 500 -left', 'press release'],
  ['+left 100 +tab -tab 500 -left', ''],
  ['+left 300 +tab +tab -tab -left', 'press cancel release'],
  ['+tab +left -tab 500 -left', ''],
  ['+right 500 +left 500 -left -right', ''],
  ['+mouse +left 500 -left -mouse', ''],
  ['+left 200 +mouse 300 -mouse -left', ''],
  ['+left 900 +mouse 50 -mouse -left', 'press cancel release'],
  ['+left 1400 +mouse 50 -mouse -left', 'press release'],
])('Alt on Windows: %s gives "%s"', (steps, expected) => {
  const { act, seen } = watchLeftAlt()
  play(steps, act)
  expect(seen.join(' ')).toBe(expected)
})

test('Alt on Windows stays down until the cancellation of a chord has arrived', () => {
  const { alt, act, seen } = watchLeftAlt()
  play('+left 300', act)
  // These two steps bypass `play`, which would run due timers after each key, so that the state
  // can be checked while the events still wait.
  act('+', 'tab')
  act('-', 'left')
  expect([alt.isDown('AltLeft'), seen]).toEqual([true, ['press']])
  vi.runAllTimers()
  expect([alt.isDown('AltLeft'), seen]).toEqual([false, ['press', 'cancel', 'release']])
})

/** Also: "*key" plugs in another keyboard with that key down, "/" unplugs the last one, "!" is an error of IOKit. */
test.each([
  ['Fn', '+Fn -Fn', 'press release Fn'],
  ['Fn', '+Fn +arrow -arrow -Fn +Fn', 'press release press'],
  ['Fn', '*Fn +arrow -arrow -Fn +Fn', 'press'],
  ['Fn', '* +Fn /', 'press interrupted'],
  ['Fn', '+Fn ! -Fn +Fn', 'press interrupted'],
  ['Alt', '+Alt 249', ''],
  ['Alt', '+Alt 250 +Alt -Alt', 'press release'],
  ['Alt', '+Alt 100 -Alt 500', 'press release'],
  ['Alt', '+Alt 100 +c -c 500 -Alt', ''],
  ['Alt', '+Alt 300 +c -c -Alt +Alt 300', 'press chord press'],
  ['Alt', '+Shift 300 -Shift', ''],
  ['Alt', '*Alt 300 -Alt', ''],
  ['Alt', '* +Alt 300 /', 'press interrupted'],
  ['capture', '+Shift 300 -Shift +Fn -Fn', 'Shift Fn'],
  ['capture', '+Shift +c -c -Shift', ''],
])('%s on macOS: %s gives "%s"', (shortcut, steps, expected) => {
  // A capital letter marks Fn or a modifier. "c" and "arrow" are ordinary keys and get no shortcut
  // name.
  const stateOf = (key: string, down: boolean): KeyState => ({
    key,
    down,
    fn: key === 'Fn',
    shortcut: /^[A-Z]/.test(key) ? key : undefined,
  })
  // An empty `held` matches no key, so all three are up when the keyboard appears.
  const keyboard = (id: number, held = '') => ({
    type: 'device' as const,
    id: String(id),
    values: ['Fn', 'Alt', 'Shift'].map(key => stateOf(key, key === held)),
  })
  let emit = (_event: HidEvent) => {}
  // The id of the newest keyboard, which receives the key steps. "*" raises it from 0 to 1, and
  // "/" removes keyboard 1 and returns to 0.
  let last = 0
  const seen: string[] = []
  const hold = (shortcut === 'Fn' ? createMacFnShortcut : createMacModifierShortcut)({
    api: {
      permissionGranted: () => true,
      requestPermission: () => true,
      open(listener) {
        emit = listener
        return [keyboard(0)]
      },
      close() {},
    },
    shortcut,
    capture: shortcut === 'capture',
    onRelease: () => seen.push('release'),
    onChord: () => seen.push('chord'),
    onInterrupted: () => seen.push('interrupted'),
    onTap: key => seen.push(key),
  })
  expect(hold.register(() => seen.push('press'))).toBe(true)

  play(steps, (sign, key) => {
    if (sign === '*') emit(keyboard(++last, key))
    else if (sign === '/') emit({ type: 'removed', id: String(last--) })
    else if (sign === '!') emit({ type: 'error' })
    else emit({ type: 'value', id: String(last), value: stateOf(key, sign === '+') })
  })
  expect(seen.join(' ')).toBe(expected)
})
