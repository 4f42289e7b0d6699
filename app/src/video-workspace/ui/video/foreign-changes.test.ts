/**
 * The user changes texts while agents rework the film, and both by chance: each change ends at its own text, or the list has
 * it. `CHANCE_SEED` repeats a run, and `CHANCE_STEPS` makes a long one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Chance, codeOfScene, createFilm } from './film-author.fixture'
import type { VideoHost, VideoRequests } from './host'
import { isHidden, isLocalTask } from './local-edits'
import type { VideoLocalEdit } from './state'
import { createWorkspace } from './workspace'

const seed = Number(process.env.CHANCE_SEED) || 1
const steps = Number(process.env.CHANCE_STEPS) || 120
/** After so many a new film begins. */
const STEPS_A_FILM = 40
const page = new EventTarget()

beforeEach(() => {
  vi.useFakeTimers()
  for (const name of ['addEventListener', 'removeEventListener', 'dispatchEvent'] as const)
    vi.stubGlobal(name, page[name].bind(page))
  vi.stubGlobal('BroadcastChannel', function create() {
    return { postMessage() {}, close() {} }
  })
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

type Message = { type: string; requestId?: unknown; edits?: (VideoLocalEdit & object)[] }
/** Words or a size. */
type Value = string | number
type Port = { onmessage?(event: { data: string }): void }

/** The editor with the film's picture, in which the user clicks. */
async function openEditor(film: ReturnType<typeof createFilm>, stored = new Map<string, string>()) {
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => void stored.set(key, text),
    removeItem: (key: string) => void stored.delete(key),
  })
  const workspace = createWorkspace({
    sessionId: 'task',
    host: { editability: async () => ({ allowed: true }) } as unknown as VideoHost,
    requests: film.requests as unknown as VideoRequests,
  })
  let designs: VideoLocalEdit[] = []
  const [port, proof]: Port[] = [{}, {}]
  const contentWindow = {
    postMessage(message: Message | string) {
      if (typeof message === 'string') return proof!.onmessage!({ data: message })
      if (message.type === 'local-designs') designs = message.edits!
      if (message.type === 'tell-typing') report({ ...message, type: 'typing-told' })
    },
  }
  Object.assign(workspace.elements.frame, { current: { contentWindow } })
  const dispatch = (fields: object) =>
    page.dispatchEvent(Object.assign(new Event('message'), { source: contentWindow, ...fields }))
  function report(message: object) {
    const { revision } = workspace.now.state!
    dispatch({ data: { channel: 'lattice-video', revision, ...message } })
  }
  const end = workspace.start()
  const settle = () => vi.advanceTimersByTimeAsync(2600) // longer than the editor waits between two questions
  await settle()
  dispatch({ ports: [port, proof] })
  workspace.effect(
    ({ state }) => [state!.revision],
    () => {
      setTimeout(() => {
        report({ type: 'ready' })
        for (const edit of film.missing()) report({ type: 'edit-missing', ...edit })
      })
    },
  )

  /** The texts as the picture shows them, with the changes that aren't in the film yet. */
  const texts = () =>
    film.texts().map(text => {
      const { sourceId, instance, words, size } = text.drawn
      const design = designs.findLast(
        ({ writeTarget, start, end }) =>
          writeTarget.sceneId === text.scene.id &&
          start <= text.frame &&
          text.frame < end &&
          JSON.stringify(writeTarget.instance) === JSON.stringify(instance) &&
          writeTarget.sourceId === sourceId,
      )
      return { ...text, shown: { text: words, fontSize: size, ...design?.patch } }
    })

  async function click(name: number) {
    const { drawn, scene, start, frame, place, picture } = texts().find(
      ({ text }) => text.name === name,
    )!
    const { tag, words, size = 20, sourceId, instance } = drawn
    workspace.set({ frame })
    report({ type: 'frame-ready', frame, ready: true })
    port!.onmessage!({ data: 'click ' })
    report({
      ...{
        type: 'select',
        frame,
        contentKind: 'text',
        sourceId,
        writeSourceId: sourceId,
        instance,
      },
      region: { x: 0, y: 0, width: 0.5, height: 0.5 },
      target: { path: [place], tag, signature: `${tag}||${words}`, label: words },
      selection: { text: words, tag, styles: { fontSize: `${size}px` } },
      isOnlyText: picture.filter(text => text.words === words).length === 1,
      ...{ localFrame: frame - start, localDurationFrames: scene.frames },
    })
    await vi.advanceTimersByTimeAsync(0)
  }

  return { stored, workspace, texts, click, report, settle, end }
}

