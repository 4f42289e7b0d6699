/** Gives the inspector page its one object. */
import { contextBridge } from 'electron'
import { ask } from '../../lib/messages.preload'
import { INSPECTOR, type Inspector } from './channels'

const inspector: Inspector = {
  snapshot: (cursor, revision) => run('snapshot', { cursor, revision }),
  clear: () => run('clear'),
  copy: sequence => run('copy', sequence),
  export: () => run('export'),
}
// Page scripts see just these four functions, not the message channel or Electron's own objects.
contextBridge.exposeInMainWorld('inspector', inspector)

/**
 * Turns the answer back into a result or a rejection, so that the page can use an ordinary `try`
 * and `catch`.
 */
async function run<Value>(action: keyof Inspector, input?: unknown): Promise<Value> {
  const answer = await ask(INSPECTOR, { action, input })
  if ('error' in answer) throw new Error(answer.error)
  return answer.value as Value
}
