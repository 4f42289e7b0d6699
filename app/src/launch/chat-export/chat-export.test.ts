/*
 * Builds archives in memory and runs them through the renaming of the chat text and through the
 * preview. `renamed` does the in-memory and the on-disk rename on the same bytes and demands one
 * result, so the tests that call it cover both. Archives that are refused must come back byte for
 * byte and keep their own name. One test uses the system's zip tools instead of the fixture.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { buildZip, type ZipMember } from '../../lib/zip.fixture'
import { normalizeWechatZipChatFilename } from './chat-entry-name'
import { inspectWechatZip } from './inspect'
import { normalizeWechatZipChatFilenameOnDisk } from './rename-on-disk'

const CHAT = '聊天记录.txt'
/**
 * Matches the generic names that the preview may replace, so getting it back means that no name
 * was chosen.
 */
const GENERIC = '微信分享.zip'
/**
 * Mixes line ends, a tab and trailing blanks. The leading mark has to be dropped in decoding, or
 * the first `·` would not start a line. `·b` has no date below it and so stays in the first
 * message.
 */
const TWO_MESSAGES =
  '\ufeff·张三 \r\n2025年1月2日 9:05\r\n[图片] a\r\n·b\r\n\r\n·李四\n2025年1月2日\t10:05:09 \n[音频]\n'
/**
 * Without the tool `spawnSync` doesn't throw: the status is null and the test is skipped.
 */
const hasZipTool = spawnSync('zip', ['-v']).status === 0

const exportOf = (content: string | Buffer, files: string[] = [], chat: Partial<ZipMember> = {}) =>
  buildZip([{ name: CHAT, content, ...chat }, ...files.map(name => ({ name }))])
/**
 * Latin-1 maps each byte to one character and back, so binary data can be searched as text. A
 * replacement must have the same length, or the offsets in the archive no longer hold.
 */
const replaced = (bytes: Buffer, from: string, to: Buffer) =>
  Buffer.from(bytes.toString('latin1').replaceAll(from, to.toString('latin1')), 'latin1')

/** Returns the bytes after the rename, which must be the same in memory and on disk. */
function renamed(original: Buffer) {
  const file = path.join(scratchFolder(), 'a.zip')
  fs.writeFileSync(file, original)
  // The rename in memory writes into its argument, so it gets a copy and the original stays for
  // comparison.
  const bytes = Buffer.from(original)
  const outcomes = [
    normalizeWechatZipChatFilename(bytes),
    normalizeWechatZipChatFilenameOnDisk(file),
  ]
  // Both must report true exactly when bytes changed.
  expect(outcomes).toEqual(Array(2).fill(!bytes.equals(original)))
  expect(fs.readFileSync(file)).toEqual(bytes)
  return bytes
}

test.runIf(hasZipTool)(
  'an export of an ordinary tool is read, and stays sound (needs zip)',
  async () => {
    const cwd = scratchFolder()
    fs.mkdirSync(path.join(cwd, 'images'))
    for (const name of [CHAT, 'images/图.png', 'images/.DS_Store'])
      fs.writeFileSync(path.join(cwd, name), TWO_MESSAGES + ' '.repeat(200))
    // `-r` also adds an entry for the folder, and `-z` takes an archive comment from the input, so
    // the end record has to be searched for before the comment.
    execFileSync('zip', ['-rz', 'a.zip', CHAT, 'images'], { cwd, input: 'a comment' })
    const bytes = renamed(fs.readFileSync(path.join(cwd, 'a.zip')))
    fs.writeFileSync(path.join(cwd, 'a.zip'), bytes)
    expect(execFileSync('unzip', ['-t', 'a.zip'], { cwd }).toString()).toMatch(
      /chat_history.txt +OK/,
    )

    const messages = [
      { sender: '张三', timestamp: '2025年1月2日 9:05', text: '[图片] a\r\n·b', kind: 'image' },
      { sender: '李四', timestamp: '2025年1月2日\t10:05:09', text: '[音频]', kind: 'audio' },
    ]
    // The name matches in capitals and with a counter. The folder and `.DS_Store` are not listed,
    // and the image loses its path.
    expect(await inspectWechatZip(bytes, 'ZIP ARCHIVE (2).zip')).toEqual({
      name: '聊天记录（2条消息）.zip',
      wechatForwardedContent: { version: 1, messages, files: ['图.png'] },
    })
  },
)

test('a chat text named in GBK is renamed, and no other byte changes', () => {
  const expected = exportOf('·a', ['b.png'], { name: 'chat_log.txt' })
  // Four GBK characters take 8 bytes, as many as `chat_log`.
  const inGbk = replaced(expected, 'chat_log', Buffer.from('c1c4ccecbcc7c2bc', 'hex'))
  expect(renamed(inGbk)).toEqual(expected)
})

