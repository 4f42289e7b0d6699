/** Hands an address to the pages of a window, each of which decides for itself what to do with the link. */
import type { BrowserWindow } from 'electron'
import { errorMessage } from '../lib/coded-error'
import { allFrames } from '../lib/frames'
import { fieldsOf, textOf } from '../lib/values'

/** Returns as soon as every frame was asked; what the frames say is only logged. */
export function broadcastOpenUrlCallback(
  window: Pick<BrowserWindow, 'isDestroyed' | 'webContents'> | null | undefined,
  url: string,
): { succ: boolean } {
  if (!window || window.isDestroyed() || !url) return { succ: false }
  const frames = allFrames(window.webContents)
  console.log(`[main] broadcast-open-url-callback url=${url} frames=${frames.length}`)
  const script = callOpenUrlCallback(url)
  frames.forEach(({ frame }, index) => {
    const prefix = `[main] broadcast-open-url-callback frame#${index}`
    try {
      frame.executeJavaScript(script, true).then(
        answer => console.log(`${prefix} ${describeAnswer(answer)}`),
        error => console.warn(`${prefix} failed: ${errorMessage(error)}`),
      )
    } catch (error) {
      console.warn(`${prefix} threw: ${errorMessage(error)}`)
    }
  })
  return { succ: true }
}

/** A frame in which scripts are switched off may return nothing, and a foreign page anything. */
function describeAnswer(answer: unknown): string {
  const { href, hasOpenUrlCallback } = fieldsOf(answer)
  return `href=${textOf(href) || 'unknown'} hasOpenUrlCallback=${hasOpenUrlCallback === true}`
}

/** Runs in the page's own world; the address is the only thing that it takes along. */
function callOpenUrlCallback(url: string): string {
  return `(() => {
    try {
      const hasOpenUrlCallback = typeof window.openUrlCallback === 'function'
      if (hasOpenUrlCallback) window.openUrlCallback(${JSON.stringify(url)})
      return { hasOpenUrlCallback, href: location.href }
    } catch (error) {
      return { error: String(error?.message ?? error) }
    }
  })()`
}
