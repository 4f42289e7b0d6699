/*
 * Pins down which events a voice request accepts in which state, and where its card lands on a
 * display. The first table lays a row's state over a fresh request, applies one event, and checks
 * the return value and the fields. The second passes a row's arguments to `voiceBounds` and checks
 * the rectangle.
 */
import { expect, test } from 'vitest'
import { createVoiceRequest, transition, type VoiceEvent, voiceBounds } from './request'

const displayOf = (width: number, height: number, x = 0) => ({
  id: 1,
  workArea: { x, y: 0, width, height },
})
const SUBMITTED = { phase: 'sending', text: 'hi', submitted: true }

test.each<[object, VoiceEvent, object, object | false]>([
  [{ phase: 'finalizing' }, 'release', {}, false],
  [{ phase: 'finalizing' }, 'listening', {}, false],
  [{ phase: 'finalizing' }, 'text', { text: ' a' }, { phase: 'finalizing', text: ' a' }],
  [{}, 'text', { text: 'a'.repeat(32768) }, { phase: 'preparing' }],
  [{}, 'text', { text: 'a'.repeat(32769) }, false],
  [{}, 'text', { text: 7 }, false],
  [{}, 'final', { text: 'early' }, false],
  [{ phase: 'finalizing' }, 'final', { text: ' \n' }, { phase: 'empty', text: '' }],
  [{ phase: 'finalizing' }, 'final', { text: ' hi ' }, { phase: 'ready', text: 'hi' }],
  [{ phase: 'failed', text: 'hi', error: 'X' }, 'submit', {}, { ...SUBMITTED, error: null }],
  [{ phase: 'failed', text: ' ' }, 'submit', {}, false],
  [SUBMITTED, 'submit', {}, false],
  [SUBMITTED, 'cancel', {}, false],
  [SUBMITTED, 'error', {}, { phase: 'unknown', error: 'UNAVAILABLE' }],
  [{ ...SUBMITTED, phase: 'unknown' }, 'accepted', {}, { phase: 'sent', text: '' }],
  [{ phase: 'cancelled' }, 'error', {}, false],
  [{ phase: 'failed', text: 'hi' }, 'cancel', {}, { phase: 'cancelled', text: '' }],
])('case %#: %j takes %s', (state, event, payload, outcome) => {
  const request = Object.assign(createVoiceRequest('ann', displayOf(800, 600)), state)
  // The transition works in place, so the earlier state has to be copied first.
  const before = { ...request }
  expect(transition(request, event, payload)).toBe(!!outcome)
  // A row lists only the fields it is about; the revision must go from 0 to 1. After a refused
  // event every field must equal the copy, revision included.
  expect(request).toMatchObject(outcome ? { ...outcome, revision: 1 } : before)
})

// In the first row x is (1920 - 480) / 2 = 720 and y is 1040 - 192 - 16 = 832. In the last the
// width shrinks to 400, and y would be 200 - 192 - 16 = -8, so it is held at 0.
test.each<[Parameters<typeof voiceBounds>, number[]]>([
  [[displayOf(1920, 1040)], [720, 832, 480, 192]],
  [
    [displayOf(1920, 1040), false, 'empty'],
    [740, 880, 440, 144],
  ],
  [
    [displayOf(1920, 1040), false, 'failed', 100],
    [720, 924, 480, 100],
  ],
  [
    [displayOf(1920, 1040), true, 'ready', 100],
    [705, 344, 510, 680],
  ],
  [[displayOf(400, 200, -400)], [-400, 0, 400, 192]],
])('a card for %j', (given, [x, y, width, height]) => {
  expect(voiceBounds(...given)).toEqual({ x, y, width, height })
})
