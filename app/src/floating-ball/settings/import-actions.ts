/** The launch actions of the cloud configuration: the shape in which a page hands them over, and where they lead. */
import type { BrowserWindow } from 'electron'
import { isAllowedUrl } from '../../bridge/trusted-hosts'
import { allFrames, sendToFrame } from '../../lib/frames'
import type { PushChannel } from '../../lib/messages'
import { isRecord } from '../../lib/values'
import type { ImportAction } from '../records'

const MAX_ACTIONS = 32
/**
 * Limits are inclusive and count UTF-16 units. Each of these fields must be a string, so a missing
 * one refuses the action, while an empty model passes.
 */
const TEXT_LIMITS = { actionKey: 128, query: 32768, model: 512 }
/**
 * Matched with strict equality: an absent field or the string 'true' is refused.
 */
const CHOICES: Record<string, unknown[]> = {
  autoSend: [true, false],
  experienceMode: ['work', 'quick_answer'],
  windowMode: ['small', 'large'],
  mode: ['standard', 'plan', 'goal'],
  effortLevel: ['low', 'medium', 'high', 'xhigh', 'max'],
}

export function validImportActions(list: unknown): list is ImportAction[] {
  // Each entry is checked before the next line reads its key, so a null entry is refused instead
  // of throwing.
  if (!Array.isArray(list) || list.length > MAX_ACTIONS || !list.every(validAction)) return false
  // Two actions with key 'a' give a set of 1 against a length of 2. An empty list passes.
  return new Set(list.map(action => action.actionKey)).size === list.length
}

function validAction(action: unknown): action is ImportAction {
  if (!isRecord(action)) return false
  const fits = (text: unknown, limit: number) => typeof text === 'string' && text.length <= limit
  // The text limits come first: they prove that query is a string before the last condition trims
  // it.
  return (
    Object.entries(TEXT_LIMITS).every(([field, limit]) => fits(action[field], limit)) &&
    Object.entries(CHOICES).every(([field, choices]) => choices.includes(action[field])) &&
    action.actionKey !== '' &&
    !(action.autoSend && (action.query as string).trim() === '')
  )
}

/** The quick-chat page's address for an action. A new action never continues an earlier conversation. */
export function withSurfaceFlag(address: string, action?: ImportAction): string {
  // Throws when the address is not absolute.
  const url = new URL(address)
  const surface = action?.experienceMode === 'work' ? 'floating_work' : 'floating_qa'
  url.searchParams.set('orvodesk_surface', surface)
  url.searchParams.delete('sid')
  url.searchParams.delete('session')
  return url.href
}

/** Returns the number of frames reached. */
export function sendToTrustedFrames<Payload>(
  window: BrowserWindow,
  channel: PushChannel<Payload>,
  payload: Payload,
): number {
  if (window.isDestroyed()) return 0
  const trusted = allFrames(window.webContents).filter(({ url }) => isAllowedUrl(url))
  // The filter does the sending; its length counts the sends that sendToFrame reported as done.
  return trusted.filter(frame => sendToFrame(frame, channel, payload)).length
}
