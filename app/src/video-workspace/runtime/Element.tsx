/** The surface that every scene is drawn on, and the text elements of the project file. */
import { useFrame } from 'lattice'
import {
  type CSSProperties,
  type ReactNode,
  useCallback,
  useLayoutEffect,
  useReducer,
  useRef,
} from 'react'
import { flushSync } from 'react-dom'
import {
  designVideoNode,
  findVideoNode,
  restoreVideoSurfaceText,
  shiftVideoNode,
} from 'video-nodes'
import type { VideoElementRecord, VideoLegacyMove, VideoScene } from '../shared/videoEdit'
import { VIDEO_TYPOGRAPHY_KEYS } from '../shared/videoTypography'
import { type MissingEdit, VideoInstanceRoot } from './Instance'

export function VideoElement(props: {
  element: VideoElementRecord
  children?: ReactNode
  sourceId?: string
  name?: string
}) {
  const { element, children, sourceId, name } = props
  const typography = VIDEO_TYPOGRAPHY_KEYS.flatMap(key =>
    element[key] === undefined ? [] : [[key, element[key]]],
  )
  const style: CSSProperties = {
    position: 'absolute',
    left: element.x,
    top: element.y,
    fontSize: element.fontSize,
    color: element.color,
    opacity: element.opacity ?? 1,
    lineHeight: 1.2,
    whiteSpace: 'pre-wrap',
    maxWidth: '85%',
    ...Object.fromEntries(typography),
  }
  return (
    <div
      data-video-element={element.id}
      data-video-source={sourceId}
      data-video-name={name}
      style={style}
    >
      {children ?? element.text}
    </div>
  )
}

/** The changes that apply to no element any more, or may be another one's, as the compiler has found. */
const { missingEdits = '%5B%5D' } = document.getElementById('root')!.dataset
const missing: MissingEdit[] = JSON.parse(decodeURIComponent(missingEdits))

/** Everything that can be selected or changed lies in a surface, and nothing outside of it. */
export function VideoSceneSurface(props: {
  scene: VideoScene
  /** The frame of the whole film at which the scene starts. */
  frameOffset: number
  width: number
  height: number
  children?: ReactNode
}) {
  const { scene, frameOffset, width, height, children } = props
  const frame = useFrame()
  const ref = useRef<HTMLDivElement>(null)
  // Undone while React draws, not afterwards: React must find the nodes that it has put there.
  if (ref.current) restoreVideoSurfaceText(ref.current)
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  const beforeDrawing = useCallback(() => {
    // When a component of the scene draws itself alone, the surface is drawn after it and shows the changes again.
    if (ref.current && restoreVideoSurfaceText(ref.current)) queueMicrotask(() => flushSync(redraw))
  }, [])

  useLayoutEffect(() => {
    const surface = ref.current!
    return () => void restoreVideoSurfaceText(surface)
  }, [])
  useLegacyMoves(ref, scene.transforms, width, height)
  useLayoutEffect(() => {
    // On this event the page applies its own changes to what React has drawn.
    ref.current!.dispatchEvent(new Event('orvo-video-content-commit', { bubbles: true }))
  })

  return (
    <VideoInstanceRoot
      sceneId={scene.id}
      edits={scene.instanceEdits}
      missing={missing}
      beforeDrawing={beforeDrawing}
    >
      <div
        ref={ref}
        data-video-scene={scene.id}
        data-video-frame={frame + frameOffset}
        style={{ position: 'absolute', inset: 0, backgroundColor: scene.background }}
      >
        {children}
      </div>
    </VideoInstanceRoot>
  )
}

/** Applied after every commit, as drawing undoes them. */
function useLegacyMoves(
  ref: React.RefObject<HTMLElement>,
  moves: VideoLegacyMove[] | undefined,
  width: number,
  height: number,
) {
  useLayoutEffect(() => {
    if (!moves?.length) return
    const surface = ref.current!
    let undos: (() => void)[] = []
    const undo = () => {
      for (const undoOne of undos.reverse()) undoOne()
      undos = []
    }
    const apply = () => {
      undo()
      if (surface.clientWidth && surface.clientHeight)
        undos = applyMoves(surface, moves, width, height)
    }
    apply()
    const observer = new ResizeObserver(apply)
    observer.observe(surface)
    return () => {
      observer.disconnect()
      undo()
    }
  })
}

function applyMoves(surface: Element, moves: VideoLegacyMove[], width: number, height: number) {
  const found = moves.map(move => ({ ...move, node: findVideoNode(surface, move.target) }))
  return found.flatMap(({ node, x, y, design }) => {
    if (!node) return []
    const undoMove = shiftVideoNode(surface, node, x, y, width, height)
    try {
      return design ? [undoMove, designVideoNode(surface, node, design)] : [undoMove]
    } catch {
      return [undoMove] // the node holds more than text now: it stays as the project draws it
    }
  })
}
