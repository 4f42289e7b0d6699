/**
 * Dragging a text on the canvas: the preview follows the pointer, the page records the new place in the text's draft.
 * Selection, capabilities and text editor arrive in any order, some after the release; each tries to finish the drag.
 */
import type { VideoWriteCapabilities } from '../../shared/videoEdit'
import { localVideoMove } from '../../shared/videoMoveGeometry'
import type { VideoPreviewReport } from '../../shared/videoPreviewMessages'
import { localEditIdentity } from './local-edits'
import type { DirectDrag, Session } from './session'
import {
  isEditingLocked,
  openTextOf,
  type Region,
  readyTextOf,
  type VideoAnnotationPoint,
} from './state'
import type { TextFields } from './text-fields'

const USE_NOTES = '此内容请使用批注修改'

export type DirectDrags = ReturnType<typeof createDirectDrag>

export function createDirectDrag(session: Session, fields: TextFields) {
  const { cells, elements } = session

  function take({ phase, requestId, point }: VideoPreviewReport<'text-drag'>) {
    const { state } = session.now
    const drag = cells.directDrag
    if (typeof requestId !== 'string' || !state) return
    const isThis = drag?.requestId === requestId
    if (phase === 'cancel') return isThis ? cancel() : undefined
    const place = toClientPoint(point)
    if (!place) return
    if (phase === 'start') {
      cells.directDrag = {
        requestId,
        start: place,
        point: place,
        revision: state.revision,
        isReleased: false,
        isReady: false,
      }
      return session.set({ draggingText: true })
    }
    if (!isThis || (phase !== 'move' && phase !== 'end')) return
    drag.point = place
    if (phase === 'end') drag.isReleased = true
    update()
    finish()
  }

  function toClientPoint(value: unknown): VideoAnnotationPoint | undefined {
    const { x, y } = (value ?? {}) as Record<string, number>
    const box = elements.canvas.current?.getBoundingClientRect()
    if (!box || !Number.isFinite(x) || !Number.isFinite(y)) return
    return { x: box.left + x! * box.width, y: box.top + y! * box.height }
  }

  /** How far the text was dragged, in the composition's pixels. */
  function displacement({ start, point }: DirectDrag) {
    const width = elements.canvas.current?.getBoundingClientRect().width
    const project = session.now.state?.project
    if (!width || !project) return
    const scale = project.width / width
    return { dx: (point.x - start.x) * scale, dy: (point.y - start.y) * scale, project }
  }

  function update() {
    const drag = cells.directDrag
    const { selection } = drag ?? {}
    if (drag?.isReady && !selection?.renderedTranslate) {
      // The text's place isn't given in pixels, so the movement can't be added to it.
      cancel()
      return session.set({ error: '此位移动画请使用批注修改' })
    }
    const moved = drag?.isReady && selection?.moveBasis && displacement(drag)
    if (!moved) return
    const { dx, dy, project } = moved
    const { target, region, wholeRegion } = selection
    session.post({ type: 'transform-preview', target, dx, dy })
    const shift = (box: Region) => ({
      ...box,
      x: box.x + dx / project.width,
      y: box.y + dy / project.height,
    })
    session.changeSelection({ region: shift(region), wholeRegion: shift(wholeRegion) })
  }

  function finish() {
    const drag = cells.directDrag
    if (!drag?.isReleased || !drag.isReady || !drag.selection) return
    const { moveBasis, renderedTranslate, writeTarget } = drag.selection
    if (!moveBasis || !renderedTranslate) return
    const moved = displacement(drag)
    if (!moved) return
    const { now } = session
    const open = readyTextOf(now)
    if (!open || localEditIdentity(open.writeTarget) !== localEditIdentity(writeTarget)) return
    if (isEditingLocked(now) || now.state?.revision !== drag.revision) return cancel()
    drop()
    const { dx, dy } = moved
    if (Math.abs(dx) + Math.abs(dy) < 1) return
    const local = localVideoMove(moveBasis, dx, dy)
    const x = round(renderedTranslate.x + local.dx)
    const y = round(renderedTranslate.y + local.dy)
    if (fields.can('translate')) fields.change('translate', `${x}px ${y}px`)
  }

  function drop() {
    cells.directDrag = undefined
    session.set({ draggingText: false })
  }

  function cancel() {
    const drag = cells.directDrag
    if (!drag) return
    drop()
    session.post({ type: 'clear-design-preview' })
    session.post({ type: 'cancel-text-drag' })
    if (!drag.selection) return
    const { region, wholeRegion } = drag.selection
    session.changeSelection({ region, wholeRegion })
  }

  function refuse(error: string) {
    drop()
    session.set({ error })
  }

  return {
    takeTextDrag: take,
    cancelDirectDrag: cancel,
    finishDirectDrag: finish,

    /** To be called when the preview has reported the selection of the dragged text. */
    takeDraggedSelection(drag: DirectDrag) {
      const { now } = session
      const text = openTextOf(now)
      if (now.state?.legacyTransforms) return refuse('工程含旧设计覆盖，请先处理旧修改')
      if (!text) return refuse('此内容无法直接移动，请使用批注修改')
      if (text.element && !text.moveBasis) return refuse(USE_NOTES)
      drag.selection = text
      drag.isReady = text.element !== undefined
      requestAnimationFrame(() => {
        if (cells.directDrag !== drag) return
        update()
        finish()
      })
    },

    takeDragCapabilities(requestId: unknown, capabilities: VideoWriteCapabilities) {
      const drag = cells.directDrag
      if (!drag || drag.requestId !== requestId) return
      if (!capabilities.typography.translate || !drag.selection?.moveBasis) {
        cancel()
        const { fieldReasons, reason } = capabilities
        return session.set({ error: fieldReasons?.move ?? reason ?? USE_NOTES })
      }
      drag.isReady = true
      update()
      finish()
    },

    dropDirectDrag(requestId: unknown) {
      if (cells.directDrag?.requestId === requestId) drop()
    },

    watchDirectDrag() {
      session.effect(
        now => [now.selection?.writeTarget, now.selection?.writeCapabilities, now.draggingText],
        finish,
      )
    },
  }
}

const round = (value: number) => Math.round(value * 1000) / 1000
