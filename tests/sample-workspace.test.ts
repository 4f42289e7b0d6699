/** The sample workspace of `npm start`, as its user goes through it. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { placeSampleDocuments, placeSampleFilm } from '../sandbox/sample-files.ts'
import { OTHER_USER } from '../sandbox/samples.ts'
import { startSampleAgent } from '../sandbox/video/agent.ts'
import { shareClient } from './client.ts'
import { withSampleCore } from './core.ts'
import { openFilmEditor, PATIENCE } from './film-editor.ts'
import { bindOwnDevice, OWN_DEVICE } from './previews.ts'

const LIMIT_MS = 400_000

const { workspace, client } = await shareClient({
  platform: 'darwin',
  signedIn: true,
  startsInChat: true,
  hurry: PATIENCE,
  prepare(workspace) {
    withSampleCore(workspace)
    placeSampleDocuments(workspace.stateFolder)
    const film = placeSampleFilm(workspace.stateFolder)
    const folder = film.slice(0, film.indexOf('/video-project'))
    startSampleAgent({ service: workspace, port: workspace.ports.editor, folder })
  },
})
await bindOwnDevice(workspace, client)
const page = await client.showInFrame(OWN_DEVICE.url)

const press = (text: string, clicks = 1) =>
  page.waitFor(
    ({ text, clicks }: { text: string; clicks: number }) => {
      const found = [...document.querySelectorAll<HTMLElement>('a, button')]
      const control = found.find(one => one.textContent!.startsWith(text))
      for (let click = 0; click < clicks; click++) control?.click()
      return !!control
    },
    { text, clicks },
  )

const write = (message: string) =>
  page.run((message: string) => {
    const composer = document.querySelector<HTMLTextAreaElement>('#chat-compose-textarea')!
    composer.value = message
    composer.dispatchEvent(new Event('input'))
  }, message)

test('the tasks lead to the board of single functions, and back', async () => {
  await press('功能面板')
  await page.waitFor(`document.querySelectorAll('#sections section').length > 10`)
  await press('任务和对话')
  await page.waitFor(`!!document.querySelector('.greeting')`)
})

test("the tray's menu begins a new task, also from the board", async () => {
  const beginTask = () => page.run(`openUrlCallback('orvodesk://router/vude/new')`)
  const seeNewTask = () =>
    page.waitFor(`document.querySelector('nav [aria-current]')?.textContent === '新任务 1'`)
  await beginTask()
  await seeNewTask()
  await press('功能面板')
  await page.waitFor(`document.querySelectorAll('#sections section').length > 10`)
  await beginTask()
  await seeNewTask()
  await press('海边的早晨')
})

test('what is typed and attached outlasts a look at the board, and more joins it', async () => {
  await write('半句话')
  await page.run(() => {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File(['text'], 'note.txt'))
    const drop = new DragEvent('drop', { dataTransfer, bubbles: true })
    document.querySelector('#chat-compose-textarea')!.dispatchEvent(drop)
  })
  await page.waitFor(`/note.txt/.test(localStorage.getItem('drafts-10001'))`) // it has been uploaded
  await press('功能面板')
  await page.waitFor(`document.querySelectorAll('#sections section').length > 10`)
  await page.run(`localStorage.setItem('quick-chat-draft-10001', '后半句')`)
  await press('任务和对话')
  await page.waitFor(`document.querySelector('textarea')?.value === '半句话\\n后半句'`)
  await press('note.txt')
  await page.waitFor(`!document.querySelector('form').textContent.includes('note.txt')`)
  await write('')
})

test('a message that could not be sent stays in its task, whatever the user looks at by then', async () => {
  const draft = () => page.run(`document.querySelector('#chat-compose-textarea').value`)
  await press('海边的早晨')
  await write('for the film')
  await page.run(`{
    const { fetch } = window
    const failing = Promise.withResolvers()
    window.fetch = (...request) => (request[1]?.method === 'POST' ? failing.promise : fetch(...request))
    window.fail = () => {
      window.fetch = fetch
      failing.reject(new TypeError('no network'))
    }
    document.querySelector('form').requestSubmit()
  }`)
  await press('季度资料')
  await page.run('fail()')
  await press('海边的早晨')
  await expect.poll(draft).toBe('for the film')
  await write('')
})

test('the ball belongs to whoever is signed in', async () => {
  const { answers } = workspace.behaviour
  const settings = path.join(workspace.stateFolder, 'desktop', 'floating-ball.json')
  const countUsers = () =>
    Object.keys(JSON.parse(fs.readFileSync(settings, 'utf8')).profiles).length
  const turnBallOn = async () => {
    await press('功能面板')
    await page.waitFor(`!!document.querySelector('#ball-on')`)
    for (const button of ['context', 'on']) await page.click(`#ball-${button}`)
    await expect.poll(() => page.text('#ball-state')).toBe('已开启')
    await press('任务和对话')
    await page.waitFor(`!!document.querySelector('.greeting')`)
  }
  await turnBallOn()
  const known = countUsers()
  answers['/api/user/info'] = { body: JSON.stringify({ data: OTHER_USER }) }
  await turnBallOn()
  expect(countUsers()).toBe(known + 1)
  delete answers['/api/user/info']
})

test(
  'one click has the agent change the film, and another one opens a document',
  async () => {
    await press('请 Agent 来改', 2)
    await openFilmEditor(client)
    await page.waitFor(`/改了 \\d+ 处文字/.test(document.querySelector('.messages').textContent)`)
    expect(await page.run(`document.querySelectorAll('.messages > *').length`)).toBe(2)
    await press('季度资料')
    await press('打开文档')
    await client.page(/modules\/docs/)
    await page.waitFor(`/已打开/.test(document.querySelector('.files [role=status]').textContent)`)
    await client.evaluate(({ Tray }) => {
      for (const tray of Tray.all) tray.emit('click')
    })
    await client.written('broadcast orvodesk://router/vude/show-window')
    expect(await page.text('[aria-pressed=true]')).toBe('季度报告.docx')
  },
  LIMIT_MS,
)

test('the agent also replaces texts in an open workbook or presentation', async () => {
  for (const [file, from] of [
    ['收入明细.xlsx', '苹果'],
    ['产品介绍.pptx', '远山科技'],
  ]) {
    await press(file!)
    await page.waitFor(`document.querySelector('[aria-pressed=true]')?.textContent === '${file}'`)
    await page.waitFor(`/已打开/.test(document.querySelector('.files [role=status]').textContent)`)
    await write(`把“${from}”改成“新文字”`)
    await press('发送')
    await page.waitFor(
      `/改了 \\d+ 处文字/.test([...document.querySelector('.messages').children].at(-1).textContent)`,
    )
  }
})
