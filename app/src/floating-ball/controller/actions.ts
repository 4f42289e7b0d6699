/** Opens an action where its configuration says: in the quick-chat window or in the main window. */
import { randomUUID } from 'node:crypto'
import type { OpenQuickChatFlags, WindowManager } from '../contracts'
import { bringsNothing } from '../quick-chat/launch-contexts'
import { type ImportAction, type LaunchContext, OK, type Result, refusal } from '../records'
import type { Ball } from './ball'

export const QUICK_CHAT_ACTION = 'invoke_client_small'
export const MAIN_WINDOW_ACTION = 'invoke_client_big'

const UNAVAILABLE = refusal('UNAVAILABLE')

export interface Opening {
  intent?: LaunchContext
  presentation?: OpenQuickChatFlags
}

export type Actions = ReturnType<typeof openActions>

/** `openMainAction` shows the main window, and returns the id of the page that may then ask for the action. */
export function openActions(ball: Ball, openMainAction: () => number | undefined) {
  const { state, rules } = ball

  return { findAction, openConfiguredAction, openResolvedAction }

  /** While the cloud configures no actions, every key is valid and opens its window without one. */
  function findAction(actionKey: string): Result<ImportAction | undefined> {
    const actions = state.context?.importActions
    const value = actions?.find(action => action.actionKey === actionKey)
    return actions && !value ? refusal('INVALID_CONFIG') : { ok: true, value }
  }

  function openConfiguredAction(actionKey: string, opening: Opening = {}): Result {
    if (rules.anonymousAvailable() && actionKey === QUICK_CHAT_ACTION) {
      const presentation: OpenQuickChatFlags = { ...opening.presentation, surfaceOverride: 'work' }
      return openResolvedAction(actionKey, undefined, { ...opening, presentation })
    }
    const found = findAction(actionKey)
    return found.ok ? openResolvedAction(actionKey, found.value, opening) : found
  }

  function openResolvedAction(
    actionKey: string,
    action: ImportAction | undefined,
    { intent = { type: 'open' }, presentation }: Opening,
  ): Result {
    const isLarge = action ? action.windowMode === 'large' : actionKey === MAIN_WINDOW_ACTION
    // Quick chat has yet to take its picture, and this only brings it to the front. Dropped files follow by themselves.
    const keepsContext =
      !isLarge &&
      bringsNothing({ ...intent, action }) &&
      !presentation?.surfaceOverride &&
      ball.windows()?.isQuickChatOpen() &&
      ball.native?.images.isClaimed(state.launchContext.imageHandle)
    if (!keepsContext)
      state.launchContext = { ...intent, requestId: randomUUID(), ...(action && { action }) }
    state.mainActionOwner = null
    if (!isLarge)
      return withWindows(ball, windows =>
        windows.openQuickChat(keepsContext ? { ...presentation, keepsContext } : presentation),
      )
    ball.windows()?.hideQuickChat()
    state.mainActionOwner = openMainAction() ?? null
    return state.mainActionOwner === null ? UNAVAILABLE : OK
  }
}

/** The work's answer, or UNAVAILABLE when there can be no floating windows. */
export function withWindows<Value>(
  ball: Ball,
  work: (windows: WindowManager) => Result<Value>,
): Result<Value> {
  let windows: WindowManager
  try {
    windows = ball.ensureWindows()
  } catch {
    return UNAVAILABLE
  }
  return work(windows)
}

export const outcomeOf = (result: Result) => (result.ok ? 'opened' : result.code)
