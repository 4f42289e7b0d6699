/** The panels over the canvas. They show state and report choices; the workspace acts on them. */
import { LoaderCircle, X } from 'lucide-react'
import { type KeyboardEvent, type RefObject, useEffect, useRef, useState } from 'react'
import {
  Button,
  IconButton,
  VideoAnnotationField,
  VideoEditorPanel,
  VideoFrameEvidence,
  VideoTextToolbar,
} from '../design-system'
import { useUiText } from '../lib/ui-text'
import { localEditReviewRows, localEditValue, type ReviewRow } from './local-edits'
import type { VideoAnnotationPoint, VideoAnnotationPreview, VideoTask } from './state'
import { taskNumbers } from './task-numbers'
import { videoTime } from './time'

/** Most answers come sooner; a bar for them would only flash. */
const WAITING_DELAY_MS = 150

export function VideoTextCapabilityStatus(props: {
  anchorRef: RefObject<HTMLElement>
  error?: string
  onRetry: () => void
  onClose: () => void
}) {
  const { anchorRef, error, onRetry, onClose } = props
  const text = useUiText()
  const [isDue, setIsDue] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setIsDue(true), WAITING_DELAY_MS)
    return () => clearTimeout(timer)
  }, [])
  if (!isDue && !error) return null
  return (
    <VideoTextToolbar label={text('选中文字快捷编辑')} anchorRef={anchorRef} onClose={onClose}>
      {error ? (
        <>
          <span className="video-capability__error" role="alert">
            {error}
          </span>
          <Button variant="video-quiet" onClick={onRetry}>
            {text('重试')}
          </Button>
        </>
      ) : (
        <span className="video-capability__waiting" role="status">
          <LoaderCircle className="video-spinning" aria-hidden />
          {text('正在准备文字编辑')}
        </span>
      )}
    </VideoTextToolbar>
  )
}

export interface VideoModificationPanelProps {
  textMode: boolean
  value: string
  before: string
  screenshot: boolean
  busy: boolean
  editing: boolean
  anchorRef: RefObject<HTMLElement>
  version: number
  preview: { image?: string; error?: string }
  number: number
  point: VideoAnnotationPoint
  aspectRatio: number
  onChange: (text: string) => void
  /** Leaves the note as it is in the list. */
  onClose: () => void
  onTakeOut: () => void
  onSave: () => void
}

export function VideoModificationPanel(props: VideoModificationPanelProps) {
  const { textMode, value, before, busy, editing, preview, number, onTakeOut, onSave } = props
  const text = useUiText()
  const heading = text(textMode ? '修改文字' : '修改标记位置')
  const canSave = !busy && value.trim() !== '' && !(textMode && value === before)

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Enter') return
    if (event.nativeEvent.isComposing || event.keyCode === 229) return event.stopPropagation()
    if (!event.ctrlKey && !event.metaKey) return
    event.preventDefault()
    event.stopPropagation()
    if (!event.repeat && canSave) onSave()
  }

  return (
    <VideoEditorPanel
      kind="annotation"
      label={text('修改选中内容')}
      anchorRef={props.anchorRef}
      version={props.version}
      onClose={props.onClose}
    >
      <header className="video-panel__header">
        <h2>{heading}</h2>
        <IconButton
          variant="toolbar"
          aria-label={text('关闭修改浮窗')}
          icon={<X aria-hidden />}
          onClick={onTakeOut}
        />
      </header>
      <VideoFrameEvidence
        compact
        image={preview.image}
        error={preview.error}
        loading={!preview.image && !preview.error}
        number={number}
        point={props.point}
        label={text('标记 {0} 的冻结画面', [number])}
        aspectRatio={props.aspectRatio}
      />
      <VideoAnnotationField
        aria-label={heading}
        placeholder={text('比如：把标记处改成白色，保留其他内容...')}
        rows={3}
        maxLength={2000}
        value={value}
        onChange={event => props.onChange(event.target.value)}
        onKeyDown={onKeyDown}
      />
      {props.screenshot && <p className="video-panel__hint">{text('将附加主动框选的截图。')}</p>}
      <footer className="video-panel__footer">
        {editing && (
          <Button variant="video-annotation-link" disabled={busy} onClick={onTakeOut}>
            {text('取消编辑，保留原任务')}
          </Button>
        )}
        <Button variant="video-annotation-primary" disabled={!canSave} onClick={onSave}>
          {text('提交修改意见')}
        </Button>
      </footer>
    </VideoEditorPanel>
  )
}

