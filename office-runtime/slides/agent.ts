/** The deck for the client's agent tools. Nothing throws here: if a call is refused, it returns the reason. */
import type {
  EditedDeck,
  NativeAnswer,
  NativeErrorCode,
  NativeExecute,
  NativeInput,
  NativeInspect,
  NativeInspection,
  SlidesAgent,
  SlidesOutcome,
  SlideTextBox,
  SlideTexts,
  ToldBoxes,
} from '../../app/src/editor-service/editor-agents'
import { errorMessage } from '../../app/src/lib/coded-error'
import { fieldsOf, isRecord } from '../../app/src/lib/values'
import { COMMANDS, DOCUMENT_SCHEMA } from './commands'
import type { LiveDeck } from './live-deck'
import { type Change, type Shape, type Slide, textOfBody } from './model'
import { withMembers } from './read/slide'
import { lookUp } from './read/values'

/** What agents read goes through the main process. As `lengthOf` counts; 400 slides with a table of 200 cells each fit in. */
const MAX_READ_LENGTH = 2_000_000
const TOO_LONG = {
  error: 'INVALID_ARGUMENT',
  detail: '演示文稿内容太多，无法读取',
} as const

interface AgentOptions {
  deck: LiveDeck
  size: { width: number; height: number }
  tellPage(change: Change): void
  /** The page has taken the place of an earlier one. What agents were told there doesn't count any more. */
  wasLoadedAgain?: boolean
}

