/**
 * Opens the slides model. It lives in a worker of its editor's page: a presentation from a stranger can keep it busy for
 * minutes or use up its memory, which then harms no other document.
 */
import { errorMessage } from '../../app/src/lib/coded-error'
import { createSerialQueue } from '../../app/src/lib/serial-queue'
import { type Fields, fieldsOf, textOf } from '../../app/src/lib/values'
import { openPackage } from '../package/package'
import type { Bytes } from '../package/zip'
import { createAgent } from './agent'
import { createLiveDeck } from './live-deck'
import type { Change, Deck, ModelCalls, Refusal } from './model'
import { readPresentation } from './read/presentation'
import { lookUp } from './read/values'
import { writeFile } from './write/file'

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

export interface ModelSource {
  bytes: Bytes
  editable: boolean
  wasLoadedAgain?: boolean
  /** Shows the page what an agent has changed. */
  tellPage(change: Change): void
}

type Answers = {
  [Type in keyof ModelCalls]: (
    message: Fields,
  ) => ModelCalls[Type]['answer'] | Promise<ModelCalls[Type]['answer']>
}

export async function openModel({ bytes, editable, wasLoadedAgain, tellPage }: ModelSource) {
  const file = openPackage(bytes)
  const presentation = await readPresentation(file)
  const { width, height, lock, slides, backdrops, pictures } = presentation
  const live = createLiveDeck(presentation, editable)
  const agent = createAgent({ deck: live, size: { width, height }, tellPage, wasLoadedAgain })
  /** One at a time, since a slide asks for all of its pictures at once. */
  const pictureQueue = createSerialQueue()
  const unpackedPictures = new Set<string>()
  let pictureGrowth = 0

  const answers: Answers = {
    edit,
    undo: () => live.travel(-1) ?? live.since(Infinity),
    redo: () => live.travel(1) ?? live.since(Infinity),
    catchUp: ({ revision }) => live.since(revision),
    picture: ({ picture }) => pictureQueue.run(() => readPicture(textOf(picture))),
    copy(message) {
      live.copyText(message)
      return null
    },
    select({ slide, shapes, isComposing }) {
      live.selection = {
        slide: Number.isInteger(slide) ? Number(slide) : 0,
        shapes: Array.isArray(shapes) ? shapes.map(textOf) : [],
        isComposing: isComposing === true,
      }
      return null
    },
    async file() {
      const { version, content } = live.keep()
      const written = await writeFile(file, presentation, content.slides)
      return { version, bytes: written ?? bytes.slice() }
    },
    agent: ({ name, args }) =>
      lookUp<(...args: never[]) => unknown>({ ...agent }, textOf(name))?.(...(args as never[])),
  }

  const deck: Deck = { width, height, lock, slides: slides.map(slide => slide.view), backdrops }
  return {
    deck,
    answer(message: unknown): unknown {
      const fields = fieldsOf(message)
      return lookUp<(message: Fields) => unknown>(answers, textOf(fields.type))?.(fields) ?? null
    },
  }

  function edit({ revision, ops, burst }: Fields): Change {
    try {
      return live.editForPage(revision, ops, textOf(burst) || undefined)
    } catch (error) {
      const refused = lookUp(REFUSALS, textOf(fieldsOf(error).code))
      if (!refused) console.warn(`The edit failed: ${errorMessage(error)}`)
      return { ...live.since(revision), refused: refused ?? 'invalid' }
    }
  }

  async function readPicture(name: string) {
    if (!pictures.has(name)) return null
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
