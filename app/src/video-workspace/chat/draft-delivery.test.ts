/*
 * Checks the client's half of a delivery with a fake frame in place of the chat's page. The
 * frame's `executeJavaScript` never settles by default, so a delivery ends only through an event,
 * the time limit or an answer that a test supplies. The page script is replaced by the message as
 * JSON, which lets a test read back from the executed code what the page would get.
 */
import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { appendToFrame, appendVideoDraftToOwner, type DraftMessage } from './draft-delivery'

// Bundles exist only in a build.
vi.mock('../../lib/page-script', () => ({
  pageScript: (_file: string, message: object) => JSON.stringify(message),
}))

const REVISION = 'a'.repeat(64)
const UNCERTAIN = {
  send: '发送状态暂不确定，修改意见已保留；请核对原对话后重试',
  draft: '尚未确认回填成功，请检查原会话输入框后重试',
}

function openChat() {
  // The tests change `url` and `detached` on this object while a delivery is under way, to play a
  // chat that leaves or closes.
  const frame = {
    url: 'https://device.example/chat?sid=task&session=s',
    ...{ detached: false, processId: 1, routingId: 1, frameTreeNodeId: 1 },
    isDestroyed: () => false,
    executeJavaScript: vi.fn((_code: string, _userGesture: boolean) => new Promise(() => {})),
  }
  // A real emitter, so that a test can raise the navigation and crash events that end a delivery.
  const contents = Object.assign(new EventEmitter(), {
    mainFrame: { framesInSubtree: [frame] },
    isDestroyed: () => false,
  })
  const owner = { win: { isDestroyed: () => false }, frame, contents } as never
  return { frame, contents, owner }
}

// The last case moves the clock by 300,000 ms, the full limit of one delivery.
test.for<[string, (contents: EventEmitter) => void]>([
  ['goes to another address', contents => contents.emit('did-navigate', {}, 'https://x.example')],
  ['crashes', contents => contents.emit('render-process-gone')],
  ['hangs', () => vi.advanceTimersByTime(300_000)],
])('a chat that %s in the middle ends the delivery', async ([, end]) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    for (const mode of ['send', 'draft'] as const) {
      const { frame, contents } = openChat()
      const delivery = appendToFrame(
        { ...frame, frame, contents } as never,
        {
          mode,
        } as DraftMessage,
      )
      // The expectation is attached before the chat ends, so the rejection already has a handler
      // when it comes.
      const outcome = expect(delivery).rejects.toThrow(UNCERTAIN[mode])
      end(contents)
      await outcome
    }
  } finally {
    vi.useRealTimers()
  }
})

test('the notes and their files reach the page as one message, with the task for the agent', async () => {
  const { frame, owner } = openChat()
  // Answers one call only. A later one would hang, and the count at the end shows that no refused
  // message got as far as the page.
  frame.executeJavaScript.mockResolvedValueOnce({ value: { accepted: true } })
  const folder = scratchFolder()
  const [contextPath, imagePath] = ['note.json', 'note.png'].map(name => path.join(folder, name))
  // Each file contains its own name, which makes the decoded contents easy to compare below.
  for (const file of [contextPath!, imagePath!]) fs.writeFileSync(file, path.basename(file))
  const items = [{ contextPath, imagePath, annotation: { note: '改成白色', frame: 0, fps: 30 } }]
  const send = (change: object = {}) =>
    appendVideoDraftToOwner({
      ...{ owner, taskId: 'task', items: items as never, batchId: 'batch' },
      generation: { requestId: 'batch', revision: REVISION, instruction: '' },
      ...change,
    })
  expect(await send()).toEqual({ accepted: true })
  const [code, userGesture] = frame.executeJavaScript.mock.calls[0]!
  expect(userGesture).toBe(true)
  // The code is the promise wrapper around the JSON: cutting at the first brace and dropping the
  // last parenthesis leaves the message.
  const message: DraftMessage = JSON.parse(code.slice(code.indexOf('{')).replace(/\)$/, ''))
  expect(message).toMatchObject({ mode: 'send', deliveryId: 'batch' })
  expect(message.files.map(({ name, type }) => [name, type])).toEqual([
    ['note.json', 'application/json'],
    ['note.png', 'image/png'],
    ['视频生成任务-batch.json', 'application/json'],
  ])
  const texts = message.files.map(({ base64 }) => Buffer.from(base64, 'base64').toString())
  const task = { format: 'orvo-video-generation/1', requestId: 'batch', sessionId: 'task' }
  expect(texts.slice(0, 2)).toEqual(['note.json', 'note.png'])
  // The empty instruction is left out of the task, so only the revision is added here.
  expect(texts[2]).toBe(`${JSON.stringify({ ...task, revision: REVISION }, null, 2)}\n`)

  const note = (text: string) => [{ annotation: { note: text, frame: 0, fps: 30 } }]
  // Ten notes with two files each make 20, and the task file is the 21st, one too many. The long
  // note has 3,000 characters of three bytes, 9,000 in all, above the 8,192 allowed.
  const refusals: [object, string][] = [
    [{ taskId: 'other' }, '请返回视频工程所在对话后重试'],
    [{ generation: null }, '视频生成任务身份无效'],
    [{ generation: { requestId: '../x', revision: REVISION } }, '视频生成任务身份无效'],
    [{ items: Array(10).fill(items[0]) }, '一次最多提交 20 个批注附件，请分批提交'],
    [{ items: [{ ...items[0], imagePath: folder }] }, '视频批注附件无效或过大'],
    [{ items: note('字'.repeat(3000)) }, '批注文字过长，请分批提交'],
  ]
  for (const [change, text] of refusals) await expect(send(change)).rejects.toThrow(text)
  // The call has read the address before its first wait, so the change on the next line falls
  // between its two readings.
  const leaving = send()
  frame.url += '&other'
  await expect(leaving).rejects.toThrow('当前会话已切换')
  frame.detached = true
  await expect(send()).rejects.toThrow('当前会话已关闭')
  expect(frame.executeJavaScript).toHaveBeenCalledTimes(1)
})
