/*
 * Runs the bundled page script in a Playwright page against a small imitation of the chat.
 * `openChat` installs that imitation with `playChat`, and its `start` launches one delivery and
 * returns a reader for the answer. The tests then move the delivery on by hand: `finishUpload`
 * ends the uploads and `report` gives the send status. Both the script and the tests work on the
 * same window, so several starts in one test share the script's records, and `readState` shows
 * what the chat has seen.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { bundlePageScript, openChatPage } from './chat-page.fixture'
import type { DraftMessage } from './draft-delivery'

declare const chat: ReturnType<typeof playChat>

const FILE = { name: 'note.json', type: 'application/json', base64: btoa('{}') }
const MESSAGE: DraftMessage = {
  taskId: 'task',
  files: [FILE],
  query: '改成白色',
  deliveryId: 'batch',
  mode: 'send',
}
const script = bundlePageScript('deliver-draft.page.ts')

/** Runs in the page: the chat's own half. Uploads end, and a message is accepted, when the test says so. */
function playChat() {
  const app = document.querySelector('dizevozo-app') as never as ReturnType<typeof makeApp>
  const composer = document.querySelector('textarea')!
  Object.assign(app, makeApp())
  const chat = {
    drops: 0,
    sent: [] as { idempotencyKeyOverride: string }[],
    // The script builds this key from the address as session, two colons and sid, so the page must
    // be opened with session `s` and sid `task`.
    draft: () => app.chatDraftBySessionKey.get('s::task'),
    upload(uploadResult: object) {
      for (const attachment of chat.draft()!.attachments)
        Object.assign(attachment, { uploadResult, uploadState: undefined })
    },
    // Does nothing until `handleSendChat` puts the script's own status callback here.
    report: (_status: string) => {},
  }
  return Object.assign(window, {
    chat,
    desktopFilesDropCapabilities: {
      protocolVersion: 2,
      directPayload: true,
      optionalFilesForDirectAction: true,
    },
    // Taking `autoSend` out of the parameter runs the script's getter, so its checks happen at
    // this point and an error in them rejects the drop.
    async onDesktopFilesDrop(files: File[], { query, autoSend }: Record<string, unknown>) {
      if (autoSend !== false) throw new Error('sends by itself')
      chat.drops++
      const attachments = files.map((file, index) => ({
        id: `${index}`,
        file,
        uploadState: 'busy',
      }))
      app.chatDraftBySessionKey.set('s::task', { message: String(query), attachments })
      app.requestUpdate()
    },
  }).chat

  function makeApp() {
    return {
      chatDraftBySessionKey: new Map<string, { message: string; attachments: object[] }>(),
      // Copies the stored draft into the textarea, which lets a test see when the script has
      // emptied it.
      requestUpdate() {
        composer.value = chat.draft()?.message ?? ''
      },
      handleSendChat(_event: undefined, options: Record<string, never>) {
        chat.sent.push(options as never)
        chat.report = options.onDeliveryStatus!
        // Never settles, so that only `report` decides a send. A promise that resolved would end
        // the delivery as uncertain.
        return new Promise(() => {})
      },
    }
  }
}

async function openChat() {
  const page = await openChatPage(
    '<dizevozo-app><textarea id="chat-compose-textarea"></textarea></dizevozo-app>',
  )
  await page.evaluate(playChat)
  let count = 0
  /** Starts a delivery as the client does, and returns how to read its answer. */
  async function start(change: Partial<DraftMessage> = {}) {
    const name = `answer${count++}`
    const message = JSON.stringify({ ...MESSAGE, ...change })
    // The same wrapping as in the client: the script sees `scriptArgument` and `sendAnswer` as
    // parameters. The line breaks keep a comment at the end of the bundle from swallowing the
    // closing brace.
    const running = `new Promise(sendAnswer => (scriptArgument => {\n${await script}\n})(${message}))`
    // `void` keeps `evaluate` from waiting for the delivery, which can't end before the test has
    // acted.
    await page.evaluate(`void ${running}.then(answer => { window.${name} = answer })`)
    // Gives undefined as long as the delivery is running.
    return () => page.evaluate(`window.${name}`)
  }
  return { page, start, state: () => readState(page) }
}

const readState = (page: Page) =>
  page.evaluate(() => ({
    drops: chat.drops,
    keys: chat.sent.map(options => options.idempotencyKeyOverride),
    message: chat.draft()?.message,
    files: chat.draft()?.attachments.length,
  }))
