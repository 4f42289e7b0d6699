import { expect, it } from 'vitest'
import type { VideoProject } from './videoEdit'
import {
  confirmedVideoPauseFrame,
  parseVideoTextIndex,
  scanVideoTextFrames,
  selectedVideoTextContent,
  type VideoTextEntry,
  type VideoVisibleText,
} from './videoTextIndex'

const A = `n${'a'.repeat(24)}`
const project = {
  scenes: [
    { id: 'one', durationFrames: 30 },
    { id: 'two', durationFrames: 60 },
  ],
} as VideoProject
const target = { path: [0], tag: 'p', signature: 'p|||', label: '' }
const text = (text: string, more: object = {}) => ({
  ...{ target, kind: 'text' as const, text, label: '' },
  ...more,
})
const entry = (more: object = {}) =>
  text('字', { id: 'text-1', sceneId: 'two', frame: 30, ...more }) as VideoTextEntry
const instance = (key: string) => ({ path: [{ sourceId: A, key }] })

it('accepts entries inside their scene only', () => {
  expect(parseVideoTextIndex([entry({ instance: null, visibility: 1 })], project)).toEqual([
    entry(),
  ])
  const refused = [
    [entry(), entry()],
    [entry({ kind: 'shape' })],
    [entry({ frame: 29 })],
    [entry({ frame: 90 })],
    [entry({ sceneId: 'three' })],
    [entry({ id: 'text-' })],
    Array(10_001),
  ]
  for (const items of refused)
    expect(() => parseVideoTextIndex(items, project)).toThrow('视频文字清单无效')
  expect(() => parseVideoTextIndex([entry({ instance: {} })], project)).toThrow('视频实例标识无效')
})

it('finds each text of each object where it is seen best', async () => {
  const captions = ['甲', '乙']
  const updates: VideoTextEntry[][] = []
  await scanVideoTextFrames({
    duration: 90,
    cancelled: () => false,
    capture(frame) {
      const items: VideoVisibleText[] = [
        text('同', { elementId: 'title', visibility: 1 + (frame % 30) }),
        text('同', { sourceId: A, instance: instance('1'), visibility: 1 }),
        text('同', { sourceId: A, instance: instance('2'), visibility: 1 }),
      ].map(item => item as never)
      if (frame === 45 || frame === 46)
        items.push(text(captions[frame - 45]!, { visibility: 1 }) as never)
      return { sceneId: frame < 30 ? 'one' : 'two', items }
    },
    onUpdate: ({ items, complete }) => complete && updates.push(items),
  })
  expect(updates).toHaveLength(1)
  const entries = parseVideoTextIndex(updates[0], project)
  expect(entries.map(({ text, frame }) => `${text} ${frame}`)).toEqual([
    ...['同 29', '同 0', '同 0'],
    ...['同 59', '同 30', '同 30', '甲 45', '乙 46'],
  ])
})

it('lists a running number once, and what merely contains a number as often as it changes', async () => {
  let items: VideoTextEntry[] = []
  await scanVideoTextFrames({
    duration: 36_000,
    cancelled: () => false,
    capture: frame => ({
      sceneId: 'one',
      items: [
        text(`${(frame / 3).toFixed(1)}%`, { elementId: 'counter', visibility: 1 }) as never,
        text(`已售 ${frame} 杯`, { elementId: 'sold', visibility: 1 }) as never,
        text(`第${Math.floor(frame / 4500) + 1}章`, { elementId: 'part', visibility: 1 }) as never,
        ...(frame === 35_999 ? [text('完', { elementId: 'end', visibility: 1 }) as never] : []),
      ],
    }),
    onUpdate: update => {
      items = update.items
    },
  })
  const parts = Array.from({ length: 8 }, (_, index) => `第${index + 1}章`)
  const [counter, ...others] = items.map(({ text }) => text.replace(/^已售.*/, '已售')).sort()
  expect(counter).toMatch(/^[\d.]+%$/)
  expect(others).toEqual(['完', '已售', ...parts].sort())
})

it('stops silently when it is cancelled, and rejects with the failure of a frame', async () => {
  const updates: unknown[] = []
  let isCancelled = false
  const scan = (capture: () => never) =>
    scanVideoTextFrames({
      duration: 2,
      cancelled: () => isCancelled,
      capture,
      onUpdate: update => updates.push(update),
    })
  const fail = () => {
    throw new Error('文字索引画面尚未就绪，请重试')
  }
  await expect(scan(fail)).rejects.toThrow('文字索引画面尚未就绪，请重试')
  isCancelled = true
  await scan(fail)
  expect(updates).toEqual([])
})

it('finds the selected object by identity, and by words only among its own entries', () => {
  const caption = (id: string, words: string, frame: number, more: object = { elementId: 'c' }) =>
    entry({ id, text: words, frame, ...more })
  const entries = [
    caption('text-1', '你好世界', 31),
    caption('text-2', '再见', 40),
    caption('text-3', '列表', 30, { sourceId: A, instance: instance('1') }),
    caption('text-4', '列表', 30, { sourceId: A, instance: instance('2') }),
    caption('text-5', '无名', 30, {}),
  ]
  const cases: [selection: object, id: string | undefined][] = [
    [{ elementId: 'c', originalText: '再见', text: '你好世界' }, 'text-2'],
    [{ elementId: 'c', originalText: '改', text: '你好世界' }, 'text-1'],
    [{ elementId: 'c', originalText: '改', frame: 40 }, 'text-2'],
    [{ elementId: 'c', originalText: '你好' }, 'text-1'],
    [{ elementId: 'c', originalText: '' }, undefined],
    [{ sourceId: A, instance: instance('2'), text: '列表' }, 'text-4'],
    [{ sourceId: A, text: '列表' }, undefined],
    [{ text: '别的' }, 'text-5'],
    [{ text: '无名', target: { ...target, path: [1] } }, undefined],
    [{ elementId: 'c', originalText: '再见', sceneId: 'one' }, undefined],
  ]
  for (const [selection, id] of cases)
    expect(
      selectedVideoTextContent(entries, { sceneId: 'two', frame: 0, target, ...selection })?.id,
      JSON.stringify(selection),
    ).toBe(id)
})

it('takes the frame of the latest pause only', () => {
  const settled = { requestId: 'a', frame: 5 }
  expect(confirmedVideoPauseFrame(settled, 'a', undefined, 6)).toBe(5)
  expect(confirmedVideoPauseFrame(settled, 'b', undefined, 6)).toBeUndefined()
  expect(confirmedVideoPauseFrame({ frame: 5 }, undefined, undefined, 6)).toBeUndefined()
  expect(confirmedVideoPauseFrame(settled, 'a', 0, 6)).toBeUndefined()
  expect(confirmedVideoPauseFrame(settled, 'a', undefined, 5)).toBeUndefined()
})
