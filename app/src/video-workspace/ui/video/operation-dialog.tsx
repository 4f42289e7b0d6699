/** The dialog that follows the making of a new version, whether the host or the agent makes it, and offers the film. */
import { Check, ChevronDown, CircleAlert, Copy, X } from 'lucide-react'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { VideoExport, VideoSubmission } from '../../shared/videoEdit'
import { Button, IconButton } from '../design-system'
import { isComposing } from '../lib/composition'
import { useUiText } from '../lib/ui-text'
import { videoFailureMessage } from './failures'
import { NOT_SAVABLE } from './state'

const MEGABYTE = 1_048_576
const LACKING =
  '源内容已变化，此视频未包含对{0}的修改。可在画面中重新点选文字后再次生成，或在修改列表中撤销。'
const FOLLOW_CHAT = '本次视频发布已停止，Agent 的处理状态可在对话中查看。'

type Status = VideoSubmission['status'] | VideoExport['status']

/** The statuses of an operation that is over. In every other one it still runs. */
const ENDED = new Set<Status | undefined>([
  undefined,
  'idle',
  'done',
  'error',
  'cancelled',
  'cancel_requested',
  'copy',
  'resolved',
])

const TITLES: Partial<Record<Status, string>> = {
  preparing: '正在提交修改要求',
  submitting: '正在提交修改要求',
  submitted: '修改要求已提交',
  editing: 'Agent 正在修改视频',
  rendering: '正在合成视频',
  reviewing: '等待检查生成视频',
  done: '视频已合成',
  error: '生成失败',
  cancelled: '已取消',
  cancel_requested: '已停止本次生成',
  copy: '复制修改要求',
  resolved: '修改意见已处理',
}

const PHASES: Record<string, string> = {
  queued: '排队中',
  resolving: '正在准备',
  downloading: '正在下载',
  installing: '正在安装',
  verifying: '正在验证',
}

const SYMBOLS: Partial<Record<Status, typeof X>> = {
  done: Check,
  resolved: Check,
  error: CircleAlert,
  copy: Copy,
}

export interface VideoOperationDialogProps {
  open: boolean
  kind: 'submission' | 'export'
  submission?: VideoSubmission
  job: VideoExport
  dependency?: VideoExport['dependency']
  busy: boolean
  canSave: boolean
  /**
   * Only an explicit false takes the retry button away.
   */
  canRetry?: boolean
  /** Names the texts whose changes are still in the list, as they can't be told from others in the film. */
  lacking?: string
  /** The page's own notices lie behind the dialog. */
  saveResult?: string
  onClose: () => void
  onRetry: () => void
  /**
   * If the promise fails, the question stays open and shows the reason.
   */
  onCancelExport: () => Promise<void>
  onSave: () => void
}

/**
 * Shows the submission or the export, as `kind` says, in a native dialog that stays mounted and is
 * opened and closed by an effect. While the user is asked about cancelling, the question takes the
 * place of `StatusView`; the frame, the symbol and the close button serve both.
 */
