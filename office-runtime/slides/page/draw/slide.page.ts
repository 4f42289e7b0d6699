/**
 * Draws a slide, for the stage, the list and the show alike. A point is a CSS pixel, and the whole is scaled. Each shape
 * is an element with its own text, so that shapes and text cover each other in the file's order.
 */
import { drawChart } from '../../../page/chart.page'
import { html } from '../../../page/dom.page'
import type { ChartFrame, Deck, Frame, Shape, Slide } from '../../model'
import { LABELS } from '../labels.page'
import { findShape } from '../shapes'
import { drawFigure } from './figure.page'
import { paint } from './fills.page'
import { drawTable } from './table.page'
import { drawText, type TextSetting } from './text.page'

const PIXELS_PER_POINT = 4 / 3

/** The shape in which the user types. Its text isn't drawn here, nor any of the shape during a composition. */
type Edited = { id: string; isComposing: boolean }

interface Setting extends TextSetting {
  /** Whether the shapes get their ids, which the mouse and the selection toolbar need. */
  isStage?: boolean
  /** Whether the groups around the shape mirror it. */
  isMirrored?: boolean
  /** Canvas pixels for each CSS pixel of a chart. */
  sharpness: number
}

export function createSlideView(
  { width, height, backdrops }: Pick<Deck, 'width' | 'height' | 'backdrops'>,
  { isStage = false } = {},
) {
  const backdrop = html('div', { className: 'backdrop' })
  const layer = html('div')
  const style = `width: ${width}px; height: ${height}px`
  const sheet = html('div', { className: 'sheet', style }, backdrop, layer)
  const element = html('div', { className: 'slide' }, sheet)
  let drawn = new Map<string, { shape: Shape; element: HTMLElement }>()
  let [drawnSlide, drawnBackdrop] = ['', '']
  let scale = 1

  return {
    element,
    sheet,
    scale: () => scale,

    fit(mostWidth: number, mostHeight: number) {
      scale = Math.max(Math.min(mostWidth / width, mostHeight / height), 0.01)
      element.style.cssText = `width: ${width * scale}px; height: ${height * scale}px; --scale: ${scale}`
    },

    /** Draws only what has changed since the last call. */
    show(slide: Slide, edited?: Edited) {
      // The stage can change its size without being drawn again, so its charts are drawn with a reserve.
      const sharpness = devicePixelRatio * (isStage ? 1.5 : scale)
      showBackdrop(slide, sharpness)
      if (slide.id !== drawnSlide) drawn.clear()
      drawnSlide = slide.id
      const entries = slide.shapes.map(shape => {
        const old = drawn.get(shape.id)
        if (!old || !looksTheSame(old.shape, shape, edited))
          return { shape, element: drawShape(shape, { isStage, sharpness }) }
        // Typed text is drawn already. Drawing its group again when another text there is clicked would lose the click.
        return edited?.isComposing ? old : { ...old, shape }
      })
      // An input method's text stays, even if its shape is deleted, so that it can be shown to the user in the end.
      const held =
        edited?.isComposing && [...drawn.values()].find(old => findShape([old.shape], edited.id))
      if (held && !entries.includes(held)) entries.push(held)
      drawn = new Map(entries.map(entry => [entry.shape.id, entry]))
      arrange(
        layer,
        entries.map(entry => entry.element),
      )
    },

    textBoxOf: (id: string) =>
      layer.querySelector<HTMLElement>(`[data-shape="${CSS.escape(id)}"] > .text`),

    /** Shows shapes at other places. One that is being sized stays, since only the model knows its new outline. */
    displace(frames: Map<string, Frame>) {
      for (const [id, { shape, element }] of drawn) {
        const [from, to] = [shape.frame, frames.get(id) ?? shape.frame]
        const isResized = to.width !== from.width || to.height !== from.height
        place(element, isResized ? from : to)
      }
    },
  }

  function showBackdrop({ background, backdrop: index, number }: Slide, sharpness: number) {
    const key = JSON.stringify([background, index, number])
    if (key === drawnBackdrop) return
    drawnBackdrop = key
    // The client knows a deck that shows by this canvas.
    const paper = paint(html('canvas', { width: 1, height: 1 }), background)
    const shapes = backdrops[index] ?? []
    backdrop.replaceChildren(paper, ...shapes.map(shape => drawShape(shape, { number, sharpness })))
  }
}

