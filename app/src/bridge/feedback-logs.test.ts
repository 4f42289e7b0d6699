import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder } from '../lib/scratch-folder.fixture'
import { collectFeedbackLogs, MAX_FEEDBACK_LOG_BYTES } from './feedback-logs'

/** A number stands for a file of that size. */
function day(files: { old?: string | number; current?: string | number }) {
  const logRoot = scratchFolder()
  const folder = path.join(logRoot, '2031', '02', '03')
  fs.mkdirSync(folder, { recursive: true })
  for (const [kind, content] of Object.entries(files)) {
    const name = kind === 'old' ? '2031-02-03.old.log' : '2031-02-03.log'
    fs.writeFileSync(
      path.join(folder, name),
      typeof content === 'string' ? content : Buffer.alloc(content),
    )
  }
  return {
    folder,
    collect: () => collectFeedbackLogs({ logRoot, now: new Date(2031, 1, 3, 0, 0, 1) }),
  }
}

test.each([
  [{ old: '早', current: 'late' }, '早late'],
  [{ old: 'early' }, 'early'],
])('%j is handed over as one file', async (files, text) => {
  expect(await day(files).collect()).toEqual({
    succ: true,
    fileName: '2031-02-03.log',
    mimeType: 'text/plain',
    size: Buffer.byteLength(text),
    dataBase64: Buffer.from(text).toString('base64'),
  })
})

test.each([
  [{}, { error: { code: 'LOG_NOT_FOUND' } }],
  [{ current: '' }, { error: { code: 'LOG_EMPTY' } }],
  [{ old: MAX_FEEDBACK_LOG_BYTES - 1, current: 1 }, { size: 22_020_096 }],
  [
    { old: MAX_FEEDBACK_LOG_BYTES, current: 1 },
    { error: { code: 'LOG_TOO_LARGE', maxBytes: 22_020_096 } },
  ],
])('%j gives %j', async (files, answer) => {
  expect(await day(files).collect()).toMatchObject(answer)
})

test.skipIf(process.platform === 'win32')('a link is no log (needs POSIX)', async () => {
  const { folder, collect } = day({})
  fs.symlinkSync(process.execPath, path.join(folder, '2031-02-03.log'))
  expect(await collect()).toMatchObject({ error: { code: 'LOG_NOT_FOUND' } })
})
