/**
 * What a frame knows of the client. A child frame's first question often comes before the main process knows the
 * frame's address and gets an empty answer, so what is missing is asked for again when it is needed.
 */
import { askNow } from '../../lib/messages.preload'
import { IDENTITY, type ShellIdentity } from '../channels'

export type ClientIdentity = ReturnType<typeof queryIdentity>

export function queryIdentity() {
  const first = query()
  const known = { version: first.version, mid: first.mid }

  function ensure(name: keyof typeof known) {
    known[name] ||= query()[name]
    return known[name]
  }

  return {
    isTarn: first.isTarn,
    ensureVersion: () => ensure('version') || '',
    ensureLocalMid: () => ensure('mid') || null,
  }
}

function query(): Partial<ShellIdentity> {
  try {
    return askNow(IDENTITY) ?? {}
  } catch {
    return {} // the next getter asks again
  }
}
