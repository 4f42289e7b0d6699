/*
 * Checks when keys pressed on a page count as text gone astray, given how many keydowns the page
 * reports.
 */
import { EventEmitter } from 'node:events'
import type { WebContents } from 'electron'
import { expect, test } from 'vitest'
import { followMissedInput } from './missed-input'

// With ArrowDown and 5 pressed, one reported keydown leaves the 5 astray, and two leave nothing.
test.each([
  ['a word that is missing', ['5'], 0, true],
  ['a word at the old caret', ['ArrowDown', '5'], 1, true],
  ['a word in its place', ['ArrowDown', '5'], 2, false],
  ['only a way', ['ArrowDown', 'ArrowDown'], 1, false],
])('the user is told of %s', (_, keys, keydown, isTold) => {
  const page = new EventEmitter()
  const missed = followMissedInput(page as WebContents)
  for (const key of keys) page.emit('before-input-event', {}, { type: 'keyDown', key })
  expect(missed.isTextAstray({ keydown, pointerdown: 0 })).toBe(isTold)
})
