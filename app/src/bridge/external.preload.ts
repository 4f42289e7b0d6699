/** The page's `external` object, through which it calls the client's commands. */
import { contextBridge } from 'electron'
import { ask } from '../lib/messages.preload'
import { APP_COMMAND } from './channels'

/** The page's own `external` object gives way to the client's. Pages may replace this one too, as in any browser. */
export function offerCommands() {
  contextBridge.exposeInMainWorld('orvoDesktopBridge', { external: { AppCmd } })
  contextBridge.executeInMainWorld({
    func: () => {
      const page = window as never as { external: object; orvoDesktopBridge: { external: object } }
      page.external = { ...page.orvoDesktopBridge.external }
    },
  })
}

type CommandCallback = (status: 0 | -1, answer: string) => void

/** Older pages give a session and a module first, which nobody reads any more. */
function AppCmd(
  _session: unknown,
  _module: unknown,
  eventName: string,
  p1?: string,
  p2?: string,
  callback?: CommandCallback,
) {
  ask(APP_COMMAND, { eventName, p1, p2 })
    .then(answer => {
      // What it returns may be a promise, whose failure is no failure of the command.
      callback?.(0, typeof answer === 'string' ? answer : JSON.stringify(answer ?? ''))
    })
    .catch(() => callback?.(-1, ''))
    .catch(() => {}) // the page's own fault
}
