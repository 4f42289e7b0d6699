/** The ways in which the user opens quick chat: the ball, the shortcut, dropped files and the screenshot prompt. */
import { type FileBatch, type ImportAction, OK, type Result, refusal } from '../records'
import { type Actions, outcomeOf, QUICK_CHAT_ACTION, withWindows } from './actions'
import type { Ball } from './ball'

const DISABLED = refusal('DISABLED')

/**
 * The keys are `unknown` because the intent arrives unchecked. One that isn't listed finds
 * nothing, and `handlePromptAction` answers `INVALID_CONFIG`.
 */
const SCREENSHOT_INTENTS = new Map<unknown, { actionKey: string; set: string }>([
  ['extract_text', { actionKey: 'extract_text_from_image', set: 'screenshot_ocr' }],
  ['translate', { actionKey: 'translate_image_content', set: 'screenshot_translate' }],
  ['ask', { actionKey: 'image_zento_work_query', set: 'screenshot_ask' }],
])

/**
 * Two spellings lead to the work mode. Any other value, say `chat`, falls back to `quick_answer`
 * in `openWithFiles`, and the log line then says `fallback=true`.
 */
const FILE_DROP_MODES = new Map<unknown, ImportAction['experienceMode']>([
  ['work_mode', 'work'],
  ['work', 'work'],
  ['quick_qa', 'quick_answer'],
])

export function offerOpenings(ball: Ball, actions: Actions) {
  const { state, rules } = ball
  const isBallUsable = () => rules.runtimeEnabled() && !rules.isFullscreenSuppressed()

  return {
    /** Doesn't wait for the controller's queue, and neither does the prompt's action: a click must act at once. */
    async openEntry(): Promise<Result> {
      return isBallUsable() ? actions.openConfiguredAction(QUICK_CHAT_ACTION) : DISABLED
    },

    // Whether the chat is open is looked up in the queued step, not at the key press, so a second
    // press acts on what the first has left behind.
    toggleEntryFromShortcut: () =>
      forThisProfile(rules.quickChatAvailable, () =>
        withWindows(ball, windows => {
          const presentation = { fromShortcut: true }
          if (!windows.isQuickChatOpen())
            return actions.openConfiguredAction(QUICK_CHAT_ACTION, { presentation })
          windows.dismissQuickChat()
          return OK
        }),
      ),

    // The mode is split off here, so that the windows later receive just the batch and the action
    // made from it.
    openEntryWithFiles: ({
      smallWindowMode,
      ...batch
    }: FileBatch & { smallWindowMode?: unknown }) =>
      forThisProfile(rules.contextAvailable, () => openWithFiles(batch, smallWindowMode)),

    // The checks come before the claim, so an unknown intent or a missing action is refused
    // without claiming the image. After the claim, a failed opening drops it.
    async handlePromptAction(intent: unknown, handle: string): Promise<Result> {
      const images = ball.native?.images
      if (!images || !isBallUsable()) return DISABLED
      const { actionKey, set } = SCREENSHOT_INTENTS.get(intent) ?? {}
      if (!actionKey || !set || !actions.findAction(actionKey).ok) return refusal('INVALID_CONFIG')
      const claim = images.claim(handle, String(intent))
      if (!claim.ok) return claim

      ball.report({ page: 'floatball', action: 'click', block: 'screenshot_prompt', set })
      ball.windows()?.hidePrompt()
      const presentation = { fromScreenshot: true }
      const result = actions.openConfiguredAction(actionKey, { intent: claim.value, presentation })
      if (!result.ok) images.drop(handle)
      return result
    },
  }

  /** Queues an opening, which is dropped when another account has come before its turn. */
  async function forThisProfile(isAvailable: () => boolean, open: () => Result): Promise<Result> {
    // The profile is noted at the call and compared twice, before queueing and at the step's turn.
    // If A's opening waits behind a switch to B, the second check returns `DISABLED`, and A's
    // files don't land in B's chat.
    const { profileKey } = state
    const mayOpen = () => rules.isRunning() && isAvailable() && state.profileKey === profileKey
    return mayOpen() ? ball.transitions.run(() => (mayOpen() ? open() : DISABLED)) : DISABLED
  }

  function openWithFiles(batch: FileBatch, configuredMode: unknown): Result {
    const action: ImportAction = {
      actionKey: 'file_zento_work_query',
      experienceMode: FILE_DROP_MODES.get(configuredMode) ?? 'quick_answer',
      windowMode: 'small',
      autoSend: false,
      query: '',
      model: '',
      mode: 'standard',
      effortLevel: 'low',
    }
    const result = actions.openResolvedAction(action.actionKey, action, {
      presentation: { fromFileDrop: true },
    })
    // The mode comes unchecked from outside. It is cut to 64 characters, and the quoting escapes
    // line breaks, so it can't split the log line. A missing mode shows as `""`.
    const modeText = JSON.stringify(String(configuredMode ?? '').slice(0, 64))
    ball.log(
      `file-drop source=assistant_orvodesk_windows_tarn_entry configured_mode=${modeText}` +
        ` experience_mode=${action.experienceMode} window_mode=small` +
        ` fallback=${!FILE_DROP_MODES.has(configuredMode)} outcome=${outcomeOf(result)}`,
    )
    // The files follow only once the chat has opened; after a refusal none are left queued.
    if (result.ok) ball.windows()?.enqueueFiles({ ...batch, action })
    return result
  }
}
