import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { codedError } from '../../../lib/coded-error'
import { scratchFolder } from '../../../lib/scratch-folder.fixture'
import { textLabels } from './labels'
import { MAX_TEXT_BYTES, openTextFile } from './text-file'

const isWindows = process.platform === 'win32'

function writeFile(content: string | Buffer) {
  const file = path.join(scratchFolder(), 'notes.txt')
  fs.writeFileSync(file, content)
  return {
    file,
    read: () => fs.readFileSync(file, 'utf8'),
    neighbours: () => fs.readdirSync(path.dirname(file)).filter(name => name !== 'notes.txt'),
  }
}

test.each([
  ['a byte-order mark', '\uFEFFa\n', 'a\n', ['b\n'], '\uFEFFb\n'],
  ['a second mark, as text', '\uFEFF\uFEFFa', '\uFEFFa', ['\uFEFFb'], '\uFEFF\uFEFFb'],
  ['the lack of a mark', 'a', 'a', ['\uFEFFa', 'b'], 'b'],
  ['mixed line ends', 'a\r\nb\nc\rd', 'a\nb\nc\nd', ['A\nB\nC\nD'], 'A\r\nB\nC\rD'],
  ['the first line end for added lines', 'a\r\nb\n', 'a\nb\n', ['a\nb\nc\n'], 'a\r\nb\r\nc\r\n'],
  ['line ends through a single line', 'a\rb', 'a\nb', ['a', 'a\nc'], 'a\rc'],
  ['an empty line between a CR and an LF', 'a\rb\nc', 'a\nb\nc', ['a\n\nc'], 'a\r\rc'],
])('saving keeps %s', async (_name, content, text, drafts, saved) => {
  const { file, read } = writeFile(content)
  const session = openTextFile(file)
  expect(session.text()).toBe(text)
  for (const draft of drafts) await session.save(draft)
  expect(read()).toBe(saved)
})

test.each([
  ['encoding', Buffer.from([0xc4, 0xe3, 0xba, 0xc3])],
  ['encoding', Buffer.from('a\0b')],
  ['tooLarge', Buffer.alloc(MAX_TEXT_BYTES + 1, 'a')],
])('a file is refused with %s', (code, bytes) => {
  expect(() => openTextFile(writeFile(bytes).file)).toThrow(code)
})

test('a text that UTF-8 or the limit would change is not written', async () => {
  const { file, read } = writeFile(Buffer.alloc(MAX_TEXT_BYTES, 'a'))
  const session = openTextFile(file)
  for (const draft of ['a\0', 'a\r', '\uD800']) {
    await expect(session.save(draft)).rejects.toThrow('invalid')
  }
  await expect(session.save(`é${session.text().slice(1)}`)).rejects.toThrow('tooLarge')
  expect(read() === session.text()).toBe(true)
})

describe('a save that fails leaves the file, and no temporary one', () => {
  test.each([
    ['changed', 'conflict', (file: string) => fs.writeFileSync(file, 'new')],
    ['removed', 'ENOENT', (file: string) => fs.rmSync(file)],
    [
      'swapped for its equal',
      'conflict',
      (file: string) => {
        fs.copyFileSync(file, `${file}.copy`)
        fs.renameSync(`${file}.copy`, file)
      },
    ],
  ])('when the file is %s during the write', async (_name, code, meddle) => {
    const { file, read, neighbours } = writeFile('old')
    const onResult = vi.fn()
    const saving = openTextFile(file).save('mine', { onResult })
    meddle(file)
    await expect(saving).rejects.toMatchObject({ code })
    expect(fs.existsSync(file) && read()).not.toBe('mine')
    expect([neighbours(), onResult.mock.calls]).toEqual([[], [['fail']]])
  })

  test('when the view closes during the write', async () => {
    const { file, read, neighbours } = writeFile('old')
    const onResult = vi.fn()
    const isAlive = vi.fn(() => false).mockReturnValueOnce(true)
    const saving = openTextFile(file).save('mine', { isAlive, onResult })
    await expect(saving).rejects.toThrow('unavailable')
    expect([read(), neighbours(), onResult.mock.calls]).toEqual(['old', [], []])
  })

  test('when the disk is full; a later save succeeds', async () => {
    const { file, read, neighbours } = writeFile('old')
    const session = openTextFile(file)
    const { open } = fs.promises
    const writeToFullDisk = () => Promise.reject(codedError('ENOSPC'))
    const opening = vi
      .spyOn(fs.promises, 'open')
      .mockImplementationOnce(async (...input) =>
        Object.assign(await open(...input), { writeFile: writeToFullDisk }),
      )
    onTestFinished(() => opening.mockRestore())
    await expect(session.save('mine')).rejects.toThrow('ENOSPC')
    expect([read(), neighbours()]).toEqual(['old', []])
    await session.save('mine')
    expect(read()).toBe('mine')
  })

  test.skipIf(process.getuid?.() === 0)('when the file is read-only (not as root)', async () => {
    const { file, read } = writeFile('old')
    fs.chmodSync(file, 0o444)
    await expect(openTextFile(file).save('mine')).rejects.toThrow(/EACCES|EPERM/)
    expect(read()).toBe('old')
  })
})

test.skipIf(isWindows)('the mode is kept, and a link is never followed (needs POSIX)', async () => {
  const { file, read } = writeFile('old')
  fs.chmodSync(file, 0o766)
  const session = openTextFile(file)
  await session.save('mine')
  expect(fs.statSync(file).mode & 0o777).toBe(0o766)

  fs.renameSync(file, `${file}.moved`)
  fs.symlinkSync(`${file}.moved`, file)
  await expect(session.save('later')).rejects.toThrow('unavailable')
  expect(() => openTextFile(file)).toThrow('unavailable')
  expect(() => openTextFile(path.dirname(file))).toThrow('unavailable')
  expect(read()).toBe('mine')
})

test('labels follow the locale', () => {
  const locales = ['zh', 'zh-hk', 'zh-Hant-TW', 'pt-PT', 'de-AT', 'fr-FR']
  const labels = locales.map(locale => textLabels(locale).save)
  expect(labels).toEqual(['保存', '儲存', '儲存', 'Salvar', 'Speichern', 'Save'])
})