export function VideoOperationDialog(props: VideoOperationDialogProps) {
  const { open, kind, submission, job, busy, onClose } = props
  const text = useUiText()
  const dialogRef = useRef<HTMLDialogElement>(null)
  const closeRef = useRef<HTMLButtonElement>(null)
  const goOnRef = useRef<HTMLButtonElement>(null)
  const current = kind === 'submission' ? submission : job
  const status: Status | undefined = current?.status
  // What is not in `ENDED` counts as running, even a status that is added later. A missing
  // submission counts as over.
  const isActive = !ENDED.has(status)
  // Only a running export can be cancelled here. For a submission the dialog just closes and the
  // work goes on.
  const canCancel = open && kind === 'export' && isActive
  const cancel = useCancellation(canCancel, props.onCancelExport)

  // Layout effects run before the effect below, so the dialog is already open when the focus is
  // put into it. The checks of `dialog.open` keep it from being opened or closed twice.
  useLayoutEffect(() => {
    const dialog = dialogRef.current!
    if (open && !dialog.open) dialog.showModal()
    if (!open && dialog.open) dialog.close()
  }, [open])
  // During the question the focus is on going on, so that a quick Enter does not stop the render.
  // That button exists only while asking, hence the dependency on `isAsking`.
  useEffect(() => {
    if (open) (cancel.isAsking ? goOnRef : closeRef).current?.focus()
  }, [open, cancel.isAsking])

  // The close button, Escape and the dialog's cancel event all end here. While an export runs, the
  // first request asks and the second takes the question back; neither cancels anything. Once a
  // cancellation is under way, requests are ignored.
  function requestClose() {
    if (cancel.isRunning) return
    if (cancel.isAsking) cancel.stopAsking()
    else if (canCancel) cancel.ask()
    else onClose()
  }

  /**
   * Chromium closes a modal dialog at a second Escape, even if the first one was cancelled. The key is taken wherever it
   * is pressed: a button that is disabled or goes away loses the focus to the page behind the dialog.
   */
  useEffect(() => {
    if (!open) return
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return
      event.preventDefault()
      event.stopPropagation()
      // An Escape that belongs to the input of a composed character does not close the dialog, but
      // is still kept from the page.
      if (!isComposing(event)) requestClose()
    }
    // Listens in the capture phase, ahead of the elements in the page. The effect has no
    // dependency list, so after each render a new listener takes over whose `requestClose` knows
    // the current state.
    addEventListener('keydown', onKeyDown, true)
    return () => removeEventListener('keydown', onKeyDown, true)
  })

  const dependency = kind === 'export' ? props.dependency : undefined
  const title = cancel.isAsking ? '取消视频生成？' : titleOf(status, dependency !== undefined)
  const StatusSymbol = cancel.isAsking
    ? CircleAlert
    : isActive
      ? undefined
      : (SYMBOLS[status!] ?? X)
  return (
    <dialog
      ref={dialogRef}
      className="video-operation"
      data-state={cancel.isAsking ? 'confirm' : stateOf(status, isActive)}
      aria-labelledby="video-operation-title"
      onCancel={event => {
        // Without this the browser would close the dialog by itself while `open` is still true.
        event.preventDefault()
        requestClose()
      }}
    >
      <header>
        <span className="video-operation__symbol" aria-hidden>
          {StatusSymbol ? (
            <StatusSymbol />
          ) : (
            <span className="video-operation__ring video-spinning" />
          )}
        </span>
        <h2 id="video-operation-title" aria-live="polite">
          {text(title)}
        </h2>
        <IconButton
          ref={closeRef}
          variant="toolbar"
          aria-label={text(cancel.isAsking ? '返回生成进度' : '关闭生成弹窗')}
          icon={<X aria-hidden />}
          disabled={cancel.isRunning}
          onClick={requestClose}
        />
      </header>
      {cancel.isAsking ? (
        <>
          <p>{text('取消后将停止本次合成，已保存的文字和样式修改会保留。')}</p>
          {cancel.failure && <p role="alert">{cancel.failure}</p>}
          <footer>
            <Button
              ref={goOnRef}
              variant="video-primary"
              disabled={cancel.isRunning}
              onClick={cancel.stopAsking}
            >
              {text('继续生成')}
            </Button>
            <Button
              variant="video-quiet"
              disabled={busy || cancel.isRunning}
              onClick={() => !busy && cancel.confirm()}
            >
              {text(cancel.isRunning ? '正在停止生成…' : '确认取消')}
            </Button>
          </footer>
        </>
      ) : (
        <StatusView
          {...props}
          {...{ status, isActive, dependency, isCancelling: cancel.isRunning }}
        />
      )}
    </dialog>
  )
}

/**
 * A dependency that is being prepared goes before the status. A missing status reads as a failure,
 * and one that `TITLES` does not list gets the general title.
 */
function titleOf(status: Status | undefined, isPreparing: boolean) {
  if (isPreparing) return '正在准备视频生成资源'
  return status ? (TITLES[status] ?? '正在生成视频') : '生成失败'
}

function stateOf(status: Status | undefined, isActive: boolean) {
  if (isActive) return 'progress'
  if (status === 'done') return 'success'
  return status === 'error' || status === 'copy' ? status : 'cancelled'
}

