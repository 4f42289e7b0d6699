/** The animation frames of a page that is drawn, though nobody can see it. */
import type { Page } from './page.ts'

/** Chromium gives such a page three frames, and then one a second. Returns how to say whether it is one. */
export function createRareFrames({ send }: Pick<Page, 'send'>) {
  let areRare = false
  let identifier: string | undefined
  let lastChange = Promise.resolve()

  return (next: boolean) => {
    if (next === areRare) return
    areRare = next
    lastChange = lastChange.then(next ? begin : end).catch(() => {}) // the page has gone
  }

  async function begin() {
    const script = { source: `(${giveFrames})(true)`, runImmediately: true }
    identifier = (await send('Page.addScriptToEvaluateOnNewDocument', script)).identifier
  }

  async function end() {
    await send('Page.removeScriptToEvaluateOnNewDocument', { identifier })
    await send('Runtime.evaluate', { expression: `(${giveFrames})(false)` })
  }
}

/** Runs in the page, so it uses nothing from outside. */
function giveFrames(areRare: boolean): void {
  const page = window as { devshellFrames?: (areRare: boolean) => void }
  if (!page.devshellFrames)
    Object.defineProperty(page, 'devshellFrames', { value: replaceFrames() })
  page.devshellFrames!(areRare)

  function replaceFrames() {
    const { requestAnimationFrame, cancelAnimationFrame } = window
    const waiting = new Map<number, FrameRequestCallback>()
    let framesAtOnce = Number.POSITIVE_INFINITY
    let isFrameDue = false
    /** Above Chromium's own. Pages take numbers below 0 for none. */
    let lastId = 1_000_000_000

    window.requestAnimationFrame = callback => {
      if (framesAtOnce === Number.POSITIVE_INFINITY) return requestAnimationFrame(callback)
      waiting.set(++lastId, callback)
      if (!isFrameDue) setTimeout(draw, framesAtOnce-- > 0 ? 0 : 1000)
      isFrameDue = true
      return lastId
    }
    window.cancelAnimationFrame = id => {
      if (!waiting.delete(id)) cancelAnimationFrame(id)
    }
    return (areRare: boolean) => {
      framesAtOnce = areRare ? 3 : Number.POSITIVE_INFINITY
      draw()
    }

    function draw() {
      isFrameDue = false
      requestAnimationFrame(time => {
        // Each on its own, as one may throw or take another one back.
        for (const id of [...waiting.keys()]) {
          const callback = waiting.get(id)
          waiting.delete(id)
          try {
            callback?.(time)
          } catch (error) {
            reportError(error)
          }
        }
      })
    }
  }
}
