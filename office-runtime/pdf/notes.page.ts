/** Text notes: each is a text area on its page. Places are in points from the page's corner, as the page shows. */
import { AnnotationEditorType, type PDFPageProxy } from 'pdfjs-dist'
import { html, icon } from '../page/dom.page'
import { ICONS } from '../page/icons.page'
import { translate } from '../page/setting.page'
import type { Annotation } from './document.page'
import { FONTS, LINE_HEIGHT, NOTE, widthOf, wrapLines } from './lettering.page'

const LINE = NOTE.size * LINE_HEIGHT
/**
 * At least this much room, 36 points, stays between a note's left edge and the right edge of the
 * page, where the page is that wide.
 */
const NARROWEST = 3 * NOTE.size
const MOVE_ICON = 'M8 2v12M2 8h12M6 4l2-2 2 2M6 12l2 2 2-2M4 6L2 8l2 2M12 6l2 2-2 2'
const LABELS = translate({
  en: { note: 'Note', move: 'Move note', remove: 'Delete note' },
  zh: { note: '批注', move: '移动批注', remove: '删除批注' },
})

interface Note {
  left: number
  top: number
  text: string
  /** What the opened file holds of it. */
  opened?: { id: string; popupRef?: string; left: number; top: number; text: string }
}

export type PageNotes = ReturnType<typeof createPageNotes>

export const isOwnNote = ({ subtype, titleObj }: Annotation) =>
  subtype === 'FreeText' && titleObj?.str === NOTE.author