/** Asks before a render is cancelled. The question disappears when there is nothing left to cancel. */
function useCancellation(isPossible: boolean, onCancel: () => Promise<void>) {
  // The wish to ask is kept apart from whether there is something to cancel. Both must hold, so
  // the question is gone in the very render in which the export ends.
  const [isAsked, setIsAsked] = useState(false)
  const [isRunning, setIsRunning] = useState(false)
  const [failure, setFailure] = useState('')
  const stopAsking = () => {
    setIsAsked(false)
    setFailure('')
  }
  // Forgets the question once it is void; otherwise it would be back as soon as the next export
  // runs.
  useEffect(() => {
    if (isPossible) return
    setIsAsked(false)
    setFailure('')
  }, [isPossible])
  return {
    isAsking: isPossible && isAsked,
    isRunning,
    failure,
    stopAsking,
    ask() {
      setFailure('')
      setIsAsked(true)
    },
    // On success nothing here closes the question; it goes when `isPossible` turns false. On
    // failure the reason appears and the user can press again.
    async confirm() {
      if (isRunning) return
      setIsRunning(true)
      setFailure('')
      try {
        await onCancel()
      } catch (error) {
        setFailure(videoFailureMessage(error))
      } finally {
        setIsRunning(false)
      }
    },
  }
}

function StatusView(
  props: VideoOperationDialogProps & {
    status?: Status
    isActive: boolean
    /**
     * Passed after the dialog's own props, so that the undefined chosen for a submission hides a
     * dependency given from outside.
     */
    dependency?: VideoExport['dependency']
    isCancelling: boolean
  },
) {
  const { kind, submission, job, busy, status, isActive, dependency, canRetry = true } = props
  const text = useUiText()
  const current = kind === 'submission' ? submission : job
  // Contains `open` too, so closing and opening the dialog makes a new key even for the same text.
  const copy = useCopy(`${props.open} ${submission?.text}`)
  const detail = detailOf(kind, status, dependency)
  return (
    <>
      {detail && <p>{text(detail)}</p>}
      {status === 'done' && !props.canSave && <p>{text(NOT_SAVABLE)}</p>}
      {status === 'done' && props.lacking && <p>{text(LACKING, [props.lacking])}</p>}
      {status === 'done' && props.saveResult && <p role="status">{props.saveResult}</p>}
      {dependency?.status === 'downloading' && Number(dependency.totalBytes) > 0 && (
        <p>{downloaded(dependency)}</p>
      )}
      {isActive && (
        <Progress value={status === 'rendering' && !dependency ? current?.progress : undefined} />
      )}
      {status === 'error' && current?.error && (
        <details className="video-reason">
          <summary>
            {text('查看原因')}
            <ChevronDown aria-hidden />
          </summary>
          <pre role="alert">{current.error}</pre>
        </details>
      )}
      {status === 'copy' && (
        <>
          <section className="video-operation__summary" aria-label={text('修改要求预览')}>
            {submission?.summary || text('修改要求已准备好。')}
          </section>
          <textarea
            ref={copy.fieldRef}
            className="video-operation__text"
            data-shown={copy.state === 'manual'}
            rows={6}
            readOnly
            aria-label={text('待复制的修改要求')}
            aria-hidden={copy.state !== 'manual'}
            tabIndex={copy.state === 'manual' ? 0 : -1}
            value={submission?.text ?? ''}
          />
          {copy.state !== 'idle' && (
            <p role="status">
              {text(
                copy.state === 'copied'
                  ? '已复制，请回到原对话粘贴。'
                  : '自动复制不可用，已选中完整内容，请按 Ctrl+C 或 ⌘C 复制。',
              )}
            </p>
          )}
        </>
      )}
      {!isActive && (
        <footer>
          {status === 'copy' && (
            <Button variant="video-primary" onClick={copy.run}>
              <Copy aria-hidden />
              {text('复制修改要求')}
            </Button>
          )}
          {status === 'error' && canRetry && (
            <Button variant="video-primary" disabled={busy} onClick={props.onRetry}>
              {text('重新生成')}
            </Button>
          )}
          {status === 'done' && (
            <Button
              variant="video-primary"
              disabled={busy || props.isCancelling || !props.canSave}
              onClick={props.onSave}
            >
              {text('保存视频')}
            </Button>
          )}
          <Button variant="video-quiet" onClick={props.onClose}>
            {text('继续编辑')}
          </Button>
        </footer>
      )}
    </>
  )
}

