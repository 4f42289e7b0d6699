/** The page's copy of the deck, and its one way to the model: messages go out one at a time, in the order of the user's actions. */
import { createSerialQueue } from '../../../app/src/lib/serial-queue'
import type { Draft } from '../../page/saving.page'
import { editable } from '../../page/setting.page'
import type {
  Change,
  Deck,
  ModelMessage,
  ModelState,
  Operation,
  Refusal,
  Slide,
  SlidesFile,
} from '../model'
import { renumber } from '../slide-numbers'
import { receiveFile, sendFile } from './file.page'
import { isCommand } from './key-command.page'
import { callModel, onNews, openModel } from './model-calls.page'

/** Agents that write without pause can make an edit stale several times in a row. */
const ATTEMPTS = 20

/** What caused a change: an edit by the user, an undo or redo for whose outcome he waits, or an agent. */
export type Cause = 'edit' | 'undo' | 'redo' | 'agent'

interface EditOptions {
  burst?: string
  /** Whether a stale edit may be built and sent again, because it makes sense whatever an agent has changed. */
  canAdapt?: boolean
}

export type DeckCopy = ReturnType<typeof copyDeck>

export async function loadDeck(file: SlidesFile) {
  return copyDeck(await openModel(await receiveFile(file), editable))
}

function copyDeck(opened: Deck) {
  const queue = createSerialQueue()
  /** The last argument is the slide to show, as it was before the change. */
  const listeners: ((change: Change, cause: Cause, before?: Slide) => void)[] = []
  let state: ModelState = { revision: 0, version: 0, canUndo: false, canRedo: false }
  const known = new Map(opened.slides.map(slide => [slide.id, { slide, revision: state.revision }]))
  let order = { ids: [...known.keys()], revision: state.revision }
  const firstNumber = opened.slides[0]?.number ?? 1
  let savedVersion = state.version
  let unanswered = 0
  /** Counts the user's clicks and keys, without commands such as Ctrl+Z. */
  let presses = 0
  addEventListener('pointerdown', () => presses++, true)
  addEventListener('keydown', event => void (isCommand(event) || presses++), true)
  onNews(change => adopt(change, 'agent'))

  return {
    width: opened.width,
    height: opened.height,
    backdrops: opened.backdrops,
    lock: opened.lock,
    isEditable: editable && !opened.lock,
    slides: (): Slide[] => order.ids.map(id => known.get(id)!.slide),
    slide: (id: string) => known.get(id)?.slide,
    positionOf: (id: string) => order.ids.indexOf(id),
    revisionOf: (id: string) => known.get(id)?.revision,
    onChange: (listener: (typeof listeners)[number]) => void listeners.push(listener),

    /** `build` runs once the earlier edits are answered, so it sees the deck that its operations will meet. */
    edit(build: () => Operation[], options: EditOptions = {}): Promise<Refusal | undefined> {
      return change(() => transact(build, options))
    },

    /** If the text can't be kept, a paste gets its letters only. */
    keepCopy: (build: () => ModelMessage<'copy'>) =>
      queue.run(() => callModel(build())).catch(() => {}),

    history: {
      undo: () => travel('undo'),
      redo: () => travel('redo'),
      canUndo: () => state.canUndo,
      canRedo: () => state.canRedo,
    },

    /** Resolves when the model has every edit, and the page every change of the model. */
    settle: () => queue.run(catchUp),
    isDirty: () => unanswered > 0 || state.version !== savedVersion,

    async takeDraft(): Promise<Draft> {
      // Only asked for in the queue: later edits needn't wait until the file is written.
      const { writing } = await queue.run(() => ({ writing: callModel({ type: 'file' }) }))
      const { version, bytes } = await writing
      await sendFile(bytes)
      return {
        payload: undefined,
        onSaved() {
          savedVersion = version
        },
      }
    },
  }

  /** Shows the user what it has changed, unless he has turned to something else by then. */
  function travel(type: 'undo' | 'redo') {
    const before = presses
    return change(
      () => callModel({ type }),
      () => (presses === before ? type : 'edit'),
    )
  }

  function change(send: () => Promise<Change>, cause: () => Cause = () => 'edit') {
    unanswered++
    return queue.run(async () => {
      const answer = await send().catch(error => {
        console.error('The slides model did not answer:', error)
        return { state, slides: [], refused: 'invalid' } satisfies Change
      })
      unanswered--
      adopt(answer, cause())
      return answer.refused
    })
  }

  async function transact(build: () => Operation[], { burst, canAdapt }: EditOptions) {
    for (let attempt = 1; ; attempt++) {
      const ops = build()
      if (!ops.length) return { state, slides: [] }
      const answer = await callModel({ type: 'edit', revision: state.revision, ops, burst })
      if (answer.refused !== 'stale') return answer
      await catchUp()
      if (!canAdapt || attempt === ATTEMPTS) return answer
    }
  }

  async function catchUp() {
    const missed = await callModel({ type: 'catchUp', revision: state.revision })
    if (missed.state.revision > state.revision) adopt(missed, 'agent')
  }

  /** News can arrive after an answer that already held them. */
  function adopt(change: Change, cause: Cause) {
    const { revision } = change.state
    const before = known.get(change.reveal ?? '')?.slide
    for (const slide of change.slides)
      if (revision >= (known.get(slide.id)?.revision ?? 0)) known.set(slide.id, { slide, revision })
    if (change.order && revision >= order.revision) order = { ids: change.order, revision }
    for (const [at, id] of order.ids.entries()) {
      const one = known.get(id)!
      one.slide = renumber(one.slide, firstNumber + at)
    }
    if (revision >= state.revision) state = change.state
    for (const listener of listeners) listener(change, cause, before)
  }
}
