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
type Port = { onmessage?(event: { data: string }): void }

/** The editor with the film's picture, in which the user clicks. */
async function openEditor(film: ReturnType<typeof createFilm>) {
  const stored = new Map<string, string>()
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
      const { sourceId, instance, words } = text.drawn
      const design = designs.findLast(
        ({ writeTarget, start, end }) =>
          writeTarget.sceneId === text.scene.id &&
          start <= text.frame &&
          text.frame < end &&
          JSON.stringify(writeTarget.instance) === JSON.stringify(instance) &&
          writeTarget.sourceId === sourceId,
      )
      return { ...text, shown: design?.patch.text ?? words }
    })

  async function click(name: number) {
    const { drawn, scene, start, frame, place, picture } = texts().find(
      ({ text }) => text.name === name,
    )!
    const { tag, words, sourceId, instance } = drawn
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
      selection: { text: words, tag, styles: {} },
      isOnlyText: picture.filter(text => text.words === words).length === 1,
      ...{ localFrame: frame - start, localDurationFrames: scene.frames },
    })
    await vi.advanceTimersByTimeAsync(0)
  }

  return { workspace, texts, click, report, settle, end }
}

async function play(chance: Chance, log: string[]) {
  const film = createFilm(chance)
  const { workspace, texts, click, report, settle, end } = await openEditor(film)
  /** By the user's words: the text that he has given them to, and how it was written then. */
  const owners = new Map<string, { name: number; form: string }>()
  /** What each text is to say. */
  const wanted = new Map<number, string>()
  const find = (name: number) => texts().find(({ text }) => text.name === name)

  /** The words replace those that the text shows, which may be for another one with the same code. */
  function want({ text, shown }: ReturnType<typeof texts>[number], words: string) {
    wanted.delete(owners.get(shown)?.name ?? 0)
    wanted.set(text.name, words)
  }

  async function changeText() {
    const all = texts()
    const chosen = all[chance(all.length)]!
    const { text, form } = chosen
    await click(text.name)
    if (workspace.now.selection?.writeCapabilities?.fields.text) {
      const words = `User${owners.size}`
      log.push(`${words} for ${text.name}, "${text.words}"`)
      workspace.text.change('text', words)
      want(chosen, words)
      owners.set(words, { name: text.name, form })
      if (!chance(3)) await workspace.saveOpenText()
    }
    workspace.clearSelection()
  }

  /** Each change that waits gets a click on its own text, and those whose text is gone are removed. */
  async function takeUpWaiting() {
    const { queue, state } = workspace.now
    for (const task of queue.filter(isLocalTask).filter(task => isHidden(task, state!.revision))) {
      const words = task.localEdit.patch.text!
      const { name } = owners.get(words)!
      if (wanted.get(name) !== words || !find(name)) workspace.removeLocalTask(task, 'text')
      else {
        log.push(`${words} is for ${name}`)
        want(find(name)!, words)
        await click(name)
        if (find(name)!.shown !== words) {
          workspace.locate(task, true)
          report({ type: 'frame-ready', frame: workspace.now.frame, ready: true })
          await click(name)
        }
        expect(find(name)!.shown, log.join('\n')).toBe(words)
      }
      workspace.clearSelection()
      await settle()
    }
  }

  function check() {
    const all = texts()
    const told = () => [...log, ...film.scenes().map(codeOfScene)].join('\n')
    const listed = workspace.now.queue.map(({ localEdit }) => localEdit!.patch.text)
    const places = new Map(all.map(text => [text.shown, text]))
    for (const [words, place] of places) {
      const { text, form } = place
      const owner = owners.get(words)
      if (!owner || owner.name === text.name) continue
      if (form !== owner.form && form !== find(owner.name)?.form)
        expect.fail(`${words} is at ${text.name}, not at ${owner.name}\n${told()}`)
      // Of texts that are written alike nobody could say which is which.
      if (wanted.get(owner.name) === words) want(place, words)
      owners.set(words, { name: text.name, form })
    }
    for (const [name, words] of wanted)
      if (find(name) && !places.has(words) && !listed.includes(words))
        expect.fail(`${words} of ${name} is lost\n${told()}`)
  }

  for (let step = 0; step < STEPS_A_FILM; step++) {
    const kind = chance(9)
    if (kind < 3) {
      log.push('the film is reworked')
      for (const name of film.rework()) wanted.delete(name)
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
