/** The slides model. It lives in the main process, because agents read and edit it synchronously. */
import { errorMessage } from '../../app/src/lib/coded-error'
import { createSerialQueue } from '../../app/src/lib/serial-queue'
import { type Fields, fieldsOf, textOf } from '../../app/src/lib/values'
import type { Backend, DocumentSource } from '../host/backend'
import { openPackageSteps } from '../package/package'
import { createAgent } from './agent'
import { createLiveDeck } from './live-deck'
import type { Change, DeckOpening, ModelCalls, Refusal } from './model'
import { readPresentation } from './read/presentation'
import { lookUp } from './read/values'
import { createWork } from './turns'
import { writeFile } from './write/file'

/** Even the largest real presentations open within a few seconds. */
const MAX_OPENING_MS = 30_000
/** Of a part that is read. Pictures are only passed on. */
const MAX_PART = { maxTextBytes: 10_000_000, maxElements: 500_000, maxRelationships: 20_000 }
/** A picture is sent to the page in one message. */
const MAX_PICTURE_BYTES = 32 * 1024 * 1024
/** How much more all pictures may take unpacked than packed. Photographs hardly shrink. */
const MAX_PICTURE_GROWTH = 256 * 1024 * 1024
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
  let work = createWork(MAX_OPENING_MS)
  const file = await work(openPackageSteps(bytes, { ...MAX_PART, work: steps => work(steps) }))
  const presentation = await readPresentation(file, work)
  work = createWork()
  const { width, height, lock, parts, pictures } = presentation
  const deck = createLiveDeck(presentation, editable)
  let isOpen = true
  /** One at a time, since a slide asks for all of its pictures at once. */
  const pictureQueue = createSerialQueue()
  const unpackedPictures = new Set<string>()
  let pictureGrowth = 0

  const answers: Answers = {
    edit,
    undo: () => deck.travel(-1) ?? deck.since(Infinity),
    redo: () => deck.travel(1) ?? deck.since(Infinity),
    part: ({ part }) => parts[Number(part)]!,
    catchUp: ({ revision }) => deck.since(revision),
    picture: ({ picture }) => pictureQueue.run(() => readPicture(textOf(picture))),
    copy(message) {
      deck.copyText(message)
      return null
    },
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
    version: () => deck.state().version,

    content: (): DeckOpening => ({ width, height, lock, parts: parts.length }),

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
    if (!isOpen || !pictures.has(name)) return null
    const { unpacked, packed } = file.sizeOf(name)
    const growth = unpackedPictures.has(name) ? 0 : Math.max(unpacked - packed, 0)
    if (unpacked > MAX_PICTURE_BYTES || pictureGrowth + growth > MAX_PICTURE_GROWTH) return null
    unpackedPictures.add(name)
    pictureGrowth += growth
    try {
      // Copied, since an unpacked picture is a view of the whole file, which would be sent along with it.
      return { name, bytes: new Uint8Array(await file.bytes(name)) }
    } catch {
      return null // the page shows a labelled frame instead, and the picture stays in the file
    }
  }
}
