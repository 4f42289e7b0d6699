/** Finds the floating ball's windows in a running client by their page's address, and clicks in them. */
import type { Client } from './harness/running-client.ts'
import { until } from './harness/until.ts'

export const BALL = /ball\.html$/
export const QUICK_ANSWER = /floating_qa/
export const WORK_CHAT = /floating_work/

export function floatingWindowsOf(client: Client) {
  /** Null while there is none, or its page is loading. */
  const windowOf = (address: RegExp) =>
    client.evaluate(({ BrowserWindow }, address) => {
      const found = BrowserWindow.getAllWindows().find(({ webContents }) =>
        address.test(webContents.getURL()),
      )
      if (!found || found.webContents.isLoading()) return null
      return {
        id: found.id,
        isVisible: found.isVisible(),
        opacity: found.getOpacity(),
        ...found.getBounds(),
      }
    }, address)

  /** Also waits until the window has faded in. */
  const shown = (address: RegExp) =>
    until(`a window on ${address}`, async () => {
      const window = await windowOf(address)
      return window?.isVisible && window.opacity === 1 ? window : undefined
    })

  return {
    windowOf,
    shown,
    hidden: (address: RegExp) =>
      until(
        `a hidden window on ${address}`,
        async () => (await windowOf(address))?.isVisible === false,
      ),
    pressShortcut: (keys = 'Alt+Space') =>
      client.evaluate(({ user }, keys) => user.pressShortcut(keys), keys),

    /** On macOS the ball takes the mouse only once it has noticed the cursor. */
    async click(address: RegExp, selector: string, button: 'left' | 'right' = 'left') {
      await shown(address)
      const point = await client.evaluate(
        ({ user, findFrame }, { address, selector }) => user.find(findFrame(address)!, selector),
        { address, selector },
      )
      await pointAt(client, point)
      await client.evaluate(({ user }, { point, button }) => user.click(point, { button }), {
        point,
        button,
      })
    },
  }
}

/** Moves the cursor. Returns after the next hit test, since timers of the same length run in order. */
export function pointAt(client: Client, point: { x: number; y: number }) {
  return client.evaluate(async ({ user }, point) => {
    await user.moveTo(point)
    await new Promise(resolve => setTimeout(resolve, 16))
  }, point)
}
