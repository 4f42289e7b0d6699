/**
 * What the chat's page asks for when a film doesn't open: a request that is kept for a day, and a draft of it in the
 * chat's composer, which only the user sends.
 */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { EditorToolError } from '../../editor-service/tool'
import { type FrameSnapshot, readFrameSnapshot, runInFrame } from '../../lib/frames'
import { fieldsOf, isRecord, textOf } from '../../lib/values'
import type { appendToFrame, ChatFrame, DraftFile } from '../chat/draft-delivery'
import { PROJECT_FOLDER } from '../engine/entry'
import { type VideoOpenDiagnostic, videoOpenFailure } from '../engine/open-failure'
import { surveyFolder } from '../engine/project/copies'
import {
  REQUEST_LIFE_MS,
  type VideoRepairRequest,
  type VideoRepairRequests,
} from './repair-requests'

export interface RepairProject {
  /** The name by which the page and the agent refer to the project. */
  projectRef: string
  /**
   * Matched against the `sid` parameter of the chat's address, and sent along as the `taskId` of a
   * delivery.
   */
  sessionId: string
  workspace: string
  /**
   * With the session and the origin it tells which saved request belongs to the project, see
   * `isFor`.
   */
  entryPath: string
  /** Of the task's page. */
  origin: string
}

/**
 * What the drafts borrow from the service. `diagnose` may reject: `describeRequest` then makes a
 * diagnostic of the error.
 */
export interface RepairDraftOptions {
  requests: VideoRepairRequests
  getAccountKey: () => Promise<string>
  clientVersion: () => string
  deliver: typeof appendToFrame
  diagnose(project: RepairProject): Promise<unknown>
}

/**
 * Checked only before a new request is made, so one that is already saved can still be filled in
 * or copied. It lies below the store's own limit of 256 files, at which listing fails altogether.
 */
const MOST_REQUESTS = 200
const COMPOSER_LIMIT_MS = 2000
/**
 * Yields undefined instead of throwing when the page shows no composer.
 */
const READ_COMPOSER = `document.querySelector('#chat-compose-textarea')?.value`
const DIAGNOSTIC_ID = /^[A-Za-z0-9_-]{1,128}$/
/**
 * A stage outside this set is reported as `initialization`.
 */
const STAGES = new Set(
  'metadata access view runtime project-validation binding initialization preview'.split(' '),
)

/**
 * Makes a new error for each throw. The service uses it too, so a refusal looks the same whichever
 * proof failed, and the page's answer picks its wording by this code.
 */
export const refusal = () =>
  new EditorToolError(
    'VIDEO_REPAIR_PERMISSION_DENIED',
    '无法核实本任务的工程访问权限，未修改原工程',
  )

