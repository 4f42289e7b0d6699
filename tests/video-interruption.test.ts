/** Notes on a film, when the agent or the client ends before the new version is finished. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { type Client, openWorkspace } from './client.ts'
import { withSampleCore } from './core.ts'
import { connectAgent } from './editor-agent.ts'
import { addNote, openFilmEditor, PATIENCE, placeShortFilm } from './film-editor.ts'
import { bindOwnDevice, OWN_DEVICE } from './previews.ts'

test('the user is told, and gets his notes back where nobody can finish them', async () => {
  const workspace = await openWorkspace({ platform: 'darwin' })
  const core = withSampleCore(workspace)
  const entry = placeShortFilm(workspace.stateFolder)
  const start = () => workspace.start({ signedIn: true, hurry: PATIENCE })
  async function startAgain(client: Client) {
    client.process.kill('SIGKILL')
    await client.ended
    return start()
  }

  async function openFilm(client: Client) {
    await client.settled()
    await bindOwnDevice(workspace, client)
    // At its second start, the client opens its own device's page directly, not within another.
    await (await client.page()).run((chat: string) => {
      const frame = document.querySelector('iframe')
      if (frame) frame.src = chat
      else location.href = chat
    }, `${OWN_DEVICE.url}/chat`)
    await (await client.page(RegExp(`${OWN_DEVICE.id}.*/chat`))).click('.files menu button')
    const editor = await openFilmEditor(client)
    const isTold = (text: string) =>
      editor.waitFor(
        (text: string) => !!document.querySelector('.video-banner')?.textContent?.includes(text),
        text,
      )
    const hasNotes = (count: number) =>
      editor.waitFor(
        count =>
          document.querySelector('[data-video-pending-count]')?.textContent === String(count),
        count,
      )
    return { ...editor, isTold, hasNotes }
  }

  const isDeliveryStored = () =>
    fs
      .globSync('**/local-storage.json', { cwd: workspace.home })
      .map(file => fs.readFileSync(path.join(workspace.home, file), 'utf8'))
      .some(stored => stored.includes(String.raw`\"isDelivered\":true`))

  const client = await start()
  const editor = await openFilm(client)
  await addNote(editor, '再亮一点')
  await editor.press('生成新版')
  await editor.waitFor(`/修改要求已提交/.test(document.querySelector('dialog').textContent)`)
  await editor.press('关闭生成弹窗')
  await editor.isLocked(true)

  const { call } = await connectAgent(workspace)
  const request = { sessionId: 'sample-task' }
  const { requestId } = await editor.run<{ requestId: string }>(
    `orvoVideoHost.generationStatus(${JSON.stringify(request)})`,
  )
  const busy = { tasks: { 'sample-task': { isBusy: true } } }
  core.behave(busy)
  await editor.waitFor(
    `orvoVideoHost.editability(${JSON.stringify(request)}).then(({ allowed }) => !allowed)`,
  )
  await expect
    .poll(() => call('video_workspace_generation_status', { ...request, requestId }))
    .toMatchObject({ status: 'submitted' })
  core.behave({})
  await editor.isTold('Agent 已停止处理')
  await editor.isLocked(false)
  await editor.hasNotes(1)

  core.behave(busy)
  const generation = { ...request, requestId }
  const { editingId } = await call('video_workspace_generation_prepare', generation)
  await editor.isLocked(true)
  await editor.hasNotes(0)
  // The agent is still at work: if it stopped now, the notes would be back before the client ends.
  await expect.poll(isDeliveryStored).toBe(true)
  const again = startAgain(client)
  core.behave({})

  let now = await again
  const next = await openFilm(now)
  await next.isTold('上次生成已中断。修改意见已放回列表')
  await next.hasNotes(1)
  const late = await call('video_workspace_generation_render', { ...generation, editingId })
  expect(late.error.message).toContain('由用户在编辑器中重新提交')

  // If the client is killed during a write or a hand-over, the stored list is the one from before.
  const source = path.join(path.dirname(entry), 'src', 'Morning.tsx')
  await next.isLocked(false)
  await next.press('编辑文字')
  await next.enter('修改文字：清晨的海边', '黄昏的海边')
  await next.hasNotes(2)
  await next.press('生成新版')
  const isWritten = () => fs.readFileSync(source, 'utf8').includes('黄昏的海边')
  await expect.poll(isWritten, { interval: 5, timeout: 60_000 }).toBe(true)
  now = await startAgain(now)
  const written = await openFilm(now)
  await written.hasNotes(2)
  await written.press('生成新版')
  await written.waitFor(`/修改要求已提交/.test(document.querySelector('dialog')?.textContent)`)
  const last = await openFilm(await startAgain(now))
  await last.isTold('上次生成已中断。修改意见已放回列表')
  await last.hasNotes(2)
}, 600_000)
