/** The canvas: the preview frame and what lies over it. */
import { type PointerEvent, type ReactNode, useLayoutEffect } from 'react'
import { VideoAnnotationCursor, VideoAnnotationPin } from '../design-system'
import { useUiText } from '../lib/ui-text'
import { dragRegion } from './region'
import {
  annotationTasks,
  isBusy,
  isDrawing,
  isEditingLocked,
  isNoteOpen,
  type Region,
  type Selection,
  type VideoAnnotationPoint,
  type WorkspaceState,
} from './state'
import { nextTaskNumber, taskNumbers } from './task-numbers'
import type { Workspace } from './workspace'

/** What no frame with the film may use. The last one lets it take the focus only while the user is in the picture. */
export const DENIED_TO_FILMS =
  "camera 'none'; microphone 'none'; geolocation 'none'; clipboard-read 'none'; clipboard-write 'none'; focus-without-user-activation 'none'"
/** A smaller rectangle is a slip of the hand. */
const LEAST_PIXELS = 4
const CENTRE: Region = { x: 0.25, y: 0.25, width: 0.5, height: 0.5 }

interface StageProps {
  workspace: Workspace
  now: WorkspaceState
}

const percent = (part: number) => `${part * 100}%`
const placeOf = ({ x, y, width, height }: Region) => ({
  left: percent(x),
  top: percent(y),
  width: percent(width),
  height: percent(height),
})

/** Where the marker of what is selected stands. */
export function markerPoint(point?: VideoAnnotationPoint, region?: Region): VideoAnnotationPoint {
  if (point) return point
  if (!region) return { x: 0.5, y: 0.5 }
  return { x: region.x + region.width / 2, y: region.y + region.height / 2 }
}

export const selectedNumber = ({ queue, previews, selection }: WorkspaceState) =>
  nextTaskNumber(queue, previews, selection?.editingTask)

export function Stage({ workspace, now, children }: StageProps & { children: ReactNode }) {
  const { elements } = workspace
  const { suspended, selection, state, fitWidth } = now
  const { width, height } = state!.project
  useStageFit(workspace, now)
  return (
    <div className="video-stage" ref={elements.stage}>
      <div
        className="video-canvas"
        ref={elements.canvas}
        style={{ width: fitWidth || '100%', aspectRatio: `${width} / ${height}` }}
      >
        <PreviewFrame {...{ workspace, now }} />
        <VideoAnnotationCursor cursorRef={elements.annotationCursor} number={selectedNumber(now)} />
        <Hover now={now} />
        {selection && !suspended && <SelectionBox {...{ workspace, now, selection }} />}
        {isDrawing(now) && !suspended && !now.playing && <DrawingLayer {...{ workspace, now }} />}
        {!suspended && !isBusy(now) && !now.playing && <Markers {...{ workspace, now }} />}
        {selection && isNoteOpen(now) && !suspended && (
          <CurrentMarker {...{ workspace, now, selection }} />
        )}
      </div>
      {children}
    </div>
  )
}

function PreviewFrame({ workspace, now }: StageProps) {
  const text = useUiText()
  const { frame } = workspace.elements
  const { url, suspended, fitWidth, state } = now
  const { width, height } = state!.project
  const isLocked = isEditingLocked(now)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each address has a frame of its own.
  useLayoutEffect(workspace.guardPicture, [isLocked, url])
  return (
    <>
      {url && (
        <iframe
          key={url}
          ref={frame}
          className="video-canvas__frame"
          title={text('视频画面预览')}
          src={url}
          sandbox="allow-scripts allow-same-origin"
          allow={DENIED_TO_FILMS}
          tabIndex={-1} // keys do nothing there before a press
          style={{
            // As large as when it is exported, since the film can measure by its window.
            ...{ width, height, transform: `scale(${fitWidth / width})` },
            visibility: suspended ? 'hidden' : undefined,
          }}
          onLoad={workspace.previewLoaded}
          onError={workspace.previewFailed}
        />
      )}
      {isLocked && !suspended && (
        <button
          type="button"
          className="video-canvas__cover"
          aria-label={text('视频画面只读预览')}
          onClick={workspace.notifyReadOnly}
        />
      )}
    </>
  )
}

function Hover({ now }: { now: WorkspaceState }) {
  const text = useUiText()
  const { hover, textHint, selection, suspended } = now
  if (!hover || selection || isDrawing(now) || suspended) return null
  return (
    <div
      className="video-outline"
      data-kind="hover"
      role="img"
      aria-label={text('悬停画面元素')}
      style={placeOf(hover)}
    >
      {textHint && (
        <span className="video-outline__hint" role="tooltip">
          {text('单击调整样式，双击直接修改文字')}
        </span>
      )}
    </div>
  )
}

function SelectionBox({ workspace, now, selection }: StageProps & { selection: Selection }) {
  const text = useUiText()
  const { region, element, target, context } = selection
  const { name, text: words } = context?.selection ?? {}
  const label = name || words || target?.label || element?.text || now.hoverInfo?.tag
  return (
    <div
      ref={workspace.elements.selectionBox}
      className="video-outline"
      data-kind="selection"
      role="img"
      aria-label={text(element || target ? '已选画面元素' : '已选画面区域')}
      style={placeOf(region)}
    >
      {isNoteOpen(now) && <span className="video-outline__label">{label || text('画面区域')}</span>}
    </div>
  )
}

