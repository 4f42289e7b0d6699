/** Lists the texts of the whole film for the editor, in the hidden copy of the page. */
import {
  readVideoTextContent,
  videoIdentitySnapshot,
  videoNodeTarget,
  videoSourceInstance,
  videoWritableElementId,
  videoWritableSourceId,
} from 'video-nodes'
import { scanVideoTextFrames, type VideoVisibleText } from '../../shared/videoTextIndex'
import { onMessages, send, totalFrames } from './host'
import { hasText, isSvgText } from './report'
import type { View } from './view'

/**
 * `running` names the one scan that may go on. A new id replaces it, and the older scan finds
 * itself cancelled by comparing its own id.
 */
export function answerIndexRequests(view: View): () => void {
  let running: string | undefined

  const stop = onMessages({
    'index-contents'({ requestId, revision }) {
      // The id stays in `running` after its scan has ended, so the same request sent twice is
      // scanned once, until a cancel or another id comes between.
      const isNew = typeof requestId === 'string' && requestId !== running
      if (!isNew || revision !== VIDEO_REVISION) return
      running = requestId
      scan(requestId).catch(error => {
        // A scan that was replaced or cancelled fails silently; its error would only disturb the
        // newer request.
        if (running === requestId)
          send('contents-index-error', { requestId, error: error?.message || String(error) })
      })
    },
    'cancel-contents-index'() {
      running = undefined
    },
  })
  return () => {
    running = undefined
    stop()
  }

  async function scan(requestId: string) {
    void document.body.offsetHeight // only layout asks for fonts, and nothing else brings it about here
    await document.fonts.ready
    await scanVideoTextFrames({
      duration: totalFrames,
      cancelled: () => running !== requestId,
      capture: frame => captureTexts(view, frame),
      onUpdate: update => send('contents-index', { requestId, ...update }),
    })
  }
}

function captureTexts(view: View, frame: number) {
  view.player.seek(frame)
  const surface = view.currentSurface()
  // Relies on `seek` having drawn the frame by the time it returns. Without a surface the number
  // is NaN, which equals no frame, so this throws as well and the assertions below hold.
  if (Number(surface?.dataset.videoFrame) !== frame) throw new Error('文字索引画面尚未就绪，请重试')
  return { sceneId: surface!.dataset.videoScene!, items: textItems(surface!) }
}

function textItems(surface: Element): VideoVisibleText[] {
  // Counted once for each captured frame and shared by the three lookups below.
  const counts = videoIdentitySnapshot(surface)
  const visibilityOf = createVisibility(surface)
  return [...surface.querySelectorAll('*')].flatMap(node => {
    // Nodes without text of their own, and those that can't be seen, drop out here before their
    // text is read.
    const visibility = hasText(node) || isSvgText(node) ? visibilityOf(node) : 0
    if (!visibility) return []
    const text = readVideoTextContent(node)
    // The target is made from the whole text; only the copy that is sent gets cut to 2000
    // characters.
    const target = videoNodeTarget(surface, node, text)
    if (!target) return []
    const label = node.getAttribute('data-video-name') ?? target.label
    return {
      target,
      kind: 'text',
      text: text.slice(0, 2000),
      label: label.slice(0, 200),
      elementId: videoWritableElementId(surface, node, counts),
      sourceId: videoWritableSourceId(surface, node, counts),
      instance: videoSourceInstance(surface, node, counts),
      visibility,
    }
  })
}

/** How much of a node is seen in the surface: its area there (none with `display: none`), less as it is transparent. */
function createVisibility(surface: Element) {
  // The surface counts as 1 whatever its own style, which also ends the climb through the parents.
  // A node outside the surface would climb past the root and fail.
  const opacities = new Map<Element, number>([[surface, 1]])
  const all = surface.getBoundingClientRect()

  function opacityOf(node: Element): number {
    const known = opacities.get(node)
    if (known !== undefined) return known
    const { visibility, opacity } = getComputedStyle(node)
    // Opacity multiplies down the tree: 0.5 within a parent of 0.5 gives 0.25. The parent's result
    // is kept, so siblings don't compute it again.
    const total = visibility === 'hidden' ? 0 : Number(opacity) * opacityOf(node.parentElement!)
    opacities.set(node, total)
    return total
  }

  return (node: Element) => {
    const box = node.getBoundingClientRect()
    const width = Math.min(box.right, all.right) - Math.max(box.left, all.left)
    const height = Math.min(box.bottom, all.bottom) - Math.max(box.top, all.top)
    // A box of 200 × 50 that sticks out by 100 on the left, at opacity 0.5, gives 100 × 50 × 0.5 =
    // 2500. Both sides are tested because two negative ones would multiply to a positive area.
    return width > 0 && height > 0 ? width * height * opacityOf(node) : 0
  }
}
