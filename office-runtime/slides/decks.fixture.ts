/** Opens the sample deck, or a variation of it, in the model, and plays its page. */
import fs from 'node:fs'
import type {
  EditedDeck,
  NativeAnswer,
  NativeInput,
  SlidesOutcome,
  SlideTexts,
} from '../../app/src/editor-service/editor-agents.ts'
import { changedParts, partsOf, zipOf } from '../package/archives.fixture.ts'
import type { Change, Figure, Operation, Slide } from './model.ts'
import { openModel } from './open-model.ts'
import { withMembers } from './read/slide.ts'
import { renumber } from './slide-numbers.ts'

/**
 * The path is relative, so tests have to run from the root of the repository.
 */
export const SAMPLE = new Uint8Array(fs.readFileSync('office-runtime/slides/samples/sample.pptx'))

/** How to change the text of parts, by their names under "ppt/". */
export type Variation = Record<string, (xml: string) => string>

/**
 * Unpacks the sample, lets the variation rewrite its parts, zips them again and opens the result.
 * The returned object then speaks to the model both as the page and as the main process; what the
 * model tells the page unasked gathers in `news`.
 */
export async function openDeck(variation: Variation = {}, editable = true) {
  const parts: Record<string, string | Buffer> = await partsOf(SAMPLE)
  for (const [name, vary] of Object.entries(variation))
    parts[`ppt/${name}`] = vary(String(parts[`ppt/${name}`]))
  // The deck as varied, not the sample. `save` compares with these bytes, so a variation doesn't
  // count as a change.
  const bytes = await zipOf(parts)
  const news: unknown[] = []
  const tellPage = (change: unknown) => void news.push(change)
  const { deck, answer } = await openModel({ bytes, editable, tellPage })
  const call = (message: object) => answer(message) as Change
  // No change is later than Infinity, so this asks for the state without any slides.
  const state = () => call({ type: 'catchUp', revision: Infinity }).state

  const opened = deck.slides
  const ask = (name: string, ...args: unknown[]) => answer({ type: 'agent', name, args }) as never
  /** As the page has them. */
  const slides = (): Slide[] => {
    // Asks for whatever has changed since the opening. In the map below, a changed slide replaces
    // the opened one with its id, because later entries win.
    const { slides: changed, order } = call({ type: 'catchUp', revision: 0 })
    const known = new Map([...opened, ...changed].map(slide => [slide.id, slide]))
    // An order comes only after slides have moved. Until then that of the opening holds.
    const ids = order ?? opened.map(slide => slide.id)
    // Numbers follow the position: if the first slide opened as 1, the one at index 2 becomes 3,
    // wherever it was before.
    return ids.map((id, at) => renumber(known.get(id)!, opened[0]!.number + at))
  }

  return {
    answer,
    bytes,
    slides,
    backdrops: deck.backdrops,
    news,
    state,
    call,
    // Sends the present revision each time, so the edit isn't refused as stale after an agent's
    // change.
    edit: (op: Operation, burst?: string) =>
      call({ type: 'edit', revision: state().revision, ops: [op], burst }),

    // The cast hides that an unknown id gives undefined.
    shape: <Kind = Figure>(slide: number, id: string) =>
      withMembers(slides()[slide]!.shapes).find(one => one.id === id) as Kind,

    /** As the main process calls it. */
    agent: {
      read: (): SlideTexts[] => ask('read'),
      historyTop: (): string => ask('historyTop'),
      // Only texts in `expected` are compared. With the default empty list the operations run
      // without any check for staleness.
      applyTxn: (ops: Operation[], expected: string[] = []): SlidesOutcome<EditedDeck> =>
        ask('applyTxn', { ops }, expected),
      undo: (top: string): EditedDeck | undefined => ask('undo', top),
      nativeCommand: (input: NativeInput): NativeAnswer => ask('nativeCommand', input),
    },

    async save() {
      const { bytes: saved } = (await answer({ type: 'file' })) as { bytes: Uint8Array }
      const savedParts = await partsOf(saved)
      const part = (name: string) => String(savedParts[`ppt/${name}`])
      return { bytes: saved, part, changed: await changedParts(bytes, saved) }
    },
  }
}

/** Adds elements on top of the first slide. */
export const adding = (xml: string): Variation => ({
  'slides/slide1.xml': slide => slide.replace('</p:spTree>', `${xml}</p:spTree>`),
})

/**
 * Declares no namespaces, so it must be put into a part that declares the prefixes `p` and `a`.
 */
export function shapeXml(id: number, properties: string, paragraphs = '<a:p/>', placeholder = '') {
  return (
    `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name=""/><p:cNvSpPr/><p:nvPr>${placeholder}</p:nvPr></p:nvSpPr>` +
    `<p:spPr>${properties}</p:spPr><p:txBody><a:bodyPr/>${paragraphs}</p:txBody></p:sp>`
  )
}

/**
 * Each line becomes a paragraph with one run: "a\n\nb" gives three, the middle one with an empty
 * text.
 */
export const settingText = (slide: number, el: string, text: string) => ({
  op: 'setText' as const,
  target: { slide, el },
  paragraphs: text.split('\n').map(line => ({ runs: [{ text: line }] })),
})
