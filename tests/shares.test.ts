/** Links, system shares and attached files on their way from another process to the workspace page. */
import { randomBytes, randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, test } from 'vitest'
import { buildZip } from '../app/src/lib/zip.fixture.ts'
import { loginOf, SAMPLE_USER } from '../sandbox/samples.ts'
import { type Client, openWorkspace, quit, shareClient } from './client.ts'
import { withSampleCore } from './core.ts'
import {
  attachArguments,
  DRAFT,
  devices,
  sampleFile,
  sha256,
  shareCard,
  shareLink,
  systemShareArguments,
  systemShareLink,
  takeReceived,
} from './launch-content.ts'
import { BINDING, encryptFor } from './login.ts'

const PROMPTS = { assistant_orvodesk_wechat_share: { map: { organize: '请整理' } } }
/** A share at the start asks for its prompt while Chromium starts, which a busy machine can take longer for. */
const PATIENT = { CLOUD_CONFIG_TIMEOUT_MS: 60_000 }
/**
 * Only the name of the text inside varies, so two archives built with different names differ in
 * nothing but that entry. The content holds two messages, a text and a picture.
 */
const chatExport = (name: string) =>
  buildZip([{ name, content: '·早\n\n·[图片]' }, { name: 'a.png' }])
/**
 * How a chat export must look on delivery: the name counts its two messages, and the hash is that
 * of an archive whose text entry is called `chat_history.txt`. The comparison works only while
 * `buildZip` gives the same bytes for the same entries.
 */
const RENAMED_EXPORT = {
  name: '聊天记录（2条消息）.zip',
  sha256: sha256(chatExport('chat_history.txt')),
}

/**
 * Titles come in the order of the dialogs and stay in the list, so a test compares everything
 * shown since the client started.
 */
const dialogs = (client: Client) =>
  client.evaluate(({ user }) => user.dialogs.map(({ title }) => title))

/** Simulates a later launch without starting a process. */
const arrive = (client: Client, ...args: string[]) =>
  client.evaluate(
    ({ app }, args) => void app.emit('second-instance', {}, ['app', ...args], ''),
    args,
  )

