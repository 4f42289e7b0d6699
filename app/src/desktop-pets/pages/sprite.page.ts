/** The ball page's second script: it draws the selected pet in the ball's place. Without a pet the plain ball stays. */
import type { FloatingBallBridge } from '../../floating-ball/messages/local-bridge'
import type { FloatingBallViewState } from '../../floating-ball/records'
import type { PetManifest, PetState } from '../records'
import { cellAt, FRAME_MS } from './sprite-frames'

/**
 * The zero offsets let it stand in for a layout's `bounds`, where it means the whole cell.
 */
const CELL = { x: 0, y: 0, width: 192, height: 208 }

const { floatingBall } = window as { floatingBall?: FloatingBallBridge }
const ballButton = document.getElementById('ball')
const petCanvas = document.querySelector<HTMLCanvasElement>('#pet')
if (floatingBall?.surface === 'ball' && ballButton && petCanvas)
  startSprite(floatingBall, ballButton, petCanvas)

function startSprite(bridge: FloatingBallBridge, ball: HTMLElement, canvas: HTMLCanvasElement) {
  const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')
  let pets: PetState | undefined
  // The pet that is shown or being loaded; undefined when there is none or its loading failed.
  let hash: string | undefined
  let sprite: { image: HTMLImageElement; manifest: PetManifest } | undefined
  let latestRequest = 0
  // `begin` is the frame time at which the action named by `key` started, and cell times count
  // from it.
  let animation = { key: '', begin: 0 }
  let paintedKey = ''
  let pendingFrame = 0
  let nextCell: ReturnType<typeof setTimeout> | undefined

  const unsubscribe = bridge.onStateChanged(follow)
  void bridge.getState().then(answer => answer.ok && follow(answer.value))
  document.addEventListener('visibilitychange', wake)
  reducedMotion.addEventListener('change', wake)
  window.addEventListener('resize', () => {
    sizeCanvas()
    wake()
  })
  window.addEventListener('pagehide', () => {
    unsubscribe()
    rest()
  })

  function follow(state: FloatingBallViewState) {
    pets = state.pets
    // Also true when there was no pet and still is none; `wake` then schedules nothing, as there
    // is no sprite.
    if (pets?.pet?.hash === hash) {
      sizeCanvas()
      return wake()
    }
    hash = pets?.pet?.hash
    sprite = undefined
    canvas.hidden = true // the new pet's crop must never be cut from the last pet's sheet
    // Makes an answer still on its way stale, even when no new pet follows.
    latestRequest++
    rest()
    if (hash) void showPet(latestRequest)
    else setPetMode(false)
  }

  async function showPet(request: number) {
    const loaded = await loadSprite(bridge).catch(() => undefined)
    // Another pet was chosen during the load, so this result must not touch the sprite, the hash
    // or the canvas.
    if (request !== latestRequest) return
    sprite = loaded
    if (!loaded) hash = undefined // so that the next state tries again
    // Comes after `sprite` is set, because `sizeCanvas` does nothing without one.
    sizeCanvas()
    setPetMode(!!loaded)
    // Empty keys match nothing that `draw` builds, so the new pet starts at its first frame and is
    // painted even if its cell equals the last one.
    animation.key = paintedKey = ''
    wake()
  }

  function setPetMode(isOn: boolean) {
    canvas.hidden = !isOn
    ball.querySelector('img')!.hidden = isOn
    ball.classList.toggle('ball--pet', isOn)
    if (!isOn) ball.style.width = ball.style.height = ''
  }

  /** Without a picture the button stays the round ball. */
  function sizeCanvas() {
    const layout = pets?.pet?.layout
    if (!layout || !sprite) return
    const ratio = Number.isFinite(devicePixelRatio) && devicePixelRatio > 0 ? devicePixelRatio : 1
    for (const side of ['width', 'height'] as const) {
      canvas.style[side] = ball.style[side] = `${layout[side]}px`
      // The canvas holds device pixels while its style holds page pixels: 80 at a ratio of 1.5
      // gives 120.
      const pixels = Math.round(layout[side] * ratio)
      // Assigning even the same size would clear the canvas, and this runs on every state that
      // arrives.
      if (canvas[side] === pixels) continue
      canvas[side] = pixels // which clears it
      paintedKey = ''
    }
  }

  // Cancels before it schedules, so however many events call it, a single chain of frames and
  // timers goes on.
  function wake() {
    rest()
    if (sprite) pendingFrame = requestAnimationFrame(draw)
  }

  function rest() {
    cancelAnimationFrame(pendingFrame)
    clearTimeout(nextCell)
  }

  function draw(time: number) {
    // A hidden page ends the chain here without a new timer; `visibilitychange` starts it again.
    if (!sprite || document.hidden) return
    const isStill = reducedMotion.matches
    const action = (!isStill && pets?.action) || 'idle'
    // With `actionKey` in the key, the same action under a new key plays from its beginning.
    const key = `${action}:${pets?.actionKey ?? ''}`
    if (key !== animation.key) animation = { key, begin: time }
    // Reduced motion stays on the first `idle` cell and sets no timer; the media query's change
    // event wakes it.
    const elapsed = isStill ? 0 : time - animation.begin
    const { row, column } = cellAt(sprite.manifest, action, elapsed)
    const frameKey = `${key}:${row}:${column}`
    if (frameKey !== paintedKey) paint(sprite.image, row, column)
    paintedKey = frameKey
    // Waits just until the next cell is due: at 400 ms elapsed, 66.7 ms of the current one have
    // passed and 100 remain. Late timers therefore don't add up.
    if (!isStill) nextCell = setTimeout(wake, FRAME_MS - (elapsed % FRAME_MS))
  }

  function paint(image: HTMLImageElement, row: number, column: number) {
    // `bounds` is relative to a cell, so one crop serves every frame: with x 20, column 2 is cut
    // from 2 × 192 + 20 = 404.
    const { x, y, width, height } = pets?.pet?.layout.bounds ?? CELL
    const source = [column * CELL.width + x, row * CELL.height + y, width, height] as const
    const context = canvas.getContext('2d')!
    context.imageSmoothingQuality = 'high'
    context.clearRect(0, 0, canvas.width, canvas.height)
    context.drawImage(image, ...source, 0, 0, canvas.width, canvas.height)
  }
}

async function loadSprite(bridge: FloatingBallBridge) {
  const answer = await bridge.getPetImage()
  if (!answer.ok) return undefined
  const { bytes, manifest, mimeType } = answer.value
  const image = new Image()
  const address = URL.createObjectURL(new Blob([bytes as BlobPart], { type: mimeType }))
  // Not `decode()`: that waits for a frame, and a hidden window gets none.
  await new Promise((resolve, reject) => {
    Object.assign(image, { onload: resolve, onerror: reject, src: address })
  }).finally(() => URL.revokeObjectURL(address))
  return { image, manifest: manifest as PetManifest }
}
