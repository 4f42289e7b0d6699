/**
 * Which videos show the frame that they have been moved to. They tell of it before it is drawn, and a picture of the page
 * would then show the one before.
 */

/** How much earlier than the video's time its frame may begin. */
const LONGEST_FRAME_SECONDS = 0.1
/** A video that isn't seen draws nothing. */
const PATIENCE_MS = 1000

export function createDrawnVideos(region: HTMLElement, onDrawn: () => void) {
  /** The time of the frame that each of them has drawn last. */
  const times = new Map<EventTarget, number>()

  function isDrawn(video: HTMLVideoElement): boolean {
    watch(video) // a film can put one into the page that has loaded before
    return times.get(video)! >= video.currentTime - LONGEST_FRAME_SECONDS
  }

  function note(video: HTMLVideoElement, time: number) {
    const wasDrawn = isDrawn(video)
    times.set(video, time)
    if (!wasDrawn && isDrawn(video)) onDrawn() // one that plays draws again and again
  }

  function watch(video: EventTarget | null) {
    if (!(video instanceof HTMLVideoElement) || times.has(video)) return
    times.set(video, -1)
    video.requestVideoFrameCallback(function next(_now, { mediaTime }) {
      note(video, mediaTime)
      video.requestVideoFrameCallback(next)
    })
    let timer: ReturnType<typeof setTimeout> | undefined
    const giveUpLater = () => {
      clearTimeout(timer)
      if (!video.seeking) timer = setTimeout(note, PATIENCE_MS, video, Number.POSITIVE_INFINITY)
    }
    for (const name of ['loadeddata', 'seeking', 'seeked'])
      video.addEventListener(name, giveUpLater)
    if (video.readyState >= video.HAVE_CURRENT_DATA) giveUpLater()
  }

  for (const video of region.querySelectorAll('video')) watch(video)
  region.addEventListener('loadstart', ({ target }) => watch(target), true)
  return isDrawn
}
