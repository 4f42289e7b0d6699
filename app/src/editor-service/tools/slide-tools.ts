/**
 * The tools for presentations. The deck itself compares the boxes' texts once more as it writes, since the user may type
 * meanwhile. Agents count slides from 1, the deck from 0.
 */
import { randomUUID } from 'node:crypto'
import { waitForReload } from '../../documents/office-preview/view-script'
import { type Fields, fieldsOf, textOf } from '../../lib/values'
import type {
  EditedDeck,
  NowOrLater,
  SetTextOp,
  SlidesAgent,
  SlideTextBox,
  SlideTexts,
  ToldBoxes,
} from '../editor-agents'
import { type EditorTool, EditorToolError, objectSchema } from '../tool'
import {
  boolArg,
  editsArg,
  editsSchema,
  FILE_ID_SCHEMA,
  fingerprint,
  HASH_SCHEMA,
  hashArg,
  idArg,
  intArg,
  SAVE_SCHEMA,
  TEXT_SCHEMA,
  textArg,
} from './arguments'
import type { EditLog, SlidesUndo } from './edit-log'
import { editPosition, failure, invalidArgument } from './failures'
import { saveResult } from './saving'
import {
  type Editors,
  type KindGroup,
  requireEditable,
  requireFileId,
  requireKind,
  requireReady,
  type View,
} from './views'

const SLIDE_KINDS: KindGroup = { kinds: ['pptx'], label: '幻灯片文件（pptx）' }
const WHOLE_BOX_HINT = '（slides_set_text 的指纹是整个文本框的文字，先用 slides_read 取）'

/**
 * Serves both as the schema shown to the agent and as the limits given to intArg, so the two can't
 * drift apart.
 */
const SLIDE_SCHEMA = { type: 'integer', minimum: 1 }
const BOX_PROPERTIES = { slide: SLIDE_SCHEMA, elementId: { type: 'string', minLength: 1 } }

const SLIDES_READ = {
  name: 'slides_read',
  description:
    '读取 pptx 各页文本框的文字与 hash。可按 slide（从 1 开始）或 elementId（选区 anchor 里的 objectId）筛选。',
  inputSchema: objectSchema({ fileId: FILE_ID_SCHEMA, ...BOX_PROPERTIES }, 'fileId'),
}

const SLIDES_SET_TEXT = {
  name: 'slides_set_text',
  description:
    '改写 pptx 文本框的全部文字（保留原有字体格式；换行分段落）。originalHash 是该文本框整段文字的 hash，先用 slides_read 取。多处修改是一步撤销。',
  inputSchema: objectSchema(
    {
      fileId: FILE_ID_SCHEMA,
      edits: editsSchema({ ...BOX_PROPERTIES, originalHash: HASH_SCHEMA, text: TEXT_SCHEMA }),
      save: SAVE_SCHEMA,
    },
    'fileId',
    'edits',
  ),
}

type Box = { slide: number; elementId: string }
type BoxEdit = Box & { hash: string; text: string }

