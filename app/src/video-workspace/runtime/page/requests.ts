/** What the editor can ask of the picture. */
import {
  designVideoNode,
  findVideoNode,
  readVideoTextContent,
  shiftVideoSourceNode,
  videoNodeTarget,
  videoTargets,
} from 'video-nodes'
import {
  parseVideoDesignPatch,
  parseVideoTarget,
  parseVideoWriteTarget,
  type VideoContentTarget,
  type VideoProject,
} from '../../shared/videoEdit'
import type { VideoPreviewRequests } from '../../shared/videoPreviewMessages'
import { type Designs, nodeOfWriteTarget } from './designs'
import { onMessages, parameters, send } from './host'
import type { Pointer } from './pointer'
import type { Readiness } from './readiness'
import { isText, nameOf, sourceOf } from './report'
import type { Selection } from './selection'
import type { View } from './view'

export interface Picture {
  view: View
  readiness: Readiness
  designs: Designs
  selection: Selection
  pointer: Pointer
  show(project: VideoProject): void
}

export function answerRequests(picture: Picture): () => void {
  const { view, readiness, designs, selection, pointer } = picture
  const { region, player } = view

  return onMessages({
    seek({ frame }) {
      if (Number.isInteger(frame)) readiness.scheduleReadiness() // the transport has moved the player
    },
    'interaction-mode': message => pointer.setMode(message),
    'probe-hover': message => probe('hover', message),
    'probe-select': message => probe('select', message),

    'select-target'({ target, frame, requestId, writeTarget }) {
      // A target is looked up in what is drawn now, so a request made for another frame is dropped
      // without an answer.
      if (frame !== player.frame) return
      const surface = view.currentSurface()
      // Each lookup has its own attempt: when the first throws or finds nothing, the write target
      // still gets its turn.
      const node =
        surface &&
        (attempt(() => findVideoNode(surface, target)) ??
          attempt(() => nodeOfWriteTarget(surface, parseVideoWriteTarget(writeTarget))))
      if (node) selection.report('select', node, { requestId })
      else send('target-missing', { requestId })
    },

    'select-element'({ elementId, requestId }) {
      if (typeof elementId !== 'string') return
      // The id comes from a message; unescaped, a quote in it would end the attribute value and
      // break the selector.
      const node = region.querySelector(`[data-video-element="${CSS.escape(elementId)}"]`)
      if (node) selection.report('select', node, { requestId })
      else send('error', { error: '此元素在当前帧不可见，请调整播放位置后重试' })
    },

    'select-parent'() {
      const surface = view.currentSurface()
      const parent = selection.node?.parentElement
      // Climbing stops below the surface, which can't be selected itself. The contains test also
      // drops a selected node that is no longer in the current surface.
      if (surface && parent && parent !== surface && surface.contains(parent))
        selection.report('select', parent)
    },

    'clear-selection': () => selection.clear(),

    'inline-start'({ target, frame, requestId }) {
      // This comes before the frame is compared, so a request that acceptInline takes is settled
      // even if the player has moved on.
      if (typeof requestId !== 'string' || selection.acceptInline(requestId)) return
      if (frame !== player.frame) return
      const parsed = attempt(() => parseVideoTarget(target))
      const surface = view.currentSurface()
      if (!parsed || !surface) return
      const node = findVideoNode(surface, parsed)
      // Typing starts only in the node that is already selected; a target that now leads to
      // another node is ignored.
      if (node && node === selection.node) selection.startInline(requestId, node)
    },
    'inline-stop': ({ requestId }) => selection.stopInline(requestId),
    'tell-typing': ({ requestId }) =>
      void selection.told().then(() => send('typing-told', { requestId })),

    'design-preview'({ target, patch, frame }) {
      if (frame !== player.frame) return
      try {
        // Cleared before anything is parsed or looked up, so a patch that fails leaves no earlier
        // preview standing.
        designs.clearPreview()
        const surface = view.currentSurface()
        const parsed = parseVideoTarget(target)
        const design = parseVideoDesignPatch(patch)
        const node = surface && findVideoNode(surface, parsed)
        if (!node) throw new Error('视频目标已变化，请重新选择')
        // While the user types into a text, only he changes its words.
        if (node === selection.inlineNode) delete design.text
        designs.preview(() => designVideoNode(surface, node, design))
        selection.reportGeometry(node)
      } catch (error) {
        send('error', { error: (error as Error)?.message || '设计预览失败' })
      }
    },
    'clear-design-preview'() {
      designs.clearPreview()
      selection.reportGeometry()
    },

    'transform-preview'({ target, dx, dy }) {
      // The last preview goes first, so dx and dy are whole distances, not steps: 10 and then 15
      // shows a shift of 15, not 25.
      designs.clearPreview()
      const surface = view.currentSurface()
      const isMove = Number.isFinite(dx) && Number.isFinite(dy)
      // Unlike a design preview, this sends no error: an incomplete message is dropped, with the
      // old preview already cleared.
      if (!surface || !Array.isArray(target?.path) || !isMove) return
      const node = findVideoNode(surface, target)
      if (!node) return
      designs.preview(() => shiftVideoSourceNode(surface, node, dx, dy))
      selection.reportGeometry(node)
    },

    parameters({ project }) {
      // The comparison is by JSON text, so an equal project is not shown again, but one whose keys
      // come in another order is.
      const isKnown = project?.version === 1 || project?.version === 2
      if (isKnown && JSON.stringify(project) !== JSON.stringify(view.project()))
        picture.show(project)
    },

    'local-designs'({ revision, edits }) {
      // Here parameters is the import from the host, not the handler above. Edits for another
      // revision than the page's are dropped, and the selection is replayed only if replace
      // reports a change.
      if (revision === parameters.get('revision') && designs.replace(edits)) selection.replay()
    },

    'cancel-text-drag': () => pointer.forgetDrag(),

    'list-contents'({ requestId, revision }) {
      if (typeof requestId !== 'string') return
      const surface = view.currentSurface()
      // Without a surface the editor still gets its answer, with an empty list.
      const items = surface ? listContents(surface, selection.node) : []
      send('contents', { requestId, revision, frame: player.frame, items })
    },
  })

  /** The editor's own pointer, in fractions of the page. */
  function probe(
    kind: 'hover' | 'select',
    { x, y, requestId, inline }: VideoPreviewRequests['probe-hover'],
  ) {
    // Number.isFinite also refuses strings and missing values, so nothing but real numbers from 0
    // to 1 goes on.
    const isPoint = [x, y].every(value => Number.isFinite(value) && value >= 0 && value <= 1)
    if (!isPoint) return
    const box = region.getBoundingClientRect()
    // Hit testing wants client pixels: with the region's left at 100 and a width of 800, an x of
    // 0.25 becomes 300. The report keeps the fractions.
    const node = pointer.hit({
      clientX: box.left + x * box.width,
      clientY: box.top + y * box.height,
    })
    selection.report(kind, node, { requestId, point: { x, y }, inline: inline === true })
  }
}

