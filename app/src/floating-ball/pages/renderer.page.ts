/** The script of the ball, menu and prompt pages. The main process acts; a refused call leaves the page as it is. */
import type { FloatingBallBridge } from '../messages/local-bridge'
import type { MenuAction, ScreenshotIntent } from '../records'

/** A press that travels this far on either axis is a drag, not a click. */
const DRAG_THRESHOLD = 4

/** What the menu's items become while a pet stands in for the ball. */
const PET_MENU_ITEMS: Record<string, { text: string; action: MenuAction }> = {
  hide: { text: '收起宠物（可在设置中唤醒）', action: 'hide' },
  disable: { text: '恢复默认悬浮球', action: 'restore_ball' },
}

/**
 * The bridge's `surface` picks the start function, so one script serves three pages. A surface
 * that isn't listed here starts nothing, and without a bridge the page stays inert.
 */
const PAGES: Record<string, (bridge: FloatingBallBridge) => unknown> = {
  ball: startBall,
  menu: startMenu,
  prompt: startPrompt,
}

const { floatingBall } = window as { floatingBall?: FloatingBallBridge }
if (floatingBall) PAGES[floatingBall.surface]?.(floatingBall)

function startBall(bridge: FloatingBallBridge) {
  const ball = document.getElementById('ball')!
  // Set only while the main button is down. It holds screen coordinates, because client
  // coordinates would hardly change if the window moves along with the pointer.
  let press: { x: number; y: number } | undefined
  let wasDragged = false

  ball.addEventListener('pointerenter', () => bridge.setPetHovered(true))
  ball.addEventListener('pointerleave', () => bridge.setPetHovered(false))
  ball.addEventListener('pointerdown', event => {
    if (event.button !== 0) return
    press = { x: event.screenX, y: event.screenY }
    wasDragged = false
    // Capture keeps the move and release events coming to the ball when the pointer leaves it
    // during a drag.
    ball.setPointerCapture(event.pointerId)
    void bridge.drag('down')
  })
  ball.addEventListener('pointermove', ({ screenX, screenY }) => {
    if (
      press &&
      Math.max(Math.abs(screenX - press.x), Math.abs(screenY - press.y)) >= DRAG_THRESHOLD
    )
      wasDragged = true
  })
  // One release can raise several of these events, for instance `pointerup` and then
  // `lostpointercapture`. `release` clears the press first, so 'up' is sent once for each 'down'.
  for (const end of ['pointerup', 'pointercancel', 'lostpointercapture'])
    ball.addEventListener(end, release)
  window.addEventListener('blur', release)
  document.addEventListener('visibilitychange', release)
  ball.addEventListener('click', ({ detail }) => {
    // The second click of a double click would undo the first.
    if (!wasDragged && detail < 2) void bridge.openEntry()
    // A click from the keyboard has no `pointerdown` before it to reset this, and would be ignored
    // after a drag.
    wasDragged = false
  })

  function release() {
    if (!press) return
    press = undefined
    void bridge.drag('up')
  }
}

async function startMenu(bridge: FloatingBallBridge) {
  const items = [...document.querySelectorAll('button')]
  for (const item of items)
    item.addEventListener('click', () => bridge.menuAction(item.dataset.action as MenuAction))
  items[0]!.focus()
  document.addEventListener('keydown', event => {
    const place = items.indexOf(document.activeElement as HTMLButtonElement)
    // The remainder wraps the place around: with three items, down from the last gives 3 % 3 = 0,
    // and up from the first gives -1, which `at` reads as the last. Other keys keep their usual
    // effect.
    const next = { ArrowDown: place + 1, ArrowUp: place - 1, Home: 0, End: -1 }[event.key]
    if (next === undefined) return
    event.preventDefault()
    items.at(next % items.length)!.focus()
  })

  // The listeners are already in place, so the menu works during this wait. They read
  // `data-action` at the click, which is why changing it below is enough.
  const state = await bridge.getState()
  if (!state.ok || !state.value.pets?.selectedPetId) return
  for (const item of items) {
    const petItem = PET_MENU_ITEMS[item.dataset.action!]
    if (!petItem) continue
    item.textContent = petItem.text
    item.dataset.action = petItem.action
  }
}

function startPrompt(bridge: FloatingBallBridge) {
  const preview = document.querySelector<HTMLImageElement>('#preview')!
  let latestLoad = 0

  document.getElementById('close')!.addEventListener('click', () => bridge.closePrompt())
  for (const button of document.querySelectorAll<HTMLElement>('[data-intent]')) {
    button.addEventListener('click', () => {
      setButtonsDisabled(true) // until the next screenshot
      void bridge.promptAction(button.dataset.intent as ScreenshotIntent)
    })
  }
  const stopListening = bridge.onPromptChanged(() => void loadPreview())
  window.addEventListener('pagehide', () => {
    stopListening()
    URL.revokeObjectURL(preview.src)
  })
  void loadPreview()

  async function loadPreview() {
    const load = ++latestLoad
    setButtonsDisabled(false)
    const answer = await bridge.getPromptPreview()
    // Only the newest load may show its picture. If a second one starts while the first still
    // waits, the first finds 2 instead of its own 1 and stops.
    if (load !== latestLoad || !answer.ok || !answer.value?.bytes) return
    const { bytes, mimeType } = answer.value
    const previous = preview.src
    preview.src = URL.createObjectURL(new Blob([bytes as BlobPart], { type: mimeType }))
    preview.hidden = false
    // The old picture's memory is freed only once the new one has taken its place.
    URL.revokeObjectURL(previous)
  }
}

function setButtonsDisabled(disabled: boolean) {
  for (const button of document.querySelectorAll('button')) button.disabled = disabled
}
