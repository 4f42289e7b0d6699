/** The local voice card: shown while the workspace's voice page loads, and in its place after a failure. */
import type { VoiceReply, VoiceSnapshot } from '../channels'

declare const orvoDesktopVoice: {
  command(type: string, payload?: object): Promise<VoiceReply>
  subscribe(listener: (snapshot: VoiceSnapshot) => void): void
}

/**
 * Each pair is Chinese, then English, the order by which `write` picks. `render` also builds keys
 * from the phase, such as `finalizingHint`, so those names must match the phases.
 */
const TEXTS = {
  title: ['桌面语音', 'Desktop voice'],
  failed: ['小窗无法加载，已保留文字。', 'Chat could not load. Your text is saved.'],
  unknown: [
    '发送结果未确认，请先查看会话，避免重复发送。',
    'Send status unknown. Check the conversation before sending again.',
  ],
  preparing: ['准备麦克风', 'Preparing microphone'],
  preparingTitle: ['正在准备，请稍候…', 'Getting ready, please wait…'],
  preparingHint: ['准备完成后即可说话', 'Speak when the microphone is ready'],
  finalizing: ['正在完成识别', 'Finishing transcription'],
  finalizingHint: ['录音已结束，正在确认最后的文字', 'Recording ended. Confirming the final words'],
  failedTitle: ['小窗暂不可用', 'Chat unavailable'],
  failedHint: ['已保留识别文字，本次未发送', 'Text saved. Nothing was sent'],
  copy: ['复制文字', 'Copy text'],
  reload: ['重新加载', 'Reload'],
  openMain: ['打开欧沃Desk', 'Open Orvo Desk'],
  cancel: ['取消', 'Cancel'],
  collapse: ['收起', 'Hide'],
} as const
type TextKey = keyof typeof TEXTS

/**
 * Each name is at once an element id, a key of TEXTS and the command sent on a click.
 */
const BUTTONS = ['copy', 'reload', 'openMain', 'cancel', 'collapse'] as const
const PAGE_MARGINS = 32

const isChinese = navigator.language.startsWith('zh')
const element = (id: string) => document.getElementById(id)!
/**
 * Undefined until the first snapshot is rendered; till then `reportSize` sends nothing, though the
 * observer can fire earlier.
 */
let revision: number | undefined

document.documentElement.lang = isChinese ? 'zh-CN' : 'en'
write('title', 'title')
for (const name of BUTTONS) {
  write(name, name)
  element(name).onclick = () => send(name)
}
new ResizeObserver(reportSize).observe(element('card'))
addEventListener('resize', reportSize)
// Subscribed before the current state is asked for, so that a change in between is not missed.
orvoDesktopVoice.subscribe(render)
void send('get').then(reply => reply?.ok && reply.value && render(reply.value))

function render(snapshot: VoiceSnapshot) {
  const { phase, text, submitted } = snapshot
  // Any phase but these two gets the failure look.
  const isPreparing = phase === 'preparing' || phase === 'finalizing'
  revision = snapshot.revision
  write('status', isPreparing ? phase : 'failedTitle')
  write('title', isPreparing ? 'preparingTitle' : 'failedTitle')
  write('hint', isPreparing ? `${phase}Hint` : failureHint(snapshot))
  element('text').textContent = text
  element('badge').classList.toggle('failure', !isPreparing)

  // The keys are element ids. A failed request with the text 'hi' shows warning, text, copy,
  // reload, openMain and cancel; had it been submitted, collapse would stand in for reload and
  // cancel.
  const shown = {
    waveform: isPreparing,
    warning: !isPreparing,
    title: !text,
    text: !!text,
    copy: !!text,
    reload: !isPreparing && !submitted,
    openMain: !isPreparing,
    cancel: !submitted,
    collapse: submitted,
  }
  for (const [id, isShown] of Object.entries(shown)) element(id).toggleAttribute('hidden', !isShown)
  // Comes after the toggles, since they change the height that is measured.
  reportSize()
}

/**
 * Submission is looked at first: such a text may have arrived, so the card must not claim that
 * nothing was sent.
 */
function failureHint({ submitted, text }: VoiceSnapshot): TextKey {
  if (submitted) return 'unknown'
  return text ? 'failedHint' : 'failed'
}

function reportSize() {
  if (revision === undefined) return
  // Rounded up so that no fraction is cut off: a card 191.2 pixels high is reported as 224.
  const height = Math.ceil(element('card').getBoundingClientRect().height + PAGE_MARGINS)
  void send('resize', { width: innerWidth, height, revision })
}

function write(id: string, key: TextKey) {
  element(id).textContent = TEXTS[key][isChinese ? 0 : 1]
}

/** The service answers every change with a snapshot, so a lost command leaves the card right. */
function send(type: string, payload?: object) {
  return orvoDesktopVoice.command(type, payload).catch(() => undefined)
}
