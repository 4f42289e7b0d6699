/** Line height and place of the open text, which its fields show in other terms than the record holds them. */
import {
  localVideoMove,
  parseVideoMoveBasis,
  type VideoMoveBasis,
} from '../../shared/videoMoveGeometry'
import type { Region } from './state'
import { round2 } from './text-effects'
import type { Workspace } from './workspace'

export function createTextMeasures(workspace: Workspace) {
  const { shown, chosen, typed, isChanged, fontSize, change, keepInvalid, dropInvalid } =
    workspace.text
  const translateNow = () => {
    const [x, y] = String(shown('translate')).split(' ').map(Number.parseFloat)
    return { x: x || 0, y: y || 0 }
  }

  /** Undefined where the picture doesn't tell how the text can be moved. */
  function place() {
    const { state, selection } = workspace.now
    const { wholeRegion, moveBasis, renderedTranslate } = selection ?? {}
    if (!wholeRegion || !moveBasis || !renderedTranslate) return
    const { width, height } = state!.project
    const { x, y } = translateNow()
    const { dx, dy } = localVideoMove(
      inverse(moveBasis),
      x - renderedTranslate.x,
      y - renderedTranslate.y,
    )
    const box: Region = {
      ...wholeRegion,
      x: wholeRegion.x + dx / width,
      y: wholeRegion.y + dy / height,
    }
    return { box, width, height, moveBasis }
  }

  /** Moves the text so that its box begins where `startOf` says, in fractions of the canvas. */
  function moveTo(axis: 'x' | 'y', startOf: (box: Region) => number) {
    const known = place()
    if (!known) return
    const { box, width, height, moveBasis } = known
    const way = startOf(box) - box[axis]
    const [cx, cy] = axis === 'x' ? [way * width, 0] : [0, way * height]
    const { x, y } = translateNow()
    const { dx, dy } = localVideoMove(moveBasis, cx, cy)
    change('translate', `${round2(x + dx)}px ${round2(y + dy)}px`)
  }

  return {
    // The line height is either automatic, or in pixels of the film.
    isAutoLineHeight: () =>
      (chosen('lineHeight') ?? 'normal') === 'normal' && typed('lineHeight') === undefined,

    lineHeightPixels(): number | undefined {
      const style = chosen('lineHeight') ?? 'normal'
      const entered = typed('lineHeight')
      if (entered !== undefined) {
        const isMultiplier = isChanged('lineHeight') && typeof style === 'number'
        return round2(Number.parseFloat(entered) * (isMultiplier ? fontSize() : 1))
      }
      if (typeof style === 'number') return round2(style * fontSize())
      if (style === 'normal') return
      const rendered = isChanged('lineHeight')
        ? undefined
        : workspace.now.selection?.renderedLineHeightPixels
      return round2(rendered ?? Number.parseFloat(style))
    },

    changeLineHeight(entered: string) {
      const pixels = Number(entered)
      if (entered.trim() && pixels >= 0.1 && pixels <= 2500)
        return change('lineHeight', `${pixels}px`)
      keepInvalid('lineHeight', '行高请输入 0.1 至 2500 px', `${entered}px`)
    },

    cancelLineHeight: () => dropInvalid('lineHeight'),

    /** In percent: 0 is the middle of the canvas, 100 just outside an edge. */
    position() {
      const known = place()
      if (!known) return
      const { x, y, width, height } = known.box
      return {
        x: ((x + width / 2 - 0.5) / ((1 + width) / 2)) * 100,
        y: ((0.5 - (y + height / 2)) / ((1 + height) / 2)) * 100,
      }
    },

    changePosition(axis: 'x' | 'y', entered: string) {
      const percent = Number(entered)
      const entry = `translate:${axis}`
      if (!entered.trim() || !(Math.abs(percent) <= 100))
        return keepInvalid(entry, `位移 ${axis.toUpperCase()}须为 -100 至 100 的数值`)
      const way = axis === 'x' ? 1 : -1
      moveTo(axis, ({ width, height }) => {
        const size = axis === 'x' ? width : height
        return 0.5 + (way * percent * (1 + size)) / 200 - size / 2
      })
      dropInvalid(entry)
    },

    /** `edge`: 0 is the left or upper edge, 0.5 the middle, 1 the right or lower edge. */
    alignToCanvas: (axis: 'x' | 'y', edge: number) =>
      moveTo(axis, ({ width, height }) => edge - (axis === 'x' ? width : height) * edge),
  }
}

/** The basis converts a move on the canvas into the text's own space. Its inverse converts it back. */
function inverse([a, b, c, d]: VideoMoveBasis): VideoMoveBasis {
  const determinant = a * d - b * c
  const basis = [d, -b, -c, a].map(part => part / determinant)
  return parseVideoMoveBasis(basis) ?? [1, 0, 0, 1]
}
