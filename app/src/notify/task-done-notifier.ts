/**
 * Decides whether a finished task, or an agent's question, alerts the user, and in which forms. Nobody else judges
 * whether the user is looking at the client already.
 */
import type { BrowserWindow } from 'electron'
import type { Sls } from '../foundation/telemetry/sls'
import { describeWindowState } from '../lib/window-description'
import { attempt, errorSuffix } from './attempt'
import { buildCid, buildContent, type TaskNotice, truncateCJK } from './notice-text'
import type { NotificationPresenter } from './notification-presenter'
import type { NotifySettings } from './notify-settings'
import type { ToastWindow } from './toast/toast-window'
import type { TrayAttention } from './tray/tray-attention'

/**
 * The oldest cid drops out past this many, so a task reported again after 200 newer notices alerts
 * once more.
 */
const MAX_SEEN = 200
const LOGGED_TITLE_MAX = 16

export interface TaskDoneNotifierOptions {
  getWindow?: () => BrowserWindow | null
  platform?: NodeJS.Platform
  settings?: Pick<NotifySettings, 'read'>
  presenter?: NotificationPresenter
  trayAttention?: TrayAttention
  /** Windows only. */
  toastWindow?: Pick<ToastWindow, 'hide' | 'isSupported' | 'show'>
  buildDeeplink?: (payload: TaskNotice) => string
  /** What a click on a notification does. */
  onDeeplink?: (click: {
    win: BrowserWindow | null
    deeplink: string
    payload: TaskNotice
    cid: string
  }) => void
  sls?: Pick<Sls, 'log'>
  log?: (line: string) => void
}

export type NoticeForm = 'toast' | 'notification' | 'tray' | 'flash' | 'dock' | 'badge'

/**
 * A skipped notice is still a success. `dispatched` lists only the forms that reported 'ok', so it
 * can be empty.
 */
export type NoticeResult =
  | { succ: true; skipped: 'disabled' | 'foreground' | 'dedup' }
  | { succ: true; dispatched: NoticeForm[] }

type InputRequest = Omit<TaskNotice, 'runId'> & { requestId?: string; question?: unknown }

interface Notice {
  cid: string
  payload: TaskNotice
  window: BrowserWindow | null
  title: string
  body: string
}

/**
 * Only 'ok' counts as shown. 'pending-deactivation' is a Dock bounce that waits until the client
 * stops being the active application.
 */
type Outcome = 'ok' | 'skipped' | 'pending-deactivation' | 'error'

export type TaskDoneNotifier = ReturnType<typeof createTaskDoneNotifier>

/**
 * A notice is logged, checked against the reasons to skip, remembered and then sent out in the
 * forms that suit the platform. What it leaves behind (blinking, bounces, badge) lives in the
 * variables below until clearActivationEffects takes it back. Each collaborator is optional, and a
 * form whose collaborator is missing ends as 'skipped'.
 */
