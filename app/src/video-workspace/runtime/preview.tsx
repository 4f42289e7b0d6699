/**
 * The page that shows a compiled project: it plays it, and lets the editor around it pick and change what is seen.
 * Captured frames and the list of all texts come from the same page, without an editor's messages or without its own.
 */
import { Player, type PlayerHandle } from '@lattice/player'
import { Video } from 'lattice-composition'
import { useEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { videoTargets } from 'video-nodes'
import { type VideoProject, videoSourceInstanceKey } from '../shared/videoEdit'
import type { VideoPreviewReports } from '../shared/videoPreviewMessages'
import { createDesigns } from './page/designs'
import { afterTwoFrames, isIndexing, parameters, send, totalFrames } from './page/host'
import { createPointer } from './page/pointer'
import { createReadiness } from './page/readiness'
import { textsWith } from './page/report'
import { answerRequests } from './page/requests'
import { createSelection } from './page/selection'
import { showSprites } from './page/sprites'
import { answerIndexRequests } from './page/text-index'
import { startTransport } from './page/transport'
import { createView, type View } from './page/view'

const CURSORS = `
[data-video-text-selected] { cursor: move !important; }
[data-video-text-selected][contenteditable] { cursor: text !important; outline: none !important; }
[data-video-annotation-cursor], [data-video-annotation-cursor] * { cursor: none !important; }
[data-video-dragging], [data-video-dragging] * { cursor: grabbing !important; user-select: none !important; }
[data-video-typed-into] :not([contenteditable], :has([contenteditable])) { pointer-events: none !important; }
`

/** The frame of a capture, which the film starts at. */
const captureFrame = Math.trunc(Number(parameters.get('captureFrame')) || 0)
const initialFrame = Math.min(Math.max(captureFrame, 0), totalFrames - 1)
/** The size of a capture. Its window may come out larger, and the film would then be fitted to the window. */
const [captureWidth, captureHeight] = parameters.get('captureSize')?.split('x').map(Number) ?? []

const root = document.getElementById('root')!
const listFrom = (text = '%5B%5D') => JSON.parse(decodeURIComponent(text))
/** The changes in the project that the picture doesn't show, as far as the compiler has found them. */
const missingEdits: VideoPreviewReports['edit-missing'][] = listFrom(root.dataset.missingEdits)
/** The texts of changes that the film still has, maybe in another scene. */
const textsLeft: string[] = listFrom(root.dataset.textsLeft)

let player: PlayerHandle | undefined

function App() {
  const region = useRef<HTMLElement>(null)
  const handle = useRef<PlayerHandle>(null)
  const [project, setProject] = useState(VIDEO_PROJECT)
  const input = useMemo(() => ({ project }), [project])

  useEffect(() => {
    player = handle.current!
    let shown = VIDEO_PROJECT
    const view = createView(region.current!, player, () => shown)
    if (isIndexing) {
      const stop = answerIndexRequests(view)
      send('ready', {})
      return stop
    }
    return startEditing(view, next => {
      shown = next
      flushSync(() => setProject(next))
    })
  }, [])

  const { width, height, fps } = VIDEO_PROJECT
  return (
    <section
      ref={region}
      aria-label="视频画面"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: it takes the keys that are meant for the picture.
      tabIndex={0}
      style={{
        position: 'fixed',
        inset: 0,
        width: captureWidth,
        height: captureHeight,
        outline: 'none',
      }}
    >
      <style>{CURSORS}</style>
      <Player
        ref={handle}
        component={Video}
        input={input}
        width={width}
        height={height}
        fps={fps}
        frames={totalFrames}
        initialFrame={initialFrame}
        sharedAudio={20}
      />
    </section>
  )
}

/** Returns how to end it. */
function startEditing(view: View, showProject: (project: VideoProject) => void): () => void {
  const { player } = view
  const readiness = createReadiness(view)
  const designs = createDesigns(view)
  const selection = createSelection(view, readiness, designs)
  const pointer = createPointer(view, readiness, selection)

  const told = new Set<string>()
  /** Each is told once. */
  function reportMissing(edits: typeof missingEdits) {
    for (const edit of edits) {
      const name = JSON.stringify([edit.sceneId, edit.instance])
      if (!told.has(name)) send('edit-missing', edit)
      told.add(name)
    }
  }

  function refresh() {
    selection.replay()
    const surface = view.currentSurface()
    const strange = surface?.querySelectorAll<HTMLElement>('[data-video-missing]') ?? []
    reportMissing(
      [...strange].map(({ dataset }) => ({
        sceneId: surface!.dataset.videoScene!,
        instance: videoSourceInstanceKey(JSON.parse(dataset.videoInstance!)),
        text: dataset.videoMissing!,
        isReworded:
          !textsLeft.includes(dataset.videoMissing!) &&
          !textsWith(surface!, [dataset.videoMissing], designs).length,
      })),
    )
    send('targets', { count: surface ? videoTargets(surface).length : 0 })
  }
  function sendPlayback() {
    send('playback', { playing: player.isPlaying, frame: player.frame })
  }
  function sendStop() {
    afterTwoFrames(() => !player.isPlaying && sendPlayback())
  }

  window.addEventListener('orvo-video-content-commit', selection.replay)
  const stops = [
    player.on('frame', ({ frame }) => {
      send('frame', { frame })
      readiness.scheduleReadiness()
      requestAnimationFrame(refresh)
    }),
    player.on('play', sendPlayback),
    player.on('pause', sendStop),
    player.on('ended', sendStop),
    readiness.start(),
    showSprites(view.region),
    pointer.start(),
    answerRequests({
      ...{ view, readiness, designs, selection, pointer },
      show(project) {
        showProject(project)
        selection.followGeometry()
      },
    }),
    () => window.removeEventListener('orvo-video-content-commit', selection.replay),
    selection.stop,
  ]
  sendPlayback()
  document.documentElement.dataset.videoReady = 'true'
  send('ready', {})
  reportMissing(missingEdits)
  requestAnimationFrame(refresh)
  return () => {
    for (const stop of stops) stop()
  }
}

startTransport(() => player)
createRoot(root).render(<App />)