function listContents(surface: Element, selected: Element | undefined): VideoContentTarget[] {
  return videoTargets(surface).flatMap(node => {
    const target = videoNodeTarget(surface, node)
    if (!target) return []
    // The parent's path is the node's own without its last step: 0, 2, 1 gives '0/2'.
    return {
      target,
      parentPath: target.path.slice(0, -1).join('/'),
      kind: kindOf(node, selected),
      text: readVideoTextContent(node).slice(0, 2000),
      label: (nameOf(node) ?? target.label).slice(0, 200),
      elementId: node.getAttribute('data-video-element') || undefined,
      sourceId: sourceOf(node),
    }
  })
}

/**
 * The order decides: a text with nodes inside it must be met as text before its children would
 * make it a group.
 */
function kindOf(node: Element, selected: Element | undefined): VideoContentTarget['kind'] {
  if (/^(img|video|image|canvas)$/.test(node.localName)) return 'media'
  if (isText(node, selected)) return 'text'
  return node.childElementCount > 0 ? 'group' : 'shape'
}

/**
 * Turns a throw into undefined, so that callers can go on with ?? or a plain test. It catches only
 * what is thrown at once, not a promise that fails later.
 */
function attempt<T>(action: () => T): T | undefined {
  try {
    return action()
  } catch {
    return undefined // the request names nothing that there is
  }
}
