/** The elements of the cards page, and the lengths of its style sheet that the scripts need too. */
import type { PetCardsLayout } from '../../floating-ball/records'
import type { Row } from './card-row.page'

export const SPACE = { listTop: 20, foldedBottom: 28, listBottom: 12, toolbar: 28, rows: 12 }
export const FULL_CARD_WIDTH = 330

/** The cards of a folded stack, from the front. The first is as high as its content. */
export const LAYERS = [
  { top: 0, inset: 0, height: undefined, radius: 28, shadowOffset: 3, blur: 12 },
  { top: 14, inset: 10, height: 52, radius: 26.303, shadowOffset: 2.818, blur: 11.273 },
  { top: 24, inset: 23.5, height: 50, radius: 24.012, shadowOffset: 2.573, blur: 10.291 },
] as const

export const depthOf = (cardCount: number) => Math.max(0, Math.min(LAYERS.length, cardCount) - 1)

export type CardsView = ReturnType<typeof viewOf>

export function viewOf(container: HTMLElement) {
  return {
    container,
    toolbar: container.querySelector<HTMLElement>('.toolbar')!,
    collapse: container.querySelector<HTMLButtonElement>('.collapse')!,
    list: container.querySelector<HTMLElement>('#pet-task-list')!,
    stack: container.querySelector<HTMLElement>('.stack')!,
    /** By their cards' identities, in the cards' order. */
    rows: new Map<string, Row>(),
  }
}

export function showMode(
  { container, toolbar, list, stack, rows }: CardsView,
  isExpanded: boolean,
) {
  container.dataset.mode = isExpanded ? 'expanded' : 'collapsed'
  toolbar.hidden = !isExpanded || rows.size === 0
  list.hidden = rows.size === 0
  stack.dataset.depth = String(isExpanded ? 0 : depthOf(rows.size))
  for (const [index, { element }] of [...rows.values()].entries())
    element.hidden = !isExpanded && index > 0
}

/** Without a transition: the cards keep up with a dragged pet. */
export function position({ container }: CardsView, layout: PetCardsLayout | null | undefined) {
  if (!layout || !Number.isFinite(layout.anchorY)) return
  container.style.position = 'absolute'
  container.style.top = `${layout.anchorY}px`
  container.style.transform = layout.placement === 'above' ? 'translateY(-100%)' : ''
}
