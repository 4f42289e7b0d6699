/** Tells when the frame shown is complete: a test of what is there, made anew after each change. */
import { heldBy, onHold } from 'lattice/host'
import { createDrawnVideos } from './drawn-videos'
import { afterTwoFrames, parameters, send } from './host'
import type { View } from './view'

const MEDIA_EVENTS = ['load', 'error', 'loadeddata', 'seeking', 'seeked']
const FONT_EVENTS = ['loading', 'loadingdone', 'loadingerror']

export type Readiness = ReturnType<typeof createReadiness>

export function createReadiness(view: View) {
  const { region, player } = view
  let last = ''
  let callOff = () => {}
  let isDrawn = (_video: HTMLVideoElement) => true

  function visualReady(): boolean {
    const surface = view.currentSurface()
    return (
      !!surface &&
      Number(surface.dataset.videoFrame) === player.frame &&
      heldBy().length === 0 &&
      hasFonts(surface) &&
      [...surface.querySelectorAll('img')].every(image => image.complete) &&
      [...surface.querySelectorAll('video')].every(
        video =>
          video.error || // one that fails while it is moved says for ever that it is seeking
          (!video.seeking && video.readyState >= video.HAVE_CURRENT_DATA && isDrawn(video)),
      )
    )
  }

  function publishReadiness(ready: boolean) {
    const { frame } = player
    document.documentElement.dataset.videoFrameReady = String(ready)
    if (last === `${frame} ${ready}`) return
    last = `${frame} ${ready}`
    send('frame-ready', { frame, ready })
  }

  function scheduleReadiness() {
    publishReadiness(false)
    callOff()
    callOff = afterTwoFrames(() => publishReadiness(visualReady()))
  }

  /** Watches all that a frame may still wait for. Returns how to stop. */
  function start() {
    const observer = new MutationObserver(scheduleReadiness)
    observer.observe(region, {
      subtree: true,
      childList: true,
      attributeFilter: ['src', 'srcset', 'data-video-frame'],
    })
    for (const name of MEDIA_EVENTS) region.addEventListener(name, scheduleReadiness, true)
    for (const name of FONT_EVENTS) document.fonts.addEventListener(name, scheduleReadiness)
    const stopListening = onHold(scheduleReadiness)
    // The editor shows a late frame when it comes. A picture would never have it.
    if (parameters.has('captureFrame')) isDrawn = createDrawnVideos(region, scheduleReadiness)
    scheduleReadiness()
    return () => {
      observer.disconnect()
      for (const name of MEDIA_EVENTS) region.removeEventListener(name, scheduleReadiness, true)
      for (const name of FONT_EVENTS) document.fonts.removeEventListener(name, scheduleReadiness)
      stopListening()
      callOff()
    }
  }

  return { visualReady, scheduleReadiness, start }
}

/** While fonts load, only the texts that are seen have to wait for theirs. */
function hasFonts(surface: Element): boolean {
  if (document.fonts.status !== 'loading') return true
  const texts = document.createTreeWalker(surface, NodeFilter.SHOW_TEXT)
  const range = document.createRange()
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    const parent = text.parentElement!
    if (!text.data.trim() || parent.closest('script, style, defs')) continue
    range.selectNodeContents(text)
    const style = getComputedStyle(parent)
    if (!range.getClientRects().length || style.visibility === 'hidden') continue
    const font = `${style.fontStyle} ${style.fontWeight} ${style.fontSize} ${style.fontFamily}`
    if (!document.fonts.check(font, text.data)) return false
  }
  return true
}
