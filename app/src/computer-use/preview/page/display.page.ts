/** What the preview's card shows: the placeholder, a still picture or the live stream. Each change is reported. */
import { DEFAULT_NAME, type DisplayMode, type PreviewBridge, type PreviewSource } from '../channels'

/** A capture request cannot be cancelled, and may hang. */
const MAX_CAPTURE_REQUESTS = 2

export function createDisplay(bridge: PreviewBridge) {
  const video = document.querySelector<HTMLVideoElement>('#video')!
  const picture = document.querySelector<HTMLImageElement>('#frame')!
  const logo = document.querySelector<HTMLImageElement>('#logo')!
  const placeholder = document.querySelector<HTMLElement>('#empty')!
  const captureRequests = new Set<Promise<unknown>>()
  /** A new record replaces this object, which makes everything that began for the old one stale. */
  let source: PreviewSource = { id: null, revision: -1 }
  let queued: PreviewSource | undefined
  let mode: DisplayMode | undefined
  let hasPicture = false
  let isStopping = false
  video.addEventListener('resize', reportVideoSize)

  return {
    showPicture,

    showSource(next: PreviewSource) {
      if (isStopping || next.revision < source.revision) return
      if (!next.id || next.id !== source.id || next.revision !== source.revision) begin(next)
      if (next.frame) showPicture(next.id, next.frame, next.revision)
    },

    /** Resolves when no stream is left, and none can still arrive. */
    async stop() {
      isStopping = true
      begin({ id: null, revision: source.revision })
      await Promise.allSettled(captureRequests)
    },
  }

  /** The report of the cleared card is always sent: it acknowledges the new revision. */
  function begin(next: PreviewSource) {
    source = next
    queued = mode = undefined
    hasPicture = false
    picture.onload = null
    picture.removeAttribute('src')
    endStream()
    document.title = next.name || DEFAULT_NAME
    if (next.icon) logo.src = next.icon
    else logo.removeAttribute('src')
    if (next.id && next.capture !== false) capture(next)
  }

  function showPicture(id: string | null, url: string, revision: number) {
    if (
      !id ||
      id !== source.id ||
      revision !== source.revision ||
      mode === 'video' ||
      picture.src === url
    )
      return
    picture.onload = () => {
      hasPicture = true
      if (mode !== 'video') show('frame')
    }
    picture.src = url
  }

  function capture(wanted: PreviewSource) {
    if (captureRequests.size >= MAX_CAPTURE_REQUESTS) {
      queued = wanted
      return
    }
    const request = openStream(wanted.id!)
      .then(stream => (source === wanted ? play(stream) : stopTracks(stream)))
      .catch(() => {}) // the still pictures go on
      .finally(() => {
        captureRequests.delete(request)
        const next = queued
        queued = undefined
        if (next) capture(next)
      })
    captureRequests.add(request)
  }

  /** The video counts as shown at its first presented frame, not when playback starts. */
  function play(stream: MediaStream) {
    const ifCurrent = (step: () => void) => () => video.srcObject === stream && step()
    video.srcObject = stream
    for (const track of stream.getVideoTracks()) track.onended = ifCurrent(endStream)
    video.requestVideoFrameCallback(
      ifCurrent(() => {
        show('video')
        reportVideoSize()
      }),
    )
    video.play().catch(ifCurrent(endStream))
  }

  function endStream() {
    if (video.srcObject) stopTracks(video.srcObject as MediaStream)
    video.srcObject = null
    show(hasPicture ? 'frame' : 'empty')
  }

  function show(next: DisplayMode) {
    video.hidden = next !== 'video'
    logo.hidden = next !== 'video' || !source.icon
    picture.hidden = next !== 'frame'
    placeholder.hidden = next !== 'empty'
    if (next !== mode) bridge.streamState(next !== 'empty', source.id, next, source.revision)
    mode = next
  }

  function reportVideoSize() {
    const { videoWidth, videoHeight } = video
    if (mode === 'video' && videoWidth && videoHeight)
      bridge.sourceSize(source.id, videoWidth, videoHeight, source.revision)
  }
}

async function openStream(chromeMediaSourceId: string): Promise<MediaStream> {
  const mandatory = {
    chromeMediaSource: 'desktop',
    chromeMediaSourceId,
    maxWidth: 640,
    maxHeight: 480,
    maxFrameRate: 8,
  }
  return navigator.mediaDevices.getUserMedia({
    audio: false,
    video: { mandatory } as MediaTrackConstraints,
  })
}

function stopTracks(stream: MediaStream) {
  for (const track of stream.getTracks()) track.stop()
}