export interface VideoTaskPanelProps {
  tasks: VideoTask[]
  previews: Record<string, VideoAnnotationPreview>
  fps: number
  frame: number
  busy: boolean
  aspectRatio: number
  onClose: () => void
  onLocate: (task: VideoTask) => void
  onEdit: (task: VideoTask, field?: string) => void
  onRemove: (task: VideoTask, field?: string) => void
}

interface Card {
  task: VideoTask
  row?: ReviewRow
  key: string
}

function cardsOf(tasks: VideoTask[]): Card[] {
  return tasks.flatMap((task): Card[] =>
    task.localEdit
      ? localEditReviewRows(task.localEdit).map(row => ({
          task,
          row,
          key: `${task.draftId}:${row.key}`,
        }))
      : [{ task, key: task.draftId }],
  )
}

function coversFrame({ localEdit, frame: noteFrame }: VideoTask, frame: number) {
  return localEdit ? localEdit.start <= frame && frame < localEdit.end : noteFrame === frame
}

export function VideoTaskPanel(props: VideoTaskPanelProps) {
  const { tasks, previews, frame, onClose } = props
  const text = useUiText()
  const cards = cardsOf(tasks)
  const current = cards.find(({ task }) => coversFrame(task, frame)) ?? cards[0]
  const numbers = taskNumbers(tasks, previews)
  const currentRef = useRef<HTMLButtonElement>(null)
  const currentKey = current?.key
  // biome-ignore lint/correctness/useExhaustiveDependencies: another card has become the current one.
  useEffect(() => {
    currentRef.current?.closest('article')?.scrollIntoView({ block: 'nearest' })
  }, [currentKey])
  return (
    <VideoEditorPanel
      kind="queue"
      width="queue"
      label={text('待提交修改')}
      initialFocusRef={currentRef}
      onClose={onClose}
    >
      {cards.map((card, index) => (
        <TaskCard
          key={card.key}
          {...props}
          task={card.task}
          row={card.row}
          ordinal={String(index + 1).padStart(2, '0')}
          number={numbers.get(card.task.draftId) ?? 0}
          locateRef={card.key === currentKey ? currentRef : undefined}
        />
      ))}
    </VideoEditorPanel>
  )
}

function TaskCard(
  props: VideoTaskPanelProps & {
    task: VideoTask
    row?: ReviewRow
    ordinal: string
    number: number
    locateRef?: RefObject<HTMLButtonElement>
  },
) {
  const { task, row, ordinal, fps, busy } = props
  const text = useUiText()
  const { localEdit } = task
  const time = localEdit
    ? `${videoTime(localEdit.start, fps)}–${videoTime(localEdit.end, fps)}`
    : videoTime(task.frame, fps)
  return (
    <article className="video-task">
      <header>
        <span className="video-task__ordinal">{ordinal}</span>
        {!row && <span className="video-task__kind">{text(kindOf(task))}</span>}
        <Button
          ref={props.locateRef}
          variant="video-quiet"
          aria-label={text('定位修改 {0}', [ordinal])}
          disabled={busy}
          onClick={() => props.onLocate(task)}
        >
          {time}
        </Button>
      </header>
      {row ? <ChangedProperty task={task} row={row} /> : <NoteBody {...props} time={time} />}
      <footer>
        <Button
          variant="video-annotation-link"
          aria-label={text('编辑修改 {0}', [ordinal])}
          disabled={busy}
          onClick={() => props.onEdit(task, row?.key)}
        >
          {text('继续编辑')}
        </Button>
        <Button
          variant="video-annotation-link"
          aria-label={text('移除修改 {0}', [ordinal])}
          disabled={busy}
          onClick={() => props.onRemove(task, row?.key)}
        >
          {text('撤销此项修改')}
        </Button>
      </footer>
    </article>
  )
}