/**
 * The order decides: a dependency hides the rest, copying has its own advice, and what follows is
 * for submissions alone. Without a result there is no paragraph, as for a cancelled export.
 */
function detailOf(kind: string, status?: Status, dependency?: VideoExport['dependency']) {
  if (dependency) return PHASES[dependency.status] ?? PHASES.resolving
  if (status === 'copy') return '复制后，回到原对话粘贴并发送。修改完成后，对应意见会自动移除。'
  if (kind !== 'submission') return
  if (status === 'submitted') return '已提交到当前对话，等待 Agent 处理。'
  if (status === 'cancelled' || status === 'cancel_requested') return FOLLOW_CHAT
}

/**
 * 5,242,880 of 10,485,760 bytes reads as 5/10 MB. A missing count is taken as 0.
 */
const downloaded = ({
  downloadedBytes = 0,
  totalBytes = 0,
}: {
  downloadedBytes?: number
  totalBytes?: number
}) => `${Math.round(downloadedBytes / MEGABYTE)}/${Math.round(totalBytes / MEGABYTE)} MB`

function Progress({ value }: { value?: number }) {
  const text = useUiText()
  // The fraction is kept between 0 and 1: 0.426 gives 43 and 1.2 gives 100. Without a finite
  // number `percent` is undefined, so the bar shows only that work goes on, with no figure beside
  // it.
  const percent = Number.isFinite(value)
    ? Math.round(Math.min(1, Math.max(0, value!)) * 100)
    : undefined
  return (
    <div className="video-operation__progress">
      <progress max={100} value={percent} aria-label={text('视频生成进度')} />
      {percent !== undefined && <span>{percent}%</span>}
    </div>
  )
}

/** Copies the requirements; `key` names them, so that a late answer says nothing about other ones. */
function useCopy(key: string) {
  const fieldRef = useRef<HTMLTextAreaElement>(null)
  const [result, setResult] = useState<{ key: string; state: 'copied' | 'manual' }>()
  // Written in each render, so that a `run` begun in an earlier one can tell whether its key is
  // still the newest.
  const newestKey = useRef(key)
  newestKey.current = key
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was copied is forgotten when the dialog opens again.
  useEffect(() => setResult(undefined), [key])

  async function run() {
    const field = fieldRef.current!
    const { value } = field
    // Read before `selectAll`, which moves the focus to the field.
    const opener = document.activeElement as HTMLElement | null
    const selectAll = () => {
      field.focus({ preventScroll: true })
      field.select()
    }
    const finish = (state: 'copied' | 'manual') => {
      // An answer for another text or an earlier opening is dropped.
      if (newestKey.current !== key || field.value !== value) return
      setResult({ key, state })
      // After a copy the focus returns to where it was. For copying by hand the text is selected
      // again in the next frame, when the field has had time to be shown.
      if (state === 'copied') opener?.focus({ preventScroll: true })
      else requestAnimationFrame(selectAll)
    }
    // `execCommand` copies what is selected, so the selection has to come first.
    selectAll()
    // The host's view refuses the asynchronous clipboard, but lets a click copy the selection.
    if (copySelection()) return finish('copied')
    try {
      await navigator.clipboard.writeText(value)
      finish('copied')
    } catch {
      finish('manual')
    }
  }

  // The effect clears an old result only after a render with the new key. Comparing the keys gives
  // 'idle' in that render already.
  return { fieldRef, run, state: result?.key === key ? result.state : 'idle' }
}

/**
 * False stands for a refusal as well as an exception; in both cases `run` goes on to the
 * asynchronous clipboard.
 */
function copySelection(): boolean {
  try {
    return document.execCommand('copy')
  } catch {
    return false
  }
}
