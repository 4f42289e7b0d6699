/** The editor's one screen. */
import { X } from 'lucide-react'
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { historyKeyOf } from '../../shared/historyKey'
import { Button, IconButton, VideoTextPanel } from '../design-system'
import { isPopupOpen } from '../design-system/video/escape'
import { isComposing } from '../lib/composition'
import { useUiText } from '../lib/ui-text'
import {
  VideoLegacyPanel,
  VideoModificationPanel,
  VideoTaskPanel,
  VideoTextCapabilityStatus,
} from './canvas-panels'
import { ContentList } from './content-list'
import { canSave } from './generation'
import {
  hiddenIn,
  listNames,
  localEditRecordCount,
  nameOf,
  videoDesignDraftKey,
} from './local-edits'
import { VideoOperationDialog } from './operation-dialog'
import { VideoRefreshNotice } from './refresh-notice'
import { DENIED_TO_FILMS, markerPoint, Stage, selectedNumber } from './stage'
import { StageBar } from './stage-bar'
import {
  annotationTasks,
  hasUseForEscape,
  isBusy,
  isDrawing,
  isHistoryReadOnly,
  isNoteOpen,
  isReplacingText,
  openTextOf,
  readyTextOf,
  scenesWithStarts,
  totalFrames,
  type WorkspaceState,
} from './state'
import { useStore } from './store'
import { VideoTextEditor } from './text-editor'
import { VideoTimeline } from './timeline'
import { VideoWorkbenchToolbar } from './workbench-toolbar'
import { createWorkspace, type Workspace } from './workspace'

export interface VideoWorkspaceProps {
  sessionId: string
  transferMode?: 'copy'
  suspended?: boolean
  theme?: 'light' | 'dark'
  onThemeChange?: (theme: 'light' | 'dark') => void
}

interface ViewProps {
  workspace: Workspace
  now: WorkspaceState
}

/** Each session has a workspace of its own, so another session id mounts a new one. */
export const VideoWorkspace = (props: VideoWorkspaceProps) => (
  <Session key={props.sessionId} {...props} />
)

function Session({
  sessionId,
  transferMode,
  suspended = false,
  theme = 'light',
  onThemeChange = () => {},
}: VideoWorkspaceProps) {
  const workspace = useMemo(
    () =>
      createWorkspace({
        sessionId,
        transferMode,
        host: window.orvoVideoHost,
        requests: window.workGui?.videoEdit,
      }),
    [sessionId, transferMode],
  )
  const now = useStore(workspace)
  useEffect(() => workspace.start(), [workspace])
  useLayoutEffect(() => workspace.suspend(suspended), [workspace, suspended])
  useKeys(workspace)

  const { state, error, previewFrameReady, refreshIssue } = now
  const busy = isBusy(now) || suspended
  return (
    <section
      ref={workspace.elements.root}
      className="video-workspace"
      aria-label={useUiText()('视频工作区')}
      data-video-preview-revision={previewFrameReady ? state?.revision : undefined}
      data-video-preview-frame={previewFrameReady ? now.frame : undefined}
      data-video-open-error={(error && !previewFrameReady) || undefined}
    >
      <VideoWorkbenchToolbar
        title={state?.project.title ?? '预览 / 编辑视频'}
        state={state}
        busy={busy}
        queueCount={localEditRecordCount(now.queue)}
        queueOpen={now.queueOpen}
        needsAgent={annotationTasks(now.queue).length > 0}
        transferMode={transferMode}
        submitDisabled={!workspace.text.isValid()}
        theme={theme}
        onThemeChange={onThemeChange}
        onQueue={() => toggleQueue(workspace)}
        onSubmit={workspace.submit}
      />
      <StorageBanner workspace={workspace} />
      {isHistoryReadOnly(now) && <ReadOnlyBanner workspace={workspace} />}
      {refreshIssue && state && (
        <VideoRefreshNotice
          issue={refreshIssue}
          hasPreview={now.url !== ''}
          retrying={now.refreshing}
          onRetry={() => retry(workspace)}
        />
      )}
      {Number(state?.legacyTransforms) > 0 && <LegacyBanner {...{ workspace, now }} busy={busy} />}
      <VideoOperationDialog
        open={now.operationOpen}
        kind={now.operationKind}
        submission={now.submission}
        job={now.job}
        dependency={now.job.dependency}
        busy={now.actionBusy}
        canSave={canSave(now)}
        canRetry={now.operationKind === 'export' || now.queue.length > 0}
        lacking={listNames(hiddenIn(now).map(nameOf))}
        saveResult={error || now.notice}
        onClose={() => workspace.set({ operationOpen: false })}
        onRetry={workspace.submit}
        onCancelExport={workspace.cancelDirectGeneration}
        onSave={workspace.saveVideo}
      />
      {error && (
        <div className="video-error">
          <p className="video-banner" data-kind="error" role="alert">
            {error}
          </p>
        </div>
      )}
      {state ? (
        <>
          <EditorArea {...{ workspace, now }} />
          <StageBar {...{ workspace, now }} />
          <Timeline {...{ workspace, now }} />
          <TextIndexFrame {...{ workspace, now }} />
        </>
      ) : (
        <Opening {...{ workspace, now }} />
      )}
    </section>
  )
}

