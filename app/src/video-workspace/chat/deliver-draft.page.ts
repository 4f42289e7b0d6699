/**
 * Runs in the workspace's page: drops the files into the chat's composer, waits until the page has uploaded them, and
 * sends the message, or leaves it to the user. After each wait the page must still show the same chat.
 */
import type { DraftAnswer, DraftFile, DraftMessage } from './draft-delivery'

/**
 * Both names come from the function that the script is wrapped in. `appendToFrame` supplies
 * `sendAnswer` as the resolver of its promise, so the first answer ends the delivery.
 */
declare const scriptArgument: DraftMessage
declare function sendAnswer(answer: DraftAnswer): void

/**
 * The page's own record of a composer file. The upload counts as finished once `uploadResult` is
 * set without an error and `uploadState` is empty again.
 */
interface Attachment {
  file?: File
  id?: string
  uploadResult?: { error?: unknown }
  uploadState?: string
}

interface ChatDraft {
  message: string
  attachments: Attachment[]
}

/** The page's own application element. */
interface ChatApp extends Element {
  chatDraftBySessionKey?: Map<string, ChatDraft>
  requestUpdate?: () => void
  handleSendChat?: (event: undefined, options: object) => unknown
}

/**
 * What the page remembers of one `deliveryId`. `pending` is set while an attempt runs, `ids` once
 * the files are in the composer, and `filled` or `accepted` once the delivery is done. A failed
 * attempt that keeps its `ids` can go on without a second drop.
 */
interface Delivery extends Omit<DraftMessage, 'deliveryId' | 'files'> {
  sessionKey: string
  signature: string
  /** Of the dropped files, in their order. */
  ids?: string[]
  pending?: Promise<unknown>
  filled?: boolean
  accepted?: boolean
}

interface ChatPage extends Window {
  /**
   * Kept on the window, since each attempt runs this script anew and must find what earlier ones
   * did. Loading a new document loses the records.
   */
  __orvoVideoAnnotationSends?: Map<string, Delivery>
  desktopFilesDropCapabilities?: {
    protocolVersion?: number
    directPayload?: boolean
    optionalFilesForDirectAction?: boolean
  }
  onDesktopFilesDrop?: (files: File[], parameters: object) => unknown
}

const WAIT_MS = 120_000
const POLL_MS = 100
const MOST_RECORDS = 50
const NOT_READY = '当前对话暂未就绪，修改意见已保留，请返回原对话后重试'
const NOT_SUPPORTED = '当前客户端暂不支持向原会话回填，请复制说明后手动粘贴'
const OCCUPIED = '当前输入框还有未发送内容，请先发送或清空，再次回填'
const UNCERTAIN = '发送状态暂不确定，修改意见已保留；请核对原对话后重试'
const REFUSED = '修改要求未被接收，内容已保留，请重试提交'

