/** The slide that is being looked at, and what is selected or typed on it. */
import { SLIDE_SELECTION_EVENT } from '../../../app/src/documents/office-preview/selection/page/editors.page'
import { type CaretPlace, describeCaret, findCaret } from '../../../app/src/lib/caret-place'
import { html } from '../../page/dom.page'
import type { Shell } from '../../page/shell.page'
import {
  type Change,
  type Frame,
  type Operation,
  type Shape,
  type ShapeTarget,
  type Slide,
  textOfBody,
} from '../model'
import type { Cause, DeckCopy } from './deck.page'
import { createSlideView } from './draw/slide.page'
import { drawSelection } from './handles.page'
import { LABELS } from './labels.page'
import { callModel } from './model-calls.page'
import { editableText, findShape, textOfShape } from './shapes'
import { carry } from './text-changes'
import { CARRIED, startTyping, type TypedStep, type Typing } from './typing.page'

const MARGIN = 16

interface Selection {
  /** Shapes of the slide itself, never those within a group. */
  ids: string[]
  /** The user has clicked on words that can't be edited, so his Delete is meant for letters. */
  isOnWords?: boolean
  /** He has just left the text of one of the group's members, so his Delete isn't meant for the whole group. */
  isLeftGroup?: boolean
}

interface Place {
  /** Known by its words, since others may have moved it. */
  slide: CaretPlace
  selection: Selection
  typing?: { shapeId: string; caret: ReturnType<Typing['caret']> }
}

export type Stage = ReturnType<typeof createStage>

