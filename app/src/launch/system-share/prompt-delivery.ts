/** Puts the chosen menu item's prompt in front of what was shared. Shares that arrive together ask for the prompts once. */
import { MAX_PENDING_SHARE_OPENS } from '../delivery/queues'
import { MAX_FILE_ATTACH_PATHS } from '../file-attach/payload'
import { fitsInputBox, getSharePrompt } from './share-menu'
import type { Share, SystemShareIntent, SystemShareResult } from './system-share-intent'

type Prompts = Partial<Record<Share['entry'], string>>

export interface PromptDeliveryOptions {
  whenReady: () => Promise<unknown>
  resolvePrompts: () => Promise<Prompts>
  /** Takes composed shares, failed ones and refusals. */
  accept: (result: SystemShareResult, source: string, arrivedAt?: number) => boolean
  /** Returns the path of a file that holds the text. Without it, too long a text fails. */
  spillText?: (text: string) => Promise<string>
}

export function createSystemSharePromptDelivery({
  whenReady,
  resolvePrompts,
  accept,
  spillText,
}: PromptDeliveryOptions) {
  let request: Promise<Prompts> | undefined
  let composing = 0
  let isDisposed = false

  return {
    /** Returns whether the launch was taken. */
    accept(intent: SystemShareIntent, source: string): boolean {
      if (isDisposed) return false
      if (!intent.ok || intent.failed) return accept(intent, source)
      if (composing >= MAX_PENDING_SHARE_OPENS) {
        accept({ ok: false, error: 'SHARE_QUEUE_FULL' }, source)
        return false
      }
      composing++
      void deliver(intent, source).finally(() => composing--)
      return true
    },

    dispose() {
      isDisposed = true
    },
  }

  async function deliver(share: Share, source: string) {
    const arrivedAt = performance.now()
    const prompts = await requestPrompts()
    if (isDisposed) return
    try {
      const result = await compose(share, prompts)
      if (!isDisposed) accept(result, source, arrivedAt)
    } catch {
      if (!isDisposed) accept({ ok: false, error: 'SHARE_PROMPT_FAILED' }, source)
    }
  }

  /** The prompts are not kept: a later share asks again, and so sees changed ones and recovers from a failure. */
  function requestPrompts(): Promise<Prompts> {
    request ??= whenReady()
      .then(resolvePrompts)
      .catch(() => ({})) // the built-in prompts serve
      .finally(() => {
        request = undefined
      })
    return request
  }

  async function compose({ entry, payload }: Share, prompts: Prompts): Promise<SystemShareResult> {
    const whole = applySystemSharePrompt({ entry, payload }, prompts)
    if (whole.ok || !spillText || payload.paths.length >= MAX_FILE_ATTACH_PATHS) return whole
    const paths = [...payload.paths, await spillText(payload.query ?? '')]
    return applySystemSharePrompt({ entry, payload: { ...payload, paths, query: '' } }, prompts)
  }
}

function applySystemSharePrompt({ entry, payload }: Share, prompts: Prompts): SystemShareResult {
  const query = [getSharePrompt(entry, prompts[entry]), payload.query].filter(Boolean).join('\n\n')
  if (!fitsInputBox(query)) return { ok: false, error: 'TEXT_TOO_LARGE' }
  return { ok: true, payload: { ...payload, query, autoSend: false } }
}