export function createPageNotes(page: PDFPageProxy, annotations: Annotation[]) {
  // pdf.js multiplies the scale by the page's unit, and dividing by it first cancels that: for a
  // unit of 2, 0.5 times 2 is 1.
  const viewport = page.getViewport({ scale: 1 / page.userUnit })
  const layer = html('div', {
    className: 'note-layer',
    style: `color: rgb(${NOTE.color}); font: ${onPage(NOTE.size)} / ${LINE_HEIGHT} ${FONTS}`,
  })
  const notes = annotations.filter(isOwnNote).map(read)
  for (const note of notes) show(note)

  return {
    layer,

    /** Begins a note at the pointer. */
    add(event: MouseEvent) {
      const { x, y } = pointOf(event)
      // The first line is centred on the pointer: a line is 16.2 points high, so a click at 100
      // gives a top of 91.9.
      const note = { left: x, top: y - LINE / 2, text: '' }
      notes.push(keepOnPage(note))
      show(note).focus()
    },

    /** The texts that a saved page must hold. */
    texts: () => notes.map(note => note.text.trimEnd()).filter(Boolean),

    /** What differs from the file as it was opened, in the form that pdf.js saves. */
    changes: () => notes.flatMap(note => changeOf(note) ?? []),
  }

  function read({ id, popupRef, rect, contentsObj }: Annotation): Note {
    const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = rect
    const corners = [
      viewport.convertToViewportPoint(x1, y1),
      viewport.convertToViewportPoint(x2, y2),
    ]
    // On a turned page either corner may come out as the upper or left one, so the smaller value
    // is taken on each axis. On an upright page 842 high, a rect whose upper edge is at 716.2 has
    // its top at 125.8.
    const [left = 0, top = 0] = [0, 1].map(axis => Math.min(...corners.map(one => one[axis])))
    const note = { left, top, text: contentsObj?.str.replace(/\r\n?/g, '\n').trimEnd() ?? '' }
    return { ...note, opened: { ...note, id, popupRef } }
  }

  function changeOf(note: Note) {
    const { left, top, opened } = note
    const value = note.text.trimEnd()
    const isInPlace = left === opened?.left && top === opened.top
    // A note from the file is unchanged if neither its place nor its text differs. A new one has
    // nothing to save while it is empty.
    if (opened ? isInPlace && value === opened.text : !value) return undefined
    const identity = { pageIndex: page.pageNumber - 1, id: opened?.id }
    // Only a note that the file holds gets here without text.
    if (!value) return { ...identity, popupRef: opened?.popupRef, deleted: true }

    const { width, height, lines } = sizeOf(note)
    const [x1, y1] = viewport.convertToPdfPoint(left, top)
    const [x2, y2] = viewport.convertToPdfPoint(left + width, top + height)
    return {
      ...identity,
      annotationType: AnnotationEditorType.FREETEXT,
      value,
      // The worker can have other fonts than the page, and would break the lines elsewhere.
      lines,
      user: NOTE.author,
      fontSize: NOTE.size,
      color: NOTE.color,
      rotation: page.rotate,
      rect: [Math.min(x1, x2), Math.min(y1, y2), Math.max(x1, x2), Math.max(y1, y2)],
    }
  }

  function sizeOf({ left, text }: Note) {
    // The left edge decides where lines break, and so the height. Empty text still counts as one
    // line.
    const lines = wrapLines(text.trimEnd(), NOTE.size, viewport.width - left)
    const width = Math.max(...lines.map(line => widthOf(line, NOTE.size)))
    return { width: width + 0.5, height: lines.length * LINE, lines }
  }

  function keepOnPage(note: Note): Note {
    // The left edge comes first, because the height used for the top depends on it. On a page 595
    // wide, 580 becomes 559. The outer `max` keeps a note that is taller than the page at its
    // upper edge.
    note.left = Math.max(Math.min(note.left, viewport.width - NARROWEST), 0)
    note.top = Math.max(Math.min(note.top, viewport.height - sizeOf(note).height), 0)
    return note
  }

  function pointOf({ clientX, clientY }: MouseEvent) {
    const { left, top, width } = layer.getBoundingClientRect()
    // Measured from the layer as it is drawn, so it holds at any zoom: at 1190 pixels for 595
    // points, 200 pixels are 100 points.
    const scale = width / viewport.width
    return { x: (clientX - left) / scale, y: (clientY - top) / scale }
  }

  /** Every change reaches the editor as an `input` event. */
  function show(note: Note): HTMLTextAreaElement {
    const field = html('textarea', { value: note.text, ariaLabel: LABELS.note })
    const grip = handle('note-grip', LABELS.move, MOVE_ICON)
    const remove = handle('note-remove', LABELS.remove, ICONS.remove)
    const element = html('div', { className: 'note' }, field, html('menu', {}, grip, remove))
    const place = () => {
      element.style.left = onPage(note.left)
      element.style.top = onPage(note.top)
    }
    const changed = () => field.dispatchEvent(new Event('input', { bubbles: true }))

    field.oninput = () => {
      // The note is altered in place, as the list holds the same object. This runs before the
      // event bubbles to the editor, which then finds the new state.
      keepOnPage(Object.assign(note, { text: field.value }))
      place()
      element.hidden = false // undo can bring back what was deleted
      field.focus()
    }
    // An empty note is hidden, not dropped: undo needs its text area, and `changes()` must still
    // report the deletion.
    field.onblur = () => element.toggleAttribute('hidden', !note.text.trim())
    // While an input method is composing, Escape belongs to it.
    field.onkeydown = ({ key, isComposing }) =>
      void (key === 'Escape' && !isComposing && field.blur())
    // Unlike a new value, this can be undone.
    remove.onclick = () => {
      field.select()
      document.execCommand('delete')
      field.blur()
    }
    grip.onpointerdown = down => {
      // Moves are reckoned from the start of the drag, not from the last step. A note held back at
      // the page's edge so meets the pointer again where it left it.
      const from = { ...pointOf(down), ...note }
      grip.setPointerCapture(down.pointerId)
      grip.onpointermove = move => {
        // Moves also arrive when the pointer merely hovers. The capture ends with the release, and
        // the drag with it.
        if (!grip.hasPointerCapture(move.pointerId)) return
        const { x, y } = pointOf(move)
        Object.assign(note, { left: from.left + x - from.x, top: from.top + y - from.y })
        // The `input` handler then keeps the note on the page, places it and tells the editor, as
        // it does for typing.
        changed()
      }
    }
    place()
    layer.append(element)
    return field
  }
}

function handle(className: string, label: string, outline: string) {
  const look = { className: `tool ${className}`, title: label, ariaLabel: label }
  const element = html('button', look, icon(outline))
  element.onmousedown = event => event.preventDefault() // the note keeps the focus
  return element
}

/**
 * The factor is a style variable, so notes follow the zoom without being placed anew.
 */
const onPage = (points: number) => `calc(${points}px * var(--total-scale-factor))`
