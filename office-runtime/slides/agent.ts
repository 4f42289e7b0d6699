/** The deck for the client's agent tools. Nothing throws here: if a call is refused, it returns the reason. */
import type {
  NativeAnswer,
  NativeErrorCode,
  NativeExecute,
  NativeInspect,
  NativeInspection,
  SlidesAgent,
  SlideTextBox,
} from '../../app/src/editor-service/editor-agents'
import { errorMessage } from '../../app/src/lib/coded-error'
import { fieldsOf, isRecord } from '../../app/src/lib/values'
import type { Steps } from '../package/steps'
import { COMMANDS, DOCUMENT_SCHEMA } from './commands'
import type { LiveDeck } from './live-deck'
import { type Change, type Shape, type Slide, textOfBody } from './model'
import { withMembers } from './read/slide'
import { lookUp } from './read/values'
import { createWork } from './turns'

interface AgentOptions {
  deck: LiveDeck
  size: { width: number; height: number }
  tellPage(change: Change): void
  isOpen(): boolean
}

export function createAgent({ deck, size, tellPage, isOpen }: AgentOptions): SlidesAgent<Change> {
  /** Versions start again when the file is opened again, so each also contains the time of the opening. */
  const openedAt = Date.now()
  const version = () => `${openedAt}/${deck.state().version}`
  const views = () => deck.slides().map(slide => slide.view)

  return {
    ready: isOpen,
    pushDeck: tellPage,
    historyTop: version,
    undo: () => deck.travel(-1),
    nativeCommand: input => (input.op === 'inspect' ? inspect(input) : execute(input)),

    read: () =>
      views().map(({ shapes }, index) => ({
        index,
        elements: withMembers(shapes).flatMap(textBoxOf),
      })),

    applyTxn(transaction) {
      try {
        return { applied: true, slides: deck.editForAgent(fieldsOf(transaction).ops) }
      } catch (error) {
        return { applied: false, failures: [{ error: errorMessage(error) }] }
      }
    },
  }

  function snapshot(): string {
    const { slide, shapes } = deck.selection
    return JSON.stringify({ version: version(), slide, shapes })
  }

  function inspect({ command: name, includeDocument }: NativeInspect) {
    const definition = lookUp(COMMANDS, name)
    if (name !== undefined && !definition) return { error: 'UNKNOWN_COMMAND' } as const
    const { slide, shapes } = deck.selection
    const answer: NativeInspection = {
      snapshot: snapshot(),
      commands: Object.keys(COMMANDS),
      context: { slide, selectedShapes: shapes, slideCount: deck.slides().length, ...size },
      ...(name && { command: { name, argumentsType: 'object', definition } }),
    }
    return includeDocument ? withDocument(answer, views()) : answer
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

async function withDocument(answer: NativeInspection, slides: Slide[]) {
  return { ...answer, documentText: await createWork()(describeSteps(slides)) }
}

function* describeSteps(slides: Slide[]): Steps<string> {
  const described: string[] = []
  for (const [index, { isHidden, shapes }] of slides.entries()) {
    yield
    described.push(JSON.stringify({ index, isHidden, shapes: shapes.map(describe) }))
  }
  return `{"document":{"slides":[${described}]},"schema":${JSON.stringify(DOCUMENT_SCHEMA)}}`
}

function textBoxOf(shape: Shape): SlideTextBox[] {
  if (shape.kind !== 'shape' || !shape.text) return []
  const { id, kind: type, placeholder = null } = shape
  return [{ id, type, placeholder, text: textOfBody(shape.text) }]
}

function describe(shape: Shape): object {
  const { id, name, kind, placeholder, frame, can } = shape
  const common = { id, name, kind, placeholder, frame, can }
  if (shape.kind === 'group') return { ...common, shapes: shape.shapes.map(describe) }
  if (shape.kind !== 'table') return { ...common, text: textBoxOf(shape)[0]?.text }
  return { ...common, rows: shape.rows.map(row => row.cells.map(cell => textOfBody(cell.text))) }
}
