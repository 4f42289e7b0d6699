/**
 * What the client lets go of when the login changes or ends. Each subsystem joins under the name of its step;
 * the two lists alone give the order.
 */
import { errorMessage } from '../../lib/coded-error'

/** The steps after it begin only when all before it have ended. Other steps are started without waiting. */
const WAIT = Symbol('wait')

/** Unsaved edits go out before the access to them is withdrawn. */
const RELEASE_ACCOUNT_DATA = [
  'cloud edits',
  WAIT,
  'preview authorization',
  'documents',
  'video agents',
  'embedded browser',
  'local preview',
] as const
const REFRESH = ['image handoff refresh', 'small window'] as const

const LOGIN_CHANGE_ORDER = ['bind tasks', ...RELEASE_ACCOUNT_DATA, ...REFRESH] as const
const LOGOUT_ORDER = [
  'bind tasks',
  'statistics',
  'recent tasks',
  'login import',
  'image handoff',
  WAIT,
  ...RELEASE_ACCOUNT_DATA,
  WAIT,
  'offline cache',
  WAIT,
  ...REFRESH,
] as const

export function createLoginSteps() {
  return {
    loginChange: createSteps('login change', LOGIN_CHANGE_ORDER),
    logout: createSteps('logout', LOGOUT_ORDER),
  }
}

function createSteps<Name extends string>(
  occasion: string,
  order: readonly (Name | typeof WAIT)[],
) {
  const joined: { name: Name; step: () => unknown }[] = []

  return {
    add(name: Name, step: () => unknown) {
      joined.push({ name, step })
    },

    /** Resolves when every step has ended, and never rejects. */
    async run() {
      const running: Promise<void>[] = []
      for (const entry of order) {
        if (entry === WAIT) await Promise.all(running)
        for (const { name, step } of joined) if (name === entry) running.push(attempt(name, step))
      }
      await Promise.all(running)
    },
  }

  /** A step that fails must not leave the last user's data with the later ones. */
  async function attempt(name: Name, step: () => unknown) {
    try {
      await step()
    } catch (error) {
      console.error(`[main] ${occasion}: ${name} failed: ${errorMessage(error)}`)
    }
  }
}