export function createSlideTools(manager: Editors, log: EditLog): EditorTool[] {
  async function read(args: Fields) {
    const view = requireKind(requireReady(manager, requireFileId(args)), SLIDE_KINDS)
    const slide = intArg(args.slide, 'slide', SLIDE_SCHEMA)
    const id = idArg(args.elementId, 'elementId 必须是非空字符串（选区 anchor 里的 objectId）')
    // Turns the agent's number into the deck's index: slide 3 becomes 2. An omitted slide stays
    // undefined, and the minimum of 1 leaves no valid 0 that could be mistaken for it.
    const told = { slide: slide && slide - 1, elementId: id }
    const deck = await readDeck(await requireSlides(manager, view), told)
    // The deck's answer is narrowed here too, so the result is right even if the deck returns more
    // than was asked for. Slides without a match are dropped only when an elementId was given;
    // otherwise a slide with no text boxes stays in the list with empty elements.
    const slides = deck
      .filter(({ index }) => !slide || index === slide - 1)
      .map(({ index, elements }) => ({
        slide: index + 1,
        elements: elements.filter(box => !id || box.id === id).map(describeBox),
      }))
      .filter(({ elements }) => !id || elements.length > 0)
    // A slide that doesn't exist is an error, while an elementId that matches nothing gives an
    // empty list. On a deck of 5 slides, asking for slide 9 throws, but slide 9 together with an
    // elementId returns no slides.
    if (slide && !id && slides.length === 0)
      throw failure('ELEMENT_NOT_FOUND', `没有第 ${slide} 页`)
    return { fileId: view.viewId, slides }
  }

  async function setText(args: Fields) {
    const view = requireKind(requireEditable(manager, args), SLIDE_KINDS)
    const save = boolArg(args.save, 'save')
    const edits = editsArg(args.edits, readEdit)
    // Each edit replaces a whole box, so two edits of one box can't both hold. Two edits of box
    // "a" on slide 2 share the key "2:a", which leaves a set of 1 for 2 edits, and the call is
    // refused.
    const boxes = new Set(edits.map(({ slide, elementId }) => `${slide}:${elementId}`))
    if (boxes.size < edits.length) throw failure('OVERLAPPING_EDITS')

    const agent = await requireSlides(manager, view)
    const editId = randomUUID()
    // Reading, checking and writing are chained with then and not with await, because an await
    // yields even when the answer is already there and would let the user type in between.
    // checkEdits throws before write is reached, so one stale box stops all the edits.
    const texts = await then(readDeck(agent), before => {
      const checks = checkEdits(before, edits)
      return then(write(agent, edits, checks), ({ texts, historyTop }) => {
        // The history top names the deck's undo step for this edit, and undoSlidesEdit goes ahead
        // only while it is still the newest.
        const undo = { type: 'slides', top: historyTop, checks } as const
        log.remember(view, { editId, summary: `改写文本框 ${edits.length} 处`, undo })
        return texts
      })
    })
    // Text and hash come from what the deck holds after the write, not from the argument, so they
    // agree with what a later slides_read would compute for an unchanged box.
    const written = edits.map(({ slide, elementId }) => {
      const text = textIn(texts, { slide, elementId }) ?? ''
      return { slide, elementId, text, hash: fingerprint(text) }
    })
    return {
      fileId: view.viewId,
      editId,
      edits: written,
      ...(await saveResult(manager, view, save)),
    }
  }

  return [
    { ...SLIDES_READ, handler: read },
    { ...SLIDES_SET_TEXT, handler: setText },
  ]
}

/**
 * Uses the deck's own undo instead of writing the old texts back. That works only while this edit
 * is the newest step, unlike sheet edits, which can be undone in any order. The steps are: compare
 * the history top, undo, publish the deck, then compare the texts.
 */
export async function undoSlidesEdit(manager: Editors, view: View, { top, checks }: SlidesUndo) {
  const agent = await requireSlides(manager, view)
  const requireTop = () =>
    then(agent.historyTop(), newest => {
      if (newest !== top) throw failure('CHANGED_AFTER_EDIT')
    })
  // When the deck returns nothing, the top is looked at once more to pick the right error:
  // CHANGED_AFTER_EDIT if another step has arrived meanwhile, UNDO_NOT_AVAILABLE if the top is
  // still the same.
  const undo = () =>
    then(agent.undo(top), slides => {
      if (slides) return publish(agent, slides)
      return then(requireTop(), () => {
        throw failure('UNDO_NOT_AVAILABLE')
      })
    })
  const { texts } = await then(requireTop(), undo)
  // By now the undo has taken place and the deck has been published. A mismatch therefore doesn't
  // mean that nothing happened, which is why the message asks the user to check.
  if (checks.some(check => textIn(texts, check) !== check.before)) {
    throw failure('CHANGED_AFTER_EDIT', '撤销后的文字与修改前不一致，请让用户检查')
  }
}

/**
 * Returns undefined instead of throwing, so a caller can treat a deck that isn't ready as an
 * ordinary case; requireSlides turns it into an error. The agent is fetched only after the wait
 * for a reload.
 */
export async function readySlides(manager: Editors, view: View): Promise<SlidesAgent | undefined> {
  await waitForReload(view.page)
  const agent = manager.editorSlidesAgent(view.viewId) as SlidesAgent | null
  return agent?.ready() ? agent : undefined
}

async function requireSlides(manager: Editors, view: View): Promise<SlidesAgent> {
  const agent = await readySlides(manager, view)
  if (!agent) throw failure('EDITOR_NOT_READY')
  return agent
}

/**
 * Goes on at once unless there is something to wait for. So with a runtime that answers at once, nothing comes between an
 * agent's reading and writing.
 */
