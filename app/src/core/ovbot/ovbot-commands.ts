/** The page command by which the workspace starts the bot helper after a login and stops it at logout. */
import type { AppCommands } from '../../bridge/app-commands'
import { fieldsOf, parseJson } from '../../lib/values'
import type { OvbotManager, OvbotResult } from './manager'

export function ovbotCommands(getManager: () => OvbotManager): AppCommands {
  return { ovbotControl: ({ text }) => invokeOvbotControl(text) }

  function invokeOvbotControl(text: string): OvbotResult {
    const parsed = parseJson(text)
    if (parsed === undefined) return { succ: false, reason: 'bad-json' }
    const request = fieldsOf(parsed)
    if (request.cmd === 'start') return getManager().startOvbot(request)
    if (request.cmd === 'stop') return getManager().stopOvbot()
    return { succ: false, reason: `unknown-cmd:${request.cmd ?? ''}` }
  }
}
