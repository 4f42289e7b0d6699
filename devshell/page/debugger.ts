/** The client's own connection to a page's DevTools protocol, next to the layer's. */
import type { Debugger } from 'electron'
import { gap, shellObject, tell } from '../shell-object.ts'
import type { Page } from './page.ts'

export function createDebugger(page: Page): Debugger {
  let connection: ReturnType<Page['connect']> | undefined

  function leave(reason: string) {
    if (!connection) return
    connection = undefined
    tell(inspector, 'detach', reason)
  }

  const inspector = shellObject<Debugger>('debugger', {
    isAttached: () => connection !== undefined,
    attach() {
      if (connection) throw new Error('Debugger is already attached to the target')
      connection = page.connect(({ method, params }) => {
        if (method === 'gone') leave('target closed')
        else tell(inspector, 'message', method, params, '')
      })
    },
    detach() {
      connection?.then(({ close }) => close()).catch(() => {}) // it has gone with the page
      leave('Debugger detached')
    },
    async sendCommand(method, params, sessionId) {
      if (!connection) throw new Error('No target available')
      if (sessionId) throw gap('debugger.sendCommand with a session')
      const { send } = await connection
      return send(method, params)
    },
  })
  return inspector
}
