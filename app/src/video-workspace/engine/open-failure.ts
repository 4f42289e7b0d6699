/** Why a video project didn't open, as one record that every layer understands. */
import { type CodedError, codedError, errorMessage, publicErrorCode } from '../../lib/coded-error'
import { type Fields, fieldsOf, isRecord } from '../../lib/values'

export interface VideoOpenDiagnostic {
  format: 'orvo-video-open/1'
  diagnosticId?: string
  stage: string
  code: string
  title: string
  message: string
  retryable: boolean
  repairable: boolean
  observations?: Record<string, number>
  elapsedMs?: number
  retries?: number
  stageDurations?: Record<string, number>
  clientVersion?: string
}

export interface VideoOpenContext {
  stage: string
  diagnosticId?: unknown
  clientVersion?: unknown
  elapsedMs?: unknown
  retries?: unknown
  stageDurations?: unknown
}

/** The facts of a failure that may be shown: sizes and counts, beside their limits. */
export type VideoObservations = Partial<
  Record<'bytes' | 'limitBytes' | 'files' | 'limitFiles', number>
>
export type VideoOpenError = CodedError & { videoObservations?: VideoObservations }

interface Failure {
  title: string
  message: string
  retryable?: true
  /** No change to the project can mend it. */
  repairable?: false
}

const TITLE = '暂时无法打开流光视频编辑器'
const UNKNOWN: Failure = { title: TITLE, message: '流光视频编辑器未能打开，请重试。' }
const TIMED_OUT: Failure = {
  title: '流光视频编辑器打开超时',
  message: '流光视频编辑器打开超时，本次打开已停止，请重试。',
}
/** One text for what may not be opened and what isn't there, since no page may learn which paths exist. */
const NOT_OPENABLE: Failure = {
  title: '找不到或无法访问视频工程',
  message: '视频工程可能已被移动或删除，或不属于当前任务。请确认后从工程所在任务重新打开。',
  repairable: false,
}
const broken = (title: string, message: string): Failure => ({ title, message })

const FAILURES: Record<string, Failure> = {
  UNKNOWN: { ...UNKNOWN, retryable: true },
  NOT_READY: { ...UNKNOWN, retryable: true },
  RENDER_LOAD_FAILED: { ...UNKNOWN, retryable: true },
  RENDERER_GONE: { ...UNKNOWN, retryable: true },
  RENDER_TIMEOUT: { ...TIMED_OUT, retryable: true },
  OPEN_TIMEOUT: TIMED_OUT,
  METADATA_TIMEOUT: { title: TITLE, message: '未能在限定时间内获取工程信息，请重试。' },
  FORBIDDEN: NOT_OPENABLE,
  EACCES: NOT_OPENABLE,
  EPERM: NOT_OPENABLE,
  LOCAL_FILE_UNAVAILABLE: NOT_OPENABLE,
  OPEN_CANCELLED: { title: TITLE, message: '本次打开已取消。', repairable: false },
  RUNTIME_INVALID: {
    title: '视频组件不可用',
    message: '客户端的视频组件缺失或不完整，请更新或重新安装客户端。',
    repairable: false,
  },
  PROJECT_MISSING: broken('找不到视频工程', '视频工程文件夹不存在或已移走。'),
  PROJECT_CHANGING: {
    ...broken('视频工程正在变化', '视频工程正在被修改，请稍后重试。'),
    retryable: true,
  },
  PROJECT_FILE_INVALID: broken('视频工程文件已损坏', '视频工程的说明文件缺失或内容无效。'),
  PROJECT_SCENES_INVALID: broken('视频场景无效', '视频工程的场景设置无效，无法播放。'),
  PROJECT_SIZE_INVALID: broken('视频尺寸或时长无效', '视频工程的尺寸、帧率或时长超出支持范围。'),
  PROJECT_MODULE_MISSING: broken('视频场景源码缺失', '视频工程引用的场景源码不存在。'),
  PROJECT_LINK: broken('视频工程包含链接', '视频工程不能包含指向其他位置的链接。'),
  PROJECT_TOO_MANY_FILES: broken('视频工程文件过多', '视频工程的文件数量超出上限。'),
  PROJECT_TOO_LARGE: broken('视频工程过大', '视频工程的文件总大小超出上限。'),
  PROJECT_COMPILE_FAILED: broken('视频源码无法编译', '视频工程的源码有错误，无法生成预览。'),
  ASSET_MISSING: broken('视频素材缺失', '视频使用的图片、视频或声音文件不存在。'),
  HISTORY_INVALID: broken('视频历史记录已损坏', '视频工程的历史记录已损坏，当前只能播放。'),
}

const STAGES = new Set(
  'metadata access authorization initialization retry view runtime project-validation binding preview'.split(
    ' ',
  ),
)
const OBSERVED = new Set(['bytes', 'limitBytes', 'files', 'limitFiles'])
const isCount = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) >= 0

/** The cause's own message goes to the log; the user sees the code's. */
export function videoOpenError(
  code: string,
  cause?: unknown,
  observations?: VideoObservations,
): VideoOpenError {
  const message = cause === undefined ? failureOf(code).message : errorMessage(cause)
  const error: VideoOpenError = codedError(code, message)
  error.cause = cause
  if (observations) error.videoObservations = observations
  return error
}

/** Nothing of the error but its code and counts gets in: the record is shown and sent on. */
export function videoOpenFailure(error: unknown, context: VideoOpenContext): VideoOpenDiagnostic {
  const code = publicErrorCode(error, 'UNKNOWN')
  const { title, message, retryable = false, repairable = true } = failureOf(code)
  const { diagnosticId, stage, elapsedMs, retries, stageDurations, clientVersion } = context
  const observed = (error as VideoOpenError | null | undefined)?.videoObservations
  const observations = countsOf(observed, OBSERVED)
  return {
    format: 'orvo-video-open/1',
    ...(typeof diagnosticId === 'string' && { diagnosticId }),
    stage,
    code,
    title,
    message,
    retryable,
    repairable,
    ...(Object.keys(observations).length > 0 && { observations }),
    ...(isCount(elapsedMs) && { elapsedMs }),
    ...(isCount(retries) && { retries }),
    ...(isRecord(stageDurations) && { stageDurations: countsOf(stageDurations, STAGES) }),
    ...(typeof clientVersion === 'string' &&
      /^[\w.+-]{1,64}$/.test(clientVersion) && { clientVersion }),
  }
}

function failureOf(code: string): Failure {
  return Object.hasOwn(FAILURES, code) ? FAILURES[code]! : UNKNOWN
}

function countsOf(value: unknown, names: Set<string>): Record<string, number> {
  const fields: Fields = fieldsOf(value)
  const kept = Object.entries(fields).filter(
    (entry): entry is [string, number] => names.has(entry[0]) && isCount(entry[1]),
  )
  return Object.fromEntries(kept)
}
