/** The live preview's page. Presses are only passed on: the main process tells a click from a drag. */
import type { PreviewBridge } from '../channels'
import { createDisplay } from './display.page'

const HIDDEN_TEXT = '应用已收起，请从系统托盘打开后重试'
const FAILED_TEXT = '暂时无法显示应用窗口，请重试'

const { computerUsePreview: bridge } = window as unknown as { computerUsePreview: PreviewBridge }
const { body } = document
const error = document.querySelector<HTMLElement>('#activation-error')!
const closeButton = document.querySelector<HTMLElement>('#close')!
const display = createDisplay(bridge)
let dragPointer: number | undefined

bridge.onSource(display.showSource)
bridge.onFrame(display.showPicture)
// The answer waits until pending capture requests have settled, so no stream can begin after it.
bridge.onStop(() => void display.stop().then(bridge.stopped))
bridge.onActivationFailed(code => {
  error.textContent = code === 'CUA_TARGET_HIDDEN' ? HIDDEN_TEXT : FAILED_TEXT
  error.hidden = false
})

closeButton.addEventListener('click', () => bridge.dismiss())
document.querySelector<HTMLElement>('#preview')!.addEventListener('keydown', event => {
  if (event.key !== 'Enter' && event.key !== ' ') return
  event.preventDefault()
  error.hidden = true
  bridge.activate()
})

body.addEventListener('pointerdown', startDrag)
body.addEventListener('pointermove', ({ pointerId, screenX, screenY }) => {
  if (pointerId === dragPointer) bridge.dragMove(screenX, screenY)
})
// Only 'pointerup' completes a drag; a cancelled pointer or a lost capture ends it as not
// completed.
for (const type of ['pointerup', 'pointercancel', 'lostpointercapture'] as const)
  body.addEventListener(
    type,
    ({ pointerId }) => pointerId === dragPointer && endDrag(type === 'pointerup'),
  )
addEventListener('blur', () => endDrag(false))
// The page is going away, so the streams are stopped without reporting back.
addEventListener('pagehide', () => {
  endDrag(false)
  void display.stop()
})

function startDrag(event: PointerEvent) {
  // The close button is left out: capturing its pointer for the body would take the click away
  // from it.
  if (event.button !== 0 || closeButton.contains(event.target as Node)) return
  event.preventDefault()
  error.hidden = true
  dragPointer = event.pointerId
  try {
    body.setPointerCapture(dragPointer)
  } catch {
    // The drag still works while the pointer stays over the view.
  }
  bridge.dragStart(event.screenX, event.screenY)
}

function endDrag(isCompleted: boolean) {
  const pointer = dragPointer
  if (pointer === undefined) return
  // Cleared before the capture is released, because the release raises 'lostpointercapture'. That
  // event, or a later blur, then finds no drag, and the end is told once.
  dragPointer = undefined
  if (body.hasPointerCapture(pointer)) body.releasePointerCapture(pointer)
  bridge.dragEnd(isCompleted)
}