const retry = (workspace: Workspace) => void workspace.refresh().catch(() => {})

const toggleQueue = (workspace: Workspace) =>
  workspace.afterWords(() => {
    const { queueOpen } = workspace.now
    workspace.set({ contentsOpen: false })
    workspace.clearSelection()
    workspace.set({ queueOpen: !queueOpen })
  })

function useKeys(workspace: Workspace) {
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      if (event.defaultPrevented || isComposing(event)) return
      if (event.key === 'Escape') leave(workspace, event)
      else stepHistory(workspace, event)
    }
    addEventListener('keydown', onKey)
    addEventListener('paste', keepWords)
    return () => {
      removeEventListener('keydown', onKey)
      removeEventListener('paste', keepWords)
    }
  }, [workspace])
}

/** A picture pasted into a field would replace the selected words with nothing. */
function keepWords(event: ClipboardEvent) {
  if (!event.clipboardData?.getData('text/plain')) event.preventDefault()
}

function leave(workspace: Workspace, event: KeyboardEvent) {
  const { cells } = workspace
  if (isPopupOpen()) return
  if (cells.directDrag) {
    event.preventDefault()
    return workspace.cancelDirectDrag()
  }
  if (!hasUseForEscape(workspace.now)) return void workspace.host.escape?.()
  event.preventDefault()
  if (cells.gesture) {
    cells.gesture = undefined
    return workspace.set({ draftRegion: undefined })
  }
  workspace.batch(() => {
    if (isDrawing(workspace.now)) workspace.set({ selectionMode: 'point' })
    workspace.clearSelection()
  })
}

function stepHistory(workspace: Workspace, event: KeyboardEvent) {
  const direction = historyKeyOf(event)
  if (!direction) return
  const target = event.target as HTMLElement
  if (target.closest?.('input, textarea') || target.isContentEditable) return
  event.preventDefault()
  workspace.changeHistory(direction)
}

function Opening({ workspace, now }: ViewProps) {
  const text = useUiText()
  const { refreshIssue, refreshing } = now
  if (!refreshIssue)
    return (
      <div className="video-opening" role="status">
        {text('正在打开视频工程…')}
      </div>
    )
  return (
    <div className="video-opening" role="alert">
      <h2>{text('工作台暂时无法打开')}</h2>
      <p>{refreshIssue.message}</p>
      <Button variant="video-primary" disabled={refreshing} onClick={() => retry(workspace)}>
        {text('重新加载')}
      </Button>
    </div>
  )
}

function StorageBanner({ workspace }: { workspace: Workspace }) {
  const text = useUiText()
  const { host } = workspace
  const [problem, setProblem] = useState('')
  useEffect(() => host.onStorageProblem?.(setProblem), [host])
  if (!problem) return null
  return (
    <p className="video-banner" data-kind="error" role="alert">
      {text('修改暂时无法保存：{0}。请保持此页面打开，编辑器会继续尝试。', [problem])}
    </p>
  )
}

function ReadOnlyBanner({ workspace }: { workspace: Workspace }) {
  const text = useUiText()
  const { host, sessionId, set } = workspace
  const repair = async () => {
    try {
      await host.repairRequest!({ sessionId })
      set({ notice: '已回填原会话，请检查后发送。' })
    } catch {
      set({ notice: '回填未完成，请先处理现有草稿或等待任务结束，再返回原会话重试。' })
    }
  }
  return (
    <div className="video-banner" role="status">
      {text('历史记录异常，当前仅可播放预览。原记录未修改，请在修复副本中处理后再编辑。')}
      {host.repairRequest ? (
        <>
          <Button variant="video-quiet" onClick={repair}>
            {text('让Agent修复')}
          </Button>
          {text('填入当前对话，确认发送后开始修复。')}
        </>
      ) : (
        text('当前客户端不支持受控修复，请更新客户端。')
      )}
    </div>
  )
}

