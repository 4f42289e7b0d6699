/** Records while the voice shortcut is held, and hands a fixed text to quick chat when it has heard anything. */

const SAMPLE_TEXT = '这是一段示例语音'
/**
 * Phases without an entry, such as `ready`, leave the status line empty.
 */
const STATUS = {
  preparing: '准备麦克风',
  listening: '正在聆听',
  finalizing: '正在完成识别',
  empty: '没有听到声音',
}

const voice = window.orvoDesktopVoice
const element = id => document.getElementById(id)
/**
 * The latest snapshot. It stays undefined until a claim succeeds, and the subscription ignores
 * snapshots until then.
 */
let request
/** A promise of the running recorder. */
let recording
let recordedBytes = 0

function follow(snapshot) {
  // Compared before `request` is replaced. Several snapshots can share a phase, for example when
  // the text changes; these only draw again and do not start a second recorder.
  const hasMoved = snapshot.phase !== request?.phase
  request = snapshot
  render()
  if (!hasMoved) return
  // The promise is stored at once, so a `stop` that comes while the microphone is still opening
  // waits for it and then ends it.
  if (request.phase === 'preparing') recording = record()
  else if (request.phase === 'finalizing') finish()
  else if (request.phase === 'ready') voice.command('openChat')
  else if (request.phase !== 'listening') stop()
}

async function record() {
  try {
    const recorder = new MediaRecorder(await navigator.mediaDevices.getUserMedia({ audio: true }))
    recorder.ondataavailable = ({ data }) => {
      // Sent once, with the first chunk that has data: for chunks of 0, 500 and 700 bytes it goes
      // out at the 500.
      if (!recordedBytes && data.size) voice.command('text', { text: SAMPLE_TEXT })
      recordedBytes += data.size
    }
    // Asks for a chunk about every 100 milliseconds, so the text can appear while the key is still
    // held.
    recorder.start(100)
    await voice.command('listening')
    return recorder
  } catch {
    // `record` then resolves to undefined instead of rejecting, which `stop` allows for.
    await voice.command('error', { code: 'MIC_UNAVAILABLE' })
  }
}

async function stop() {
  const recorder = await recording
  // Ending the tracks frees the microphone and also ends the recorder.
  for (const track of recorder?.stream.getTracks() ?? []) track.stop()
}

async function finish() {
  await stop()
  // `request` is read after the wait, so the text is that of the newest snapshot.
  await voice.command('final', { text: request.text })
}

function render() {
  const { phase, text, error, revision } = request
  element('status').textContent = error ? `未能完成（${error}）` : (STATUS[phase] ?? '')
  element('text').textContent = text || '…'
  // Copying and sending are offered only when the request failed but some text was heard.
  element('copy').hidden = element('send').hidden = phase !== 'failed' || !text
  // Measured after the texts are set, because they change the card's height: a card of 180 asks
  // for a window of 212.
  const height = Math.ceil(element('card').offsetHeight + 32)
  voice.command('resize', { width: innerWidth, height, revision })
}

if (voice) {
  element('copy').onclick = () => voice.command('copy')
  element('send').onclick = () => voice.command('openChat')
  element('cancel').onclick = () => voice.command('cancel')
  // Subscribed before the claim, but nothing is followed until the claim has set `request`.
  voice.subscribe(snapshot => request && follow(snapshot))
  const claim = await voice.command('claim')
  if (claim.ok) follow(claim.value)
  await voice.command('warm')
}
