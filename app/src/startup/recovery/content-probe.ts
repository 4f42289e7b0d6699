/** Looks into every frame of a window's page and tells whether a user would see anything there. */
import type { WebContents } from 'electron'
import { allFrames, runInFrame } from '../../lib/frames'

/** Most frames that are looked into. */
export const FRAME_CAP = 20
/** How long the frames have to answer. All of them are asked at once. */
export const DOM_PROBE_TIMEOUT_MS = 1500

export interface FrameContent {
  /** The length of the text that the body shows. */
  text: number
  /** A picture, a control or a text inside a shadow tree is visible. */
  visual: boolean
  complete: boolean
}

export interface StartupDomSummary {
  frames: number
  probed: number
  complete: boolean
  topText: number
  contentFrames: number
}

/** Null when the page is gone or did not answer in time. */
export async function collectStartupDom(page: WebContents): Promise<StartupDomSummary | null> {
  const frames = allFrames(page)
  if (frames.length === 0) return null
  let isLate = false
  const deadline = setTimeout(() => {
    isLate = true
  }, DOM_PROBE_TIMEOUT_MS)
  const code = `(${inspectDocumentContent})()`
  const results = await Promise.all(
    frames
      .slice(0, FRAME_CAP)
      .map(frame => runInFrame<FrameContent>(frame, code, { deadlineMs: DOM_PROBE_TIMEOUT_MS })),
  )
  clearTimeout(deadline)
  if (isLate) return null
  const answers = results.filter(result => result !== undefined)
  return {
    frames: frames.length,
    probed: answers.length,
    complete: answers.length === frames.length && answers.every(({ complete }) => complete),
    topText: results[0]?.text ?? 0,
    contentFrames: answers.filter(({ text, visual }) => text > 0 || visual).length,
  }
}

/** A page that was not looked at completely is undecided, never blank. */
export function isDomBlank(summary: StartupDomSummary | null | undefined): boolean {
  return Boolean(summary?.complete && !summary.topText && !summary.contentFrames)
}

/** Runs inside a page, which it reaches as text: it uses nothing from outside itself. */
function inspectDocumentContent(): FrameContent {
  const MOST_NODES = 5000
  const ELEMENT_NODE = 1
  const ELEMENTS = 1
  const ELEMENTS_AND_TEXTS = 5
  const VISUALS =
    'img, svg, canvas, video, input, textarea, select, button, [role=button], [role=progressbar]'
  const SILENT = 'style, script, noscript, template'

  const { body } = document
  const isLoaded = document.readyState !== 'loading'
  if (!body) return { text: 0, visual: false, complete: isLoaded }

  const range = document.createRange()
  const hasArea = ({ width, height }: PageBox) => width > 0 && height > 0
  const hasRenderedContent = (node: PageNode) => {
    range.selectNodeContents(node)
    return [...range.getClientRects()].some(hasArea)
  }
  const isShown = (element: PageElement) => {
    const { display, visibility, opacity } = getComputedStyle(element)
    return display !== 'none' && visibility === 'visible' && Number(opacity) > 0
  }
  const isVisual = (element: PageElement) =>
    element.matches(VISUALS) &&
    isShown(element) &&
    hasArea(element.getBoundingClientRect()) &&
    (element.localName !== 'img' || (element.complete && element.naturalWidth > 0))

  // In a hidden frame `innerText` would be the source of the scripts.
  // biome-ignore lint/performance/useDomNodeTextContent: only the text that is shown counts
  const text = hasRenderedContent(body) ? body.innerText.trim().length : 0
  const roots: PageNode[] = body.shadowRoot ? [body, body.shadowRoot] : [body]
  let visited = 0
  for (const root of roots) {
    const walker = document.createTreeWalker(root, root === body ? ELEMENTS : ELEMENTS_AND_TEXTS)
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      if (++visited > MOST_NODES) return { text, visual: false, complete: false }
      if (node.nodeType === ELEMENT_NODE) {
        const element = node as PageElement
        if (isVisual(element)) return { text, visual: true, complete: isLoaded }
        if (element.shadowRoot) roots.push(element.shadowRoot)
      } else if (node.data.trim()) {
        // The body's own text does not include that of shadow trees.
        const parent = node.parentElement ?? root.host
        if (!parent.matches(SILENT) && isShown(parent) && hasRenderedContent(node))
          return { text, visual: true, complete: isLoaded }
      }
    }
  }
  return { text, visual: false, complete: isLoaded }
}

/** What the inspection uses of a page's own world, for which the main process has no types. */
interface PageBox {
  width: number
  height: number
}

interface PageNode {
  nodeType: number
  /** Of a text. */
  data: string
  /** Of a shadow tree. */
  host: PageElement
  parentElement: PageElement | null
}

interface PageElement extends PageNode {
  localName: string
  innerText: string
  shadowRoot: PageNode | null
  /** Of a picture. */
  complete: boolean
  naturalWidth: number
  matches(selector: string): boolean
  getBoundingClientRect(): PageBox
}

declare const document: {
  readyState: string
  body: PageElement | null
  createRange(): { selectNodeContents(node: PageNode): void; getClientRects(): Iterable<PageBox> }
  createTreeWalker(root: PageNode, shown: number): { nextNode(): PageNode | null }
}

declare function getComputedStyle(element: PageElement): {
  display: string
  visibility: string
  opacity: string
}
