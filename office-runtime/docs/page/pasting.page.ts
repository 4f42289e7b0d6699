/** Receives what is pasted and dropped. HTML from elsewhere gives only words, links, pictures and a few formats. */
import { closeHistory } from '@tiptap/pm/history'
import type { Slice } from '@tiptap/pm/model'
import { Selection } from '@tiptap/pm/state'
import { CellSelection, findTable } from '@tiptap/pm/tables'
import type { EditorProps, EditorView } from '@tiptap/pm/view'
import { selectFor } from '../edit/floating'
import type { WordFile } from '../model'
import { leavesOut } from '../paste/allowed'
import type { Source } from '../paste/fitting'
import { fromForeign } from '../paste/foreign-content'
import { drop, paste } from '../paste/pasting'
import type { Copied } from './clipboard.page'
import { countPictures, readHtml, readRows, readText } from './foreign-text.page'
import { LABELS } from './labels.page'
import { readPictureFile } from './prints.page'

interface Pasted {
  content: Slice
  source: Source
  /** Files, when there is no text. */
  pictures: File[]
}

export function pastingProps(
  file: WordFile,
  latestCopy: () => Copied | undefined,
  notify: (text: string) => void,
): EditorProps {
  let pasted = { html: '', text: '' }

  return {
    // Keeps what is pasted for our own reader, and leaves ProseMirror's parser nothing.
    transformPastedHTML(html) {
      pasted = { html, text: '' }
      return ''
    },
    transformPastedText(text) {
      // Pasted without formats, points would get their numbers twice. Windows has line breaks of its own.
      const copied = latestCopy()
      const isCopy = copied && text.replaceAll('\r\n', '\n') === copied.text
      pasted = { html: '', text: isCopy ? copied!.words! : text }
      return ' '
    },
    handlePaste(view, { clipboardData }) {
      const { content, source, pictures } = takePasted(view.state.selection, clipboardData)
      if (pictures.length) pastePictures(view, pictures)
      // What brings nothing must not delete the selection.
      if (!content.size) return true
      // Lines that begin with a picture also replace the one beside the old lines.
      const bringsPicture = content.content.firstChild!.firstChild?.type.name === 'object'
      selectFor(bringsPicture ? 'exchange' : 'typing', file.body, view)
      const tr = paste(file, view.state, content, source)
      view.dispatch(tr.scrollIntoView().setMeta('uiEvent', 'paste'))
      return true
    },
    handleDrop(view, { clientX, clientY, dataTransfer }, dragged, isMove) {
      const { state, dragging } = view
      const { tr, doc, selection } = state
      const { pos } = view.posAtCoords({ left: clientX, top: clientY })!
      const { content, source, pictures }: Pasted = dragging
        ? { content: dragged, source: 'copy', pictures: [] }
        : takePasted(Selection.near(doc.resolve(pos)), dataTransfer)
      if (!content.size && !pictures.length) return false
      if (dragging && !isMove && leavesOut(file, selection, dragged)) notify(LABELS.staysOut)
      if (isMove) {
        if (pos >= selection.from && pos <= selection.to) return true
        tr.deleteSelection()
      }
      drop(file, state, tr.mapping.map(pos), content, source, tr)
      view.dispatch(tr.setMeta('uiEvent', 'drop'))
      view.focus()
      if (pictures.length) pastePictures(view, pictures)
      return true
    },
  }

  /** What other programs put on the clipboard beside a text is a picture of that. */
  function takePasted(place: Selection, data: DataTransfer | null): Pasted {
    const { html, text } = pasted
    pasted = { html: '', text: '' }
    const copied = latestCopy()
    if (copied && html.includes(copied.token)) {
      if (leavesOut(file, place, copied.slice)) notify(LABELS.staysOut)
      return { content: copied.slice, source: 'copy', pictures: [] }
    }
    const source = html.includes('data-copy=') ? 'file' : 'foreign'
    const readPlain = place instanceof CellSelection ? readRows : readText
    const lines = html ? readHtml(html, !!findTable(place.$from)) : readPlain(text)
    const content = fromForeign(file, place.$from.doc, lines)
    const files = content.size ? [] : [...(data?.files ?? [])]
    const pictures = files.filter(({ type }) => type.startsWith('image/'))
    let missing = countPictures(html) - pictures.length
    content.content.descendants(({ type }) => {
      if (type.name === 'object') missing--
    })
    if (missing > 0) notify(LABELS.staysOut)
    return { content, source, pictures }
  }

  /** Such as a screenshot, or a photo from a folder. What the user types until they are read comes behind them. */
  async function pastePictures(view: EditorView, files: File[]) {
    const { doc, selection } = view.state
    const { node } = view.domAtPos(selection.from)
    const line = (node instanceof Element ? node : node.parentElement!).closest('p') ?? view.dom
    const read = await Promise.all(files.map(one => readPictureFile(one, line.clientWidth)))
    const pictures = read.filter(one => !!one)
    if (pictures.length < files.length) notify(LABELS.staysOut)
    if (!pictures.length || view.isDestroyed) return
    const { state } = view
    const { tr } = state
    const change = doc.content.findDiffStart(state.doc.content) ?? selection.from
    const shift = change < selection.from ? state.doc.content.size - doc.content.size : 0
    const $place = state.doc.resolve(Math.max(selection.from + shift, 0))
    tr.setSelection(state.doc === doc ? selection : Selection.near($place))
    const runs = pictures.map(picture => ({ picture, text: '', formats: {} }))
    const content = fromForeign(file, state.doc, [{ formats: {}, runs }])
    paste(file, state, content, 'foreign', tr)
    const isElsewhere = !state.selection.eq(selection)
    if (isElsewhere) tr.setSelection(state.selection.map(tr.doc, tr.mapping))
    view.dispatch(closeHistory(tr).scrollIntoView().setMeta('uiEvent', 'paste'))
  }
}
