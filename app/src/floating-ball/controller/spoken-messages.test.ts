/*
 * Checks how spoken transcripts reach quick chat through a fake ball with a real serial queue, so
 * that the order of overlapping requests is tested as well. Transcripts go in through the voice
 * host, receipts come back through `onVoiceCommand`, and the window mocks show what was opened or
 * hidden.
 */
import { expect, test, vi } from 'vitest'
import { createSerialQueue } from '../../lib/serial-queue'
import type { OpenQuickChatFlags, QuickChatReply, VoiceSide } from '../contracts'
import { OK, refusal } from '../records'
import type { Ball } from './ball'
import { hostSpokenMessages } from './spoken-messages'

/**
 * Holds only the parts these tests need, hence the casts. Ann is signed in, and `handOver` speaks
 * for her unless told otherwise.
 */
function signedInBall() {
  const windows = {
    openQuickChat: vi.fn((_flags: OpenQuickChatFlags) => OK),
    hideQuickChat: vi.fn(),
    getQuickChatWindow: () => ({}),
  }
  const entryCommand = vi.fn((): QuickChatReply => OK)
  const ball = {
    state: { context: { userId: 'ann' }, latestVoiceRequestId: null },
    rules: { contextAvailable: () => true },
    transitions: createSerialQueue(),
    windows: () => windows,
    ensureWindows: () => windows,
  } as unknown as Ball
  const messages = hostSpokenMessages(ball, { entryCommand } as unknown as VoiceSide)
  const handOver = (requestId: string, userId = 'ann') =>
    messages.host.openVoiceEntry({ requestId, userId, text: 'hi' })
  return { ...messages, ball, windows, entryCommand, handOver }
}

test("only the signed-in user's latest transcript opens the chat, and no later opening repeats it", async () => {
  const { ball, handOver, host, windows, entryCommand } = signedInBall()
  const replies = [
    await handOver('a', 'bob'),
    ...(await Promise.all([handOver('b'), handOver('c')])),
  ]
  expect(replies).toEqual([refusal('DISABLED'), refusal('DISABLED'), OK])
  expect(entryCommand).toHaveBeenLastCalledWith('b', 'supersede')
  expect(ball.state.launchContext).toEqual({ type: 'open' })
  // A failure reported for the superseded `b` must not hide the chat that `c` has opened.
  host.onVoiceFailure('b')
  expect(windows.hideQuickChat).not.toHaveBeenCalled()
})

test('a late receipt brings back the chat that its absence had hidden, without the transcript or the keyboard', async () => {
  const { handOver, host, onVoiceCommand, windows, entryCommand } = signedInBall()
  await handOver('a')
  host.onVoiceFailure('a')
  // From here on the page reports the message as recovered, so the late receipt for `a` reopens
  // the chat with a plain `open` context.
  entryCommand.mockReturnValue({ ok: true, recovered: true })
  onVoiceCommand('a', 'accepted', null)
  expect(windows.hideQuickChat).toHaveBeenCalledOnce()
  expect(windows.openQuickChat).toHaveBeenLastCalledWith(
    expect.objectContaining({ launchContextOverride: { type: 'open' } }),
  )
  expect(windows.openQuickChat.mock.lastCall?.[0].isAwaited?.()).toBe(false)
})
