/** The node that the user has picked, the editor's reports of it, and typing into it. */
import { canEditVideoTextContent } from 'video-nodes'
import type { Designs } from './designs'
import { send } from './host'
import { isMedia, selectedMedia } from './media'
import type { Readiness } from './readiness'
import { describeNode, fontsOf, isText, type ReportKind } from './report'
import { createTyping } from './typing'
import { type Point, regionAround, type View } from './view'

export interface ReportOptions {
  requestId?: string
  point?: Point
  /** The user wants to type into the node. */
  inline?: boolean
}

export type Selection = ReturnType<typeof createSelection>

/**
 * Picking is synchronous, while the report of it waits for fonts, media and earlier typing. So
 * `selected` may have moved on before a report is ready, and each report of a pick is checked
 * against it again. The size watch starts on creation and runs until `stop`.
 */
export function createSelection(view: View, readiness: Readiness, designs: Designs) {
  const { region, player } = view
  let selected: Element | undefined
  const typing = createTyping(view, designs, { onChange: reportGeometry, onFinish: replay })

  function choose(node: Element | undefined) {
    region.removeAttribute('data-video-annotation-cursor')
    typing.cancel()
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
    // Done before the first await, so that a later pick replaces `selected` at once and the
    // earlier report can notice it.
    if (isSelect) choose(node ?? undefined)
    const surface = view.currentSurface()
    if (!surface) return
    const { frame } = player
    const hasWords = !!node && isText(node, selected)
    const fields = {
      requestId,
      point,
      inline,
      textEditable: !!node && canEditVideoTextContent(node),
      contentKind: hasWords ? ('text' as const) : ('other' as const),
      ...(node
        ? describeNode(surface, node, { kind, isText: hasWords, project: view.project(), designs })
        : { region: isSelect && point ? regionAround(point) : undefined }),
      frame,
    }
    // Hover, geometry and the like go out in the same turn; only a pick waits for what follows.
    if (!isSelect) return send(kind, fields)

    // Asked before the new edit starts. Once the user types into that one, it counts as untold
    // too, and the editor can accept it only after this report has given it the id: the two would
    // wait for each other.
    const told = typing.told()
    const inlineId = inline && hasWords && !requestId ? typing.start(node) : undefined
    // If this fails, the report still tells which fonts there are.
    if (hasWords) await document.fonts.load('16px OrvoVideoSans').catch(() => {})
    await told
    const media = node && isMedia(node) ? await selectedMedia(node) : undefined
    // Pick A, then B while A still waits: `selected` is B, so A's report is dropped. An edit begun
    // here counts regardless of that. `selected` holds undefined where `node` is null, hence the
    // conversion.
    const isMeant = inlineId !== undefined || selected === (node ?? undefined)
    if (isMeant && player.frame === frame && (!node || node.isConnected))
      send(kind, { ...fields, ...(hasWords && fontsOf(node)), media, inlineId })
    else if (inlineId) typing.forget(inlineId)
  }

  function reportGeometry(node = selected) {
    if (node?.isConnected) report('geometry', node)
  }

  /** The box is final only once the page has settled. */
  let callOff = () => {}
  function followGeometry() {
    callOff()
    // Gives three reports: one at once, with 2 left, and one in each of the next two animation
    // frames, until the count is 0.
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
    if (typing.node) return
    designs.replayLocalDesigns(typing.untold())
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
      return typing.node
    },
    told: typing.told,

    clear() {
      typing.cancel()
      designs.clearPreview()
      selected?.removeAttribute('data-video-text-selected')
      selected = undefined
      // Comes last: `replay` does nothing while a field is open, and with `selected` unset it
      // reports no geometry.
      replay()
    },

    acceptInline: typing.accept,

    startInline(requestId: string, node: Element) {
      const { frame } = player
      if (!typing.startFor(requestId, node)) send('inline-unavailable', { requestId, frame })
    },

    stopInline(requestId?: string) {
      typing.forget(requestId)
      replay()
    },

    stop() {
      typing.forget()
      resizes?.disconnect()
      // Disconnecting the observer doesn't take back an animation frame that was already
      // requested.
      callOff()
    },
  }
}