async function deliver({ files, deliveryId, ...message }: DraftMessage): Promise<unknown> {
  const { taskId, query, mode } = message
  if (mode !== 'send' && mode !== 'draft') throw new Error('视频回填模式无效')
  const page = window as ChatPage
  const sessionKey = queryOf('session')
  const composer = findComposer()
  const app = composer?.closest<ChatApp>('dizevozo-app')

  // Compares the composer element as well as the address, so a page that has built a new composer
  // counts as another target even under the same address.
  const checkTarget = (mayBeBusy = false) => {
    const isHere =
      composer &&
      findComposer() === composer &&
      queryOf('sid') === taskId &&
      queryOf('session') === sessionKey
    if (!isHere || (!mayBeBusy && composer.disabled)) throw new Error(NOT_READY)
  }
  // A disabled composer is tolerated here, so that a repeated call can still be answered from its
  // record. The strict check follows before new work starts.
  checkTarget(true)
  const drafts = () => app?.chatDraftBySessionKey
  // A draft never calls `handleSendChat`, so only the send mode requires it.
  const canSend = mode === 'draft' || typeof app?.handleSendChat === 'function'
  if (!sessionKey || !app?.requestUpdate || !canSend || !(drafts() instanceof Map))
    throw new Error(NOT_SUPPORTED)
  const { protocolVersion, directPayload, optionalFilesForDirectAction } =
    page.desktopFilesDropCapabilities ?? {}
  // Missing capabilities give `Number(undefined)`, which is NaN, and NaN >= 2 is false. Such a
  // page is reported as not ready.
  const canDrop = Number(protocolVersion) >= 2 && directPayload && optionalFilesForDirectAction
  if (!canDrop || typeof page.onDesktopFilesDrop !== 'function') throw new Error(NOT_READY)

  const draftKey = `${sessionKey}::${taskId}`
  // Looks the map up on each call, because it can be replaced between two waits, as `clearSent`
  // does itself.
  const readDraft = (): ChatDraft => drafts()?.get(draftKey) ?? { message: '', attachments: [] }
  // Text can stand in the textarea without being in the stored draft, so both are looked at.
  const checkEmpty = () => {
    const { message, attachments } = readDraft()
    if (composer!.value || message || attachments.length) throw new Error(OCCUPIED)
  }

  page.__orvoVideoAnnotationSends ??= new Map()
  const records = page.__orvoVideoAnnotationSends
  const signature = JSON.stringify(files)
  let record = records.get(deliveryId)
  const identity = { ...message, sessionKey, signature }
  // The same id with other files, text, mode or chat is refused. Otherwise the caller would get
  // the answer of a different message.
  if (record && !isSameDelivery(record, identity)) throw new Error('视频批注批次不匹配，请重新提交')
  if (record?.accepted) return { accepted: true, deliveryId }
  if (record?.filled) return { filled: true, sent: false, deliveryId }
  if (record?.pending) return record.pending
  checkTarget()
  if (!record) {
    checkEmpty()
    record = identity
    records.set(deliveryId, record)
  }
  // A record that gets here is new, or comes from a failed attempt whose files are still in the
  // composer. Only a new one needed the empty composer.
  const current = record
  // Callers that come during the attempt share this promise. Without `ids` the record is dropped
  // at the end, so that the next attempt starts with the empty check. With `ids` it stays, and
  // that attempt goes straight to the upload wait.
  current.pending = run().finally(() => {
    current.pending = undefined
    if (!current.ids && !current.accepted) records.delete(deliveryId)
  })
  return current.pending

  async function run() {
    current.ids ??= await drop()
    await untilUploaded(current.ids)
    checkTarget()
    if (mode === 'draft') {
      current.filled = true
      forgetOldest('filled')
      return { filled: true, sent: false, deliveryId }
    }
    // The very objects that are sent are kept, because `clearSent` compares them by identity
    // afterwards.
    const { attachments } = readDraft()
    await send(attachments)
    current.accepted = true
    clearSent(attachments)
    forgetOldest('accepted')
    return { accepted: true, deliveryId }
  }

  async function drop(): Promise<string[]> {
    const dropped = files.map(toFile)
    await page.onDesktopFilesDrop!(dropped, {
      deliveryId,
      source: 'video-workspace',
      actionKey: 'direct_zento_work_query',
      query,
      /** The page reads it after it has waited for a login, right before it chooses where the files go. */
      get autoSend() {
        // Evaluated when the page reads the option, by which time the user may have changed chats
        // or typed. An error thrown here surfaces in the page's own drop code. False leaves the
        // sending to `send`, after the uploads.
        checkTarget()
        if (mode === 'draft') checkEmpty()
        return false
      },
    })
    checkTarget()
    const draft = readDraft()
    const ids = draft.attachments.map(({ id }) => id)
    // The draft must hold exactly the dropped `File` objects in their order, each with an id. Text
    // or files from elsewhere make the drop fail.
    const isRight =
      draft.message === query &&
      draft.attachments.length === dropped.length &&
      draft.attachments.every(
        ({ file, id }, index) => file === dropped[index] && typeof id === 'string',
      )
    if (!isRight) throw new Error('批注投递未完成，修改意见已保留，请检查输入框后重试')
    return ids as string[]
  }

  async function untilUploaded(ids: string[]) {
    const end = performance.now() + WAIT_MS
    for (;;) {
      checkTarget()
      const draft = readDraft()
      if (draft.message !== query || !hasIds(draft.attachments, ids)) {
        // Without `ids` the record is removed when the attempt ends, so a retry drops the files
        // again. The upload errors below keep them, and a retry resumes with the same attachments.
        current.ids = undefined
        throw new Error('输入框内容已变化，已停止回填；工作台修改仍然保留')
      }
      const { attachments } = draft
      if (attachments.some(one => one.uploadResult?.error || one.uploadState === 'error'))
        throw new Error('批注附件上传失败，请在输入框重试上传后，再次回填')
      if (attachments.every(one => one.uploadResult && !one.uploadState)) return
      // Tested after the success check, so uploads that are done in the last round still count. At
      // 100 ms a round, 120 seconds allow about 1,200 rounds.
      if (performance.now() > end)
        throw new Error('批注附件上传尚未完成，修改意见已保留，请稍后重试')
      await new Promise(resolve => setTimeout(resolve, POLL_MS))
    }
  }

  async function send(capturedAttachments: Attachment[]) {
    // Settled by whichever comes first: a status, a false send result, the end of `handleSendChat`
    // or the timer. Later calls have no effect.
    const outcome = Promise.withResolvers<void>()
    const fail = (text: string) => outcome.reject(new Error(text))
    const timer = setTimeout(() => fail(UNCERTAIN), WAIT_MS)
    const onDeliveryStatus = (status: unknown) => {
      // Any other status is ignored and the wait goes on.
      if (status === 'accepted') outcome.resolve()
      else if (status === 'unknown' || status === 'uncertain') fail(UNCERTAIN)
      else if (status === 'failed' || status === 'rejected' || status === 'error') fail(REFUSED)
    }
    try {
      // If the call ends before a status has settled the outcome, nobody knows whether the message
      // went out, hence the uncertain text. After "accepted" the same call changes nothing.
      Promise.resolve(
        app!.handleSendChat!(undefined, {
          composeFrom: 'chat',
          triggerType: 'manual',
          deferredSessionId: taskId,
          sessionKeyOverride: sessionKey,
          capturedMessage: query,
          capturedAttachments,
          idempotencyKeyOverride: deliveryId,
          onDeliveryStatus,
          onSendResult: (result: unknown) => result === false && fail(REFUSED),
        }),
      ).then(() => fail(UNCERTAIN), outcome.reject)
      await outcome.promise
    } finally {
      clearTimeout(timer)
    }
  }

  /** The page leaves a sent message in the composer. It is removed here, unless the user has changed it meanwhile. */
  function clearSent(captured: Attachment[]) {
    // The composer's text is compared only while this chat is shown, since otherwise it belongs to
    // another one. If the user has added words or changed the files, everything stays.
    const draft = readDraft()
    const isShown = queryOf('sid') === taskId && queryOf('session') === sessionKey
    const isTyped = isShown && findComposer() === composer && composer!.value !== query
    const isSame =
      draft.attachments.length === captured.length &&
      draft.attachments.every((one, index) => one === captured[index]) &&
      hasIds(draft.attachments, current.ids!)
    if (draft.message !== query || isTyped || !isSame) return
    app!.chatDraftBySessionKey = new Map(drafts()).set(draftKey, { message: '', attachments: [] })
    app!.requestUpdate!()
  }

  // A Map iterates in insertion order, so the oldest go first: with 51 records one finished record
  // is removed and the loop stops at 50. Unfinished ones are passed over, so the map can stay
  // larger. A forgotten id would be delivered again if asked for.
  function forgetOldest(end: 'filled' | 'accepted') {
    for (const [id, known] of records) {
      if (records.size <= MOST_RECORDS) return
      if (known[end] && id !== deliveryId) records.delete(id)
    }
  }
}

