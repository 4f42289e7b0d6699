/*
 * Samples `cellAt` every 167 ms, just over one frame, so each of the eight samples lands in the
 * next step. `running` has no entry in `states` and shows the fallback to `idle`.
 */
import { expect, test } from 'vitest'
import type { PetAction } from '../records'
import { cellAt } from './sprite-frames'

const states = {
  idle: { row: 0, frames: 6 },
  waving: { row: 4, frames: 4 },
  jumping: { row: 5, frames: 5 },
}

test.each<[PetAction, string]>([
  ['waving', '4:0 4:1 4:2 4:3 0:0 0:1 0:2 0:3'],
  ['jumping', '5:0 5:1 5:2 5:3 5:4 5:4 5:4 5:4'],
  ['running', '0:0 0:1 0:2 0:3 0:4 0:5 0:0 0:1'],
])('%s plays %s', (action, expected) => {
  const cells = Array.from({ length: 8 }, (_, step) => cellAt({ states }, action, step * 167))
  expect(cells.map(({ row, column }) => `${row}:${column}`).join(' ')).toBe(expected)
})
