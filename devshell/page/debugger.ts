/** `webContents.debugger`: the client's own DevTools connection to a page, beside the one that devshell uses. */
import type { Debugger } from 'electron'
import { gap, shellObject, tell } from '../shell-object.ts'
import type { createInput } from './input.ts'
import type { Page } from './page.ts'

interface DebuggerOptions extends Pick<ReturnType<typeof createInput>, 'mayCommand'> {
  page: Page
  focus: () => void
}

export function createDebugger({ page, focus, mayCommand }: DebuggerOptions) {
  let connection: ReturnType<Page['connect']> | undefined
  let hasPageDomain = false
  let wantsFileChoosers = false

  function leave(reason: string) {
    if (!connection) return
    connection = undefined
    hasPageDomain = false
    wantsFileChoosers = false
    tell(inspector, 'detach', reason)
  }

  const inspector = shellObject<Debugger>('debugger', {
    isAttached: () => connection !== undefined,
    attach() {
      if (connection) throw new Error('Debugger is already attached to the target')
      const own = page.connect(({ method, params }) => {
        if (connection !== own) return // the last events of a connection that was detached
        if (method === 'gone') leave('target closed')
        else tell(inspector, 'message', method, params, '')
      })
      own.catch(() => connection === own && leave('target closed'))
      connection = own
    },
    detach() {
      connection?.then(({ close }) => close()).catch(() => {}) // it has gone with the page
      leave('Debugger detached')
    },
    async sendCommand(method, params, sessionId) {
      if (!connection) throw new Error('No target available')
      if (sessionId) throw gap('debugger.sendCommand with a session')
      if (!mayCommand(method, params)) return {}
      if (/^Page\.(enable|disable)$/.test(method)) hasPageDomain = method === 'Page.enable'
      if (method === 'Page.disable') wantsFileChoosers = false
      if (method === 'Page.setInterceptFileChooserDialog') wantsFileChoosers = params.enabled
      const { send } = await connection
      // All pages are tabs of one Chromium window here, which takes pictures of its front tab only.
      if (method === 'Page.captureScreenshot') await send('Page.bringToFront')
      const result = await send(method, params)
      // Only now: in Electron no key can come between the focus and the reply.
      if (method === 'Page.bringToFront') focus()
      return result
    },
  })
  return { debugger: inspector, takesFileChoosers: () => hasPageDomain && wantsFileChoosers }
}