/**
 * The files are compared through `signature`, their JSON text, so their order counts too.
 */
function isSameDelivery(record: Delivery, identity: Delivery): boolean {
  const keys = ['taskId', 'sessionKey', 'query', 'signature', 'mode'] as const
  return keys.every(key => record[key] === identity[key])
}

const hasIds = (attachments: Attachment[], ids: string[]) =>
  attachments.length === ids.length && attachments.every(({ id }, index) => id === ids[index])

const findComposer = () =>
  document.querySelector<HTMLTextAreaElement>('#chat-compose-textarea') ?? undefined

/**
 * A missing parameter and a blank one both give an empty string, which `deliver` refuses for the
 * session.
 */
const queryOf = (name: string) => new URL(location.href).searchParams.get(name)?.trim() ?? ''

/**
 * `atob` returns one character per byte, so each character code is a byte from 0 to 255.
 */
function toFile({ name, type, base64 }: DraftFile): File {
  const bytes = Uint8Array.from(atob(base64), character => character.charCodeAt(0))
  return new File([bytes], name, { type })
}

// Errors travel as an ordinary answer, because `appendToFrame` turns a rejected script into the
// uncertain text and the exact reason would be lost.
deliver(scriptArgument).then(
  value => sendAnswer({ value }),
  error => sendAnswer({ error: error instanceof Error ? error.message : String(error) }),
)
