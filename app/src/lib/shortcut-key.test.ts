/*
 * Checks which letter a key press without Alt counts as on various keyboards.
 */
import { expect, test } from 'vitest'
import { shortcutKey } from './shortcut-key.page'

// "ы" with code 83 becomes "s"; "š" is U+0161, below the limit U+024F, and stays.
test.each([
  ['English', 'S', 83, 's'],
  ['Russian', 'ы', 83, 's'],
  ['Greek', 'Σ', 83, 's'],
  ['Hebrew', 'ד', 83, 's'],
  ['Serbian, where Z and Y are exchanged', 'з', 90, 'z'],
  ['Czech, a letter that isn’t S', 'š', 51, 'š'],
  ['an input method', 'Process', 229, 'process'],
])('%s: "%s" with the code %i is "%s"', (_keyboard, key, keyCode, letter) => {
  expect(shortcutKey({ key, keyCode, altKey: false })).toBe(letter)
})
