/** The timeline below the canvas: it plays, scrubs and zooms through the film's scenes. */
import {
  ChevronsLeftRightEllipsis,
  Minus,
  Pause,
  Play,
  Plus,
  SkipBack,
  SkipForward,
} from 'lucide-react'
import {
  type CSSProperties,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import type { VideoState } from '../../shared/videoEdit'
import type { VideoEditApi } from '../../shared/videoEditApi'
import { Tooltip } from '../components/tooltip'
import { Button } from '../design-system'
import { useUiText } from '../lib/ui-text'
import { userVisibleFailureMessage } from './failures'
import { scenesWithStarts, totalFrames } from './state'
import { useThumbnails } from './thumbnails'
import { videoTime } from './time'
import {
  clamp,
  HIGHEST_SCALE,
  LEAST_HEIGHT,
  LOWEST_SCALE,
  MOST_HEIGHT,
  positionOf,
  scaleAt,
  TILE,
  TIMELINE_PAD,
  timelineGeometry,
  timelineStep,
  timelineTicks,
  zoomFloor,
} from './timeline-geometry'

/**
 * Positions are frames, counted from 0. Without `api` no thumbnails are requested, and
 * `refreshPending` pauses them while those already loaded stay visible.
 */
export interface VideoTimelineProps {
  state: VideoState
  api?: VideoEditApi
  sessionId: string
  frame: number
  /** Gets the frame that is shown by then, as the seek may have to wait. */
  onSeek: (next: (frame: number) => number) => void
  disabled: boolean
  refreshPending?: boolean
  playing?: boolean
  onToggle?: () => void
  onPrevious?: () => void
  onNext?: () => void
}

/**
 * Takes the place of callbacks that were left out, so buttons and keys can call them without a
 * check.
 */
const nothing = () => {}

/**
 * Two states decide what is drawn: the viewport, read from the scrolling element, and the layout
 * with its height and scale. Together they give `pps`, from which the scenes, tiles, ticks and
 * playhead all get their places. They must share that one value to stay in line with each other.
 */
export function VideoTimeline(props: VideoTimelineProps) {
  const { state, api, sessionId, frame, onSeek, disabled, refreshPending = false } = props
  const { playing = false, onToggle = nothing, onPrevious = nothing, onNext = nothing } = props
  const text = useUiText()
  const { project, revision } = state
  const { fps } = project
  const total = totalFrames(project)
  const duration = total / fps
  const scrollRef = useRef<HTMLDivElement>(null)
  const view = useViewport(scrollRef)
  const layout = useLayout(sessionId)
  // While the film is fitted, `pps` differs from `layout.scale`, so everything below has to use
  // `pps`.
  const { pps, width } = timelineGeometry(view.width, duration, layout.scale, layout.isFitted)
  const floor = zoomFloor(view.width, duration)
  // Only frames of tiles in or near the view are asked for, so scrolling changes the list and with
  // it the requests.
  const tiles = tilesInView(duration, pps, fps, total, view)
  const thumbnails = useThumbnails({
    api,
    sessionId,
    revision,
    frames: tiles.map(tile => tile.frame),
    isPaused: refreshPending,
  })
  // At 30 frames and 50 pixels a second, frame 60 is at 12 + 2 * 50 = 112.
  const xOf = (at: number) => TIMELINE_PAD + (at / fps) * pps

  /** What is under the playhead, or else in the middle, stays where it is on the screen. */
  function zoom(next: number) {
    const scale = clamp(next, floor, HIGHEST_SCALE)
    const area = scrollRef.current!
    const playhead = xOf(frame) - area.scrollLeft
    const isInView = playhead >= 0 && playhead <= view.width
    const anchor = isInView ? playhead : view.width / 2
    // The anchor is kept as a time, as that doesn't depend on the scale. At 50 pixels a second,
    // scrolled to 500 with the anchor at 300, it is (500 + 300 - 12) / 50 = 15.76 seconds. At a
    // scale of 100 the new scroll position is then 12 + 1576 - 300 = 1288.
    const time = isInView ? frame / fps : (area.scrollLeft + anchor - TIMELINE_PAD) / pps
    // Any zoom ends the fit, or the new scale would have no effect.
    layout.set({ scale, isFitted: false })
    // The track needs its new width first, because the browser caps `scrollLeft` at the width
    // there is to scroll.
    requestAnimationFrame(() => {
      area.scrollLeft = Math.max(0, TIMELINE_PAD + time * scale - anchor)
    })
  }
  // The exponential makes equal turns of the wheel multiply the scale equally, so turning back
  // undoes a zoom. A `deltaY` of -100 enlarges by about 1.4.
  useWheelZoom(scrollRef, deltaY => zoom(pps * Math.exp(-deltaY / 300)))

  // biome-ignore lint/correctness/useExhaustiveDependencies: the whole film is in view again after each change.
  useLayoutEffect(() => {
    if (layout.isFitted) scrollRef.current!.scrollLeft = 0
  }, [layout.isFitted, view.width, duration])
  useEffect(() => {
    const area = scrollRef.current!
    const x = TIMELINE_PAD + (frame / fps) * pps
    // Checked on the right 15 pixels early, so the playhead doesn't run up to the very edge.
    const isOut = x < area.scrollLeft || x > area.scrollLeft + view.width - 15
    // Follows only during playback, so a paused film can be scrolled freely. The view jumps by
    // pages: in a view of 600, a playhead at 2000 scrolls to 1850, with three quarters of the view
    // ahead of it.
    if (playing && isOut) area.scrollLeft = Math.max(0, x - 0.25 * view.width)
  }, [playing, frame, fps, pps, view.width])

  return (
    // biome-ignore lint/a11y/useSemanticElements: a field set would bring its own look.
    <div
      className="video-timeline"
      role="group"
      aria-label={text('画面时间轴')}
      style={
        { height: layout.height, '--film-ratio': project.width / project.height } as CSSProperties
      }
    >
      <HeightHandle layout={layout} disabled={disabled} />
      <div className="video-timeline__bar">
        <span className="video-timeline__time">
          {videoTime(frame, fps)}
          <span> / {videoTime(total, fps)}</span>
        </span>
        <div className="video-timeline__transport">
          <BarButton label="上一片段" disabled={disabled} onClick={onPrevious}>
            <SkipBack aria-hidden />
          </BarButton>
          <Button
            variant="video-play"
            aria-label={text(playing ? '暂停' : '播放')}
            disabled={disabled}
            onClick={onToggle}
          >
            {playing ? <Pause aria-hidden /> : <Play aria-hidden />}
          </Button>
          <BarButton label="下一片段" disabled={disabled} onClick={onNext}>
            <SkipForward aria-hidden />
          </BarButton>
        </div>
        <Zoom {...{ pps, floor, disabled, zoom }} onFit={() => layout.set({ isFitted: true })} />
      </div>
      <div className="video-timeline__scroll" ref={scrollRef}>
        <Track {...{ width, pps, fps, frame, total, disabled, onSeek, onToggle, scrollRef }}>
          <Ruler {...{ duration, pps, fps, view }} />
          {scenesWithStarts(project).map(({ scene, start }, index) => {
            const length = (scene.durationFrames / fps) * pps
            // Scenes other than the last are drawn 2 pixels short, which leaves a gap before the
            // next one. The choice of tiles still uses the full length.
            const isLast = index === project.scenes.length - 1
            const left = xOf(start)
            return (
              <div
                key={scene.id}
                className="video-timeline__scene"
                data-selected={frame >= start && frame < start + scene.durationFrames}
                style={{ left, width: Math.max(2, isLast ? length : length - 2) }}
              >
                {tiles
                  .filter(tile => tile.x < left + length && tile.x + tile.width > left)
                  .map(tile => {
                    // A tile across a border is drawn in both scenes. If it starts at 212 and the
                    // scene at 262, its left is -50 there, so the two parts line up. Until the
                    // picture arrives, the empty span keeps its place.
                    const image = thumbnails.pictureOf(tile.frame)
                    return (
                      <span key={tile.x} style={{ left: tile.x - left, width: tile.width }}>
                        {image && (
                          <img
                            src={image}
                            alt={text('画面 {0}', [videoTime(tile.frame, fps)])}
                            draggable={false}
                          />
                        )}
                      </span>
                    )
                  })}
                <b>{scene.name}</b>
              </div>
            )
          })}
          <span className="video-timeline__playhead" style={{ left: xOf(frame) }} />
        </Track>
      </div>
      {(thumbnails.error || layout.failure) && (
        <p className="video-timeline__failure" role="status">
          <span>
            {thumbnails.error
              ? `${text('缩略图暂不可用：')}${thumbnails.error}`
              : text(layout.failure)}
          </span>
          {thumbnails.error && (
            <Button variant="video-quiet" onClick={thumbnails.retry}>
              {text('重试缩略图')}
            </Button>
          )}
        </p>
      )}
    </div>
  )
}

/**
 * In pixels of the scrolling element: how far it is scrolled, and how much of it shows.
 */
interface View {
  left: number
  width: number
}

function useViewport(scrollRef: RefObject<HTMLElement>): View {
  // The width of 600 serves only until the layout effect has read the real one, before the first
  // paint.
  const [view, setView] = useState<View>({ left: 0, width: 600 })
  useLayoutEffect(() => {
    const area = scrollRef.current!
    const read = () => {
      const { clientWidth: width, scrollLeft: left } = area
      // A hidden element has a width of 0, which would spoil the scale, so the last known width
      // stays. Returning the same object when nothing changed spares a render.
      if (width) setView(now => (now.width === width && now.left === left ? now : { left, width }))
    }
    read()
    const observer = new ResizeObserver(read)
    observer.observe(area)
    area.addEventListener('scroll', read)
    return () => {
      observer.disconnect()
      area.removeEventListener('scroll', read)
    }
  }, [scrollRef])
  return view
}

/**
 * `scale` keeps its value while `isFitted` is true, but isn't used for drawing then.
 */
interface Layout {
  height: number
  scale: number
  isFitted: boolean
}

/** The timeline's height and scale are remembered for each session. At each opening the whole film is in view. */
function useLayout(sessionId: string) {
  // The session's id is kept beside its layout, so a layout read for another session can be
  // recognized.
  const [layout, setLayout] = useState(() => ({ sessionId, ...readLayout(sessionId) }))
  const [failure, setFailure] = useState('')
  // Setting state during the render makes React start over before it runs effects. In an effect
  // instead, the old session's layout could be saved under the new session's key.
  if (layout.sessionId !== sessionId) setLayout({ sessionId, ...readLayout(sessionId) })
  const { height, scale, isFitted } = layout
  useEffect(() => {
    try {
      // readLayout looks for the same `height` and `pps`; renaming one of them on one side only
      // would lose the saved value.
      const stored = { height, pps: scale, fitted: isFitted }
      localStorage.setItem(`video-timeline:${sessionId}`, JSON.stringify(stored))
      setFailure('')
    } catch (error) {
      // Storage can be full or denied. The layout then still works until the page closes, and the
      // message appears below the timeline.
      setFailure(userVisibleFailureMessage(error, '时间轴布局无法保存，下次打开将使用默认布局'))
    }
  }, [sessionId, height, scale, isFitted])
  return {
    ...layout,
    failure,
    // Merges into the newest state, so two changes in a row don't overwrite each other.
    set: (changes: Partial<Layout>) => setLayout(now => ({ ...now, ...changes })),
  }
}

function readLayout(sessionId: string): Layout {
  let stored: { height?: unknown; pps?: unknown } = {}
  try {
    // A stored `null` parses without an error, hence the second fallback.
    stored = JSON.parse(localStorage.getItem(`video-timeline:${sessionId}`) ?? '') ?? {}
  } catch {
    // This is the first opening, or what was stored is damaged.
  }
  // Both are checked before use. Number.isFinite doesn't convert, so a stored text such as "300"
  // gives the default, while a height of 900 is cut to 540.
  const { height, pps } = stored
  return {
    height: Number.isFinite(height)
      ? clamp(Number(height), LEAST_HEIGHT, MOST_HEIGHT)
      : LEAST_HEIGHT,
    scale: Number.isFinite(pps) ? clamp(Number(pps), LOWEST_SCALE, HIGHEST_SCALE) : 40,
    isFitted: true,
  }
}

/** React's own wheel listeners can't keep the page from zooming. */
function useWheelZoom(scrollRef: RefObject<HTMLElement>, zoom: (deltaY: number) => void) {
  // The listener is attached once, but `zoom` depends on the current scale and playhead. Through
  // the ref it reaches the latest one; otherwise each turn would start from the scale of the first
  // render.
  const newest = useRef(zoom)
  newest.current = zoom
  useEffect(() => {
    const area = scrollRef.current!
    const onWheel = (event: WheelEvent) => {
      // A plain wheel goes on scrolling. Browsers also report a pinch on a trackpad as a wheel
      // with Ctrl.
      if (!event.ctrlKey && !event.metaKey) return
      event.preventDefault()
      newest.current(event.deltaY)
    }
    // In a passive listener `preventDefault` would be ignored.
    area.addEventListener('wheel', onWheel, { passive: false })
    return () => area.removeEventListener('wheel', onWheel)
  }, [scrollRef])
}

function HeightHandle({
  layout,
  disabled,
}: {
  layout: ReturnType<typeof useLayout>
  disabled: boolean
}) {
  const text = useUiText()
  // Where the drag began. Each move is measured from there and not from the last move, so the
  // handle stays with the pointer even after it ran past a limit.
  const press = useRef<{ y: number; height: number }>()
  function resize(height: number, handle: Element) {
    const workspace = handle.closest('.video-workspace')?.clientHeight ?? 720
    // Leaves 240 pixels of the workspace to the rest. A workspace of 700 allows 460; one of 300
    // would allow 60, so the least height takes over and the limits never cross.
    const most = Math.min(MOST_HEIGHT, Math.max(LEAST_HEIGHT, workspace - 240))
    layout.set({ height: clamp(height, LEAST_HEIGHT, most) })
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be dragged.
    <div
      className="video-timeline__handle"
      role="separator"
      aria-orientation="horizontal"
      aria-label={text('调整时间线高度')}
      aria-valuemin={LEAST_HEIGHT}
      aria-valuemax={MOST_HEIGHT}
      aria-valuenow={layout.height}
      tabIndex={0}
      onPointerDown={event => {
        if (disabled) return
        press.current = { y: event.clientY, height: layout.height }
        // Keeps the moves coming when the pointer leaves the narrow handle.
        event.currentTarget.setPointerCapture(event.pointerId)
      }}
      onPointerMove={event => {
        const { current } = press
        // Up is a smaller `clientY` and makes the timeline taller: pressed at 500 with a height of
        // 200, a move to 450 gives 250.
        if (current) resize(current.height + current.y - event.clientY, event.currentTarget)
      }}
      onLostPointerCapture={() => {
        // Capture is lost on release as well as on a cancelled press, so this one handler ends
        // both.
        press.current = undefined
      }}
      onKeyDown={event => {
        // Other keys give `undefined` and keep their usual effect.
        const change = { ArrowUp: 10, ArrowDown: -10 }[event.key]
        if (!change) return
        event.preventDefault()
        resize(layout.height + change, event.currentTarget)
      }}
    />
  )
}

/**
 * `label` is the key of the text; its translation serves as both the tooltip and the accessible
 * name.
 */
function BarButton(props: {
  label: string
  disabled: boolean
  onClick: () => void
  children: ReactNode
}) {
  const text = useUiText()
  const label = text(props.label)
  return (
    <Tooltip content={label}>
      <Button
        variant="video-quiet"
        className="video-timeline__button"
        aria-label={label}
        disabled={props.disabled}
        onClick={props.onClick}
      >
        {props.children}
      </Button>
    </Tooltip>
  )
}

/**
 * Holds no state: the slider's position is worked out from `pps`, so it also follows the wheel,
 * the buttons and the fit.
 */
function Zoom(props: {
  pps: number
  floor: number
  disabled: boolean
  zoom: (scale: number) => void
  onFit: () => void
}) {
  const { pps, floor, disabled, zoom, onFit } = props
  const text = useUiText()
  // With a floor of 4, the middle position of 500 stands for 4 * 100 ** 0.5 = 40 pixels a second,
  // which is read out as 100%. A fitted scale above the highest puts the slider at its end.
  const position = positionOf(pps, floor)
  return (
    // biome-ignore lint/a11y/useSemanticElements: a field set would bring its own look.
    <div className="video-timeline__zoom" role="group" aria-label={text('时间轴缩放')}>
      <BarButton label="全局预览缩放" disabled={disabled} onClick={onFit}>
        <ChevronsLeftRightEllipsis aria-hidden />
      </BarButton>
      <BarButton
        label="轨道缩小"
        disabled={disabled || pps <= floor}
        onClick={() => zoom(pps / 1.5)}
      >
        <Minus aria-hidden />
      </BarButton>
      <input
        type="range"
        min={0}
        max={1000}
        step={1}
        value={position}
        aria-label={text('时间轴缩放比例')}
        aria-valuetext={`${Math.round((pps / 40) * 100)}%`}
        disabled={disabled}
        style={{ '--filled': position / 1000 } as CSSProperties}
        onChange={event => zoom(scaleAt(Number(event.target.value), floor))}
      />
      <BarButton
        label="轨道放大"
        disabled={disabled || pps >= HIGHEST_SCALE}
        onClick={() => zoom(pps * 1.5)}
      >
        <Plus aria-hidden />
      </BarButton>
    </div>
  )
}

/** One slider over the whole film; a press anywhere on it seeks. */
function Track(props: {
  width: number
  pps: number
  fps: number
  frame: number
  total: number
  disabled: boolean
  onSeek: VideoTimelineProps['onSeek']
  onToggle: () => void
  /**
   * The scrolling parent, needed to turn a place on the screen into one on the track.
   */
  scrollRef: RefObject<HTMLElement>
  children: ReactNode
}) {
  const { width, pps, fps, frame, total, disabled, onSeek, onToggle, scrollRef } = props
  const text = useUiText()
  // The pointer that is dragging, or `undefined`. Moves of other pointers, and mere hovering,
  // don't seek.
  const pointer = useRef<number>()
  // Frames count from 0, so 300 of them end at 299; an empty film gives 0.
  const last = Math.max(0, total - 1)

  function seekTo(event: PointerEvent) {
    const area = scrollRef.current!
    // With the pointer at 400, the area's left at 100 and a scroll of 250, `x` is 538. At 50
    // pixels and 30 frames a second that is frame 323.
    const x = event.clientX - area.getBoundingClientRect().left + area.scrollLeft - TIMELINE_PAD
    onSeek(() => clamp(Math.round((x / pps) * fps), 0, last))
  }

  function onKeyDown(event: KeyboardEvent) {
    if (disabled || event.nativeEvent.isComposing) return
    const step = event.shiftKey ? fps : 1
    // The arrows are relative and get the frame at the time of the seek, so quick presses add up
    // even if the shown frame lags behind. With Shift a step is one second.
    const targets: Record<string, (frame: number) => number> = {
      ArrowLeft: frame => frame - step,
      ArrowRight: frame => frame + step,
      Home: () => 0,
      End: () => last,
    }
    const target = targets[event.key]
    if (event.code !== 'Space' && target === undefined) return
    // Keeps the arrows, Home, End and Space from scrolling as well.
    event.preventDefault()
    if (target === undefined) onToggle()
    else onSeek(frame => clamp(target(frame), 0, last))
  }

  return (
    <div
      className="video-timeline__track"
      role="slider"
      aria-label={text('视频时间位置')}
      aria-valuemin={0}
      aria-valuemax={last}
      aria-valuenow={frame}
      aria-valuetext={videoTime(frame, fps)}
      aria-disabled={disabled || undefined}
      tabIndex={disabled ? -1 : 0}
      style={{ width }}
      onKeyDown={onKeyDown}
      onPointerDown={event => {
        if (disabled || event.button !== 0) return
        pointer.current = event.pointerId
        event.currentTarget.setPointerCapture(event.pointerId)
        seekTo(event)
      }}
      onPointerMove={event => {
        if (pointer.current === event.pointerId) seekTo(event)
      }}
      onPointerUp={event => {
        if (pointer.current !== event.pointerId) return
        pointer.current = undefined
        // A last seek at the point of release; a cancelled press gets none and stays at its last
        // position.
        seekTo(event)
      }}
      onPointerCancel={() => {
        pointer.current = undefined
      }}
    >
      {props.children}
    </div>
  )
}

function Ruler(props: { duration: number; pps: number; fps: number; view: View }) {
  const { duration, pps, fps, view } = props
  const step = timelineStep(pps)
  const labelOf = (time: number) => {
    // Rounded to a whole frame, so a tick reads the same as the clock does at that frame.
    const label = videoTime(Math.round(time * fps), fps)
    // Steps below a second need a decimal: 1.5 seconds comes as 00:01.50 and is cut to 00:01.5.
    // Longer steps show 00:01.
    return step < 1 ? label.slice(0, -1) : label.slice(0, 5)
  }
  return timelineTicks(duration, pps, view.left, view.width, step).map(({ time, align }) => (
    <span
      key={`${align} ${time}`}
      className="video-timeline__tick"
      data-align={align}
      style={{ left: TIMELINE_PAD + time * pps }}
    >
      {labelOf(time)}
    </span>
  ))
}

/** The tiles in view and one on each side, with the frame that each shows. */
function tilesInView(duration: number, pps: number, fps: number, total: number, view: View) {
  const length = duration * pps
  // Scrolled to 500 in a view of 600, this gives floor(488 / 100) - 1 = 3, and `end` is 12 if the
  // film is long enough, so tiles 3 to 11 are made.
  const first = Math.max(0, Math.floor((view.left - TIMELINE_PAD) / TILE) - 1)
  const end = Math.min(Math.ceil(length / TILE), Math.ceil((view.left + view.width) / TILE) + 1)
  return Array.from({ length: Math.max(0, end - first) }, (_, index) => {
    // Tiles start at fixed multiples of their width, not at the edge of the view. Scrolling
    // therefore asks for the same frames again, and loaded pictures can be reused.
    const start = (first + index) * TILE
    // The frame is the one at the tile's middle: tile 3 at 50 pixels and 30 frames a second shows
    // 350 / 50 * 30 = 210. The last tile is cut to the film's end, and as its middle may lie
    // beyond that, the frame is clamped.
    return {
      x: TIMELINE_PAD + start,
      width: Math.min(TILE, length - start),
      frame: clamp(Math.floor(((start + TILE / 2) / pps) * fps), 0, total - 1),
    }
  })
}
