/*
 * Checks how the launch arguments choose a window, and when an image handoff has a usable order.
 */
import { expect, test } from 'vitest'
import { parseClientLaunchIntent, parseImageHandoffOrder } from './window-intent'

// The last intent other than `file-attach` decides, so a later `image-edit` leaves no window even
// after `invoke_client_big`.
test.each([
  ['--launch-intent=invoke_client_big', 'big'],
  ['--launch-intent invoke_client_small --launch-intent file-attach', 'small'],
  ['--launch-intent invoke_client_big --launch-intent image-edit', undefined],
  ['--launch-intent --launch-intent=invoke_client_big', undefined],
  ['--launch-intent= --launch-intent', undefined],
])('%s asks for the window %s', (line, window) => {
  expect(parseClientLaunchIntent(line.split(' '))).toBe(window)
})

const SOURCE = '0A1B2C3D-0000-4000-8000-000000000001'

// `Number` reads `0x10` as 16 and an empty text as 0, which is below the lowest sequence of 1. The
// changed source has version 6, and only 1 to 5 are accepted.
test.each([
  [SOURCE, '0x10', 16],
  [SOURCE, '0', undefined],
  [SOURCE, '1.5', undefined],
  [SOURCE, '', undefined],
  [SOURCE.replace('-4', '-6'), '1', undefined],
])('the handoff of %s with sequence "%s" has the order %s', (source, text, sequence) => {
  const argv = ['--image-handoff-source', source, `--image-handoff-sequence=${text}`]
  expect(parseImageHandoffOrder(argv)?.sequence).toBe(sequence)
})
