/*
 * Runs the text file session against real files in a scratch folder. Most tests write bytes, open
 * a session, save drafts and compare the file with what a careful edit would leave: the mark and
 * the separators of untouched lines stay. Others check the codes with which opening or saving is
 * refused, and that a refused draft leaves the file alone. The last one checks the editor's labels
 * and needs no file.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchFolder } from '../../../lib/scratch-folder.fixture'
import { textLabels } from './labels'
import { MAX_TEXT_BYTES, openTextFile } from './text-file'

function writeFile(content: string | Buffer) {
  const file = path.join(scratchFolder(), 'notes.txt')
  fs.writeFileSync(file, content)
  return {
    file,
    read: () => fs.readFileSync(file, 'utf8'),
  }
}

// Each row gives the file's content, the text the session shows, the drafts saved in turn and the
// final file. With "a\nb\r\nc\r\nd", CRLF occurs twice and LF once, so the added "x" gets a CRLF
// while "a" keeps its LF.
test.each([
  ['a byte-order mark', '\uFEFFa\n', 'a\n', ['b\n'], '\uFEFFb\n'],
  ['a second mark, as text', '\uFEFF\uFEFFa', '\uFEFFa', ['\uFEFFb'], '\uFEFF\uFEFFb'],
  ['the lack of a mark', 'a', 'a', ['\uFEFFa', 'b'], 'b'],
  ['mixed line ends', 'a\r\nb\nc\rd', 'a\nb\nc\nd', ['A\nB\nC\nD'], 'A\r\nB\nC\rD'],
  [
    'the line ends of a log',
    '9%\r 99%\nDone\n',
    '9%\n 99%\nDone\n',
    ['9%\n 99%\nDone\na\n'],
    '9%\r 99%\nDone\na\n',
  ],
  [
    'those between two new lines',
    'a\rb\r\n\n\r\nc',
    'a\nb\n\n\nc',
    ['x\na\nb\n\n\nc\nx'],
    'x\r\na\rb\r\n\n\r\nc\r\nx',
  ],
  ['those around a removed line', 'a\r\nb\nc\rd', 'a\nb\nc\nd', ['a\nc\nd'], 'a\r\nc\rd'],
  [
    'the usual line end, for added lines',
    'a\nb\r\nc\r\nd',
    'a\nb\nc\nd',
    ['a\nx\nb\nc\nd'],
    'a\nx\r\nb\r\nc\r\nd',
  ],
  ['line ends through a single line', 'a\rb', 'a\nb', ['a', 'a\nc'], 'a\rc'],
  ['an empty line between a CR and an LF', 'a\rb\nc', 'a\nb\nc', ['a\n\nc', 'a\n\nd'], 'a\r\r\nd'],
])('saving keeps %s', async (_name, content, text, drafts, saved) => {
  const { file, read } = writeFile(content)
  const session = await openTextFile(file)
  expect(session.text()).toBe(text)
  for (const draft of drafts) await session.save(draft)
  expect(read()).toBe(saved)
})

test('a file of millions of lines never holds up the client', async () => {
  // 3,300,000 times three bytes make 9.9 million, just under the limit of 10,485,760, with two
  // line ends in every three bytes.
  const content = '\r\n\n'.repeat(3_300_000)
  const { file, read } = writeFile(content)
  const began = process.threadCpuUsage()
  const session = await openTextFile(file)
  await session.save(`a${session.text()}`)
  // The usage is in microseconds, so the bound is one second of this thread's own computing.
  // Waiting for the disk does not count.
  expect(process.threadCpuUsage(began).user / 1000).toBeLessThan(1000)
  // Compared outside expect, so that a failure does not print millions of lines.
  expect(read() === `a${content}`).toBe(true)
})

// The first bytes are not valid UTF-8. The second row is valid but holds a NUL, and the third is
// one byte too long.
test.each([
  ['encoding', Buffer.from([0xc4, 0xe3, 0xba, 0xc3])],
  ['encoding', Buffer.from('a\0b')],
  ['tooLarge', Buffer.alloc(MAX_TEXT_BYTES + 1, 'a')],
])('a file is refused with %s', async (code, bytes) => {
  await expect(openTextFile(writeFile(bytes).file)).rejects.toThrow(code)
})

test('a text that UTF-8 or the limit would change is not written', async () => {
  const { file, read } = writeFile(Buffer.alloc(MAX_TEXT_BYTES, 'a'))
  const session = await openTextFile(file)
  // A lone surrogate has no UTF-8 form and would be written as a replacement character.
  for (const draft of ['a\0', 'a\r', '\uD800']) {
    await expect(session.save(draft)).rejects.toThrow('invalid')
  }
  // The draft has as many characters as the limit allows, but "é" takes two bytes, so only the
  // count of encoded bytes exceeds it.
  await expect(session.save(`é${session.text().slice(1)}`)).rejects.toThrow('tooLarge')
  expect(read() === session.text()).toBe(true)
})

test('what others have written is taken up only once it shows', async () => {
  const { file, read } = writeFile('old')
  const session = await openTextFile(file)
  fs.writeFileSync(file, 'theirs\r\n')
  // The change was not shown, so the session still stands on "old" and the save must conflict.
  await session.refresh(async () => false)
  await expect(session.save('mine')).rejects.toThrow('conflict')
  const show = vi.fn(async () => true)
  await session.refresh(show)
  // The change was accepted by the first call, so this one finds nothing and `show` has run once.
  await session.refresh(show)
  expect([show.mock.calls, session.text()]).toEqual([[['theirs\n']], 'theirs\n'])
  await session.save('theirs\nmine')
  expect(read()).toBe('theirs\r\nmine')
})

test('labels follow the locale', () => {
  // A lower-case region and a script subtag both lead to the traditional characters, and French
  // falls back to English.
  const locales = ['zh', 'zh-hk', 'zh-Hant-TW', 'pt-PT', 'de-AT', 'fr-FR']
  const labels = locales.map(locale => textLabels(locale).save)
  expect(labels).toEqual(['保存', '儲存', '儲存', 'Salvar', 'Speichern', 'Save'])
})
