/** A user words texts anew where they stand in the picture of a film. */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import { setTaskBusy } from '../sandbox/core/behaviour.ts'
import { shareClient } from './client.ts'
import { withSampleCore } from './core.ts'
import { showOwnDevice } from './documents.ts'
import { FILM_EDITOR, openFilmEditor, PATIENCE, placeShortFilm } from './film-editor.ts'

const SCENE = `import { Layer } from 'lattice'

export default function Morning() {
  const line = top => ({ position: 'absolute', left: 100, top, margin: 0 })
  return (
    <Layer style={{ background: '#123', color: 'white', fontSize: 84 }}>
      <h1 style={line(100)}>one</h1>
      <p style={{ ...line(400), textTransform: 'uppercase' }}>two</p>
    </Layer>
  )
}
`
const ORIGINALS = ['one', 'two']
const PLACES = [
  { x: 0.1, y: 0.22 },
  { x: 0.1, y: 0.64 },
]
const BESIDE = { x: 0.8, y: 0.9 }

let source = ''
const { workspace, client } = await shareClient({
  platform: 'darwin',
  signedIn: true,
  hurry: PATIENCE,
  prepare(workspace) {
    withSampleCore(workspace)
    const entry = placeShortFilm(workspace.stateFolder)
    source = path.join(path.dirname(entry), 'src', 'Morning.tsx')
    fs.writeFileSync(source, SCENE)
  },
})
const page = await showOwnDevice(workspace, client)
await slowDown()
await page.run(`sample.film.open('modal')`)
const editor = await openFilmEditor(client)

/** From now on the host looks into the film's source only after `filmDelay` ms. */
function slowDown() {
  return client.evaluate(() => {
    const processes = process.getBuiltinModule('node:child_process')
    const { fork } = processes
    const later = (...options: Parameters<typeof fork>) => {
      const child = fork(...options)
      const send = child.send.bind(child) as (...message: unknown[]) => boolean
      const sendLate = (...message: unknown[]) => {
        const { filmDelay = 0 } = globalThis as { filmDelay?: number }
        const isSlow = (message[0] as { action?: string }).action === 'inspect'
        return isSlow && filmDelay ? !!setTimeout(send, filmDelay, ...message) : send(...message)
      }
      return Object.assign(child, { send: sendLate })
    }
    Object.assign(processes, { fork: later })
  })
}

const delayHost = (ms: number) =>
  client.evaluate((_electron, filmDelay) => {
    Object.assign(globalThis, { filmDelay })
  }, ms)
afterEach(() => delayHost(0))

/** Presses the keys one after the other, in whatever has the focus. */
const press = (keys: string[], delay = 0) =>
  client.evaluate(
    async ({ webContents }, { keys, delay }) => {
      const contents = webContents.getFocusedWebContents()!
      for (const key of keys) {
        const [keyCode, ...modifiers] = key.split('+').reverse() as [string, ...'control'[]]
        contents.sendInputEvent({ type: 'keyDown', keyCode, modifiers })
        if (keyCode.length === 1 && !modifiers.length)
          contents.sendInputEvent({ type: 'char', keyCode })
        contents.sendInputEvent({ type: 'keyUp', keyCode, modifiers })
        await new Promise(resolve => setTimeout(resolve, delay))
      }
    },
    { keys, delay },
  )

/** What the picture shows of these texts: the second one's style has capitals only. */
const asShown = ([first, second]: string[]) => [first, second!.toUpperCase()]

/** The texts in the picture, and their changes in the list. */
const texts = (originals = ORIGINALS) =>
  editor.run(async originals => {
    const requestId = crypto.randomUUID()
    const answer = new Promise<{ items: { kind: string; text: string }[] }>(resolve => {
      setTimeout(resolve, 5000, { items: [] }) // the page may have gone
      const take = ({ data }: MessageEvent) => {
        if (data?.requestId !== requestId) return
        removeEventListener('message', take)
        resolve(data)
      }
      addEventListener('message', take)
    })
    const question = { channel: 'lattice-video', type: 'list-contents', requestId }
    const frame = document.querySelector<HTMLIFrameElement>('.video-canvas__frame')!
    frame.contentWindow!.postMessage(question, '*')
    const picture = (await answer).items.flatMap(({ kind, text }) => (kind === 'text' ? text : []))
    const key = Object.keys(localStorage).find(key => key.startsWith('lattice-video-annotations:'))
    const records: { localEdit?: { initial: { text: string }; patch: { text: string } } }[] =
      JSON.parse(localStorage.getItem(key ?? '') ?? '[]')
    const list = originals.map(original => {
      const found = records.filter(
        ({ localEdit }) => localEdit?.initial.text.toLowerCase() === original,
      )
      return found.map(({ localEdit }) => localEdit!.patch.text).join('|') || original
    })
    return { picture, list }
  }, originals)

