/**
 * The commands that agents have sent to a tab and that go on. They tell who is leaving a page that asks not to be left,
 * as editors with unsaved text do: the user is asked, and an agent is refused where the user has clicked or typed.
 */
import type { Dialog, WebContents } from 'electron'
import { codedError } from '../../lib/coded-error'
import { withTimeLimit } from '../../lib/time-limit'
import { type Fields, textOf } from '../../lib/values'
import { keyboardOf } from '../../window/keyboard'
import { watchNavigations } from '../../window/navigation-watcher'
import type { Tab, Target } from './tab'

const LEAVE_BUTTON = 1
const QUESTION = {
  type: 'warning',
  title: '离开此页面',
  message: '要离开此页面吗？您所做的更改可能不会保存。',
  buttons: ['留在此页', '离开'],
  defaultId: 0,
  cancelId: 0,
  noLink: true,
} as const

/** They leave the page. Where the user has worked, they are refused without a question. */
export const CLOSING = 'Page.close'
const NAVIGATIONS = ['Page.navigate', 'Page.reload', 'Page.navigateToHistoryEntry', CLOSING]
/** What loads a page again that has crashed. */
const REVIVALS = ['Page.navigate', 'Page.reload']
/**
 * A busy page is slow to say whether it may be left. Chromium may also drop a command without a word, while it still hears
 * that the page stays for an earlier one. Client libraries would wait for ever unless they get an error.
 */
const DECISION_LIMIT_MS = 20_000
/** The types of input that Electron reports like a click or key of the user's. It reports none for `keyDown`. */
const PRESSES = ['mousePressed', 'rawKeyDown', 'touchEnd']
const PAGE_CRASHED = 'ORVO_EMBEDDED_CDP_PAGE_CRASHED'
const PAGE_IN_USE = 'ORVO_EMBEDDED_CDP_PAGE_IN_USE'

export interface QuestionOptions {
  dialog: Pick<Dialog, 'showMessageBox' | 'showMessageBoxSync'>
}

export const isNavigation = (method: string) => NAVIGATIONS.includes(method)

/** Whether what the page does next is the agent's doing, and no longer the user's. */
export const isAct = ({ method, params }: Sent) =>
  isNavigation(method) || [...PRESSES, 'keyDown'].includes(textOf(params.type))

export interface Sent {
  target: Target
  method: string
  params: Fields
}

interface Command {
  page: WebContents
  method: string
  startedAt: number
  /** Set when the page stays because of what the user has done there. */
  isRefused: boolean
  /** Until Electron has reported its click or key. Afterwards it only waits for the page, perhaps for good. */
  isPressing: boolean
  refuse(): void
  crash(): void
}

export function createAgentCommands({ dialog }: QuestionOptions) {
  /** In the order of their start. */
  const running = new Set<Command>()

  return {
    followPage(tab: Tab) {
      const page = tab.webContents
      keyboardOf(tab.owner.win).shareWithAgents(page, () => {
        const press = runningIn(page).find(command => command.isPressing)
        if (press) press.isPressing = false
        return !!press
      })
      page.on('will-prevent-unload', event => {
        // Already prevented, the page goes without a question: the client is quitting.
        if (!event.defaultPrevented && mayLeave(tab)) event.preventDefault()
      })
      page.on('render-process-gone', () => {
        for (const { method, crash } of runningIn(page)) if (!REVIVALS.includes(method)) crash()
      })
    },

    /** Chromium never replies to most commands for a crashed page, so they fail. */
    async run<Result>(
      { target, method, params }: Sent,
      send: () => Promise<Result>,
    ): Promise<Result> {
      const page = target.webContents
      if (page.isCrashed() && !REVIVALS.includes(method)) throw codedError(PAGE_CRASHED)
      const crashed = Promise.withResolvers<never>()
      const crash = () => crashed.reject(codedError(PAGE_CRASHED))
      const isPressing = PRESSES.includes(textOf(params.type))
      const startedAt = performance.now()
      const decision = isNavigation(method) ? decisionOf(page, method) : undefined
      const refuse = () => {
        command.isRefused = true
        decision?.refuse()
      }
      const command = { page, method, startedAt, isRefused: false, isPressing, refuse, crash }
      running.add(command)
      try {
        const result = await Promise.race([send(), crashed.promise])
        // Chromium replies to the others before it has asked the page.
        if (method !== 'Page.navigate' || command.isRefused) await decision?.made()
        if (command.isRefused) throw codedError(PAGE_IN_USE)
        return result
      } finally {
        running.delete(command)
        decision?.stop()
      }
    },
  }

  function mayLeave(tab: Tab): boolean {
    const { webContents: page, isLeftByClient } = tab
    const { win } = tab.owner
    const keyboard = keyboardOf(win)
    const commands = runningIn(page)
    // An agent's click can leave the page too.
    const leaving = commands.findLast(
      ({ method }) => isNavigation(method) || method.startsWith('Input.'),
    )
    // A page that leaves by itself does it for a click there.
    const where = isLeftByClient ? undefined : page
    tab.isLeftByClient = false
    if (keyboard.hasJustActed({ page: where, since: leaving?.startedAt })) {
      const question = { ...QUESTION, buttons: [...QUESTION.buttons] }
      const answer = dialog.showMessageBoxSync(win, question)
      keyboard.forgetActs() // or the page could go on asking for the same click
      if (answer === LEAVE_BUTTON) return true
    }
    // The user may be away, and a question would hold up the whole client. Without an agent, only the page itself leaves.
    else if (page.debugger.isAttached() && !keyboard.hasTouched(page)) return true
    for (const command of commands) if (isNavigation(command.method)) command.refuse()
    return false
  }

  function runningIn(page: WebContents): Command[] {
    return [...running].filter(command => command.page === page)
  }
}

/**
 * The page is left when it closes or the next navigation starts. If it stays, a load has still to end, since Chromium
 * ignores a request to close the page until then. Before that, the end of a load belongs to an earlier navigation, and
 * while the page is to be closed, so may the start of one.
 */
function decisionOf(page: WebContents, method: string) {
  const { promise, resolve } = Promise.withResolvers<void>()
  const decide = () => resolve()
  const isClosing = method === CLOSING
  const stopWatching = isClosing
    ? () => {}
    : watchNavigations(page, { started: decide, replaced: decide, movedInPage: decide })
  page.once('destroyed', decide)
  const refuse = () => void (isClosing ? decide() : page.once('did-stop-loading', decide))
  const stop = () => {
    stopWatching()
    page.off('destroyed', decide).off('did-stop-loading', decide)
  }
  const giveUp = () => {
    throw codedError(PAGE_IN_USE)
  }
  return { made: () => withTimeLimit(promise, DECISION_LIMIT_MS, giveUp), refuse, stop }
}
