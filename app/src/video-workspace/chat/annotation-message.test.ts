/*
 * Writes annotation messages and reads them back, to show that the two directions agree. The
 * samples hold what could upset the format: line breaks, indentation, text that looks like another
 * note, and collapsed white space. The last tests cover what is refused, both as notes and as
 * attached files.
 */
import { expect, test } from 'vitest'
import {
  formatMessage,
  type MessageItem,
  matchesAttachments,
  parseMessage,
  parseVisibleMessage,
} from './annotation-message'

/**
 * The line break in the scene name and the spaces around the label must vanish from the location.
 * Frame 75 at 30 a second is 2.5 seconds, hence 00:02.50.
 */
const item = (note: string, more: Partial<MessageItem> = {}): MessageItem => ({
  annotation: { note, frame: 75, fps: 30, sceneName: '开\n场', targetLabel: ' 标题 ' },
  ...more,
})
/**
 * The second note has a blank line, an indent of its own and a line that starts like a numbered
 * note; none of these may split or alter it.
 */
const ITEMS = [item('改成白色'), item('第一行\n\n   缩进\n2. 不是新的一条', { number: 7 })]

test('a message says again what was written', () => {
  const text = formatMessage(ITEMS)
  expect(text).toContain(
    '视频修改 · 2 条批注\n\n1. 改成白色\n   画面定位：00:02.50 · 开 场 · 标题\n\n7. ',
  )
  expect(parseMessage(text)).toEqual({
    notes: ITEMS.map(({ annotation, number = 1 }) => ({
      number,
      note: annotation.note,
      location: '00:02.50 · 开 场 · 标题',
    })),
    prefix: '',
    suffix: '',
  })
})

// Minutes aren't carried into hours: 6000 seconds come out as 100:00.
test.for([
  [0, 30, '00:00.00'],
  [90_000, 25, '60:00.00'],
  [6000, 1, '100:00.00'],
])('frame %d at %d a second', ([frame, fps, time]) => {
  const annotation = { note: 'x', frame: Number(frame), fps: Number(fps) }
  expect(parseMessage(formatMessage([{ annotation }]))?.notes[0]?.location).toBe(time)
})

test('a page that collapses line breaks still shows the notes, once', () => {
  const text = formatMessage(ITEMS)
  const source = `<hidden>\n${text}`
  // Without line breaks the header no longer matches, so the notes have to come from the source.
  const shown = text.replace(/\s+/g, ' ')
  expect(parseVisibleMessage(`好 ${shown} 谢谢`, source)).toMatchObject({
    notes: parseMessage(text)!.notes,
    prefix: '好',
    suffix: '谢谢',
  })
  // Shown twice, the notes are ambiguous and nothing is recognised.
  expect(parseVisibleMessage(`${shown} ${shown}`, source)).toBeUndefined()
  expect(parseVisibleMessage(`${text}\n${text}`, '')).toBeUndefined()
  expect(parseMessage('视频画面修改请求：一\n视频画面修改请求：二')?.notes).toHaveLength(2)
})

// No notes, one too many, a blank note, a number above the limit, and an explicit 2 that meets the
// second item's default number 2.
test.for([
  [[]],
  [Array.from({ length: 21 }, () => item('x'))],
  [[item(' ')]],
  [[item('x', { number: 100_001 })]],
  [[item('x', { number: 2 }), item('y')]],
])('refused: %j', ([items]) => {
  expect(() => formatMessage(items as MessageItem[])).toThrow(/^批注(数量|内容)无效/)
})

test('the files are those of the notes', () => {
  // Mixed case on purpose: the screenshot below is named in lower case and must still belong to
  // this id.
  const id = '0F8fad5b-d9cb-469f-a165-70867728950e'
  const context = { name: `画面批注-${id}.json` }
  const task = { name: '视频生成任务-a.json', type: 'application/json; charset=utf-8' }
  const matches = (...files: object[]) => matchesAttachments([{}], files)
  expect(matches(context, { name: `${id.toLowerCase()}.png` }, task)).toBe(true)
  // Two context files for a single note, differing only in case.
  expect(matches(context, { ...context, name: context.name.toUpperCase() })).toBe(false)
  expect(matches(context, task, task)).toBe(false)
  expect(matches(context, { ...task, type: 'text/plain' })).toBe(false)
  expect(matches(context, { name: 'other.pdf' })).toBe(false)
})
