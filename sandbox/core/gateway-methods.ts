/** What the sample core answers to an admitted client. Like the real core, it forgets the login when it ends. */
import { readBehaviour } from './behaviour.ts'
import { runDesktopTask } from './desktop-task.ts'
import { createDeviceLogin } from './device-login.ts'

export type Params = Record<string, unknown>

export function createMethods(stateDir: string) {
  const login = createDeviceLogin(stateDir)
  let userInfo: unknown

  const methods: Record<string, (params: Params) => object> = {
    'system.mcporter.headers.set'(params) {
      login.set(params)
      return {}
    },
    'system.user.info.set'(params) {
      userInfo = params.userInfo
      return {}
    },
    'workDirectory.canEdit': params => ({
      protocolVersion: 1,
      idle: ownsFolder(params) && !taskOf(params)?.isBusy,
    }),
    'workDirectory.matchesTask': params => ({ protocolVersion: 1, matches: ownsFolder(params) }),

    /** For pages: the text back, and whether the core holds a login. */
    'sample.echo': ({ text }) => ({ text, pid: process.pid, signedIn: isSignedIn() }),
    /** For pages: a short task on the desktop. */
    'sample.desktopTask': async () => ({ outcome: await runDesktopTask(stateDir) }),
    /** For tests: the last `headers`, `refresh_token`, `vm_id` and `userInfo` that were set. */
    'sample.received': () => ({ ...login.get(), userInfo }),
  }
  return new Map(Object.entries(methods))

  function taskOf({ sessionId }: Params) {
    return readBehaviour(stateDir).tasks?.[String(sessionId)]
  }

  function ownsFolder(params: Params): boolean {
    const { sessionId, workspaceRoot } = params
    const { folder = workspaceRoot } = taskOf(params) ?? {}
    return Boolean(sessionId && workspaceRoot) && folder === workspaceRoot
  }

  function isSignedIn() {
    const { Cookie } = (login.get().headers ?? {}) as Params
    return /(^|; )Q=[^;]/.test(String(Cookie))
  }
}