// All these tests share one client and run in order: each takes what was delivered to it, and the
// last one quits the client. Texts and paths contain `private-` so that the last test can look for
// them in what the service recorded.
describe('on Windows', async () => {
  const { workspace, client } = await shareClient({
    platform: 'win32',
    signedIn: true,
    devices,
    cloudConfig: PROMPTS,
    args: systemShareArguments('organize', { query: 'private-cold' }),
    hurry: { ...PATIENT, PROVISIONAL_LIMIT_MS: 0 },
  })
  const page = await client.devicePage()
  const inHome = (name: string) => path.join(workspace.home, 'private-folder', name)

  test('the share that started the client reaches the page behind its prompt', async () => {
    expect(await takeReceived(page, 1)).toMatchObject([
      { ...DRAFT, query: '请整理\n\nprivate-cold', files: [] },
    ])
  })

  test('a later launch brings a card, and the window comes forward', async () => {
    // With the window closed first, its being visible at the end can only be the work of the
    // launch.
    await client.evaluate(({ mainWindow }) => mainWindow().close())
    // The launched process has to end by itself with code 0, while the card turns up in the page
    // of the client that was already running.
    expect((await workspace.launch(shareLink('周报'))).code).toBe(0)
    expect(await takeReceived(page, 1)).toMatchObject([shareCard('周报')])
    expect(await client.evaluate(({ mainWindow }) => mainWindow().isVisible())).toBe(true)
  })

  test('attached files arrive with their names, types and bytes, and a chat export with its preview', async () => {
    const original = chatExport('聊天记录.txt')
    // Upper-case endings must still give a type and a preview, and an empty file without an ending
    // must not get lost. `RENAMED_EXPORT` is spread after the sample, so it replaces the name and
    // hash but leaves the path of the original.
    const files = [
      { ...sampleFile(inHome('照 片.PNG'), randomBytes(300_000)), type: 'image/png' },
      { ...sampleFile(inHome('empty'), ''), type: 'application/octet-stream' },
      {
        ...sampleFile(inHome('微信分享.ZIP'), original),
        ...RENAMED_EXPORT,
        chat: { messages: [{ text: '早' }, { kind: 'image' }], files: ['a.png'] },
      },
    ]
    const action = { actionKey: 'file_zento_work_query', transmissionParams: { from: 'viewer' } }
    await workspace.launch(...attachArguments({ ...action, paths: files.map(file => file.path) }))
    expect(await takeReceived(page, 1)).toMatchObject([
      { ...action, source: 'external-cli', files },
    ])
    // The page got an archive with a renamed entry, yet the person's own file must keep its bytes.
    expect(fs.readFileSync(files[2]!.path)).toEqual(original)
  })

  test('a shared text that does not fit beside its prompt comes as a file', async () => {
    const file = sampleFile(inHome('a.jpg'), 'picture')
    // The 12 characters are filled up to 8192, so adding the prompt and a blank line makes the
    // whole longer than that.
    const query = 'private-text'.padEnd(8192, '.')
    await workspace.launch(...systemShareArguments('image', { query, paths: [file.path] }))
    // The dot matches no line break, so this pattern fails if any of the shared text still follows
    // the prompt after a blank line.
    expect(await takeReceived(page, 1)).toMatchObject([
      {
        query: expect.stringMatching(/^请帮我读懂这些图片.*。$/),
        files: [file, { name: '微信转发文字.txt', sha256: sha256(query) }],
      },
    ])
  })

  test('bad input delivers nothing, and the user is told of a share or a file that failed', async () => {
    await arrive(client, shareLink(''))
    // One launch carries a relative path and a link that would be good by itself. The refused
    // files must not make the client fall back to the link, or a card would arrive.
    await arrive(
      client,
      ...attachArguments({ ...DRAFT, paths: ['a'] }),
      shareLink('no other route'),
    )
    await arrive(client, ...systemShareArguments('other', { query: 'private-refused' }))
    await arrive(client, ...attachArguments({ ...DRAFT, paths: [workspace.home] }))
    // Four arrivals lead to two dialogs. Waiting for the second also means that the last arrival
    // has been dealt with before the output is read.
    await expect.poll(() => dialogs(client)).toEqual(['转发失败', '附件接收失败'])
    // The folder passed as a file is the one arrival without such a line: it fails later than the
    // check of its arguments, and the dialog tells of it.
    expect(client.output().match(/(?<=rejected source=\S+ error=)\w+/g)).toEqual([
      'INVALID_TITLE',
      'INVALID_FILE_PATH',
      'INVALID_SHARE_ENTRY',
    ])
    expect(await takeReceived(page, 0)).toEqual([])
  })

  test('a page that takes its time is asked once, and a reload meanwhile loses nothing', async () => {
    // This handler notes the delivery but its promise never settles, so the client gets no answer.
    // The final 0 makes the script's result a number instead of the function.
    await page.run(`window.onDesktopFilesDrop = (files, params) =>
      new Promise(() => sample.received.push(params)); 0`)
    await arrive(client, ...attachArguments({ ...DRAFT, query: 'slow', autoSend: true }))
    await arrive(client, ...attachArguments({ ...DRAFT, query: 'behind it' }))
    // Long enough for a repeat to show up. After it the page must have seen `slow` once, and
    // nothing of the delivery queued behind it.
    await page.run(() => new Promise(twoRepeats => setTimeout(twoRepeats, 1100)))
    expect(await takeReceived(page, 1)).toMatchObject([{ query: 'slow' }])
    // The reload removes the handler that never answers. The unanswered delivery therefore comes a
    // second time, followed by the one that waited, in their order of arrival.
    await client.evaluate(({ mainWindow }) => mainWindow().webContents.reload())
    expect(await takeReceived(page, 2)).toMatchObject([{ query: 'slow' }, { query: 'behind it' }])
  })

  test.each(['mailto:somebody@velk.test', '/report.bin'])(
    'deliveries go on after a link to %s has left the page as it was',
    async address => {
      // The header turns the answer into a download, so this navigation starts and ends without
      // replacing the page, as does the one to the mail address.
      workspace.route('GET *.work.orvodesk.test/report.bin', () => ({
        headers: { 'content-disposition': 'attachment' },
        body: 'report',
      }))
      const device = await page.run(() => location.href)
      await client.show(device)
      await client.evaluate(async ({ mainWindow }, address) => {
        const { once } = process.getBuiltinModule('node:events')
        const contents = mainWindow().webContents
        const events = ['did-start-navigation', 'did-stop-loading']
        // Both listeners have to be in place before the link is followed, or an early event would
        // be missed and the wait would never end.
        const ended = Promise.all(events.map(event => once(contents as never, event)))
        await contents.executeJavaScript(`void (location.href = '${address}')`, true)
        await ended
      }, address)
      await arrive(client, shareLink(address))
      await arrive(client, ...attachArguments({ ...DRAFT, query: address }))
      const received = await takeReceived(page, 2)
      // A card has a title and a draft has a query, so the first one present identifies either
      // kind.
      expect(received.map(({ title, query }) => title ?? query)).toEqual([address, address])
    },
  )

  test('the service has heard of the launches, but of no path and no shared text', async () => {
    expect(await quit(client)).toBe(0)
    const records = JSON.stringify(workspace.records)
    // This shows that the launches were recorded at all; without it, the absence checked next
    // would prove nothing.
    expect(records).toMatch(/--system-share-payload\W+redacted/)
    expect(records).not.toMatch(/private-|eyJ/) // nor any JSON in base64
  })
})