export function createStage(deck: DeckCopy, shell: Pick<Shell<unknown>, 'notify' | 'refresh'>) {
  const view = createSlideView(deck, { isStage: true })
  const overlay = html('div', { className: 'overlay' })
  const element = html('div', { className: 'stage-wrap', tabIndex: 0 }, view.element)
  let slideId = deck.slides()[0]?.id ?? ''
  let selection: Selection = { ids: [] }
  let typing: Typing | undefined
  /** Where the user has typed. */
  const texts: { slideId: string; shapeId: string; steps: Map<string, TypedStep> }[] = []
  /** Where an agent has edited last. */
  let agentAt = ''
  /** The user has gone to another slide than that himself. */
  let isAway = false
  let announced = ''
  const shapes = () => deck.slide(slideId)?.shapes ?? []
  const slideTexts = () => deck.slides().map(slide => slide.shapes.map(textOfShape).join('\n'))
  const selected = () => shapes().filter(shape => selection.ids.includes(shape.id))
  const selectedText = () => selected().map(textOfShape).filter(Boolean).join('\n')

  view.element.classList.add('stage-rel')
  view.element.classList.toggle('is-editable', deck.isEditable)
  view.sheet.append(overlay)
  if (!slideId) view.element.replaceWith(LABELS.noSlides)
  new ResizeObserver(fit).observe(element)
  deck.onChange(follow)

  return {
    element,
    view,
    isEditable: deck.isEditable,
    shapes,
    selected,
    selection: () => selection,
    slideId: () => slideId,
    typing: () => typing,
    fit,
    visit,
    select,
    beginTyping,
    editShapes,

    step(by: number) {
      const slides = deck.slides()
      const position = Math.min(Math.max(deck.positionOf(slideId) + by, 0), slides.length - 1)
      visit(slides[position]?.id ?? '')
    },

    /** Where the user is, for a page that is loaded again. */
    place: (): Place => ({
      slide: describeCaret(slideTexts(), { line: deck.positionOf(slideId), column: 0 }),
      selection,
      typing: typing && { shapeId: typing.shapeId, caret: typing.caret() },
    }),

    returnTo({ slide, selection: { ids, ...how }, typing: before }: Place) {
      goTo(deck.slides()[findCaret(slideTexts(), slide).line]?.id ?? '')
      select(ids, how)
      if (before) beginTyping(before.shapeId)?.returnTo(before.caret)
    },

    /** The text's shape or its group stays selected. */
    leaveText: () => select(selection.ids, { isLeftGroup: selection.ids[0] !== typing?.shapeId }),

    /** Shows where a drag would put the selected shapes. Without frames they are back in their places. */
    preview(frames = new Map<string, Frame>()) {
      view.displace(frames)
      drawSelection(overlay, selected(), frames)
    },

    deleteSelected: () =>
      editShapes((shape, target) => shape.can.delete && { op: 'deleteShape', target }),

    /** Objects can't be pasted, but their words can. So a cut leaves the objects where they are. */
    copySelected(clipboard: DataTransfer) {
      const text = selectedText()
      if (!text) return shell.notify(LABELS.notCopied)
      clipboard.setData('text/plain', text.replaceAll('\v', '\n'))
      const paragraphs = selected().flatMap(shape => editableText(shape)?.paragraphs ?? [])
      if (paragraphs.length)
        clipboard.setData(CARRIED, JSON.stringify(carry(paragraphs, { from: 0, to: Infinity })))
      shell.notify(LABELS.onlyText)
    },

    /** For the client's selection toolbar. While the user types, only selected text concerns it. */
    readSelection() {
      const chosen = selected()
      if (typing || !chosen.length) return
      const boxes = [...overlay.children].map(child => child.getBoundingClientRect())
      return {
        pageIndex: deck.positionOf(slideId),
        objectIds: chosen.map(shape => shape.id),
        revision: deck.revisionOf(slideId),
        text: selectedText(),
        rect: {
          left: Math.min(...boxes.map(box => box.left)),
          top: Math.min(...boxes.map(box => box.top)),
          bottom: Math.max(...boxes.map(box => box.bottom)),
        },
      }
    },
  }

  function fit() {
    view.fit(element.clientWidth - 2 * MARGIN, element.clientHeight - 2 * MARGIN)
  }

  /** The user chooses this slide. */
  function visit(id: string) {
    isAway = id !== agentAt
    goTo(id)
  }

  function goTo(id: string) {
    if (id === slideId) return
    endTyping()
    slideId = id
    select([])
  }

  function select(ids: string[], how: Omit<Selection, 'ids'> = {}) {
    endTyping()
    selection = { ids, ...how }
    draw()
  }

  /** Makes a shape's text editable, and selects its outermost group. Returns nothing if the text can't be edited. */
  function beginTyping(shapeId: string): Typing | undefined {
    if (!deck.isEditable || !editableText(findShape(shapes(), shapeId))) return
    if (typing?.shapeId === shapeId) return typing
    endTyping()
    selection = { ids: shapes().flatMap(one => (findShape([one], shapeId) ? one.id : [])) }
    let text = texts.find(one => one.slideId === slideId && one.shapeId === shapeId)
    if (!text) {
      text = { slideId, shapeId, steps: new Map() }
      texts.push(text)
    }
    const findBox = () => view.textBoxOf(shapeId)
    const { notify } = shell
    typing = startTyping({ deck, ...text, findBox, notify, onActivity: () => draw() })
    draw()
    return typing
  }

  function endTyping() {
    if (!typing) return
    const [ended, hadFocus] = [typing, element.contains(document.activeElement)]
    typing = undefined
    ended.end()
    if (hadFocus) element.focus()
  }

  /** Edits all selected shapes in one undo step. Each operation is built only when it is sent. */
  async function editShapes(
    operationFor: (shape: Shape, target: ShapeTarget) => Operation | false,
    burst?: string,
  ) {
    const [id, { ids }] = [slideId, selection]
    const build = () =>
      (deck.slide(id)?.shapes ?? [])
        .filter(shape => ids.includes(shape.id))
        .flatMap(shape => operationFor(shape, { slide: deck.positionOf(id), el: shape.id }) || [])
    const refusal = await deck.edit(build, { burst })
    if (refusal) shell.notify(LABELS.refused[refusal])
  }

  /**
   * If an agent edits another slide, the user stays on his own while something is selected there, or while he is in the
   * document and has chosen that slide himself.
   */
  function follow({ reveal }: Change, cause: Cause, before?: Slide) {
    if (cause === 'agent' && reveal) agentAt = reveal
    const stays = selection.ids.length > 0 || (isAway && document.hasFocus())
    const isHistory = cause === 'undo' || cause === 'redo'
    const [text, ...others] = typing && isHistory && before ? changedTexts(before) : []
    if (reveal && cause !== 'edit' && !(cause === 'agent' && stays)) {
      if (cause === 'agent') isAway = false
      goTo(reveal)
    }
    draw(cause)
    // The user types on in the text that has changed, also if he has typed in another since.
    if (text && !others.length && text.shapeId !== typing?.shapeId)
      beginTyping(text.shapeId)?.returnFrom(text.paragraphs, cause)
    // The same shapes are still selected, but have changed, so the selection toolbar must read them again.
    if (cause !== 'agent' && !typing) dispatchEvent(new Event(SLIDE_SELECTION_EVENT))
  }

  /** Those of the user's texts on a slide that have other words now, with the paragraphs that they had. */
  function changedTexts({ id, shapes }: Slide) {
    return texts.flatMap(({ slideId, shapeId }) => {
      const [old, now] = [shapes, deck.slide(id)?.shapes ?? []].map(all =>
        editableText(findShape(all, shapeId)),
      )
      const isChanged = slideId === id && old && now && textOfBody(old) !== textOfBody(now)
      return isChanged ? [{ shapeId, paragraphs: old.paragraphs }] : []
    })
  }

  function draw(cause: Cause = 'edit') {
    if (typing && !typing.exists() && !typing.isComposing()) endTyping()
    const slide = deck.slide(slideId)
    if (!slide) return
    view.show(slide, typing && { id: typing.shapeId, isComposing: typing.isComposing() })
    typing?.sync(cause)
    selection.ids = selected().map(shape => shape.id)
    drawSelection(overlay, selected())
    view.element.classList.toggle('is-typing', !!typing)
    announce()
    shell.refresh()
  }

  function announce() {
    const where = {
      slide: deck.positionOf(slideId),
      shapes: typing ? [typing.shapeId] : selection.ids,
      isComposing: !!typing?.isComposing(),
    }
    const key = JSON.stringify([where, !typing])
    if (key === announced) return
    announced = key
    void callModel({ type: 'select', ...where })
    dispatchEvent(new Event(SLIDE_SELECTION_EVENT))
  }
}