function LegacyBanner({ workspace, now, busy }: ViewProps & { busy: boolean }) {
  const text = useUiText()
  const open = () => {
    workspace.clearSelection()
    workspace.set({ contentsOpen: false, queueOpen: false, legacyOpen: true })
  }
  return (
    <div className="video-banner" role="status">
      {text('工程含旧版设计，请先迁移或撤销旧覆盖。')}
      {Number(now.state?.staleTransforms) > 0 && text('部分旧修改已过期，原数据仍保留。')}
      <Button variant="video-quiet" disabled={busy} onClick={open}>
        {text('处理旧设计')}
      </Button>
    </div>
  )
}

function EditorArea({ workspace, now }: ViewProps) {
  const [panelHost, setPanelHost] = useState<HTMLElement | null>(null)
  const { suspended, textSettings, draggingText } = now
  const isPanelShown = textSettings && !suspended
  return (
    <div
      className="video-editor"
      data-text-settings={textSettings}
      data-dragging-text={draggingText || undefined}
    >
      <div className="video-editor__preview">
        {!now.operationOpen && <Notices {...{ workspace, now }} />}
        <Stage {...{ workspace, now }}>
          {!suspended && <FloatingPanels {...{ workspace, now }} />}
          {!suspended && (
            <OpenText {...{ workspace, now }} panelHost={isPanelShown ? panelHost : null} />
          )}
        </Stage>
      </div>
      {isPanelShown && <TextPanel {...{ workspace, now }} hostRef={setPanelHost} />}
    </div>
  )
}

function Notices({ workspace, now }: ViewProps) {
  const text = useUiText()
  const { notice, removed } = now
  if (!notice && !removed) return null
  const close = <X aria-hidden />
  return (
    <div className="video-notices">
      {notice && (
        <div role="status">
          {notice}
          <IconButton
            variant="toolbar"
            tone="inherit"
            aria-label={text('关闭通知')}
            icon={close}
            onClick={() => workspace.set({ notice: '' })}
          />
        </div>
      )}
      {removed && (
        <div role="status">
          {text('已撤销此项修改')}
          <Button
            variant="video-notice"
            aria-label={text('恢复此项修改')}
            onClick={workspace.restoreRemovedTask}
          >
            {text('恢复此项修改')}
          </Button>
          <IconButton
            variant="toolbar"
            tone="inherit"
            aria-label={text('关闭撤销通知')}
            icon={close}
            onClick={() => workspace.set({ removed: undefined })}
          />
        </div>
      )}
    </div>
  )
}

function FloatingPanels({ workspace, now }: ViewProps) {
  const { state, queue, previews, selection, capture, frame } = now
  const { editingTask } = selection ?? {}
  const { project, revision } = state!
  const aspectRatio = project.width / project.height
  const busy = isBusy(now)
  const stored = editingTask && previews[editingTask.draftId]
  const isCaptured = capture?.revision === revision && capture.frame === frame
  const legacy = state!.legacyTransforms ?? 0
  return (
    <>
      {selection && isNoteOpen(now) && (
        <VideoModificationPanel
          textMode={isReplacingText(now)}
          value={selection.note}
          before={editingTask?.before ?? ''}
          screenshot={selection.includeScreenshot === true}
          busy={busy}
          editing={selection.original !== undefined}
          anchorRef={workspace.elements.marker}
          version={now.selectionVersion}
          preview={stored?.image ? stored : isCaptured ? capture : {}}
          number={selectedNumber(now)}
          point={markerPoint(selection.point, selection.region)}
          aspectRatio={aspectRatio}
          onChange={workspace.changeNote}
          onClose={() => workspace.clearSelection()}
          onTakeOut={workspace.takeOutNote}
          onSave={workspace.annotate}
        />
      )}
      {now.legacyOpen && legacy > 0 && (
        <VideoLegacyPanel
          count={legacy}
          stale={state!.staleTransforms ?? 0}
          busy={busy}
          onClose={() => workspace.set({ legacyOpen: false })}
          onDiscard={() => discardLegacy(workspace)}
          onMigrate={workspace.requestMigration}
        />
      )}
      {now.queueOpen && queue.length > 0 && (
        <VideoTaskPanel
          tasks={queue}
          previews={previews}
          fps={project.fps}
          frame={frame}
          busy={busy}
          aspectRatio={aspectRatio}
          onClose={() => workspace.set({ queueOpen: false })}
          onLocate={task => workspace.locate(task, false)}
          onEdit={(task, field) => workspace.locate(task, true, field)}
          onRemove={workspace.removeLocalTask}
        />
      )}
    </>
  )
}

