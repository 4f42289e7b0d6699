/** What agents are told about the native commands of the slides editor. */
import type { Operation } from './model'

const SLIDE = 'integer: the position of the slide, from 0'
/**
 * For commands on one shape. `moveSlide` has a target without `el`, since it takes the whole
 * slide.
 */
const TARGET = { slide: SLIDE, el: 'string: the id of the shape (elementId in slides_read)' }

/**
 * Only told to agents, never used to check a call. `execute` itself tests no more than that the
 * arguments are a record; what they contain is judged when the operation is applied.
 */
interface Definition {
  description: string
  arguments: object
}

/**
 * The keys are also the names that `execute` accepts and `inspect` lists. The type demands an
 * entry for each operation of the model, so a new one doesn't compile until it is described here.
 * `undo` and `redo` are no operations: `execute` turns them into steps through the history.
 */
export const COMMANDS: Record<Operation['op'] | 'undo' | 'redo', Definition> = {
  setText: {
    description:
      'Replaces the whole text of a shape. What stays the same keeps its format; new text takes that of the text it ' +
      'replaces. Formats themselves cannot be changed.',
    arguments: { target: TARGET, paragraphs: 'list of { runs: [{ text: string }] }' },
  },
  replaceText: {
    description:
      'Replaces a part of the text of a shape, or inserts where from equals to. Offsets count UTF-16 code units in ' +
      'the text that slides_read returns.',
    arguments: {
      target: TARGET,
      from: 'integer: the offset of the first replaced character',
      to: 'integer: the offset after the last one',
      text: 'string: "\\n" starts a paragraph, "\\u000b" breaks the line',
    },
  },
  setFrame: {
    description:
      'Moves and sizes a shape that is in no group. Lengths are points from the top left corner of the slide; what ' +
      'is left out stays. A table can only be moved. includeDocument lists the frames and what each shape allows.',
    arguments: {
      target: TARGET,
      x: 'optional number',
      y: 'optional number',
      width: 'optional number',
      height: 'optional number',
    },
  },
  deleteShape: {
    description:
      'Deletes a shape that is in no group, with its animations. Connectors that were attached to it stay, unattached.',
    arguments: { target: TARGET },
  },
  moveSlide: {
    description: 'Moves a slide. It joins the section of the slide whose place it takes.',
    arguments: { target: { slide: SLIDE }, to: 'integer: its position afterwards, from 0' },
  },
  undo: { description: 'Undoes the last edit, whoever made it.', arguments: {} },
  redo: { description: 'Makes the last undone edit again.', arguments: {} },
}

/**
 * Goes out with the document when `includeDocument` is set. No type ties these texts to
 * `describeSlide` and `describe` in agent.ts, so a field changed there must be changed here by
 * hand.
 */
export const DOCUMENT_SCHEMA = {
  slide: '{ index, isHidden, shapes }, the shapes from bottom to top',
  shape: '{ id, name, kind, placeholder?, frame, can, text?, shapes? (group), rows? (table) }',
  frame: '{ x, y, width, height, rotation, flipH, flipV } in points; in a group, from its corner',
  can: '{ editText, move, resize, delete }: the edits that the shape allows',
}