/** Ends what the dialog of a new version tells of. Returns true once there is none. */
function closeDialog() {
  const dialog = document.querySelector('dialog[open]')
  const buttons = [...(dialog?.querySelectorAll('button') ?? [])]
  const cancel = buttons.find(({ textContent }) => textContent === '确认取消')
  ;(cancel ?? dialog?.querySelector<HTMLElement>('[aria-label=关闭生成弹窗]'))?.click()
  return !dialog
}

/**
 * Types into a text until the picture shows it: a click can meet a picture that is just being replaced, or the dialog of a film
 * that is finished only now.
 */
const write = (place: { x: number; y: number }, word: string) =>
  expect
    .poll(async () => {
      try {
        await editor.run(closeDialog)
        await editor.clickAt(place, 2)
        await press([...word], 40)
        const shown = (await texts()).picture.map(text => text.toUpperCase())
        const told = await editor.run(() =>
          [...document.querySelectorAll('dialog[open], [role=alert], [role=status]')].map(
            ({ textContent }) => textContent,
          ),
        )
        return [...shown, ...told]
      } catch {
        return [] // the film is being opened
      }
    })
    .toContain(word.toUpperCase())

interface Step {
  text: number
  before: string
  after: string
}

/**
 * What a person expects: each letter is a step, the open text's own come first, and what was undone can be redone until he
 * changes something.
 */
function createExpectation() {
  const now = [...ORIGINALS]
  const done: Step[] = []
  const undone: Step[] = []
  return {
    now,
    change(text: number, after: string) {
      if (after === now[text]) return
      done.push({ text, before: now[text]!, after })
      now[text] = after
      undone.length = 0
    },
    step(isUndo: boolean, open?: number) {
      const [from, to] = isUndo ? [done, undone] : [undone, done]
      const isDue = ({ text, before, after }: Step) => now[text] === (isUndo ? after : before)
      const isOwn = (step: Step) => step.text === open && isDue(step)
      const step = from.findLast(isOwn) ?? from.findLast(isDue)
      if (!step) return
      from.splice(from.indexOf(step), 1)
      to.push(step)
      now[step.text] = isUndo ? step.before : step.after
    },
  }
}

function createRandom(seed: number) {
  let state = seed
  return (below: number) => {
    state = (state * 48271) % 0x7fffffff
    return state % below
  }
}

test('in a low window a note shows its button, and a double click on that adds one note', async () => {
  await client.evaluate(({ mainWindow }) => {
    mainWindow().unmaximize()
    mainWindow().setBounds({ x: 0, y: 0, width: 1280, height: 720 })
  })
  await editor.waitFor('innerHeight < 720')
  await editor.clickAt({ x: 0.8, y: 0.5 })
  await editor.enter('修改标记位置', '再亮一点')
  const button = '[aria-label="修改选中内容"] footer button'
  await editor.waitFor((selector: string) => {
    const button = document.querySelector<HTMLButtonElement>(selector)!
    const { left, right, bottom } = button.getBoundingClientRect()
    return !button.disabled && document.elementFromPoint((left + right) / 2, bottom - 1) === button
  }, button)
  await client.evaluate(
    async ({ findFrame, user }, { address, button }) => {
      const place = await user.find(findFrame(address)!, button)
      for (const clickCount of [1, 2]) await user.click(place, { clickCount })
    },
    { address: FILM_EDITOR, button },
  )
  await editor.waitFor(`document.querySelector('[data-video-pending-count]').textContent === '1'`)
  await texts() // the picture has answered the second click
  expect(await editor.text(button)).toBeNull()
  await client.evaluate(({ mainWindow }) => mainWindow().maximize())
  await editor.waitFor('innerHeight > 720')
}, 300_000)

