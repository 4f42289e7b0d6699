import type { ReactNode } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { Stage } from './host.ts'
import { curves, ramp, Sequence, Series, SeriesItem, useFrame } from './index.ts'

const size = { width: 1, height: 1, fps: 30, frames: 20 }

const Now = ({ as = '' }) => `${as}${useFrame()}`

/** What is drawn at each frame of the film. */
function play(content: ReactNode): string {
  const playback = { mode: 'export', playing: false } as const
  return Array.from(
    { length: size.frames },
    (_, frame) =>
      renderToStaticMarkup(
        <Stage size={size} frame={frame} playback={playback}>
          {content}
        </Stage>,
      ) || '-',
  ).join(' ')
}

test.each<[string, ReactNode, string]>([
  [
    'starts add up, and no sequence outlasts the one around it',
    <Sequence key="" start={2} frames={6}>
      <Sequence start={3} frames={10}>
        <Now />
      </Sequence>
    </Sequence>,
    '- - - - - 0 1 2 - - - - - - - - - - - -',
  ],
  [
    'a start below 0 skips the beginning',
    <Sequence key="" start={-3} frames={5}>
      <Now />
    </Sequence>,
    '3 4 - - - - - - - - - - - - - - - - - -',
  ],
  [
    'a series plays one after the other, with gaps and overlaps',
    <Series key="">
      <SeriesItem frames={4}>
        <Now as="a" />
      </SeriesItem>
      {[
        <SeriesItem key="b" frames={4} gap={2}>
          <Now as="b" />
        </SeriesItem>,
        false,
      ]}
      <SeriesItem frames={20} gap={-1}>
        <Now as="c" />
      </SeriesItem>
    </Series>,
    'a0 a1 a2 a3 - - b0 b1 b2 b3c0 c1 c2 c3 c4 c5 c6 c7 c8 c9 c10',
  ],
])('%s', (_name, content, drawn) => {
  expect(play(content)).toBe(drawn)
})

test('a ramp runs through its points and holds its ends unless told to go on', () => {
  const at = (frame: number, options = {}) => ramp(frame, [0, 10, 20], [0, 1, 5], options)
  expect([-5, 0, 5, 10, 15, 20, 99].map(frame => at(frame))).toEqual([0, 0, 0.5, 1, 3, 5, 5])
  expect(at(30, { after: 'extend' })).toBe(9)
  expect(at(-10, { before: 'extend' })).toBe(-1)
  expect(at(5, { curve: curves.in })).toBe(0.125)
  expect(() => ramp(0, [0, 0], [1, 2])).toThrow('must grow')
})
