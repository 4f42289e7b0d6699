/** The slides model. It lives in the main process, because agents read and edit it synchronously. */
import { errorMessage } from '../../app/src/lib/coded-error'
import { type Fields, fieldsOf, textOf } from '../../app/src/lib/values'
import type { Backend, DocumentSource } from '../host/backend'
import { openPackage } from '../package/package'
import { createAgent } from './agent'
import { createLiveDeck } from './live-deck'
import type { Change, Deck, ModelCalls, Refusal } from './model'
import { readPresentation } from './read/presentation'
import { lookUp } from './read/values'
import { writeFile } from './write/file'

const REFUSALS: Record<string, Refusal> = {
  stale: 'stale',
  readOnly: 'readOnly',
  animated: 'animated',
  invalid: 'invalid',
  forbidden: 'invalid',
}

type Answers = {
  [Type in keyof ModelCalls]: (
    message: Fields,
  ) => ModelCalls[Type]['answer'] | Promise<ModelCalls[Type]['answer']>
}

export async function openSlides({ bytes, editable, tellPage }: DocumentSource) {
  const file = openPackage(bytes)
  const presentation = await readPresentation(file)
  const { width, height, lock, backdrops, pictures } = presentation
  const deck = createLiveDeck(presentation, editable)
  let isOpen = true

  const answers: Answers = {
    edit,
    undo: () => deck.travel(-1) ?? deck.since(Infinity),
    redo: () => deck.travel(1) ?? deck.since(Infinity),
    catchUp: ({ revision }) => deck.since(revision),
    picture: ({ picture }) => readPicture(textOf(picture)),
    select({ slide, shapes, isComposing }) {
      deck.selection = {
        slide: Number.isInteger(slide) ? Number(slide) : 0,
        shapes: Array.isArray(shapes) ? shapes.map(textOf) : [],
        isComposing: isComposing === true,
      }
      return null
    },
  }

  return {
    agent: createAgent({ deck, size: { width, height }, tellPage, isOpen: () => isOpen }),

    content(): Deck {
      const slides = deck.slides().map(slide => slide.view)
      return { width, height, lock, slides, backdrops, state: deck.state() }
    },

    answer(message: unknown): unknown {
      const fields = fieldsOf(message)
      return lookUp<(message: Fields) => unknown>(answers, textOf(fields.type))?.(fields) ?? null
    },

    async serialize(draft: unknown) {
      const slides = deck.slidesToSave(fieldsOf(draft).version)
      return { bytes: (await writeFile(file, presentation, slides)) ?? bytes }
    },

    dispose() {
      isOpen = false
    },
  } satisfies Backend

  function edit({ revision, ops, burst }: Fields): Change {
    try {
      return deck.editForPage(revision, ops, textOf(burst) || undefined)
    } catch (error) {
      const refused = lookUp(REFUSALS, textOf(fieldsOf(error).code))
      if (!refused) console.warn(`[office-runtime] pptx edit failed: ${errorMessage(error)}`)
      return { ...deck.since(revision), refused: refused ?? 'invalid' }
    }
  }

  async function readPicture(name: string) {
    if (!pictures.has(name)) return null
    try {
      // A stored picture is a view of the whole file, and the whole file would travel with it.
      return { name, bytes: new Uint8Array(await file.bytes(name)) }
    } catch {
      return null // the page shows a frame in its place, and the part is kept
    }
  }
}