function kindOf({ legacyMigration, kind }: VideoTask) {
  if (legacyMigration) return '旧设计迁移'
  return kind === 'replace-text' ? '文字替换' : '画面批注'
}

function ChangedProperty({ task, row }: { task: VideoTask; row: ReviewRow }) {
  const { patch, initial } = task.localEdit!
  return (
    <>
      {row.key !== 'text' && (
        <p className="video-task__object" dir="auto">
          {patch.text ?? initial.text ?? task.target?.label}
        </p>
      )}
      <p className="video-task__change">
        <span>{row.label}</span>
        <span dir="auto">{localEditValue(row.key, row.before)}</span>
        <span aria-hidden>→</span>
        <b dir="auto">{localEditValue(row.key, row.after)}</b>
      </p>
    </>
  )
}

function NoteBody(props: VideoTaskPanelProps & { task: VideoTask; number: number; time: string }) {
  const { task, number, previews } = props
  const text = useUiText()
  const preview = previews[task.draftId]
  return (
    <>
      <p className="video-task__object">{text('标记 {0} · 画面位置', [number])}</p>
      <VideoFrameEvidence
        image={preview?.image}
        number={number}
        point={preview?.point ?? { x: 0.5, y: 0.5 }}
        time={props.time}
        label={text('查看标记 {0} 对应画面', [number])}
        disabled={props.busy}
        aspectRatio={props.aspectRatio}
        onClick={() => props.onLocate(task)}
      />
      {task.kind === 'replace-text' && <p className="video-task__before">{task.before}</p>}
      <p className="video-task__note">{task.replacement ?? task.note}</p>
    </>
  )
}

export interface VideoLegacyPanelProps {
  count: number
  stale: number
  busy: boolean
  onMigrate: () => void
  onDiscard: () => void
  onClose: () => void
}

export function VideoLegacyPanel(props: VideoLegacyPanelProps) {
  const { count, stale, busy, onClose } = props
  const text = useUiText()
  const [isConfirming, setIsConfirming] = useState(false)
  return (
    <VideoEditorPanel width="queue" label={text('处理旧设计')} onClose={onClose}>
      <header className="video-panel__header">
        <h2>{text('处理旧设计')}</h2>
        <Button variant="video-quiet" aria-label={text('关闭旧设计处理')} onClick={onClose}>
          ×
        </Button>
      </header>
      <p>
        {text('工程包含旧版设计修改')}: {count} · {text('已过期')}: {stale}
      </p>
      <p>{text('旧修改尚未写入源码。迁移完成前保留原数据，暂不叠加新的直接设计。')}</p>
      {isConfirming && (
        <p role="status">
          {text('将撤销全部旧版位置和样式覆盖，恢复源码画面。此操作可通过撤销恢复。')}
        </p>
      )}
      <footer className="video-panel__footer">
        <Button
          variant="video-quiet"
          disabled={busy}
          onClick={() => setIsConfirming(!isConfirming)}
        >
          {text(isConfirming ? '取消' : '撤销全部旧设计')}
        </Button>
        <Button
          variant="video-primary"
          disabled={busy}
          onClick={isConfirming ? props.onDiscard : props.onMigrate}
        >
          {text(isConfirming ? '确认撤销旧设计' : '交给 Agent 迁移')}
        </Button>
      </footer>
      <p className="video-panel__hint">
        {text(
          '迁移要求先加入待提交列表，回填后在原会话确认并发送。只有确认源码已实现原修改后，才移除对应旧覆盖。',
        )}
      </p>
    </VideoEditorPanel>
  )
}
