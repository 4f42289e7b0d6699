/*
 * Pins the exact log line for a window whose queries answer, throw or are absent, and for null.
 */
import { expect, test } from 'vitest'
import { describeWindowState } from './window-description'

test('describes a window in any condition', () => {
  // `isMinimized` is left out, so the optional call gives undefined and the line says `n/a`.
  const gone = {
    isVisible: () => true,
    isFocused() {
      throw new TypeError('Object has been destroyed')
    },
    isDestroyed: () => false,
  }
  expect(describeWindowState(gone)).toBe(
    'windowVisible=true windowFocused=err windowMinimized=n/a windowDestroyed=false',
  )
  expect(describeWindowState(null)).toBe(
    'windowVisible=null windowFocused=null windowMinimized=null windowDestroyed=null',
  )
})