test('texts that are worded anew, undone and redone are those of the list and of the source', async () => {
  const random = createRandom(25)
  const expected = createExpectation()
  const steps: string[] = []
  const agree = () =>
    expect
      .poll(() => texts(), { message: steps.join(', ') })
      .toEqual({ picture: asShown(expected.now), list: expected.now })

  for (let round = 0; round < 8; round++) {
    const text = random(2)
    const word = 'aBcDeFgHiJ'.slice(0, 1 + random(6)) + round
    if (random(5) === 0) {
      steps.push(`${word} in the list`)
      await editor.press('编辑文字')
      await editor.enter(`修改文字：${asShown(ORIGINALS)[text]}`, word)
      expected.change(text, word)
      await agree()
      await editor.press('收起编辑面板')
      await press(['escape'])
      continue
    }
    const start = random(3) ? '' : expected.now[text]!
    const delay = [0, 20, 60, 120][random(4)]!
    steps.push(`${start}${word} every ${delay} ms`)
    await editor.clickAt(PLACES[text]!, 2)
    await press([...(start ? ['end'] : []), ...word], delay)
    for (let at = 1; at <= word.length; at++) expected.change(text, start + word.slice(0, at))
    if (random(3) === 0) {
      steps.push('undo while typing')
      await press(['control+z'])
      expected.step(true, text)
    }
    if (random(2)) await press(['escape', 'escape'])
    else {
      await editor.clickAt(BESIDE)
      await editor.waitFor(`!!document.querySelector('[aria-label="修改标记位置"]')`)
      await press(['escape'])
    }
    for (let count = random(4); count > 0; count--) {
      const isUndo = random(3) > 0
      steps.push(isUndo ? 'undo' : 'redo')
      await press([isUndo ? 'control+z' : 'control+shift+z'])
      expected.step(isUndo)
    }
    await agree()
  }

  await editor.clickAt(PLACES[0]!, 2)
  await press([...'written'])
  expected.change(0, 'written')
  await editor.press('更多文字设置')
  await agree()
  await editor.run(() =>
    document.querySelector<HTMLElement>('[aria-label="编辑选中文字"]')!.focus(),
  )
  await press(['control+enter'])
  await expect.poll(() => fs.readFileSync(source, 'utf8')).toContain('{"written"}')
}, 600_000)

test('each word is in the film or in the list, however slow the host is and whoever saves the film', async () => {
  await page.run(`sample.film.open('modal')`)
  const film = await openFilmEditor(client)
  await film.press('展开修改项')
  await film.press('移除修改 01') // the note, which is for the agent
  const random = createRandom(7)
  const last = ['', '']
  const steps: string[] = []
  const areKept = () =>
    expect
      .poll(
        async () => {
          const stored = await film.run(() => JSON.stringify({ ...localStorage }))
          const all = stored + fs.readFileSync(source, 'utf8')
          return last.filter(word => !all.includes(word))
        },
        { message: steps.join(', '), timeout: 60_000 },
      )
      .toEqual([])
  const save = () => {
    steps.push('saved by another program')
    fs.appendFileSync(source, '\n')
  }
  /** Cancels what has begun. */
  const generate = async () => {
    await film.press('生成新版')
    await film.waitFor(`!!document.querySelector('dialog[open], .video-banner[role=alert]')`)
    await film.waitFor(closeDialog)
  }

  for (let round = 0; round < 8; round++) {
    await film.isLocked(false)
    const text = random(2)
    const word = `Word${round}`
    const delay = [0, 500, 5000][random(3)]!
    steps.push(`${word} on text ${text} after ${delay} ms`)
    await delayHost(delay)
    if (random(2)) save()
    await write(PLACES[text]!, word)
    last[text] = word
    if (!random(3)) save()
    if (random(2)) {
      steps.push('generated')
      await generate()
    } else await press(['escape', 'escape'])
    await areKept()
  }
}, 600_000)

test('words typed right before the film is closed are in the list when it opens again', async () => {
  await page.run(`sample.film.open('modal')`)
  await openFilmEditor(client)
  await write(PLACES[0]!, 'last') // the other text's style shows capitals, also in the list once the film has the word
  await page.run(`sample.film.close('modal')`)
  await page.run(`sample.film.open('modal')`)
  const next = await openFilmEditor(client)
  await next.press('编辑文字')
  await next.waitFor(() =>
    [...document.querySelectorAll('textarea')].some(({ value }) => value === 'last'),
  )
}, 300_000)

