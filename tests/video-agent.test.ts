/** A task's chat beside its film: what the user notes there goes to the agent, who changes the film by the client's tools. */
import fs from 'node:fs'
import path from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { setTaskBusy } from '../sandbox/core/behaviour.ts'
import { loginOf, SAMPLE_USER } from '../sandbox/samples.ts'
import chat from '../sandbox/services/chat.ts'
import { startSampleAgent } from '../sandbox/video/agent.ts'
import { type Page, shareClient } from './client.ts'
import { withSampleCore } from './core.ts'
import { connectAgent } from './editor-agent.ts'
import { addNote, FILM_EDITOR, openFilmEditor, PATIENCE, placeShortFilm } from './film-editor.ts'
import { setLogin } from './login.ts'
import { bindOwnDevice, OWN_DEVICE } from './previews.ts'

const LIMIT_MS = 400_000

const SESSION = { sessionId: 'sample-task' }

let film = ''
let core: ReturnType<typeof withSampleCore>
const { workspace, client } = await shareClient({
  platform: 'darwin',
  signedIn: true,
  hurry: PATIENCE,
  prepare(workspace) {
    core = withSampleCore(workspace)
    film = placeShortFilm(workspace.stateFolder)
  },
})
const project = path.dirname(film)
const original = path.join(workspace.home, 'original-film')
fs.cpSync(project, original, { recursive: true })
const { messagesOf } = workspace.stateOf(chat)
startSampleAgent({
  service: workspace,
  port: workspace.ports.editor,
  folder: path.dirname(project),
  original,
  patienceMs: 4000,
  onBusy: (taskId, isBusy) => setTaskBusy(workspace.stateFolder, taskId, isBusy),
})
await client.settled()
await setLogin(client, loginOf(SAMPLE_USER))
await bindOwnDevice(workspace, client)

/** Each test begins with a new film and chat. */
let page: Page
beforeEach(async () => {
  // As it closes, the editor would store its list once more.
  await client.evaluate(
    ({ findFrame }, editor) =>
      findFrame(editor)?.executeJavaScript(
        'localStorage.clear(); Storage.prototype.setItem = () => {}; true',
      ),
    FILM_EDITOR,
  )
  page = await client.showInFrame(`${OWN_DEVICE.url}/chat`)
  await editorClosed()
  messagesOf('sample-task').length = 0
  fs.rmSync(project, { recursive: true })
  placeShortFilm(workspace.stateFolder)
}, LIMIT_MS)

const editorClosed = () =>
  expect
    .poll(() => client.evaluate(({ findFrame }, editor) => !findFrame(editor), FILM_EDITOR), {
      timeout: LIMIT_MS,
    })
    .toBe(true)

async function openFilm() {
  await page.click('.files menu button')
  return openFilmEditor(client)
}

const sourceOf = (folder: string) => path.join(folder, 'src', 'Morning.tsx')
const lastMessage = () => messagesOf('sample-task').at(-1)?.text

test(
  'notes on the film reach the agent as one message, and its new version comes back',
  async () => {
    const editor = await openFilm()
    await editor.press('编辑文字')
    await editor.enter('修改文字：泡一壶热茶', '看海')
    await editor.waitFor(`document.querySelector('[data-video-pending-count]').textContent === '1'`)
    const note = '把“清晨的海边”改成“黄昏的海边”，把“看海”改成“看日出”'
    await addNote(editor, note)
    await editor.press('生成新版')

    await page.waitFor(`!!document.querySelector('.orvo-video-notes')`)
    expect(await page.text('.orvo-video-notes__note')).toBe(note)
    await expect
      .poll(
        () =>
          messagesOf('sample-task')
            .map(({ text }) => text)
            .at(-1),
        { timeout: LIMIT_MS },
      )
      .toContain('改了 2 处文字')
    expect(messagesOf('sample-task')).toHaveLength(2)
    await editor.waitFor(`/视频已合成/.test(document.querySelector('dialog')?.textContent)`)
    expect(fs.readFileSync(sourceOf(project), 'utf8')).toContain('黄昏的海边')
    expect(fs.readFileSync(sourceOf(project), 'utf8')).toContain('看日出')
  },
  LIMIT_MS,
)

test(
  'a film whose agent has given up can be edited again, and the notes are back',
  async () => {
    core.behave({ videoRuntime: { frameworkVersion: '0.0.0' } })
    const editor = await openFilm()
    await addNote(editor, '把“清晨的海边”改成“黄昏的海边”')
    await editor.press('生成新版')
    await expect.poll(lastMessage, { timeout: LIMIT_MS }).toContain('没有完成')
    core.behave({ ...core.behaviour(), videoRuntime: undefined })
    await editor.waitFor(
      `/Agent 已停止处理/.test(document.querySelector('.video-banner')?.textContent)`,
    )
    await editor.isLocked(false)
    await editor.waitFor(`document.querySelector('[data-video-pending-count]').textContent === '1'`)
  },
  LIMIT_MS,
)

