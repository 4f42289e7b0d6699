/** The commands of the voice page and the local card. The order of the checks decides which refusal a page gets. */
import type { BrowserWindow } from 'electron'
import { isAllowedUrl } from '../../bridge/trusted-hosts'
import { OK, refusal, type SessionTarget } from '../../floating-ball/records'
import { isSameFrame } from '../../lib/frames'
import type { MessageHandlers, Sender } from '../../lib/message-handlers'
import { type Fields, fieldsOf } from '../../lib/values'
import { COMMAND, type VoiceReply } from '../channels'
import { armDeadline, cancel, fail } from '../outcomes'
import { isChat, isLocalCard, reveal } from '../presentation'
import { snapshotOf } from '../request'
import { availableUser, isLive, note, since, type Voice, type VoiceRecord } from '../voice'
import { loadVoicePage } from '../voice-windows'
import { chatReady, openChat, STALE_REQUEST } from './hand-off'
import { applyStateEvent } from './state-events'

const PERMISSION_DENIED = refusal('PERMISSION_DENIED')
const NOT_READY = refusal('NOT_READY')
const INVALID_ARGUMENT = refusal('INVALID_ARGUMENT')

/**
 * Codes that a page may report by name. Others become `UNAVAILABLE`, so the failure still counts
 * but no foreign text gets into the record.
 */
const PAGE_ERRORS: unknown[] = [
  'ASR_FAILED',
  'MIC_UNAVAILABLE',
  'AUTH_REQUIRED',
  'WINDOW_FAILED',
  'SEND_UNKNOWN',
]
/**
 * In the page's own pixels, before zoom.
 */
const CARD_HEIGHT = { min: 64, max: 400 }

/** A command that returns nothing is answered with the request's snapshot. */
// biome-ignore lint/suspicious/noConfusingVoidType: most commands only act
type Outcome = VoiceReply | void
type Command = (voice: Voice, record: VoiceRecord, input: Fields) => Outcome | Promise<Outcome>

/** The card's buttons and a page's own failure: they work without a claim and without an account. */
const CARD_COMMANDS = new Map<unknown, Command>([
  ['copy', (voice, { text }) => voice.electron.clipboard.writeText(text)],
  ['cancel', cancel],
  ['collapse', (_voice, { win }) => win.hide()],
  ['answerStopped', stopAwaitingReceipt],
  ['openMain', openMain],
  [
    'error',
    (voice, record, { code }) =>
      fail(voice, record, PAGE_ERRORS.includes(code) ? String(code) : 'UNAVAILABLE'),
  ],
])

const OWNER_COMMANDS = new Map<unknown, Command>([
  ['openChat', openChat],
  ['chatReady', chatReady],
  ['warm', markWarm],
])

/** Returns how to stop. */
export function answerPageCommands(voice: Voice, handlers: Pick<MessageHandlers, 'answer'>) {
  return handlers.answer(COMMAND, identify, PERMISSION_DENIED, async (input, who) => {
    const { record, sender, isPreparingCard } = who
    // A window can outlive a request, so a command must name the one that the record holds now.
    if (input.requestId !== record.requestId) return PERMISSION_DENIED
    const outcome = isPreparingCard
      ? servePreparingCard(voice, record, input)
      : await serve(voice, record, input, sender)
    // The snapshot is taken after the command has run and so shows its effect.
    return outcome || { ok: true as const, value: snapshotOf(record) }
  })

  function identify(sender: Sender) {
    // Both maps go by the id of the web contents. A preparing card is looked up first and has to
    // show exactly the local page, while the voice window may show an allowed address or its local
    // card.
    const preparing = voice.preparingWindows.get(sender.contents.id)
    const record = preparing ?? voice.records.get(sender.contents.id)
    if (!record || !isLive(voice, record)) return null
    const isKnownPage = preparing
      ? sender.url === voice.fallbackUrl
      : isAllowedUrl(sender.url) || isLocalCard(voice, record, sender.url)
    return isKnownPage ? { record, sender, isPreparingCard: !!preparing } : null
  }
}

function servePreparingCard(voice: Voice, record: VoiceRecord, input: Fields): Outcome {
  const { preparingWindow } = record
  if (input.type === 'resize' && preparingWindow) return resize(record, preparingWindow, input)
  if (input.type === 'cancel') return cancel(voice, record)
  // `get` falls through to undefined, which is answered with the snapshot. The card can do nothing
  // else until the voice page takes over.
  if (input.type !== 'get') return NOT_READY
}