test.for<[string, string, (film: typeof editor) => unknown]>([
  ['the user clicks beside the picture', 'mean', film => film.clickAt({ x: -0.02, y: 0.5 })],
  ['an agent begins', 'main', () => setTaskBusy(workspace.stateFolder, 'sample-task', true)],
])('a syllable that an input method holds open is kept when %s', async ([, word, end]) => {
  onTestFinished(() => setTaskBusy(workspace.stateFolder, 'sample-task', false))
  await page.run(`sample.film.open('modal')`)
  const film = await openFilmEditor(client)
  await write(PLACES[0]!, word)
  await client.evaluate(async ({ webContents }) => {
    const { debugger: input } = webContents.getFocusedWebContents()!
    input.attach()
    const syllable = { text: '값', selectionStart: 1, selectionEnd: 1 }
    await input.sendCommand('Input.imeSetComposition', syllable)
    input.detach()
  })
  await end(film)
  await film.waitFor(`JSON.stringify({ ...localStorage }).includes('${word}값')`)
})

test('Escape first ends a selection in the picture, and then closes the dialog of the film', async () => {
  await page.run(`sample.film.open('modal')`)
  const film = await openFilmEditor(client)
  const isSelected = `!!document.querySelector('.video-outline')`
  const select = () => film.clickAt(PLACES[0]!).then(() => film.waitFor(isSelected))
  await expect.poll(() => select().catch(() => false)).toBe(true)
  await press(['escape'])
  await film.waitFor(`!${isSelected}`)
  await press(['escape'])
  await page.waitFor(`!document.querySelector('.film-frame')`)
}, 300_000)

test('a text that stands elsewhere in the source gets its change from the list, and never an older one', async () => {
  /** Something else uses the words too, so each change stays one of the single text. */
  const draw = (items: string[]) =>
    fs.writeFileSync(
      source,
      `import { Layer } from 'lattice'

const lines = ${JSON.stringify(items)}
export default () => (
  <Layer style={{ background: '#123', color: 'white', fontSize: 84 }}>
    {lines.map((line, index) => <h1 key={index} lang={line} style={{ margin: 0 }}>{line}</h1>)}
  </Layer>
)
`,
    )
  draw(['red', 'blue'])
  await page.run(`sample.film.open('modal')`)
  const film = await openFilmEditor(client)
  const project = path.join(path.dirname(source), '..', 'project.json')
  const inProject = () => {
    const scenes: { instanceEdits?: { patch: { text: string } }[] }[] = JSON.parse(
      fs.readFileSync(project, 'utf8'),
    ).scenes
    return scenes.flatMap(({ instanceEdits = [] }) => instanceEdits.map(({ patch }) => patch.text))
  }
  const placeOf = (line: number) => ({ x: 0.05, y: 0.15 + line * 0.3 })
  const shows = (picture: string[], list: string[]) =>
    expect.poll(() => texts(['red', 'blue'])).toMatchObject({ picture, list })
  const revision = () =>
    film.run(
      () =>
        document.querySelector<HTMLElement>('.video-workspace')!.dataset.videoPreviewRevision ?? '',
    )
  const save = async (line: number, text: string) => {
    await write(placeOf(line), text)
    await film.press('更多文字设置')
    await film.run(() =>
      document.querySelector<HTMLElement>('[aria-label="编辑选中文字"]')!.focus(),
    )
    await press(['control+enter'])
    await expect.poll(inProject).toEqual([text])
  }
  await shows(['red', 'blue'], ['red', 'blue'])
  await save(0, 'First')
  await shows(['First', 'blue'], ['red', 'blue'])

  draw(['zero', 'red', 'blue'])
  await shows(['zero', 'red', 'blue'], ['First', 'blue'])
  await expect
    .poll(async () => {
      await film.clickAt(placeOf(1))
      return (await texts()).picture
    })
    .toEqual(['zero', 'First', 'blue'])
  await save(1, 'Newer')
  draw(['red', 'blue'])
  await shows(['red', 'blue'], ['Newer', 'blue'])

  // What isn't in the film yet goes along when another program changes something else.
  await write(placeOf(1), 'Last')
  await press(['escape', 'escape'])
  const before = await revision()
  fs.appendFileSync(source, '\n')
  await expect.poll(revision).not.toBe(before)
  await shows(['red', 'Last'], ['Newer', 'Last'])
}, 300_000)