// The chat and 128 others make 129 entries, one over the limit. A byte after the end breaks the
// comment length, and one before the start shifts the directory from its recorded position. Byte
// 30 is the first of the name in the local header, which then differs from the directory.
test.each<[string, Buffer]>([
  ['two chat texts', exportOf('·a', [CHAT])],
  ['the new name already', exportOf('·a', ['chat_history.txt'])],
  ['129 entries', exportOf('·a', [...Array(128).keys()].map(String))],
  ['bytes after its end', Buffer.concat([exportOf('·a'), Buffer.of(0)])],
  ['bytes before its start', Buffer.concat([Buffer.of(0), exportOf('·a')])],
  ['another name in the local header', exportOf('·a').fill('x', 30, 31)],
  ['a damaged directory', replaced(exportOf('·a', ['b']), 'PK\x01\x02', Buffer.from('PK..'))],
  ['too few bytes', Buffer.from('PK')],
])('an archive with %s is neither changed nor previewed', async (_, bytes) => {
  expect(renamed(bytes)).toEqual(bytes)
  expect(await inspectWechatZip(bytes, GENERIC)).toEqual({ name: GENERIC })
})

test('after a short write the old name is back', () => {
  const file = path.join(scratchFolder(), 'a.zip')
  fs.writeFileSync(file, exportOf('·a'))
  const { writeSync } = fs
  // The first write is real; the second claims 1 of 16 bytes and writes nothing. Later calls reach
  // the real function again, so both places can be restored.
  const write = vi.spyOn(fs, 'writeSync').mockImplementationOnce(writeSync).mockReturnValueOnce(1)
  onTestFinished(() => write.mockRestore())
  expect(() => normalizeWechatZipChatFilenameOnDisk(file)).toThrow('ZIP_FILENAME_WRITE_FAILED')
  expect(fs.readFileSync(file)).toEqual(exportOf('·a'))
})

// A title gets 160 bytes, so 53 characters of 3 bytes fit (159) and a 54th doesn't. A title on two
// lines makes the message no link. In the case with `· c`, only `·a` and `·d` count: `·b` follows
// no blank line, and `· c` has a space after its dot.
test.each([
  ['公众号文章－标题 一.zip', '·[链接] ..标题:一 \nhttps://articles.chat.test/s/abc'],
  ['网页链接－题.zip', '·[链接]题https://articles.chat.test/search?to=http://a'],
  ['网页链接.zip', '·[链接]https://other.test/s'],
  [`网页链接－${'字'.repeat(53)}.zip`, `·[链接]${'字'.repeat(99)} http://a.test`],
  ['聊天消息.zip', '·[链接]两\n行 https://a.test'],
  ['视频－片.v2.zip', '·[视频]', 'clips\\片.v2.MP4', '__MACOSX/._片', 'clips/'],
  ['文档.zip', '·[文件]', '. ..pdf'],
  ['文件－notes.zip', '·[文件]', 'notes'],
  ['聊天消息.zip', '·a', 'one.png', 'two.png'],
  ['聊天记录（2条消息）.zip', '·a\n·b\n\n· c\n \t\n·d'],
  ['聊天记录（512条消息）.zip', '·a\n\n'.repeat(512)],
])('export %$ is named %s', async (name, text, ...files) => {
  expect((await inspectWechatZip(exportOf(text, files), GENERIC)).name).toBe(name)
})

test('a dated export keeps its name and gets the preview; any other name gets none', async () => {
  // `·` takes two bytes in UTF-8, so 65,535 characters make 65,536 bytes, exactly the limit.
  const bytes = exportOf('·a'.padEnd(65_535), [], { method: 0 })
  const messages = [{ sender: '', timestamp: '', text: 'a', kind: 'text' }]
  const name = '聊天记录_20250102_群 (1).zip'
  expect(await inspectWechatZip(bytes, name)).toMatchObject({
    name,
    wechatForwardedContent: { messages },
  })
  // This name is turned down before the archive is read.
  expect(await inspectWechatZip(bytes, 'mine.zip')).toEqual({ name: 'mine.zip' })
})

// Each case fails at another step. The text declared as 3 bytes stops at the first chunk that
// doesn't fit, and the malformed address throws while the name is chosen; both errors end in the
// file's own name.
test.each<[string, Buffer]>([
  ['text before the first message', exportOf('x\n\n·a')],
  ['513 messages', exportOf('·a\n\n'.repeat(513))],
  ['one byte too many', exportOf('·a'.padEnd(65_536))],
  ['more text than it declares', exportOf('·a'.padEnd(9_000_000), [], { size: 3 })],
  ['a wrong checksum', exportOf('·a', [], { method: 0, crc32: 1 })],
  ['another compression', exportOf('·a', [], { method: 12 })],
  ['invalid UTF-8', exportOf(Buffer.of(0xc2, 0xb7, 0x61, 0xff))],
  ['a link that is none', exportOf('·[链接] https://[')],
])('a chat with %s keeps its own name', async (_, bytes) => {
  expect(await inspectWechatZip(bytes, GENERIC)).toEqual({ name: GENERIC })
})