/** Draws the rectangle that a note is about. */
function DrawingLayer({ workspace, now }: StageProps) {
  const text = useUiText()
  const { cells } = workspace
  const { canvas } = workspace.elements
  const canDraw = now.previewFrameReady && !isBusy(now)
  const label = text(now.selectionMode === 'screenshot' ? '拖拽框选截图区域' : '拖拽框选画面区域')

  const regionAt = (event: PointerEvent) =>
    cells.gesture &&
    dragRegion(
      cells.gesture,
      { x: event.clientX, y: event.clientY },
      canvas.current!.getBoundingClientRect(),
    )

  function onPointerUp(event: PointerEvent) {
    const region = regionAt(event)
    cells.gesture = undefined
    workspace.set({ draftRegion: undefined })
    const box = canvas.current!.getBoundingClientRect()
    const isLargeEnough =
      region &&
      region.width * box.width >= LEAST_PIXELS &&
      region.height * box.height >= LEAST_PIXELS
    if (isLargeEnough && workspace.now.previewFrameReady) workspace.selectDrawnRegion(region)
  }

  return (
    <div
      className="video-drawing"
      role="application"
      aria-label={label}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: Enter selects the middle of the picture.
      tabIndex={0}
      onKeyDown={event => {
        if (event.key !== 'Enter' || !canDraw) return
        event.preventDefault()
        workspace.selectDrawnRegion(CENTRE)
      }}
      onPointerDown={event => {
        if (event.button !== 0 || !event.isPrimary || !canDraw) return
        cells.gesture = { x: event.clientX, y: event.clientY }
        event.currentTarget.setPointerCapture(event.pointerId)
      }}
      onPointerMove={event => {
        if (cells.gesture) workspace.set({ draftRegion: regionAt(event) })
      }}
      onPointerUp={onPointerUp}
      onPointerCancel={() => {
        cells.gesture = undefined
        workspace.clearSelection()
      }}
    >
      {now.draftRegion && (
        <div className="video-outline" data-kind="draft" style={placeOf(now.draftRegion)} />
      )}
    </div>
  )
}

function Markers({ workspace, now }: StageProps) {
  const text = useUiText()
  const { queue, previews, frame, state, selection } = now
  const numbers = taskNumbers(queue, previews)
  const shown = annotationTasks(queue).filter(
    task =>
      task.frame === frame &&
      task.revision === state?.revision &&
      task.draftId !== selection?.editingTask?.draftId,
  )
  return shown.map(task => {
    const number = numbers.get(task.draftId)!
    const point = previews[task.draftId]?.point
    return (
      <VideoAnnotationPin
        key={task.draftId}
        number={number}
        point={markerPoint(point, task.region)}
        label={text('编辑标记 {0}', [number])}
        onClick={() => workspace.locate(task, true)}
      />
    )
  })
}

function CurrentMarker({ workspace, now, selection }: StageProps & { selection: Selection }) {
  const text = useUiText()
  const point = markerPoint(selection.point, selection.region)
  return (
    <>
      <span
        ref={workspace.elements.marker}
        className="video-marker-anchor"
        style={{ left: percent(point.x), top: percent(point.y) }}
      />
      <VideoAnnotationPin
        selected
        number={selectedNumber(now)}
        point={point}
        label={text('当前标记')}
        onClick={workspace.focusNote} // the second click of a double click lands here
      />
    </>
  )
}

/** Keeps the picture small enough to be seen whole beside, or above, an open panel. */
function useStageFit({ elements, set }: Workspace, { state, url, textSettings }: WorkspaceState) {
  const { width, height } = state!.project
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new page and the panel change the room that is left.
  useLayoutEffect(() => {
    const stage = elements.stage.current!
    const area = stage.closest<HTMLElement>('.video-editor')! // its own ref is set later
    const fit = () => set({ fitWidth: fitWidth(stage, area, width / height, textSettings) })
    fit()
    const observer = new ResizeObserver(fit)
    for (const element of [stage, area, elements.canvas.current!]) observer.observe(element)
    return () => observer.disconnect()
  }, [elements, set, width, height, url, textSettings])
}

function fitWidth(stage: HTMLElement, area: HTMLElement, ratio: number, isPanelOpen: boolean) {
  const style = getComputedStyle(stage)
  const padding = (a: string, b: string) => Number.parseFloat(a) + Number.parseFloat(b)
  const vertical = padding(style.paddingTop, style.paddingBottom)
  const isStacked = isPanelOpen && getComputedStyle(area).flexDirection === 'column'
  const available = isStacked
    ? Math.max(100, area.clientHeight - panelHeight(area.clientHeight) - vertical)
    : stage.clientHeight - vertical
  const across = stage.clientWidth - padding(style.paddingLeft, style.paddingRight)
  return Math.max(1, Math.min(across, available * ratio))
}

/** The height of the text panel below the picture. */
export const panelHeight = (height: number) =>
  Math.min(380, Math.max(280, 0.5 * height), Math.max(140, 0.6 * height))
