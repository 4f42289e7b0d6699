/** The page commands of the floating ball: the account's context, the switches, and the quick-chat shortcut. */
import type { BrowserWindow } from 'electron'
import {
  type AppCommand,
  type AppCommands,
  type CommandCall,
  failure,
  INVALID_ARGUMENT,
} from '../../bridge/app-commands'
import { type Fields, isRecord, parseJson } from '../../lib/values'
import type { FloatingBallController } from '../controller/controller'
import type { SettingsResult } from '../controller/preferences'
import type { Result } from '../records'

interface Shortcut {
  get(): object
  set(shortcut: unknown): object
  beginCapture(owner: BrowserWindow | null, token: unknown): object
  endCapture(owner: BrowserWindow | null, token: unknown): object
}

/**
 * Both calls answer with a Result, which `stateAnswer` turns into the page's `succ` form; an `ok`
 * result carries the new state in `value`.
 */
export interface ContextApi {
  setContext(context: unknown, call: CommandCall): Promise<Result<unknown>>
  clearContext(): Promise<Result<unknown>>
}

export interface FloatingBallApi
  extends Pick<FloatingBallController, 'getViewState' | 'setSettings'> {
  entryShortcut: Shortcut
}

/**
 * The context may be any JSON value here. This layer rejects only text without a parsed value, so
 * judging the content is left to `setContext`.
 */
export function contextCommands(api: ContextApi): AppCommands {
  return {
    SetFloatingBallContext: withValue(async (context, call) =>
      stateAnswer(await api.setContext(context, call)),
    ),
    ClearFloatingBallContext: async () => stateAnswer(await api.clearContext()),
  }
}

/**
 * The shortcut object is taken out of `api` once, when the commands are built, so replacing
 * `api.entryShortcut` later has no effect on them.
 */
export function floatingBallCommands(api: FloatingBallApi): AppCommands {
  const { entryShortcut } = api
  return {
    GetFloatingBallSettings: () => ({ succ: true, state: api.getViewState() }),
    SetFloatingBallSettings: withValue(async patch => settingsAnswer(await api.setSettings(patch))),
    GetEntryShortcut: () => entryShortcut.get(),
    SetEntryShortcut: withFields(({ shortcut }) => entryShortcut.set(shortcut)),
    BeginEntryShortcutCapture: withFields(({ token }, { window }) =>
      entryShortcut.beginCapture(window, token),
    ),
    EndEntryShortcutCapture: withFields(({ token }, { window }) =>
      entryShortcut.endCapture(window, token),
    ),
  }
}

function stateAnswer(result: Result<unknown>) {
  return result.ok ? { succ: true, state: result.value } : failure(result.code)
}

function settingsAnswer(result: SettingsResult) {
  const { saved, stage, value: state } = result
  // Spreading `undefined` or `false` adds no key, so the page sees only what is known. `saved` is
  // compared with `undefined` because `saved: false` must still be reported, in a success as in a
  // failure.
  const known = { ...(saved !== undefined && { saved }), ...(state && { state }) }
  if (result.ok) return { succ: true, ...known }
  return { succ: false, ...known, error: { code: result.code, ...(stage && { stage }) } }
}

/**
 * Parses the call's text before `run` sees it. Only `undefined` counts as unusable, so values such
 * as `false` or 0 still reach `run`.
 */
function withValue(run: (value: unknown, call: CommandCall) => object): AppCommand {
  return call => {
    const value = parseJson(call.text)
    return value === undefined ? INVALID_ARGUMENT : run(value, call)
  }
}

/**
 * Adds a record check to `withValue`, so that `run` can destructure its fields without a test. A
 * field the page left out arrives as `undefined`.
 */
function withFields(run: (fields: Fields, call: CommandCall) => object): AppCommand {
  return withValue((value, call) => (isRecord(value) ? run(value, call) : INVALID_ARGUMENT))
}
