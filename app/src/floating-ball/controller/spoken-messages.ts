/** Sends what the user has said through quick chat, and passes its page's reports back to voice input. */
import type { OpenQuickChatFlags, Transcript, VoiceHost, VoiceSide } from '../contracts'
import { type LaunchContext, type Result, refusal } from '../records'
import { withWindows } from './actions'
import type { Ball } from './ball'

const ENDING_COMMANDS = ['accepted', 'answerStopped', 'supersede']

export function hostSpokenMessages(ball: Ball, voice: VoiceSide | undefined) {
  const { state, rules } = ball

  const host: VoiceHost = {
    getContext: () => state.context,
    openVoiceEntry,
    onVoiceFailure(requestId) {
      if (requestId === state.latestVoiceRequestId) ball.windows()?.hideQuickChat()
    },
  }
  return { host, onVoiceCommand }

  async function openVoiceEntry({
    requestId,
    userId,
    text,
    isAwaited,
  }: Transcript): Promise<Result> {
    const previous = state.latestVoiceRequestId
    state.latestVoiceRequestId = requestId
    if (previous && previous !== requestId) voice?.entryCommand(previous, 'supersede')

    return ball.transitions.run(() => {
      const isWanted = state.context?.userId === userId && state.latestVoiceRequestId === requestId
      if (!rules.contextAvailable() || !isWanted) return refusal('DISABLED')
      return withWindows(ball, windows => {
        const spoken = { voiceRequestId: requestId, userId, text }
        state.launchContext = { type: 'voice', requestId: crypto.randomUUID(), ...spoken }
        try {
          return windows.openQuickChat({ ...inWorkChat(state.launchContext), isAwaited })
        } finally {
          state.launchContext = { type: 'open' } // a later opening must not send the text again
        }
      })
    })
  }

  function onVoiceCommand(requestId: string, type: string, code: string | null) {
    const reply = voice?.entryCommand(requestId, type, code)
    if (!reply?.ok || requestId !== state.latestVoiceRequestId) return reply
    // Quick chat was hidden because its receipt for this message was overdue. The user no longer waits for it.
    if (reply.recovered && ball.windows()?.getQuickChatWindow())
      ball.windows()?.openQuickChat({ ...inWorkChat({ type: 'open' }), isAwaited: () => false })
    if (ENDING_COMMANDS.includes(type)) state.latestVoiceRequestId = null
    return reply
  }
}

function inWorkChat(launchContextOverride: LaunchContext): OpenQuickChatFlags {
  return { fromClientLaunch: true, surfaceOverride: 'work', launchContextOverride }
}
