/** Marks the cells that have a note, and shows its text while the pointer is over them. */
import { InterceptorEffectEnum } from '@univerjs/core'
import {
  HoverManagerService,
  INTERCEPTOR_POINT,
  IRenderManagerService,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core'
import { html } from '../../page/dom.page'
import { type Grid, keyOf } from './grid.page'
import { UNIT_ID } from './univer.page'

const MARK = { tr: { color: '#d93025', size: 6 } }
const DISTANCE = 6

export function showNotes({ file, injector }: Grid) {
  const notes = new Map(
    file.sheets.map(({ id, notes }) => [
      id,
      new Map(notes.map(({ row, column, text }) => [keyOf(row, column), text])),
    ]),
  )
  const noteAt = (sheetId: string, row: number, column: number) =>
    notes.get(sheetId)?.get(keyOf(row, column))
  if (![...notes.values()].some(({ size }) => size)) return

  injector.get(SheetInterceptorService).intercept(INTERCEPTOR_POINT.CELL_CONTENT, {
    effect: InterceptorEffectEnum.Style,
    handler: (cell, { subUnitId, row, col }, next) =>
      next(noteAt(subUnitId, row, col) ? { ...cell, markers: MARK } : cell),
  })

  const card = html('div', { className: 'cell-note', role: 'tooltip', popover: 'manual' })
  document.body.append(card)
  const canvas = () =>
    injector.get(IRenderManagerService).getRenderUnitById(UNIT_ID)!.engine.getCanvasElement()
  injector.get(HoverManagerService).currentPosition$.subscribe(hovered => {
    const { subUnitId, row, col } = hovered?.location ?? {}
    const text = hovered && noteAt(subUnitId!, row!, col!)
    if (!text) return card.hidePopover()
    card.textContent = text
    card.showPopover()
    const { left, top } = canvas().getBoundingClientRect()
    const { startX, endX, startY } = hovered.position
    const right = left + endX + DISTANCE
    const fits = right + card.offsetWidth <= innerWidth
    const x = fits ? right : Math.max(left + startX - DISTANCE - card.offsetWidth, 0)
    const y = Math.max(Math.min(top + startY, innerHeight - card.offsetHeight), 0)
    card.style.inset = `${y}px auto auto ${x}px`
  })
  // The grid itself doesn't tell when the pointer leaves it.
  addEventListener('pointerover', ({ target }) => target === canvas() || card.hidePopover())
  for (const type of ['pointerdown', 'keydown', 'wheel', 'blur'])
    addEventListener(type, () => card.hidePopover(), true)
}
