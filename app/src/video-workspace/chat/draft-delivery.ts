/**
 * Puts notes and their files into the chat that owns the film, as one message. The page's half runs beside the chat's
 * own code, see deliver-draft.page.ts.
 */
import path from 'node:path'
import type { WebContents } from 'electron'
import { readChatFile } from '../../bridge/files/chat-files'
import { type FrameSnapshot, readFrameSnapshot } from '../../lib/frames'
import { pageScript } from '../../lib/page-script'
import { fieldsOf, isRecord, textOf } from '../../lib/values'
import { watchDocument } from '../../window/navigation-watcher'
import type { VideoPrepared, VideoSubmission } from '../shared/videoEdit'
import { formatMessage } from './annotation-message'

const SCRIPT = path.join(__dirname, 'deliver-draft.page.js')
const MAX_TASK_BYTES = 1_048_576
/**
 * Counted in UTF-8 bytes. At three bytes each, 2,730 Chinese characters take 8,190 and fit, while
 * one more goes over.
 */
const MAX_MESSAGE_BYTES = 8192
const MOST_FILES = 20
/** Uploading and sending may take two minutes each. */
const DELIVERY_LIMIT_MS = 5 * 60_000

const UNCERTAIN = {
  send: '发送状态暂不确定，修改意见已保留；请核对原对话后重试',
  draft: '尚未确认回填成功，请检查原会话输入框后重试',
}

export interface DraftFile {
  name: string
  type: string
  base64: string
}

export interface DraftMessage {
  taskId: string
  files: DraftFile[]
  query: string
  /** The same for each attempt, so that nothing is sent twice. */
  deliveryId: string
  /**
   * With `send` the page also submits the message. With `draft` it stops once the uploads are done
   * and leaves the text in the composer.
   */
  mode: 'send' | 'draft'
}

/** What the page answers; its errors are written for the user. */
export type DraftAnswer = { value: unknown } | { error: string }

export interface ChatFrame extends FrameSnapshot {
  contents: WebContents
}

export interface OwnerDraft {
  owner: { win: { isDestroyed(): boolean }; frame: ChatFrame['frame']; contents: WebContents }
  taskId: string
  items: VideoPrepared[]
  /**
   * Becomes the `deliveryId`, under which the page recognises a repeat. A retry must use the same
   * one, and other content needs a new one.
   */
  batchId: string
  /**
   * Unchecked input. `describeGeneration` validates it before it becomes a file.
   */
  generation?: unknown
}

/** Rejects with a text for the user, also when the chat's page goes away before it has answered. */
export async function appendToFrame(chat: ChatFrame, message: DraftMessage): Promise<unknown> {
  // The expression's value is a promise that ends when the page calls `sendAnswer`, and
  // `executeJavaScript` waits for it.
  const script = `new Promise(sendAnswer => ${pageScript(SCRIPT, message)})`
  const uncertain = new Error(UNCERTAIN[message.mode])
  // Rejected by the watcher or the timer. The race below needs it, because the script's promise
  // may never settle once its document is gone.
  const gone = Promise.withResolvers<never>()
  const stopWatching = watchDocument(chat, () => gone.reject(uncertain))
  // The page's own limits add up to 240 seconds, so within these 300 its more exact error normally
  // arrives first.
  const timer = setTimeout(() => gone.reject(uncertain), DELIVERY_LIMIT_MS)
  try {
    // A failed call doesn't tell whether the message had already gone out, so its error is
    // replaced by the uncertain text. `true` runs the script as if the user had acted.
    const running = chat.frame.executeJavaScript(script, true).catch(() => {
      throw uncertain
    })
    const answer = (await Promise.race([running, gone.promise])) as DraftAnswer
    // Here the page did answer, so its own reason is passed on.
    if ('error' in answer) throw new Error(answer.error)
    return answer.value
  } finally {
    // Runs after every outcome, so neither the timer nor the watcher outlives the delivery.
    clearTimeout(timer)
    stopWatching()
  }
}

export async function appendVideoDraftToOwner(draft: OwnerDraft): Promise<VideoSubmission> {
  const { owner, taskId, items, batchId } = draft
  // A destroyed window is not asked for its frame, and is reported like a closed chat.
  const frame = owner.win.isDestroyed() ? undefined : readFrameSnapshot(owner.frame)
  if (!frame || frame.detached) throw new Error('当前会话已关闭')
  if (URL.parse(frame.url)?.searchParams.get('sid') !== taskId)
    throw new Error('请返回视频工程所在对话后重试')
  const files: DraftFile[] = []
  // Read one after the other, so the attachments keep the order of the notes, each context before
  // its image. A note may lack either.
  for (const { contextPath, imagePath } of items)
    for (const file of [contextPath, imagePath]) if (file) files.push(await readAttachment(file))
  // Only undefined means that there is no task. Null goes on to the validation and is refused
  // there.
  if ('generation' in draft && draft.generation !== undefined)
    files.push(describeGeneration(taskId, draft.generation))
  if (files.length > MOST_FILES) throw new Error('一次最多提交 20 个批注附件，请分批提交')
  // Reading the files took time in which the chat may have moved on. The whole address is
  // compared, not just the sid. Nothing is awaited between this snapshot and the start of the
  // script, so it still holds then.
  const now = readFrameSnapshot(owner.frame)
  if (!now || now.detached || now.url !== frame.url) throw new Error('当前会话已切换')
  const query = formatMessage(items)
  if (Buffer.byteLength(query) > MAX_MESSAGE_BYTES) throw new Error('批注文字过长，请分批提交')
  const message: DraftMessage = { taskId, files, query, deliveryId: batchId, mode: 'send' }
  const answer = await appendToFrame({ ...now, contents: owner.contents }, message)
  return answer as VideoSubmission
}

async function readAttachment(file: string): Promise<DraftFile> {
  // Whatever the reason for a failed read, the user gets one text.
  const { name, bytes } = await readChatFile(file, 'filmNote').catch(() => {
    throw new Error('视频批注附件无效或过大')
  })
  const type = file.endsWith('.png') ? 'image/png' : 'application/json'
  return { name, type, base64: Buffer.from(bytes).toString('base64') }
}

/** The task that the agent finds among the message's files. */
function describeGeneration(sessionId: string, generation: unknown): DraftFile {
  // The id becomes part of a file name, so the pattern admits no dots or slashes: `../x` is
  // refused. The revision must be 64 lowercase hexadecimal digits.
  const { requestId, revision, instruction } = fieldsOf(generation)
  const isValid =
    isRecord(generation) &&
    /^[A-Za-z0-9_-]{1,128}$/.test(textOf(requestId)) &&
    /^[a-f0-9]{64}$/.test(textOf(revision)) &&
    (instruction === undefined || typeof instruction === 'string')
  if (!isValid) throw new Error('视频生成任务身份无效')
  // An empty instruction is falsy, so the key is left out instead of being written as an empty
  // text.
  const task = {
    format: 'orvo-video-generation/1',
    requestId,
    sessionId,
    revision,
    ...(instruction && { instruction }),
  }
  const text = Buffer.from(`${JSON.stringify(task, null, 2)}\n`)
  // Measured on the finished file, indentation and final line break included, not on the
  // instruction alone.
  if (text.length > MAX_TASK_BYTES) throw new Error('视频生成执行指令过长')
  const name = `视频生成任务-${requestId}.json`
  return { name, type: 'application/json', base64: text.toString('base64') }
}
