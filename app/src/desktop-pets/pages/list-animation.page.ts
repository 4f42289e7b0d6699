/** Unfolds the stack of cards into a list, or folds the list up. The window keeps its size; only styles change. */
import type { PetCardsLayout } from '../../floating-ball/records'
import {
  type CardsView,
  depthOf,
  FULL_CARD_WIDTH,
  LAYERS,
  SPACE,
  showMode,
} from './cards-view.page'

const DURATION_MS = 280
/** What a folded stack reserves under its first card for each rear layer. */
const LAYER_SPACE = 8

export interface ListChange {
  isExpanding: boolean
  layout: PetCardsLayout
  /** How far the expanded list was scrolled. */
  scrollTop: number
}

export type ListAnimation = ReturnType<typeof prepareListAnimation>

/** Paints the first frame at once. Nothing moves until `run`. */
export function prepareListAnimation(view: CardsView, change: ListChange) {
  const { container, toolbar, list, stack } = view
  const { isExpanding, layout } = change
  // Must come before the first `paint`, whose inline heights and insets would otherwise be
  // measured instead of the natural ones.
  const shapes = measureBothModes(view, layout)
  // The list's own scroll is set to 0 below, so folding shifts the rows instead: with the list
  // scrolled by 120, a row at 300 starts at 180 and nothing jumps.
  const scrolled = isExpanding ? 0 : change.scrollTop
  let pendingFrame = 0

  container.dataset.animating = ''
  // Lifts the limit that `measureCards` set; the measurement after the animation puts it back.
  container.style.maxHeight = ''
  list.scrollTop = 0
  paint(0)

  return {
    ...change,
    contentHeight: shapes.contentHeight,

    run(onEnd: () => void) {
      let begin: number | undefined
      pendingFrame = requestAnimationFrame(function step(time) {
        // Time counts from the first frame, so a delay before it doesn't skip part of the
        // movement.
        begin ??= time
        const t = Math.min(1, (time - begin) / DURATION_MS)
        paint(t)
        if (t < 1) pendingFrame = requestAnimationFrame(step)
        else onEnd()
      })
    },

    // Also works before `run` or after the end. It clears all inline styles of these elements, so
    // they should carry none of their own beyond the animation's.
    stop() {
      cancelAnimationFrame(pendingFrame)
      const rowParts = shapes.rows.flatMap(({ element, summary }) => [element, summary])
      for (const element of [toolbar, list, stack, ...rowParts]) {
        element.style.cssText = ''
        element.inert = false
      }
      delete container.dataset.animating
    },
  }

  function paint(t: number) {
    // Fast at first, slow at the end: at half time the movement is already 0.875 done.
    const eased = 1 - (1 - t) ** 3
    const amount = isExpanding ? eased : 1 - eased
    // Text fades in between 20% and 65% of the time when unfolding, and is gone after the first
    // 25% when folding.
    const textOpacity = isExpanding ? clamp((t - 0.2) / 0.45) : 1 - clamp(t / 0.25)
    const mix = (folded: number, expanded: number) => `${folded + (expanded - folded) * amount}px`

    list.style.height = mix(shapes.folded.list, shapes.expanded.list)
    list.style.paddingBottom = mix(SPACE.foldedBottom, SPACE.listBottom)
    stack.style.height = mix(shapes.folded.stack, shapes.expanded.stack)
    toolbar.style.height = mix(0, shapes.toolbarHeight)
    toolbar.style.marginBottom = mix(0, SPACE.toolbar)
    toolbar.style.opacity = `${textOpacity}`

    for (const [index, { element, summary, top, height }] of shapes.rows.entries()) {
      // Rows past the third start from the rearmost layer's place and fade with `amount`, since
      // the folded stack doesn't show them.
      const [front, layer] = [LAYERS[0], LAYERS[index] ?? LAYERS[2]]
      const inset = mix((layer.inset * shapes.cardWidth) / FULL_CARD_WIDTH, 0)
      element.inert = true
      Object.assign(element.style, {
        inset: `${mix(layer.top, top - scrolled)} ${inset} auto`,
        zIndex: shapes.rows.length - index,
        height: mix(layer.height ?? height, height),
        borderRadius: mix(layer.radius, front.radius),
        boxShadow: `0 ${mix(layer.shadowOffset, front.shadowOffset)} ${mix(layer.blur, front.blur)} var(--shadow)`,
        opacity: index < LAYERS.length ? 1 : amount,
      })
      if (index > 0) summary.style.opacity = `${textOpacity}`
    }
  }
}

/** Leaves the page in its expanded form, which is the one that shows every row. */
function measureBothModes(view: CardsView, { maxWidth, maxHeight }: PetCardsLayout) {
  view.container.style.width = `${maxWidth}px`
  showMode(view, true)
  // Starts one gap below zero so that the first row lands at 0. Heights of 100 and 80 give tops 0
  // and 112 and a stack of 192.
  let stack = -SPACE.rows
  const rows = [...view.rows.values()].map(({ element, summary }) => {
    const { height } = element.getBoundingClientRect()
    const top = stack + SPACE.rows
    stack = top + height
    return { element, summary, top, height }
  })
  const toolbarHeight = view.toolbar.getBoundingClientRect().height
  const belowList = toolbarHeight + SPACE.toolbar
  const contentHeight = SPACE.listTop + stack + SPACE.listBottom + belowList
  // Needs at least one row. With three rows and a first card of 100, the folded stack is 100 + 8 ×
  // 2 = 116 and its list 20 + 116 + 28 = 164.
  const foldedStack = rows[0]!.height + LAYER_SPACE * depthOf(rows.length)
  return {
    rows,
    toolbarHeight,
    contentHeight,
    cardWidth: view.stack.getBoundingClientRect().width,
    folded: { stack: foldedStack, list: SPACE.listTop + foldedStack + SPACE.foldedBottom },
    expanded: { stack, list: Math.min(maxHeight, contentHeight) - belowList },
  }
}

function clamp(share: number) {
  return Math.max(0, Math.min(1, share))
}
