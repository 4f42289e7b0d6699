/** The card's own script: shows the notification, says how large the card became, and tells what the user does with it. */
import { TOAST_FADEOUT_MS, TOAST_SHADOW_INSET, type ToastBridge } from './toast-channels'

declare const toastBridge: ToastBridge

const ENTRANCE_MS = 220
const ENTRANCE_DISTANCE = 24

const card = document.getElementById('toast')!
const closeButton = document.getElementById('toast-close')!
const title = document.getElementById('toast-title')!
const body = document.getElementById('toast-subtitle')!

toastBridge.onContent(content => {
  title.textContent = content.title
  body.textContent = content.body
  // By the second frame the new text has its final layout.
  requestAnimationFrame(() => requestAnimationFrame(reportSize))
  enter()
})
toastBridge.onReplayEntrance(enter)
toastBridge.onFadeout(() => {
  animate([{ opacity: 1 }, { opacity: 0 }], { duration: TOAST_FADEOUT_MS, easing: 'ease-in' })
})

card.addEventListener('mouseenter', () => toastBridge.send('pause'))
card.addEventListener('mouseleave', () => toastBridge.send('resume'))
card.addEventListener('click', event => {
  toastBridge.send(closeButton.contains(event.target as Node) ? 'close' : 'view')
  // The window is hidden now. Its next notification must not begin with a glimpse of this one.
  stopAnimations()
})

function enter() {
  const start = { opacity: 0, transform: `translateY(${ENTRANCE_DISTANCE}px)` }
  const end = { opacity: 1, transform: 'none' }
  animate([start, end], { duration: ENTRANCE_MS, easing: 'ease-out' })
}

function animate(frames: Keyframe[], timing: KeyframeAnimationOptions) {
  stopAnimations()
  card.animate(frames, { ...timing, fill: 'forwards' })
}

/** Leaves the card as its style sheet has it: invisible. */
function stopAnimations() {
  for (const animation of card.getAnimations()) animation.cancel()
}

function reportSize() {
  const { width, height } = card.getBoundingClientRect()
  const margins = 2 * TOAST_SHADOW_INSET
  if (width > 0 && height > 0) {
    toastBridge.resize({ width: Math.ceil(width) + margins, height: Math.ceil(height) + margins })
  }
}