function serve(
  voice: Voice,
  record: VoiceRecord,
  input: Fields,
  sender: Sender,
): ReturnType<Command> {
  const { type } = input
  const { owner, phase } = record
  const fromLocalCard = isLocalCard(voice, record, sender.url)
  // Reading the state comes before every check, so a superseded or unclaimed page can still learn
  // where it stands.
  if (type === 'get') return
  if (record.superseded && type !== 'copy' && type !== 'cancel') return STALE_REQUEST
  // After a claim only that frame may give commands. Another frame in the same window is turned
  // away.
  if (owner && !isSameFrame(owner, sender)) return refusal('SOURCE_GONE')
  if (type === 'resize')
    return owner || fromLocalCard ? resize(record, record.win, input) : NOT_READY
  // Before a recording starts, a page can only claim its window and report that its modules are
  // loaded.
  if (phase === 'idle' && type !== 'claim' && type !== 'warm') return NOT_READY

  // Looked up before the account check, so that copying or cancelling still works after signing
  // out.
  const cardCommand = CARD_COMMANDS.get(type)
  if (cardCommand) return cardCommand(voice, record, input)
  if (type === 'reload' && phase === 'failed') return reload(voice, record)
  if (fromLocalCard) return NOT_READY
  // The user may have signed out or changed since the request began.
  if (availableUser(voice) !== record.userId) return refusal('AUTH_REQUIRED')
  if (type === 'claim') return claim(voice, record, sender)
  if (!owner) return NOT_READY
  // A type that isn't in the table goes to `applyStateEvent` as a possible state event.
  return (OWNER_COMMANDS.get(type) ?? applyStateEvent)(voice, record, input)
}

function claim(voice: Voice, record: VoiceRecord, { processId, routingId }: Sender) {
  record.owner = { processId, routingId }
  note(voice, 'page ready', record, `elapsed_ms=${since(record.startedAt)} phase=${record.phase}`)
  reveal(voice, record)
  // The phase stays `failed` during a reload, so the deadline set in `reload` is still running and
  // would count the loaded page as missing.
  if (record.phase === 'failed') clearTimeout(record.timer) // the reload has arrived
}

function markWarm(voice: Voice, record: VoiceRecord) {
  record.warmReady = true
  // Only the idle phase waits for the modules. Later the same field can hold another deadline,
  // which must go on.
  if (record.phase === 'idle') clearTimeout(record.timer)
  note(voice, 'modules ready', record, `phase=${record.phase}`)
}

function reload(voice: Voice, record: VoiceRecord) {
  // The new page may come in a different frame, and with the old owner in place its claim would be
  // refused as `SOURCE_GONE`.
  record.owner = undefined
  record.fallback = false
  // Ended by the claim of the page that loads. If none comes, the request fails again.
  armDeadline(voice, record, 'WINDOW_FAILED')
  loadVoicePage(voice, record)
}

/** No receipt comes for an answer that the user has stopped. */
function stopAwaitingReceipt(voice: Voice, record: VoiceRecord): Outcome {
  if (record.phase !== 'sending') return STALE_REQUEST
  // The phase stays `sending`. Only the deadline goes, which would otherwise report an unknown
  // outcome.
  clearTimeout(record.timer)
  note(voice, 'answer stopped', record)
}

async function openMain(voice: Voice, _record: VoiceRecord, { target }: Fields): Promise<Outcome> {
  const { sessionId, sessionKey } = fieldsOf(target)
  // The session must carry the prefix and be its own key: `orvo:1` passes only with the key
  // `orvo:1`.
  const isConversation =
    typeof sessionId === 'string' && sessionId.startsWith('orvo:') && sessionKey === sessionId
  if (target && !isConversation) return INVALID_ARGUMENT
  // Without a target the main window gets null, so no particular conversation is asked for.
  const result = await voice.openMain(target ? (target as SessionTarget) : null)
  if (!result.ok) return result
}

/** The card keeps its bottom edge. A measurement counts only for the revision and the width it was taken at. */
function resize(record: VoiceRecord, window: BrowserWindow, input: Fields): VoiceReply {
  const { width, height, revision } = input
  if (isChat(record) || record.handoffPending) return NOT_READY
  if (revision !== record.revision) return STALE_REQUEST
  // Checked before the limits, because NaN is neither below the minimum nor above the maximum and
  // would pass them.
  if (!isFiniteNumber(width) || !isFiniteNumber(height)) return INVALID_ARGUMENT
  if (height < CARD_HEIGHT.min || height > CARD_HEIGHT.max) return INVALID_ARGUMENT
  const bounds = window.getBounds()
  const zoom = window.webContents.getZoomFactor() || 1
  // The page measures in its own pixels: 288 at zoom 1.25 matches a window 360 wide. One pixel is
  // allowed for rounding.
  if (Math.abs(width * zoom - bounds.width) > 1) return STALE_REQUEST

  const { workArea } = record.display
  const wanted = Math.min(Math.ceil(height * zoom), workArea.height)
  // A card at y 700 and 100 high that needs 120 at zoom 1.25 becomes 150 high and moves to 650, so
  // its bottom stays at 800. If it would rise above the work area, the top edge wins and the
  // bottom moves.
  const y = Math.max(workArea.y, bounds.y + bounds.height - wanted)
  if (wanted !== bounds.height) window.setBounds({ ...bounds, y, height: wanted })
  return OK
}

function isFiniteNumber(value: unknown): value is number {
  // Unlike the global `isFinite`, this converts nothing, so the string `"120"` is refused.
  return Number.isFinite(value)
}