async function play(chance: Chance, log: string[]) {
  const film = createFilm(chance)
  let { stored, workspace, texts, click, report, settle, end } = await openEditor(film)
  /** By the user's words and sizes: the text that he has given them to, and how it has been written since. */
  const owners = new Map<Value, { name: number; forms: string[]; before?: number }>()
  /** What each text is to have. */
  const wanted = new Map<number, Value>()
  const find = (name: number) => texts().find(({ text }) => text.name === name)

  /** The value replaces what the text shows, which may be for another one with the same code. */
  function want({ text, shown, key }: ReturnType<typeof texts>[number], value: Value) {
    wanted.delete(owners.get(shown[key]!)?.name ?? 0)
    wanted.set(text.name, value)
  }

  async function changeText() {
    const all = texts()
    const chosen = all[chance(all.length)]!
    const { text, form, key } = chosen
    await choose(text.name)
    if (workspace.now.selection?.writeCapabilities?.fields[key]) {
      const value = key === 'text' ? `User${owners.size}` : 100 + owners.size
      log.push(`${value} for ${text.name}, "${text.words}"`)
      workspace.text.change(key, value)
      want(chosen, value)
      owners.set(value, { name: text.name, forms: [form] })
      const way = chance(5)
      if (way === 0) return killWhileSaving()
      if (way === 1) await workspace.saveOpenText()
    }
    workspace.clearSelection()
  }

  /** A click also gives a text the waiting changes of another one with the same words. */
  async function choose(name: number) {
    const before = find(name)!.shown
    await click(name)
    const now = find(name)!
    for (const key of ['text', 'fontSize'] as const) {
      const value = now.shown[key]!
      const owner = owners.get(value)
      if (!owner || value === before[key] || owner.name === name) continue
      log.push(`${value} goes to ${name}`)
      if (wanted.get(owner.name) === value) wanted.delete(owner.name)
      if (key === now.key) want(now, value)
      owners.set(value, { name, forms: [...owner.forms, now.form], before: owner.name }) // which may have it too
    }
  }

  /** The film has the change, and the editor never hears of it. */
  async function killWhileSaving() {
    log.push('the client is killed')
    film.cutOff(true)
    void workspace.saveOpenText()
    await settle()
    end()
    film.cutOff(false)
    ;({ stored, workspace, texts, click, report, settle, end } = await openEditor(film, stored))
  }

  /** Each change that waits gets a click on its own text, and those whose text is gone are removed. */
  async function takeUpWaiting() {
    const { queue, state } = workspace.now
    for (const task of queue.filter(isLocalTask).filter(task => isHidden(task, state!.revision))) {
      const [[key, value]] = Object.entries(task.localEdit.patch) as [['text' | 'fontSize', Value]]
      const { name } = owners.get(value)!
      if (wanted.get(name) !== value || !find(name)) workspace.removeLocalTask(task, key)
      else {
        log.push(`${value} is for ${name}`)
        want(find(name)!, value)
        await choose(name)
        if (find(name)!.shown[key] !== value) {
          workspace.locate(task, true)
          report({ type: 'frame-ready', frame: workspace.now.frame, ready: true })
          await choose(name)
        }
        expect(find(name)!.shown[key], log.join('\n')).toBe(value)
      }
      workspace.clearSelection()
      await settle()
    }
  }

  function check() {
    const all = texts()
    const told = () => [...log, ...film.scenes().map(codeOfScene)].join('\n')
    const listed = workspace.now.queue.flatMap(({ localEdit }) => Object.values(localEdit!.patch))
    const places = new Map(
      all.flatMap(text => Object.values(text.shown).map(value => [value as Value, text])),
    )
    for (const [value, place] of places) {
      const { text, form } = place
      const owner = owners.get(value)
      if (!owner || owner.before === text.name) continue
      const isAlike = [...owner.forms, find(owner.name)?.form].includes(form)
      if (owner.name !== text.name && !isAlike)
        expect.fail(`${value} is at ${text.name}, not at ${owner.name}\n${told()}`)
      // Of texts that are written alike nobody could say which is which.
      if (wanted.get(owner.name) === value) want(place, value)
      owners.set(value, { ...owner, name: text.name, forms: [...owner.forms, form] })
    }
    for (const [name, value] of wanted)
      if (find(name) && !places.has(value) && !listed.includes(value))
        expect.fail(`${value} of ${name} is lost\n${told()}`)
  }

  for (let step = 0; step < STEPS_A_FILM; step++) {
    const kind = chance(9)
    if (kind < 3) {
      const isByTools = chance(3) > 0
      if (isByTools) await workspace.writeChanges() // others write into the film without asking
      log.push(`the film is reworked${isByTools ? ' with his words' : ''}`)
      for (const name of film.rework())
        if (typeof wanted.get(name) === 'string') wanted.delete(name)
      for (const [name, value] of wanted) if (film.lost().includes(value)) wanted.delete(name)
    } else if (kind < 7) await changeText()
    else if (kind < 8) await workspace.submit()
    else await takeUpWaiting()
    await settle()
    check()
  }
  end()
}

test(`each change ends at its own text or waits, seed ${seed}, ${steps} steps`, async () => {
  let state = seed * 7919 + 17
  const chance = (below: number) => {
    state = (state * 48_271) % 2_147_483_647
    return state % below
  }
  for (let step = 0; step < steps; step += STEPS_A_FILM) await play(chance, [])
}, 3_600_000)