const discardLegacy = (workspace: Workspace) =>
  workspace.action(async () => {
    const { sessionId, requests, now } = workspace
    await requests!.discardLegacy({ sessionId, revision: now.state!.revision })
    await workspace.refresh()
    if (workspace.isOpen()) workspace.set({ legacyOpen: false })
  })

/** The text editor, or why it isn't there yet. */
function OpenText({ workspace, now, panelHost }: ViewProps & { panelHost: HTMLElement | null }) {
  const { sessionId, elements } = workspace
  const selection = openTextOf(now)
  if (!selection) return null
  if (!selection.writeCapabilities)
    return (
      <VideoTextCapabilityStatus
        anchorRef={elements.selectionBox}
        error={selection.writeCapabilityError}
        onRetry={workspace.retryCapabilities}
        onClose={() => workspace.clearSelection()}
      />
    )
  return (
    <VideoTextEditor
      key={videoDesignDraftKey(sessionId, now.state!.revision, selection.writeTarget)}
      {...{ workspace, now, selection, panelHost }}
      busy={isBusy(now) || now.suspended}
    />
  )
}

function TextPanel({
  workspace,
  now,
  hostRef,
}: ViewProps & { hostRef: (element: HTMLElement | null) => void }) {
  const text = useUiText()
  const { contentsOpen } = now
  const setMode = (mode: string) => workspace.set({ contentsOpen: mode === 'content' })
  const contentRef = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const panel = contentRef.current!.closest('[role=dialog]')!
    panel.scrollIntoView({ block: 'nearest' }) // in a low window it opens below the picture
    return () => {
      if (panel.contains(document.activeElement)) focusTextButton(workspace)
    }
  }, [workspace])
  return (
    <VideoTextPanel
      mode={contentsOpen ? 'content' : 'edit'}
      onModeChange={setMode}
      onClose={() => workspace.showTextSettings(false)}
    >
      <div hidden={!contentsOpen} ref={contentRef}>
        <ContentList {...{ workspace, now }} />
      </div>
      <div hidden={contentsOpen}>
        <div ref={hostRef} />
        {!readyTextOf(now) && (
          <div className="video-contents__none">
            <p>{text('请先选择文字')}</p>
            <Button variant="video-primary" onClick={() => setMode('content')}>
              {text('去选择')}
            </Button>
          </div>
        )}
      </div>
    </VideoTextPanel>
  )
}

/** Moves the focus to the button that opens the panel, for when the panel closes. */
const focusTextButton = ({ elements }: Workspace) =>
  elements.root.current
    ?.querySelector<HTMLElement>('[data-video-panel-trigger=contents]')
    ?.focus({ preventScroll: true })

function Timeline({ workspace, now }: ViewProps) {
  const { state, frame, playing } = now
  const starts = scenesWithStarts(state!.project).map(({ start }) => start)
  const last = totalFrames(state!.project) - 1
  const seek = (next: (frame: number) => number) =>
    workspace.afterWords(() => workspace.seek(next(workspace.now.frame)))
  const toggle = () =>
    workspace.afterWords(() => {
      const { playing } = workspace.now
      workspace.clearSelection()
      workspace.post({ type: playing ? 'pause' : 'play' })
      workspace.set({ playing: !playing })
    })
  return (
    <VideoTimeline
      state={state!}
      api={workspace.requests}
      sessionId={workspace.sessionId}
      frame={frame}
      refreshPending={now.refreshIssue !== undefined}
      disabled={now.actionBusy || now.suspended}
      playing={playing}
      onSeek={seek}
      onToggle={toggle}
      onPrevious={() => seek(frame => starts.findLast(start => start < frame) ?? 0)}
      onNext={() => seek(frame => starts.find(start => start > frame) ?? last)}
    />
  )
}

/** A second copy of the preview, where nobody sees it, reads the texts of the whole film. */
function TextIndexFrame({ workspace, now }: ViewProps) {
  const text = useUiText()
  const { url, state, suspended, contentsLoading, contentsRetry } = now
  if (!url || !contentsLoading || suspended) return null
  const { width, height } = state!.project
  return (
    <iframe
      key={`${state!.revision} ${contentsRetry}`}
      ref={workspace.elements.indexFrame}
      className="video-index-frame"
      title={text('全片文字索引')}
      aria-hidden
      {...{ inert: '' }} // React 18 doesn't know the attribute
      src={`${url}${url.includes('?') ? '&' : '?'}textIndex=1`}
      sandbox="allow-scripts allow-same-origin"
      allow={DENIED_TO_FILMS}
      style={{ width, height }}
      onLoad={workspace.indexLoaded}
    />
  )
}
