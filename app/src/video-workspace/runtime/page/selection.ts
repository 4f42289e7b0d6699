/** The node that the user has picked, the editor's reports of it, and typing into it. */
import { canEditVideoTextContent } from 'video-nodes'
import type { Designs } from './designs'
import { send } from './host'
import { beginVideoInlineText, type VideoInlineText } from './inline-text'
import { isMedia, selectedMedia } from './media'
import type { Readiness } from './readiness'
import { describeNode, isText, type ReportKind } from './report'
import { type Point, regionAround, type View } from './view'

export interface ReportOptions {
  requestId?: string
  point?: Point
  /** The user wants to type into the node. */
  inline?: boolean
}

export type Selection = ReturnType<typeof createSelection>

export function createSelection(view: View, readiness: Readiness, designs: Designs) {
  const { region, player } = view
  let selected: Element | undefined
  let editor: VideoInlineText | undefined

  function cancelInline() {
    const own = editor
    editor = undefined
    own?.cancel()
  }

  function choose(node: Element | undefined) {
    region.removeAttribute('data-video-annotation-cursor')
    cancelInline()
    designs.clearPreview()
    player.pause()
    selected?.removeAttribute('data-video-text-selected')
    selected = node
    watchSize(node)
    if (node && isText(node, node)) node.setAttribute('data-video-text-selected', '')
  }

  async function report(kind: ReportKind, node?: Element | null, options: ReportOptions = {}) {
    const { requestId, point, inline = false } = options
    if (!readiness.visualReady()) {
      if (kind === 'hover') send('hover', { frame: player.frame })
      return
    }
    const isSelect = kind === 'select'
    if (isSelect) choose(node ?? undefined)
    const { frame } = player
    const isCurrent = () =>
      !isSelect ||
      (selected === (node ?? undefined) && player.frame === frame && (!node || node.isConnected))
    const hasWords = !!node && isText(node, selected)
    if (isSelect && hasWords) {
      // Without it the report says what fonts there are, all the same.
      await document.fonts.load('16px OrvoVideoSans').catch(() => {})
      if (!isCurrent()) return
    }
    const surface = view.currentSurface()
    if (!surface) return
    const fields = {
      requestId,
      point,
      inline,
      textEditable: !!node && canEditVideoTextContent(node),
      contentKind: hasWords ? ('text' as const) : ('other' as const),
      ...(node
        ? describeNode(surface, node, { kind, isText: hasWords, project: view.project() })
        : { region: isSelect && point ? regionAround(point) : undefined }),
      frame,
    }
    if (!isSelect || !node || !isMedia(node)) return send(kind, fields)
    const media = await selectedMedia(node)
    if (isCurrent()) send(kind, { ...fields, media })
  }

  function reportGeometry(node = selected) {
    if (node?.isConnected) report('geometry', node)
  }

  /** The box is final only once the page has settled. */
  let callOff = () => {}
  function followGeometry() {
    callOff()
    let frames = 2
    let request = 0
    const next = () => {
      reportGeometry()
      if (frames-- > 0) request = requestAnimationFrame(next)
    }
    callOff = () => cancelAnimationFrame(request)
    next()
  }
  let resizes: ResizeObserver | undefined
  function watchSize(node?: Element) {
    resizes?.disconnect()
    let isFirst = true // an observer always reports once, without any change
    resizes = new ResizeObserver(() => {
      if (!isFirst) followGeometry()
      isFirst = false
    })
    resizes.observe(region)
    if (node) resizes.observe(node)
  }
  watchSize()

  /** Shows the local designs anew, unless the user is just typing. */
  function replay() {
    if (editor) return
    designs.replayLocalDesigns()
    reportGeometry()
  }

  return {
    report,
    reportGeometry,
    followGeometry,
    replay,
    get node() {
      return selected
    },
    get inlineNode() {
      return editor?.node
    },

    clear() {
      cancelInline()
      designs.clearPreview()
      selected?.removeAttribute('data-video-text-selected')
      selected = undefined
      replay()
    },

    startInline(requestId: string) {
      cancelInline()
      const surface = view.currentSurface()
      const { frame } = player
      if (!surface || !selected) return
      const node = selected
      editor = beginVideoInlineText(surface, node, {
        onChange(text, history) {
          send('inline-text', { text, history, requestId, frame })
          reportGeometry(node)
        },
        onFinish() {
          editor = undefined
          send('inline-end', { requestId, frame })
        },
      })
      if (!editor) send('inline-unavailable', { requestId, frame })
    },

    stopInline() {
      cancelInline()
      replay()
    },

    stop() {
      cancelInline()
      resizes?.disconnect()
      callOff()
    },
  }
}