test('on macOS, shares outlast a sign-in and the reload for the core, and come again only until that is over', async () => {
  const workspace = await openWorkspace({ platform: 'darwin', devices, cloudConfig: PROMPTS })
  const core = withSampleCore(workspace, { crashAtStart: true })
  const id = randomUUID()
  const container = 'Library/Containers/com.velk.orvodesk.desktop.share.organize/Data'
  const inbox = path.join(
    workspace.home,
    container,
    'Library/Application Support/OrvodeskShare/inbox',
  )
  const archive = sampleFile(path.join(inbox, id, 'Zip archive.zip'), chatExport('聊天记录.txt'))

  // The client is opened without waiting for its page, because the links below have to arrive
  // before anyone has signed in.
  const client = workspace.open({ args: [shareLink('first')], hurry: PATIENT })
  const openUrl = (url: string) =>
    client.evaluate(({ app }, url) => void app.emit('open-url', { preventDefault() {} }, url), url)
  await client.written('[share-open] queued source=initial')
  // A share that reports an error is not delivered. It accounts for the single dialog below, and
  // for four deliveries out of five links.
  await openUrl(systemShareLink({ v: '3', error: 'READ_FAILED' }))
  await openUrl(systemShareLink({ v: '2', id, entry: 'organize' }))
  await openUrl(systemShareLink({ v: '1', text: '你好' }))
  await openUrl(shareLink('second'))
  await (await client.page()).click('form button')

  const page = await client.devicePage()
  const received = await takeReceived(page, 4)
  // Cards get 0 and system shares 1, and the sort is stable. Order is thus checked within each
  // kind, but not between the two.
  const byKind = (all: typeof received) => all.toSorted((a, b) => +!a.title - +!b.title)
  expect(byKind(received)).toMatchObject([
    shareCard('first'),
    shareCard('second'),
    { query: '请整理', files: [{ ...archive, ...RENAMED_EXPORT }] },
    { query: expect.stringMatching(/^请把这些内容.*\n\n你好$/), files: [] },
  ])
  // Unlike the attached file on Windows, the archive in the inbox is itself rewritten with the new
  // entry name.
  expect(fs.readFileSync(archive.path)).toEqual(chatExport('chat_history.txt'))
  await expect.poll(() => dialogs(client)).toEqual(['转发失败'])

  // If a page doesn't handle the core's notice, it is reloaded.
  await page.run('void (Event.prototype.preventDefault = () => {})')
  await client.written('boot failed')
  // The core must stop crashing before the retry is clicked, or the retry would fail like the
  // start.
  core.behave({})
  await page.click('#core-retry')
  await client.written('reloading window')
  // The reload brings all four again with the same content, although the page had already taken
  // them.
  expect(byKind(await takeReceived(page, 4))).toEqual(byKind(received))

  // Four deliveries, each completed before and after the reload, make eight. Only then may another
  // load of the page be expected to bring none of them back.
  await client.written('] completed id=', 8)
  await client.show(await (await client.page()).run(() => location.href))
  await openUrl(shareLink('last'))
  await openUrl(systemShareLink({ v: '1', text: 'last' }))
  expect(JSON.stringify(await takeReceived(page, 2))).not.toMatch(/first|second|请整理|你好/)
})

test('files that start the client together with a login wait for it, and are dropped when it fails', async () => {
  const workspace = await openWorkspace({ platform: 'win32', binding: BINDING })
  withSampleCore(workspace)
  await workspace.launch('--init-device-identity')
  const file = sampleFile(path.join(workspace.home, 'a.txt'), 'text')
  const attach = attachArguments({ ...DRAFT, paths: [file.path] })
  const login = encryptFor(workspace, loginOf(SAMPLE_USER))
  const client = await workspace.start({ args: ['--import-qt', login, ...attach] })
  expect(await takeReceived(await client.devicePage(), 1)).toMatchObject([{ files: [file] }])
  // The `s` flag lets the pattern span lines, so it checks the order: the files are queued only
  // after the child is ready.
  expect(client.output()).toMatch(/event=child-ready.*\[file-attach\] queued source=initial/s)

  await arrive(client, '--import-qt', 'damaged', ...attach)
  // The failure has to be in the output before the next check, since files that are merely still
  // waiting would look the same as dropped ones.
  await client.written('request failed code=DECRYPT_FAILED')
  expect(client.output()).not.toContain('queued source=second-instance')
})