/**
 * The script looks at the uploads every 100 ms, so moving the clock by that much lets it see the
 * new result.
 */
const finishUpload = async (page: Page, result: object = { url: '/x' }) => {
  await page.evaluate(result => chat.upload(result), result)
  await page.clock.runFor(100)
}
const report = (page: Page, status: string) => page.evaluate(status => chat.report(status), status)

test('a message is sent once, however often it is asked for', async () => {
  const { page, start, state } = await openChat()
  // The second start finds the first one pending and shares its promise, hence one drop.
  const answers = [await start(), await start()]
  expect(await state()).toMatchObject({ drops: 1, keys: [], message: MESSAGE.query, files: 1 })
  await finishUpload(page)
  await report(page, 'accepted')
  // This one comes after the end and is answered from the record, so no second key appears.
  answers.push(await start())
  const accepted = { value: { accepted: true, deliveryId: 'batch' } }
  for (const answer of answers) expect(await answer()).toEqual(accepted)
  expect(await state()).toEqual({ drops: 1, keys: ['batch'], message: '', files: 0 })
  const other = await start({ query: '改成黑色' })
  expect(await other()).toEqual({ error: '视频批注批次不匹配，请重新提交' })
})

test.for<[string, string]>([
  ['failed', '修改要求未被接收，内容已保留，请重试提交'],
  ['uncertain', '发送状态暂不确定，修改意见已保留；请核对原对话后重试'],
])('after "%s" the same message goes again, under the same key', async ([status, error]) => {
  const { page, start, state } = await openChat()
  const first = await start()
  // A failed upload leaves the files in the composer and their ids in the record. The next start
  // therefore needs no drop, and `drops` stays 1 through all three attempts.
  await finishUpload(page, { error: 'offline' })
  expect(await first()).toEqual({ error: '批注附件上传失败，请在输入框重试上传后，再次回填' })
  await finishUpload(page)
  const second = await start()
  await report(page, status)
  expect(await second()).toEqual({ error })
  const third = await start()
  await report(page, 'accepted')
  expect(await third()).toMatchObject({ value: { accepted: true } })
  expect(await state()).toMatchObject({ drops: 1, keys: ['batch', 'batch'], message: '' })
})

test('what the user writes stays his', async () => {
  const { page, start, state } = await openChat()
  const type = (text: string) => page.locator('textarea').fill(text)
  // Only the textarea holds this text, as the imitation doesn't store what is typed. The refusal
  // comes from the composer's value.
  await type('mine')
  const refused = await start()
  const occupied = '当前输入框还有未发送内容，请先发送或清空，再次回填'
  expect(await refused()).toEqual({ error: occupied })
  expect(await state()).toMatchObject({ drops: 0 })

  await type('')
  const sent = await start()
  await finishUpload(page)
  // The stored draft still equals the query here, so only the comparison with the textarea keeps
  // the script from clearing the composer.
  await type(`${MESSAGE.query}，谢谢`)
  await report(page, 'accepted')
  expect(await sent()).toMatchObject({ value: { accepted: true } })
  expect(await page.locator('textarea').inputValue()).toBe(`${MESSAGE.query}，谢谢`)
  expect(await state()).toMatchObject({ message: MESSAGE.query, files: 1 })
})

test('a draft is filled in and never sent', async () => {
  const { page, start, state } = await openChat()
  const draft = await start({ mode: 'draft' })
  await finishUpload(page)
  const again = await start({ mode: 'draft' })
  const filled = { value: { filled: true, sent: false, deliveryId: 'batch' } }
  expect([await draft(), await again()]).toEqual([filled, filled])
  expect(await state()).toEqual({ drops: 1, keys: [], message: MESSAGE.query, files: 1 })
})

test('a user who goes to another chat during the upload stops the delivery there', async () => {
  const { page, start, state } = await openChat()
  const answer = await start()
  // `pushState` changes the address without loading a document. Composer and records stay the
  // same, and the changed sid alone must stop the delivery.
  await page.evaluate(() => history.pushState(null, '', '/chat?sid=other&session=s'))
  await finishUpload(page)
  const notReady = '当前对话暂未就绪，修改意见已保留，请返回原对话后重试'
  expect(await answer()).toEqual({ error: notReady })
  expect(await state()).toMatchObject({ keys: [], message: MESSAGE.query, files: 1 })
  // The target is checked before the record is looked up, so a retry from the wrong chat is
  // refused as well.
  expect(await (await start())()).toEqual({ error: notReady })
})
