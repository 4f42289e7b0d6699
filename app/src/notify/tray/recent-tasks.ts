/** The tasks that the workspace page offers for the tray menu, and whom the tray's events belong to. Never on disk. */

const MAX_KEEP = 20
/** How many the tray's menu shows. */
export const RECENT_TASK_LIMIT = 4
const USER_ID_MAX = 512

export interface RecentTask {
  title: string
  sessionId: string
  sessionKey: string
  agentId: string
  projectId: string
}

export interface AnalyticsContext {
  /** Events are reported for personal accounts only. */
  personal: boolean
  userId: string
}

export interface RecentTasksOptions {
  /** The list or the login state may be different now. */
  onChange?: () => void
  log?: (line: string) => void
}

export type RecentTasksStore = ReturnType<typeof createRecentTasksStore>

export function createRecentTasksStore({
  onChange = () => {},
  log = console.log,
}: RecentTasksOptions = {}) {
  let tasks: RecentTask[] = []
  let loggedIn = false
  let context = normalizeContext()

  return {
    /** Takes what the page sends, drops what is no task and returns how many were kept. */
    set(
      list: unknown,
      update: { loggedIn?: unknown; personal?: unknown; userId?: unknown } = {},
    ): number {
      const given = Array.isArray(list) ? list : []
      tasks = given.flatMap(entry => normalizeTask(entry) ?? []).slice(0, MAX_KEEP)
      if (typeof update.loggedIn === 'boolean') loggedIn = update.loggedIn
      context = normalizeContext(loggedIn ? update : {})
      log(
        `[tray] recent tasks store set source=${given.length} kept=${tasks.length}` +
          ` dropped=${given.length - tasks.length} loggedIn=${loggedIn}`,
      )
      onChange()
      return tasks.length
    },

    getTop(count = RECENT_TASK_LIMIT): RecentTask[] {
      return tasks.slice(0, Number.isInteger(count) && count > 0 ? count : RECENT_TASK_LIMIT)
    },

    size: () => tasks.length,
    isLoggedIn: () => loggedIn,

    setLoggedIn(value: boolean): boolean {
      loggedIn = value
      if (!loggedIn) context = normalizeContext()
      log(`[tray] recent tasks store loggedIn=${loggedIn}`)
      onChange()
      return loggedIn
    },

    clear() {
      tasks = []
      loggedIn = false
      context = normalizeContext()
      log('[tray] recent tasks store cleared')
      onChange()
    },

    setAnalyticsContext(next: { personal?: unknown; userId?: unknown }) {
      context = normalizeContext(next)
    },

    getAnalyticsContext: (): AnalyticsContext => ({ ...context }),
  }
}

export function normalizeTask(value: unknown): RecentTask | undefined {
  const fields = (value ?? {}) as Record<string, unknown>
  const text = (name: string) => (typeof fields[name] === 'string' ? fields[name] : '')
  const task = {
    title: text('title'),
    sessionId: text('sessionId'),
    sessionKey: text('sessionKey'),
    agentId: text('agentId'),
    projectId: text('projectId'),
  }
  return task.title || task.sessionId || task.sessionKey ? task : undefined
}

function normalizeContext({
  personal,
  userId,
}: {
  personal?: unknown
  userId?: unknown
} = {}): AnalyticsContext {
  const id = typeof userId === 'string' ? userId.trim().slice(0, USER_ID_MAX) : ''
  return personal === true && id ? { personal: true, userId: id } : { personal: false, userId: '' }
}