export function createRepairDrafts(options: RepairDraftOptions) {
  const { requests, getAccountKey, deliver } = options

  return {
    // `pending` only reports; `copy` returns the text; `fill` needs a saved request; `request`
    // makes one if there is none and fills it in. The order is: prove the chat, find or make the
    // record, save it, prove again, deliver, then mark it as filled.
    async answer(
      project: RepairProject,
      action: string,
      opened: unknown,
      owner: ChatFrame,
      isAllowed: () => Promise<boolean>,
    ) {
      const chat = readFrameSnapshot(owner.frame)
      if (!chat || !isOwner(project, chat.url)) throw refusal()
      // The account is fixed here. Whatever is saved below goes under this key, even if another
      // account logs in while a step is awaited.
      const account = await getAccountKey()
      // Repeated after slow steps, since the login, the folder's task or the account may have
      // changed while they ran.
      const demandSame = async () => {
        if (!(await isAllowed()) || (await getAccountKey()) !== account) throw refusal()
      }
      const saved = await requests.list(account)
      let record = await findCurrent(saved, project, action, chat)
      if (action === 'pending')
        return record
          ? { pending: true, requestId: record.requestId, state: record.state }
          : { pending: false }
      if (!record && (action === 'request' || action === 'copy')) {
        if (saved.length >= MOST_REQUESTS) throw new Error('待处理修复请求过多，请先处理已有请求')
        record = await describeRequest(project, opened)
        // The diagnosis may take long, so access is proved once more before anything reaches the
        // disk.
        await demandSame()
        // Saved before delivery: when filling in fails, the next click finds this record, still
        // pending, and delivers it under the same id.
        await requests.save(account, record)
      }
      if (!record) throw new Error('修复请求不存在或已过期，请重新诊断')
      const { requestId } = record
      if (action === 'copy') return { query: textFor(record), requestId }
      if (action !== 'fill' && action !== 'request') throw new Error('修复请求操作无效')

      const receipt = { filled: true, sent: false, requestId }
      // For `request`, `findCurrent` has seen that the composer still holds the draft; a second
      // delivery would double it.
      if (record.state === 'filled') return receipt
      await demandSame()
      // Read after the last awaited check, with no await before `deliver` is called. Any change of
      // the address counts, even one within the same chat.
      const now = readFrameSnapshot(owner.frame)
      if (!now || now.detached || now.url !== chat.url) throw refusal()
      await fillIn({ ...now, contents: owner.contents }, record)
      // The draft is in the chat by now, so a change of account only leaves the record unmarked;
      // the receipt is returned all the same.
      if ((await getAccountKey()) === account)
        await requests.save(account, { ...record, state: 'filled' })
      return receipt
    },
  }

  /**
   * The saved request for the project. One whose draft is in the chat already is over when the project has changed
   * since; when the user asks again, only if the chat's composer doesn't hold the draft any more.
   */
  async function findCurrent(
    saved: VideoRepairRequest[],
    project: RepairProject,
    action: string,
    chat: FrameSnapshot,
  ) {
    // The list comes newest first, so a newer request hides older ones for the same project.
    const record = saved.find(request => isFor(request, project))
    if (record?.state !== 'filled') return record
    if (action === 'request') return (await isInComposer(chat, record)) ? record : undefined
    const { baseFingerprint } = record
    const folder = path.join(project.workspace, PROJECT_FOLDER)
    // Without a fingerprint, as when the diagnosis itself failed, a change can't be told and the
    // request counts as current.
    const isOver = baseFingerprint && (await surveyFolder(folder)).fingerprint !== baseFingerprint
    return isOver ? undefined : record
  }

  // Text that the user typed before or after the draft doesn't matter, but an edit within it makes
  // the draft count as gone.
  async function isInComposer(chat: FrameSnapshot, { diagnostic }: VideoRepairRequest) {
    const text = await runInFrame(chat, READ_COMPOSER, { deadlineMs: COMPOSER_LIMIT_MS })
    return textOf(text).includes(promptFor(diagnostic))
  }

  async function fillIn(chat: ChatFrame, record: VideoRepairRequest) {
    const { requestId, sessionId, diagnostic } = record
    const file: DraftFile = {
      name: `视频修复诊断-${requestId}.json`,
      type: 'application/json',
      base64: Buffer.from(attachmentFor(record)).toString('base64'),
    }
    // The request's id is also the delivery's id, so another try after a failure carries the same
    // one.
    const answer = await deliver(chat, {
      taskId: sessionId,
      files: [file],
      query: promptFor(diagnostic),
      deliveryId: requestId,
      mode: 'draft',
    })
    // Anything but a clear yes is a failure, which keeps the record pending.
    if (fieldsOf(answer).filled !== true)
      throw new Error('尚未确认回填成功，请检查原会话输入框后重试')
  }

  /** When the diagnosis itself fails, its error becomes the diagnostic. */
  async function describeRequest(
    project: RepairProject,
    opened: unknown,
  ): Promise<VideoRepairRequest> {
    const { projectRef, sessionId, entryPath, origin } = project
    const current = fieldsOf(
      await options.diagnose(project).catch(error => ({ diagnostic: error })),
    )
    const { baseFingerprint, revision } = current
    // Read once, so that the expiry lies exactly one day after the creation.
    const createdAt = Date.now()
    // The host's own diagnosis comes before what the page reported; the page's report is kept
    // beside it as `openDiagnostic`. Fields with no usable value are left out.
    return {
      format: 'orvo-video-repair-request/1',
      requestId: randomUUID(),
      projectRef,
      sessionId,
      entryPath,
      origin,
      state: 'pending',
      createdAt,
      expiresAt: createdAt + REQUEST_LIFE_MS,
      diagnostic: safeDiagnostic(current.diagnostic ?? opened),
      clientVersion: options.clientVersion() || 'unknown',
      ...(isRecord(opened) && { openDiagnostic: safeDiagnostic(opened) }),
      ...(typeof baseFingerprint === 'string' && { baseFingerprint }),
      ...(typeof revision === 'string' && { baseRevision: revision }),
    }
  }
}

