/** A small chat, which goes on in the main window. It takes the picture, the files or the speech that it was opened with. */

const TASK = 'quick-chat'
const RETRY_MS = 1000
const entry = window.orvoFloatingEntry
const [log, draft] = ['log', 'draft'].map(id => document.getElementById(id))

sample.sendOnEnter(draft, () => {
  const text = draft.value
  draft.value = '' // at once: what is typed while it is sent belongs to the next message
  send(text)
})
if (entry) follow()

/** What can't be sent goes into the field. */
async function send(text) {
  // Blank text is not sent and counts as unsent. A lost connection arrives here as false, not as
  // an exception.
  const isSent = text.trim() && (await sample.writeChat(TASK, { text }))
  // Goes before whatever was typed in the meantime: if "ab" fails while "c" is typed, the field
  // holds "abc".
  if (!isSent) draft.value = text + draft.value
}

/**
 * Runs for as long as the page is open. Each request carries the number of messages already shown,
 * and the server's answer to it sets the pace, so there is no delay between successful rounds.
 */
async function follow() {
  const { uid } = await sample.readUser()
  if (!uid) return log.append('请先在主窗口登录，再重新打开小窗。')
  // The empty count asks for the messages without waiting. After three of them the next request
  // says `known=3`.
  for (let count = ''; ; ) {
    // A failure becomes undefined and leaves `count` as it was, so the loop later resumes from the
    // same place.
    const messages = await sample.readChat(TASK, count).catch(() => undefined)
    if (!messages) {
      await new Promise(again => setTimeout(again, RETRY_MS)) // there is no network
      continue
    }
    count = messages.length
    // The whole log is rebuilt from the answer, so nothing is shown twice. `textContent` keeps
    // markup in a message as plain text.
    log.replaceChildren(
      ...messages.map(({ role, text }) =>
        Object.assign(document.createElement('p'), { className: role, textContent: text }),
      ),
    )
    log.scrollTop = log.scrollHeight
  }
}

if (entry)
  sample.card(
    'chat',
    entry.surface === 'work' ? '工作' : '快速问答',
    async ({ element, row, button }) => {
      const showSource = row('source', '打开方式')
      const showContext = row('context', '意图')
      const showImage = row('image', '图片')
      const showFiles = row('files', '文件')
      const showSpoken = row('spoken', '语音')
      const spoken = []
      const takenDeliveries = new Set()
      sample.contexts = []
      const files = []

      button('collapse', '收起', entry.collapse)
      button('open-main', '在主窗口继续', async () => {
        const { uid } = await sample.readUser()
        // The draft must be stored before `openMain` runs. The key holds the uid, so that users of
        // one computer don't get each other's drafts.
        localStorage.setItem(`quick-chat-draft-${uid}`, draft.value)
        draft.value = ''
        return entry.openMain({ sessionId: TASK, sessionKey: 'sample-session' })
      })

      function showPicture({ bytes, mimeType }) {
        const src = URL.createObjectURL(new Blob([bytes], { type: mimeType }))
        // There is one picture at most: the former one goes before the new one is put below the
        // rows.
        element.querySelector('img')?.remove()
        element.querySelector('dl').after(Object.assign(new Image(), { src }))
      }

      // A receipt is reported for either outcome, under the `requestId` of the handoff. The
      // picture is shown before it is reported as ready.
      async function takeHandoff({ requestId, fileToken }) {
        const image = await entry.consumeImageHandoff(fileToken)
        if (image.ok) {
          showPicture(image)
          showImage(`${image.fileName} ${image.bytes.length}`)
        }
        const outcome = image.ok
          ? { stage: 'attachment_ready' }
          : { stage: 'failed', code: 'consume_failed' }
        await entry.reportImageHandoffReceipt({ version: 1, requestId, ...outcome })
      }

      // Serves both the context the window was launched with and each later change. A context
      // without an `action` is taken as its own action, so its `actionKey` is found either way. An
      // image handoff leaves early, since it has a receipt of its own in place of
      // `acknowledgeAction`.
      async function takeContext(context) {
        sample.contexts.push(context)
        const { type, requestId, action = context, imageHandle, voiceRequestId, text } = context
        showContext([type, action?.actionKey].join(' ').trim())
        if (type === 'image_handoff') return takeHandoff(context)
        const image = imageHandle && (await entry.consumeImage(imageHandle)).value
        if (image) {
          showPicture(image)
          showImage(`${image.width}x${image.height}`)
        }
        // Comes after the image has been consumed, so an exception there leaves the action
        // unacknowledged.
        if (requestId) await entry.acknowledgeAction(requestId)
        if (voiceRequestId) await sendSpoken(voiceRequestId, text)
      }

      /** The client lets a transcript be sent once, and only while its request waits for that. */
      async function sendSpoken(voiceRequestId, text) {
        // The order matters: `submit` has to be granted before the text goes out, and `accepted`
        // follows the sending. A refused request sends and shows nothing.
        if (!(await entry.voiceCommand(voiceRequestId, 'submit')).ok) return
        spoken.push(text)
        showSpoken(spoken.join('\n'))
        await send(text)
        await entry.voiceCommand(voiceRequestId, 'accepted')
      }

      async function takeFiles({ deliveryId, fileCount }) {
        if (takenDeliveries.has(deliveryId)) return
        // Noted before the first await, so that a repeat arriving while the files are being read
        // is dropped too.
        takenDeliveries.add(deliveryId)
        for (let index = 0; index < fileCount; index++) {
          const { value } = await entry.readDroppedFile(deliveryId, index)
          if (value) files.push(`${value.name} ${value.bytes.length}`)
        }
        // The delivery is acknowledged only after every index has been tried. A file without a
        // value is left out of the list.
        await entry.acknowledgeFilesDrop(deliveryId)
        showFiles(files.join('\n'))
      }

      // The listeners are set before the current state is read below, so that a change in between
      // isn't missed.
      entry.onLaunchContextChanged(takeContext)
      entry.onFilesDrop(takeFiles)
      entry.onVisibilityChanged(({ entrySource }) => {
        showSource(entrySource)
        draft.focus()
      })
      draft.focus()
      showSource((await entry.getVisibilityState()).value.entrySource)
      await takeContext((await entry.getLaunchContext()).value)
    },
  )