export function createTaskDoneNotifier({
  getWindow = () => null,
  platform = process.platform,
  settings,
  presenter,
  trayAttention,
  toastWindow,
  buildDeeplink = () => '',
  onDeeplink = () => {},
  sls,
  log = console.log,
}: TaskDoneNotifierOptions = {}) {
  const isWindows = platform === 'win32'
  const isMac = platform === 'darwin'
  // Holds the cids of notices that were dispatched, never of skipped ones. Insertion order
  // matters, because remember drops the first.
  const seen = new Set<string>()
  const bounceIds = new Set<number>()
  let badgeCount = 0
  // Set only while a bounce is waiting, so it also tells bounceDock not to queue another.
  let cancelDeferredBounce: (() => void) | undefined

  return {
    notifyTaskDone,

    /** An agent has stopped to ask the user something. */
    notifyUserInputRequired(value: unknown) {
      // A value that is no object becomes an empty record here and is then refused for its missing
      // ids instead of throwing.
      const request: InputRequest = toRecord(value)
      const { requestId, question, sessionKey, sessionId, agentId, projectId } = request
      if (!requestId || !sessionId) {
        return { succ: false, error: { code: 'INVALID_ARGUMENT' } } as const
      }
      const hasQuestion = typeof question === 'string' && question.trim() !== ''
      const outcome = hasQuestion ? question : '点击查看反问卡片并继续任务'
      // The request id takes the place of the run id, in the payload that buildCid and
      // buildDeeplink receive.
      const task = { sessionKey, sessionId, runId: requestId, agentId, projectId }
      return notifyTaskDone({ title: '欧沃 Desk 等待确认', outcome, ...task }, 'ask')
    },

    clearActivationEffects,
    clearAttention,
    getBadgeCount: () => badgeCount,

    /** Takes the notices off the screen when the account whose tasks they name has signed out. */
    takeAwayNotices() {
      toastWindow?.hide()
      presenter?.closeNotifications()
      clearActivationEffects()
    },
  }

  function notifyTaskDone(value: unknown, kind: 'done' | 'ask' = 'done'): NoticeResult {
    const payload: TaskNotice = toRecord(value)
    // The prefix keeps a question from being taken for a repeat of a finished task that has the
    // same ids.
    const cid = (kind === 'ask' ? 'ask:' : '') + buildCid(payload)
    const window = getWindow()
    logReceived(payload, cid, kind, window)

    const reason = whySkipped(cid, window)
    if (reason) {
      log(`[notify] skip reason=${reason} cid=${cid}`)
      record(`skip_${reason}`, { cid })
      return { succ: true, skipped: reason }
    }
    // Comes before the dispatch, so a repeat is a duplicate even if every form failed. A notice
    // skipped as 'foreground' is not remembered and can still alert when it is reported again
    // later.
    remember(cid)
    return { succ: true, dispatched: dispatch({ cid, payload, window, ...buildContent(payload) }) }
  }

  function whySkipped(cid: string, window: BrowserWindow | null) {
    // Only an explicit false turns notices off. Without settings the value is undefined, and the
    // notice goes on to the next check.
    if (attempt(() => settings?.read().taskDoneNotifyEnabled, true) === false) return 'disabled'
    // Focus is what counts: a window that is visible behind another application still lets the
    // alert through, as does having no window.
    if (window?.isFocused()) return 'foreground'
    return seen.has(cid) ? 'dedup' : undefined
  }

  function remember(cid: string) {
    seen.add(cid)
    // A Set iterates in insertion order, so the first value is the oldest. Adding the 201st cid
    // removes the first one.
    if (seen.size > MAX_SEEN) seen.delete(seen.values().next().value!)
  }

  function dispatch(notice: Notice): NoticeForm[] {
    const { cid, window } = notice
    const outcomes: Partial<Record<NoticeForm, Outcome>> = {}
    const hasToast = isWindows && toastWindow?.isSupported() === true
    if (hasToast) {
      outcomes.toast = tryForm('toast window', cid, () => showToast(notice))
      // Also when the toast failed: one notification must never appear twice.
      log(`[notify] system notification dispatch skipped cid=${cid} reason=toast-supported`)
    } else {
      if (isWindows) log(`[notify] toast window unavailable cid=${cid}`)
      outcomes.notification = tryForm('system notification', cid, () => showNotification(notice))
    }
    // On platforms other than Windows and macOS the system notification is the only form tried.
    if (isWindows || isMac) outcomes.tray = done(trayAttention?.start())
    if (isWindows) {
      outcomes.flash = tryForm('flash taskbar', cid, () => done(presenter?.flashTaskbar(window)))
    }
    if (isMac) {
      outcomes.dock = tryForm('dock bounce', cid, () => bounceDock(notice))
      // Counts the notices since the last clearing, whether or not the badge can be drawn: the
      // third one asks for a badge of 3.
      badgeCount++
      const showCount = () => done(presenter?.setBadgeCount(badgeCount))
      outcomes.badge = tryForm('dock badge', cid, showCount, ` badge=${badgeCount}`)
    }

    // The keys keep the order in which the forms were tried. If the Dock bounce has to wait on
    // macOS and the rest succeeds, this gives notification, tray and badge.
    const forms = (Object.keys(outcomes) as NoticeForm[]).filter(form => outcomes[form] === 'ok')
    // Forms that were not tried on this platform read as 'skipped', so the log line has the same
    // fields everywhere.
    const { notification = 'skipped', flash = 'skipped', toast = 'skipped' } = outcomes
    log(
      `[notify] dispatch platform=${platform} forms=${forms.join('+')} cid=${cid}` +
        ` notificationResult=${notification} flashResult=${flash} toastResult=${toast}` +
        ` ${describeWindowState(window)}`,
    )
    record('dispatch', { cid, platform, forms: forms.join('+') })
    return forms
  }

  /** When one form of notification fails, the others are still shown. */
  function tryForm(name: string, cid: string, form: () => Outcome, detail = ''): Outcome {
    log(`[notify] ${name} dispatch start cid=${cid}${detail}`)
    try {
      const outcome = form()
      if (outcome !== 'ok') log(`[notify] ${name} dispatch ${outcome} cid=${cid}${detail}`)
      return outcome
    } catch (error) {
      log(`[notify] ${name} dispatch error cid=${cid}${errorSuffix(error)}`)
      return 'error'
    }
  }

  function showToast(notice: Notice): Outcome {
    const { title, body, cid } = notice
    return done(toastWindow?.show({ title, body, cid, onView: () => openTask(notice) }))
  }

  function showNotification(notice: Notice): Outcome {
    const { title, body, cid } = notice
    const onClick = () => {
      log(`[notify] system notification clicked cid=${cid}`)
      // Only the system notification records a click. The toast calls openTask directly.
      record('click', { cid })
      openTask(notice)
    }
    return done(presenter?.systemNotification({ title, body, onClick }))
  }

  /** The Dock refuses to bounce for the active application, even when none of its windows is in sight. */
  function bounceDock({ cid, window }: Notice): Outcome {
    // Bouncing at once is tried first; only if that yields no id does the bounce wait for the
    // client to be left.
    if (keepBounce(presenter?.bounceDock('critical'))) return 'ok'
    // Several notices in a row share one waiting bounce, and each of them reports
    // 'pending-deactivation'.
    if (!cancelDeferredBounce) {
      let hasBounced = false
      const cancel = presenter?.bounceDockAfterDeactivation(window, id => {
        hasBounced = true
        cancelDeferredBounce = undefined
        const result = done(keepBounce(id))
        log(`[notify] dock bounce dispatch deferred result=${result} cid=${cid}`)
      })
      // The callback may have run before the call returned. Keeping its cancel function then would
      // look like a bounce that still waits, and would block later ones.
      if (cancel && !hasBounced) cancelDeferredBounce = cancel
    }
    return cancelDeferredBounce ? 'pending-deactivation' : 'skipped'
  }

  // No id at all counts as -1, which means no bounce. Zero is a valid id and is kept for
  // cancelling.
  function keepBounce(id = -1): boolean {
    if (id >= 0) bounceIds.add(id)
    return id >= 0
  }

  /** The click may come much later: the main window can be another one by then. */
  function openTask({ cid, payload }: Notice) {
    const win = getWindow()
    // A failure to build the link leaves it empty, and the click is still passed on.
    const deeplink = attempt(() => buildDeeplink(payload), '') || ''
    log(`[notify] click handling cid=${cid} ${describeWindowState(win)}`)
    attempt(() => onDeeplink({ win, deeplink, payload, cid }))
    // Runs after the click has been handled. If there is no window, the callee asks getWindow once
    // more.
    clearActivationEffects(win)
  }

  /** For the moment when the client comes to the front, which no failure here may disturb. */
  function clearAttention(window: BrowserWindow | null) {
    const note = (outcome: string) => log(`[main] clear-task-done-attention ${outcome}`)
    note(`start ${describeWindowState(window)}`)
    try {
      clearActivationEffects(window)
      note(`result=ok ${describeWindowState(window)}`)
    } catch (error) {
      note(`error${errorSuffix(error)}`)
    }
  }

  /** The user is back: nothing blinks, flashes or bounces any longer. */
  function clearActivationEffects(target?: BrowserWindow | null) {
    const window = target ?? getWindow()
    trayAttention?.stop()
    const stopFlashTaskbar = presenter?.stopFlashTaskbar(window) ?? false
    let cancelBounce = false
    let clearBadge = false
    if (isMac) {
      badgeCount = 0
      // A waiting bounce must be called off too, or the Dock would bounce for an old notice once
      // the user leaves the client again.
      cancelDeferredBounce?.()
      cancelDeferredBounce = undefined
      for (const id of bounceIds) if (presenter?.cancelBounce(id)) cancelBounce = true
      bounceIds.clear()
      clearBadge = presenter?.clearBadge() ?? false
    }
    log(
      `[notify] cleared attention on activate platform=${platform} ${describeWindowState(window)}` +
        ` stopFlashTaskbar=${stopFlashTaskbar} cancelBounce=${cancelBounce} clearBadge=${clearBadge}`,
    )
  }

  // Runs before the decision to skip, so skipped notices leave a trace as well. The payload comes
  // from outside: turning a field into a string or the whole into JSON can throw, for instance on
  // a cycle, and each step therefore has its own fallback.
  function logReceived(
    payload: TaskNotice,
    cid: string,
    kind: 'done' | 'ask',
    window: BrowserWindow | null,
  ) {
    const command = kind === 'ask' ? 'NotifyUserInputRequired' : 'NotifyTaskDone'
    const title = truncateCJK(
      attempt(() => String(payload.title ?? ''), ''),
      LOGGED_TITLE_MAX,
    )
    const hasArtifacts = attempt(() => String(payload.artifacts ?? ''), '').trim() ? '1' : '0'
    const payloadLen = attempt(() => JSON.stringify(payload).length, 0)
    log(
      `[notify] ${command} received title=${title} cid=${cid} hasArtifacts=${hasArtifacts}` +
        ` payloadLen=${payloadLen}`,
    )
    log(`[notify] context cid=${cid} platform=${platform} ${describeWindowState(window)}`)
    record('received', { cid, hasArtifacts, payloadLen })
  }

  function record(attr: string, fields: Record<string, unknown>) {
    attempt(() => sls?.log({ action: 'task_done_notify', attr, ...fields }))
  }
}

function toRecord(value: unknown): object {
  return typeof value === 'object' && value ? value : {}
}

/**
 * Takes whatever a collaborator returns. Undefined from a missing one, null and false all mean
 * 'skipped'.
 */
function done(result: unknown): Outcome {
  return result ? 'ok' : 'skipped'
}
