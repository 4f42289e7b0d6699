/**
 * The router of `AppCmd`, the one call through which workspace pages reach most services. Each subsystem owns its
 * commands. An unknown name returns the empty text, by which a page sees that this client is too old for it.
 */
import type { BrowserWindow } from 'electron'
import { errorMessage, publicErrorCode } from '../lib/coded-error'
import type { MessageHandlers, Sender } from '../lib/message-handlers'
import { type Fields, parseJson, textOf } from '../lib/values'
import { APP_COMMAND } from './channels'
import { trustedSender } from './trusted-hosts'

export interface CommandCall {
  sender: Sender
  window: BrowserWindow | null
  /** The command's argument: for most commands the JSON text of an object. */
  text: string
}

type Answer = string | object
export type AppCommand = (call: CommandCall) => Answer | Promise<Answer>
/** One subsystem's commands, by name. */
export type AppCommands = Record<string, AppCommand>

export const INVALID_ARGUMENT = failure('INVALID_ARGUMENT')

/** To a page that isn't trusted, every command looks unknown. Returns how to stop. */
export function answerAppCommands(
  handlers: MessageHandlers,
  windows: Pick<typeof BrowserWindow, 'fromWebContents'>,
  tables: AppCommands[],
) {
  const commands = new Map<unknown, AppCommand>()
  for (const [name, command] of tables.flatMap(table => Object.entries(table))) {
    if (commands.has(name)) throw new Error(`The page command ${name} is defined twice`)
    commands.set(name, command)
  }
  return handlers.answer(APP_COMMAND, trustedSender, '', ({ eventName, p1 }, sender) => {
    const window = windows.fromWebContents(sender.contents)
    return commands.get(eventName)?.({ sender, window, text: p1 ? textOf(p1) : '{}' }) ?? ''
  })
}

/** A command for fewer callers than all trusted pages; the others get the refusal. */
export function onlyFor(
  mayCall: (call: CommandCall) => boolean,
  refusal: Answer,
  command: AppCommand,
): AppCommand {
  return call => (mayCall(call) ? command(call) : refusal)
}

/** For commands that a page may call while their service still starts. */
export function afterStart(started: Promise<unknown>, commands: AppCommands): AppCommands {
  const waiting = Object.entries(commands).map(([name, command]): [string, AppCommand] => [
    name,
    call => started.then(() => command(call)),
  ])
  return Object.fromEntries(waiting)
}

export function failure(code: string, message?: string) {
  return { succ: false as const, error: message === undefined ? { code } : { code, message } }
}

/** The action's result, or the failure with this code when it throws. */
export function attempt(code: string, action: () => object): object {
  try {
    return action()
  } catch (error) {
    console.error(`[bridge] ${code}: ${errorMessage(error)}`)
    return failure(code)
  }
}

interface SwitchStatus {
  supported: boolean
  reason?: string
}

/**
 * The answer of a command that reads or changes a setting of the system. After a failure it still tells the page the
 * real state, when that is known.
 */
export async function withStatus(
  fallbackCode: string,
  ask: () => SwitchStatus | Promise<SwitchStatus>,
): Promise<object> {
  try {
    const status = await ask()
    if (status.supported) return { succ: true, ...status }
    const code = status.reason ?? 'UNSUPPORTED_PLATFORM'
    return { succ: false, ...status, error: { code } }
  } catch (error) {
    const { status } = error as { status?: object }
    return { succ: false, ...status, error: { code: publicErrorCode(error, fallbackCode) } }
  }
}

/** A command's argument as an object; a list counts as one. */
export function readObject(text: string): Fields | undefined {
  const value = parseJson(text)
  return typeof value === 'object' && value ? (value as Fields) : undefined
}