/** Gives a parent these children. Those in the right order aren't moved, since a moved element loses the focus. */
export function arrange(parent: Element, children: Element[]) {
  const wanted = new Set(children)
  for (const child of [...parent.children]) if (!wanted.has(child)) child.remove()
  let next = parent.firstElementChild
  for (const child of children) {
    if (child === next) next = next.nextElementSibling
    else parent.insertBefore(child, next)
  }
}

export function place(
  element: HTMLElement,
  { x, y, width, height, rotation, flipH, flipV }: Frame,
) {
  const flip = `scale(${flipH ? -1 : 1}, ${flipV ? -1 : 1})`
  element.style.cssText = `width: ${width}px; height: ${height}px; transform: translate(${x}px, ${y}px) rotate(${rotation}deg) ${flip}`
  return element
}

function looksTheSame(old: Shape, shape: Shape, edited?: Edited): boolean {
  if (edited?.isComposing && findShape([old], edited.id)) return true
  const withoutTyping = (_: string, value: { id?: string; text?: object } | null) =>
    edited && value?.id === edited.id
      ? { ...value, text: { ...value.text, paragraphs: [] } }
      : value
  return (
    old === shape || JSON.stringify(old, withoutTyping) === JSON.stringify(shape, withoutTyping)
  )
}

function drawShape(shape: Shape, outer: Setting): HTMLElement {
  const { flipH, flipV } = shape.frame
  const setting = { ...outer, isMirrored: (flipH !== flipV) !== !!outer.isMirrored }
  const element = html('div', { className: 'shape' }, ...drawContent(shape, setting))
  if (!setting.isStage) return place(element, shape.frame)

  element.dataset.shape = shape.id
  const holder = element.querySelector<HTMLElement>(':scope > :is(.text, table)')
  if (holder) holder.dataset.orvoSelectionObject = shape.id
  if (holder && shape.can.editText) holder.classList.add('can-type')
  const isBare = shape.kind === 'shape' && !shape.placeholder && !shape.fill && !shape.line
  if (holder && isBare && shape.can.editText) holder.classList.add('text-box')
  if (holder && shape.placeholder && shape.can.editText) {
    const prompt = /^(ctrT|t)itle$/.test(shape.placeholder) ? LABELS.titlePrompt : LABELS.textPrompt
    holder.classList.add('placeholder')
    holder.style.setProperty('--prompt', JSON.stringify(prompt))
  }
  return place(element, shape.frame)
}

function drawContent(shape: Shape, setting: Setting): Element[] {
  switch (shape.kind) {
    case 'group':
      return shape.shapes.map(child => drawShape(child, setting))
    case 'table':
      return [drawTable(shape, setting)]
    case 'chart':
      return [drawChartFrame(shape, setting)]
    case 'kept':
      return [html('div', { className: 'kept-frame' }, LABELS.kept[shape.what])]
    default: {
      if (!shape.text) return [drawFigure(shape)]
      const { x, y, width, height, rotation } = shape.text.box
      const text = drawText(shape.text, setting)
      text.style.cssText += `left: ${x}px; top: ${y}px; width: ${width}px; height: ${height}px`
      if (setting.isMirrored) text.style.scale = '-1 1'
      if (rotation) text.style.rotate = `${setting.isMirrored ? -rotation : rotation}deg`
      return [drawFigure(shape), text]
    }
  }
}

function drawChartFrame({ chart, frame }: ChartFrame, { sharpness }: Setting) {
  const [width, height] = [frame.width * PIXELS_PER_POINT, frame.height * PIXELS_PER_POINT]
  return Object.assign(drawChart(chart, width, height, sharpness), { style: '' })
}