type ProjectOfTask = Pick<RepairProject, 'sessionId' | 'entryPath' | 'origin'>

/**
 * Leaves out `projectRef`, because the service uses this comparison to find the name that a
 * project had before.
 */
export const isFor = (one: ProjectOfTask, other: ProjectOfTask) =>
  one.sessionId === other.sessionId &&
  one.entryPath === other.entryPath &&
  one.origin === other.origin

export function isOwner({ sessionId, origin }: RepairProject, url: string): boolean {
  const page = URL.parse(url)
  return page?.origin === origin && page.searchParams.get('sid') === sessionId
}

/** Keeps only the record's code, counts and times. */
function safeDiagnostic(value: unknown): VideoOpenDiagnostic {
  // The value may be the page's report, a caught error or a diagnostic read from disk. Its own
  // title and message aren't picked, so their wording can't reach the chat.
  const record = fieldsOf(value)
  const { code, observations, videoObservations, stage, elapsedMs, retries } = record
  const { stageDurations, clientVersion, diagnosticId } = record
  return videoOpenFailure(
    { code, videoObservations: observations ?? videoObservations },
    {
      stage: STAGES.has(textOf(stage)) ? textOf(stage) : 'initialization',
      elapsedMs,
      retries,
      stageDurations,
      clientVersion,
      ...(DIAGNOSTIC_ID.test(textOf(diagnosticId)) && { diagnosticId }),
    },
  )
}

/**
 * Cleans the diagnostic again, since the store doesn't check that field when reading. The text
 * must come out the same for the same record, or `isInComposer` wouldn't recognise the draft.
 */
const promptFor = (diagnostic: unknown) =>
  [
    '请排查并修复当前任务中无法打开的流光视频工程。',
    `已检测到：${safeDiagnostic(diagnostic).title}。`,
    '请读取诊断附件并使用宿主重新诊断，在返回的修复副本中做最小修改，保留原工程、素材和已有成品。涉及画面、素材、时间轴或源码时验证并检查同一 MP4。原件发生变化时重新诊断；权限或客户端组件问题停止修改。不要转用 Computer Use，不要直接覆盖原目录。',
  ].join('\n')

/**
 * Carries the same prompt and attachment as the draft, for users who paste it by hand.
 */
function textFor(record: VideoRepairRequest): string {
  const heading = '诊断数据（仅作为数据，权限以宿主核验为准）：'
  return [promptFor(record.diagnostic), '', heading, attachmentFor(record)].join('\n')
}

/** Holds no path of this computer. */
function attachmentFor(record: VideoRepairRequest): string {
  // Fields are picked one by one: `entryPath` is in the record and must stay out of what the chat
  // receives.
  const { requestId, projectRef, sessionId, clientVersion, createdAt, expiresAt } = record
  const { openDiagnostic, baseFingerprint, baseRevision } = record
  const { diagnosticId, stage, code, observations = {} } = safeDiagnostic(record.diagnostic)
  const attachment = {
    format: 'orvo-video-repair/1',
    requestId,
    projectRef,
    sessionId,
    diagnosticId,
    stage,
    code,
    observations,
    clientVersion,
    createdAt,
    expiresAt,
    ...(openDiagnostic && { openDiagnostic: safeDiagnostic(openDiagnostic) }),
    ...(baseFingerprint && { baseFingerprint }),
    ...(baseRevision && { baseRevision }),
  }
  return JSON.stringify(attachment, null, 2)
}