test(
  'an agent publishes a change of its own into the open editor, whose user keeps his edits',
  async () => {
    const editor = await openFilm()
    await editor.press('编辑文字')
    await editor.enter('修改文字：泡一壶热茶', '泡一壶咖啡')
    await editor.waitFor(`document.querySelector('[data-video-pending-count]').textContent === '1'`)

    // The picture isn't replaced while the user has a text open.
    await editor.waitFor(() => {
      document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
      return !document.querySelector('.video-outline')
    })

    const { call, mcp } = await connectAgent(workspace)
    const film = (tool: string, input: object = {}) =>
      call(`video_workspace_${tool}`, { ...SESSION, ...input })
    const names = (await mcp.listTools()).tools.map(({ name }) => name)
    expect(names.filter(name => name.startsWith('video_workspace_'))).toHaveLength(15)
    const { supports } = await call('video_workspace_capabilities')
    expect(supports).toContain('project-repair-v1')

    const { revision } = await film('edit_status', { revision: '0'.repeat(64) })
    const copy = await film('prepare_edit', { revision, frames: [0] })
    const source = sourceOf(path.join(path.dirname(project), copy.projectPath))
    fs.writeFileSync(source, fs.readFileSync(source, 'utf8').replace('六点', '七点'))
    const { editingId } = copy
    // The service can renew a login at any moment, for the same account.
    const renewal = setLogin(client, loginOf({ uid: `${SAMPLE_USER.uid}&renewed=1` }))
    expect(await film('commit_edit', { sessionId: 'other-task', editingId })).toMatchObject({
      error: { code: 'VIDEO_EDIT_SESSION_UNAVAILABLE' },
    })
    const published = await film('commit_edit', { editingId })
    await renewal
    expect(published).toMatchObject({ editorOpen: true })
    expect(fs.readFileSync(sourceOf(project), 'utf8')).toContain('七点起床')

    const shown = { revision: published.publishedRevision }
    await expect.poll(() => film('edit_status', shown)).toMatchObject({ previewReady: true })
    expect(fs.readFileSync(sourceOf(project), 'utf8')).toContain('泡一壶咖啡')
    expect(await editor.text('[data-video-pending-count]')).toBe('0')

    const late = await film('prepare_edit', { ...shown, frames: [0] })
    fs.appendFileSync(sourceOf(project), '\n')
    expect(await film('commit_edit', { editingId: late.editingId })).toMatchObject({ error: {} })
  },
  LIMIT_MS,
)

test(
  'words are in the film as soon as their user turns to another task',
  async () => {
    const editor = await openFilm()
    await editor.press('编辑文字')
    await editor.enter('修改文字：泡一壶热茶', '泡一壶咖啡')
    await editor.waitFor(`document.querySelector('[data-video-pending-count]').textContent === '1'`)
    await page.click('nav a:not([aria-current])')
    await expect.poll(() => fs.readFileSync(sourceOf(project), 'utf8')).toContain('泡一壶咖啡')
    await editorClosed()
  },
  LIMIT_MS,
)

test(
  'a film that does not open is repaired by the agent, once its user has sent the request',
  async () => {
    const manifest = path.join(project, 'project.json')
    fs.writeFileSync(manifest, '{')
    const before = messagesOf('sample-task').length
    await page.click('.files menu button')
    const press = (name: string) =>
      page.waitFor((name: string) => {
        const buttons = [...document.querySelectorAll('button')]
        const button = buttons.find(one => one.textContent === name && !one.disabled)
        button?.click()
        return !!button
      }, name)
    await press('让Agent修复')
    await page.waitFor(`/已填入原会话输入框/.test(document.body.textContent)`)
    expect(messagesOf('sample-task')).toHaveLength(before)

    await press('发送')
    await expect.poll(lastMessage, { timeout: LIMIT_MS }).toContain('工程已修复')
    await openFilmEditor(client) // the page has opened it again by itself
  },
  LIMIT_MS,
)

test(
  'notes whose chat is reloaded on the way are kept, and reach the agent once',
  async () => {
    let editor = await openFilm()
    await addNote(editor, '再亮一点')
    const before = messagesOf('sample-task').length
    await page.run(() => {
      const { fetch } = window
      window.fetch = (address, options) => {
        if (options?.method !== 'POST') return fetch(address, options)
        location.reload()
        return new Promise(() => {})
      }
    })
    await editor.press('生成新版')
    await editorClosed()

    editor = await openFilm()
    await editor.waitFor(
      `/发送状态暂不确定，修改意见已保留/.test(document.querySelector('.video-banner')?.textContent)`,
    )
    expect(messagesOf('sample-task')).toHaveLength(before)
    await editor.press('生成新版')
    // The dialog may never say that they were sent: a quick agent is at work before the chat has reported it.
    await editor.waitFor(`document.querySelector('[data-video-pending-count]').textContent === '0'`)
    const sent = messagesOf('sample-task').slice(before)
    expect(sent.filter(({ role }) => role === 'user')).toHaveLength(1)
  },
  LIMIT_MS,
)