function then<Answer, Result>(
  answer: NowOrLater<Answer>,
  next: (answer: Answer) => NowOrLater<Result>,
): NowOrLater<Result> {
  if (!(answer instanceof Promise)) return next(answer)
  // The error handler sees only a rejection of the answer itself, not what next throws. Errors
  // already meant for the agent pass unchanged, and others become EDITOR_NOT_READY.
  return answer.then(next, error => {
    if (error instanceof EditorToolError) throw error
    throw failure('EDITOR_NOT_READY', '幻灯片页面暂时无法访问')
  })
}

function readDeck(agent: SlidesAgent, told?: ToldBoxes): NowOrLater<SlideTexts[]> {
  return then(agent.read(told), deck => {
    if (!deck) throw failure('EDITOR_NOT_READY')
    if ('error' in deck) throw failure(deck.error, deck.detail)
    return deck
  })
}

/**
 * The expected texts and the ops are both mapped from the edits in order, so entry 2 of one
 * belongs to entry 2 of the other. The stale index that comes back thus points to the agent's own
 * edit.
 */
function write(agent: SlidesAgent, edits: BoxEdit[], checks: SlidesUndo['checks']) {
  const expected = checks.map(({ before }) => before)
  return then(agent.applyTxn({ ops: edits.map(setTextOp) }, expected), outcome => {
    if (outcome.applied) return publish(agent, outcome.slides)
    // Compared with undefined because index 0, the first edit, is a valid answer.
    if (outcome.stale !== undefined) throw staleBox(outcome.stale)
    if (outcome.advice) throw new EditorToolError('WRITE_FAILED', outcome.advice)
    throw failure('WRITE_FAILED', outcome.failures?.[0]?.error)
  })
}

/**
 * Shows a deck that an agent has changed. A runtime that answers later has brought along what it held then, since by now
 * it may hold more of the user's words.
 */
function publish(agent: SlidesAgent, slides: unknown): NowOrLater<EditedDeck> {
  // The changed deck is pushed before anything is read back. If the result carries no texts, they
  // are read from the agent, followed by the history top, so that callers get the same shape
  // either way.
  agent.pushDeck(slides)
  if (Array.isArray(fieldsOf(slides).texts)) return slides as EditedDeck
  return then(readDeck(agent), texts =>
    then(agent.historyTop(), historyTop => ({ texts, historyTop })),
  )
}

/**
 * Finds the slide by its place in the array, so it needs the whole deck in order; given a list
 * narrowed to slide 3, it would look at the wrong entry. A missing slide or box gives undefined,
 * but an empty box gives '', so callers must test for undefined and not for falsiness.
 */
function textIn(deck: SlideTexts[], { slide, elementId }: Box): string | undefined {
  return deck[slide - 1]?.elements.find(box => box.id === elementId)?.text
}

function describeBox({ id, type, placeholder, text }: SlideTextBox) {
  return { elementId: id, type, placeholder, text, hash: fingerprint(text) }
}

function readEdit(edit: Fields, name: string): BoxEdit {
  const elementId = textOf(edit.elementId)
  if (!elementId) throw invalidArgument(`${name}.elementId 必填`)
  const slide = intArg(edit.slide, `${name}.slide`, SLIDE_SCHEMA)
  if (!slide) throw invalidArgument(`${name}.slide 必填（从 1 开始）`)
  const hash = hashArg(edit.originalHash, `${name}.originalHash`)
  return { slide, elementId, hash, text: textArg(edit.text, `${name}.text`) }
}

/** Returns what each box holds now, which is what an undo must bring back. */
function checkEdits(deck: SlideTexts[], edits: BoxEdit[]): SlidesUndo['checks'] {
  return edits.map(({ slide, elementId, hash }, index) => {
    const before = textIn(deck, { slide, elementId })
    if (before === undefined) throw failure('ELEMENT_NOT_FOUND', editPosition(index))
    if (fingerprint(before) !== hash) throw staleBox(index)
    return { slide, elementId, before }
  })
}

const staleBox = (index: number) => failure('STALE_SELECTION', editPosition(index) + WHOLE_BOX_HINT)

function setTextOp({ slide, elementId, text }: BoxEdit): SetTextOp {
  // Each line becomes a paragraph with a single run. "a\n\nb" gives three paragraphs, the middle
  // one with an empty run.
  const paragraphs = text.split('\n').map(line => ({ runs: [{ text: line }] }))
  return { op: 'setText', target: { slide: slide - 1, el: elementId }, paragraphs }
}
