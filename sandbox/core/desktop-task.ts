/** How a core drives the desktop: through the client's broker, which it finds by its descriptor. */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'

const WORDS = ['Hello', 'Hello from', 'Hello from the', 'Hello from the agent']
const TYPING_PAUSE_MS = 1500

export function findBroker(stateDir: string) {
  const { port, token } = JSON.parse(
    fs.readFileSync(path.join(stateDir, 'runtime', 'computer-use.json'), 'utf8'),
  )
  const post = (init: RequestInit) =>
    fetch(`http://127.0.0.1:${port}/`, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}` },
      ...init,
    })
  return {
    post,
    token,
    ask: async (operation: string, fields: object = {}) =>
      (await post({ body: JSON.stringify({ operation, ...fields }) })).json(),
  }
}

/** Types a few words into a sample window. Returns "done", or the broker's code. */
export async function runDesktopTask(stateDir: string): Promise<string> {
  const { ask } = findBroker(stateDir)
  const { result: lease, error } = await ask('begin')
  if (error) return error
  for (const text of WORDS) {
    const typed = await ask('call', {
      ...lease,
      name: 'type_text',
      arguments: { window_id: 101, text },
    })
    if (typed.error) return typed.error
    await pause(TYPING_PAUSE_MS)
  }
  return (await ask('end', lease)).error ?? 'done'
}