/** Each operation is one uninterrupted step, so no edit of the user comes between its comparison and its change. */
export function createAgent({ deck, size, tellPage, wasLoadedAgain }: AgentOptions) {
  /** Versions start again when the file is opened again, so each also contains the time of the opening. */
  const openedAt = Date.now()
  const version = () => `${openedAt}/${deck.state().version}`
  const views = () => deck.slides().map(slide => slide.view)
  /** The id of the slide on which agents were told of a text box. The key is the slide's position then, and the box. */
  const told = new Map<string, string>()
  const slideAt = (position: number) => views()[position]?.id

  return {
    read(boxes?: ToldBoxes) {
      const all = texts()
      if (lengthOf(all) > MAX_READ_LENGTH) return TOO_LONG
      if (boxes) tellOf(boxes, all)
      return all
    },

    historyTop: version,
    nativeCommand: (input: NativeInput) =>
      input.op === 'inspect' ? inspect(input) : execute(input),

    applyTxn({ ops }, expected): SlidesOutcome<EditedDeck> {
      const now = texts()
      const stale = expected.findIndex((text, at) => {
        const { slide, el } = ops[at]!.target
        const toldOn = told.get(keyOf(slide, el)) ?? (wasLoadedAgain ? undefined : slideAt(slide))
        return (
          toldOn !== slideAt(slide) ||
          now[slide]?.elements.find(box => box.id === el)?.text !== text
        )
      })
      if (stale >= 0) return { applied: false, stale }
      try {
        const slides = show(deck.editForAgent(ops))
        for (const { target } of ops)
          tellOf({ slide: target.slide, elementId: target.el }, slides.texts)
        return { applied: true, slides }
      } catch (error) {
        const failure = { error: errorMessage(error) }
        const isLinked = fieldsOf(error).code === 'linked'
        return { applied: false, ...(isLinked && { advice: failure.error }), failures: [failure] }
      }
    },

    undo(top) {
      const change = top === version() ? deck.travel(-1) : undefined
      return change && show(change)
    },
  } satisfies Partial<SlidesAgent<EditedDeck>>

  function tellOf({ slide, elementId }: ToldBoxes, all: SlideTexts[]) {
    for (const { index, elements } of all)
      for (const { id } of elements)
        if ((slide ?? index) === index && (elementId ?? id) === id)
          told.set(keyOf(index, id), slideAt(index)!)
  }

  function show(change: Change): EditedDeck {
    tellPage(change)
    return { texts: texts(), historyTop: version() }
  }

  /** The text boxes of all slides. */
  function texts(): SlideTexts[] {
    return views().map(({ shapes }, index) => ({
      index,
      elements: withMembers(shapes).flatMap(textBoxOf),
    }))
  }

  function snapshot(): string {
    const { slide, shapes } = deck.selection
    return JSON.stringify({ version: version(), slide, shapes })
  }

  function inspect({ command: name, includeDocument }: NativeInspect): NativeAnswer {
    const definition = lookUp(COMMANDS, name)
    if (name !== undefined && !definition) return { error: 'UNKNOWN_COMMAND' } as const
    const { slide, shapes } = deck.selection
    const answer: NativeInspection = {
      snapshot: snapshot(),
      commands: Object.keys(COMMANDS),
      context: { slide, selectedShapes: shapes, slideCount: deck.slides().length, ...size },
      ...(name && { command: { name, argumentsType: 'object', definition } }),
    }
    if (!includeDocument) return answer
    const document = { slides: views().map(describeSlide) }
    if (lengthOf(document) > MAX_READ_LENGTH) return TOO_LONG
    return { ...answer, documentText: JSON.stringify({ document, schema: DOCUMENT_SCHEMA }) }
  }

  function execute({ command, arguments: given, expectedSnapshot }: NativeExecute): NativeAnswer {
    const checks: [boolean, NativeErrorCode][] = [
      [deck.editable, 'READ_ONLY_VIEW'],
      [!deck.selection.isComposing, 'EDITOR_BUSY'],
      [expectedSnapshot === snapshot(), 'STALE_DOCUMENT'],
      [!!lookUp(COMMANDS, command), 'UNKNOWN_COMMAND'],
      [isRecord(given), 'INVALID_ARGUMENT'],
    ]
    const failed = checks.find(([holds]) => !holds)
    if (failed) return { error: failed[1] }
    try {
      const by = lookUp({ undo: -1, redo: 1 } as const, command)
      const change = by ? deck.travel(by) : deck.editForAgent([{ ...fieldsOf(given), op: command }])
      if (!change) return { error: 'COMMAND_REJECTED', detail: `there is nothing to ${command}` }
      tellPage(change)
      return { applied: true }
    } catch (error) {
      const isInvalid = fieldsOf(error).code === 'invalid'
      return {
        error: isInvalid ? 'INVALID_ARGUMENT' : 'COMMAND_REJECTED',
        detail: errorMessage(error),
      }
    }
  }
}

const keyOf = (slide: number, box: string) => `${slide}:${box}`

/** The approximate length as JSON. In the model many elements can share one long text, but each would get a copy of it. */
function lengthOf(whole: unknown): number {
  const values = [whole]
  let length = 0
  while (values.length && length <= MAX_READ_LENGTH) {
    const value = values.pop()
    length += typeof value === 'string' ? 10 + value.length : 10
    if (typeof value === 'object' && value) for (const one of Object.values(value)) values.push(one)
  }
  return length
}

function textBoxOf(shape: Shape): SlideTextBox[] {
  if (shape.kind !== 'shape' || !shape.text) return []
  const { id, kind: type, placeholder = null } = shape
  return [{ id, type, placeholder, text: textOfBody(shape.text) }]
}

const describeSlide = ({ isHidden, shapes }: Slide, index: number) => ({
  index,
  isHidden,
  shapes: shapes.map(describe),
})

function describe(shape: Shape): object {
  const { id, name, kind, placeholder, frame, can } = shape
  const common = { id, name, kind, placeholder, frame, can }
  if (shape.kind === 'group') return { ...common, shapes: shape.shapes.map(describe) }
  if (shape.kind !== 'table') return { ...common, text: textBoxOf(shape)[0]?.text }
  return { ...common, rows: shape.rows.map(row => row.cells.map(cell => textOfBody(cell.text))) }
}
