/**
 * Finds, names and changes nodes of a scene's rendered picture. `root` is always the scene's surface, and nothing
 * above it is ever touched. The preview's pages are compiled with this file; it runs in them alone.
 *
 * React owns these nodes. So every change is undone before the surface is drawn again: React would otherwise miss the
 * children it put there, and an undo after its work would put back values of an earlier frame.
 */
import {
  isSvgTextTag,
  needsVideoBox,
  parseVideoSourceInstance,
  type VideoDesignPatch,
  type VideoDomTarget,
  type VideoSourceInstance,
} from '../shared/videoEdit'
import {
  localVideoMove,
  parseVideoMoveBasis,
  parseVideoTranslation,
  type VideoMoveBasis,
  type VideoTranslation,
} from '../shared/videoMoveGeometry'
import { videoTypographyCss } from '../shared/videoTypography'

const IGNORED = 'script, style, defs, clipPath, mask, filter, linearGradient, radialGradient, stop'
const MAX_TARGETS = 10_000
const MAX_DEPTH = 64

/** The signatures that nodes had before their present changes. The editor knows the nodes by these. */
const designIdentities = new WeakMap<Element, string>()

/** How to undo each live change, by node. */
const textMutations = new Map<Node, Set<() => void>>()

const sourceInstances = new WeakMap<Element, { raw: string; instance?: VideoSourceInstance }>()

// Text

/** Whether the node holds nothing but text and plain line breaks. */
export function canEditVideoTextContent(node: Node): boolean {
  return node.hasChildNodes() && [...node.childNodes].every(isPlainContent)
}

function isPlainContent(child: Node): boolean {
  if (child instanceof Text || child instanceof Comment) return true
  return (
    child instanceof HTMLBRElement &&
    !child.hasChildNodes() &&
    [...child.attributes].every(({ name }) => name.startsWith('data-video-'))
  )
}

/** The node's text with a line feed for each explicit break; while editing, exactly as it was typed. */
export function readVideoTextContent(node: Node, editing = false): string {
  const hasPlaceholder = [...node.childNodes].some(isPlaceholder)
  if (node instanceof HTMLElement && !hasPlaceholder && !(editing && canEditVideoTextContent(node)))
    // biome-ignore lint/performance/useDomNodeTextContent: as it is shown, without the white space of the source.
    return withLineFeeds(node.innerText)
  const text = withLineFeeds(rawText(node))
  if (editing || hasPlaceholder || !(node instanceof Element)) return text
  const { whiteSpace } = getComputedStyle(node)
  if (/^(pre|pre-wrap|break-spaces)$/.test(whiteSpace)) return text
  if (whiteSpace !== 'pre-line') return oneLine(text)
  return text
    .replace(/[\t\f ]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .trim()
}

function rawText(node: Node): string {
  if (node instanceof Text) return node.data
  if (node instanceof HTMLBRElement) return isPlaceholder(node) ? '' : '\n'
  return [...node.childNodes].map(rawText).join('')
}

const isPlaceholder = (node: Node) =>
  node instanceof HTMLBRElement && node.hasAttribute('data-video-inline-placeholder')

const withLineFeeds = (text: string) => text.replace(/\r\n?/g, '\n')
const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim()

export function replaceVideoTextContent(node: Element, text: string): ChildNode[] {
  const children: ChildNode[] =
    node instanceof SVGElement
      ? [new Text(text)]
      : withLineFeeds(text)
          .split('\n')
          .flatMap((line, at) =>
            at ? [document.createElement('br'), new Text(line)] : [new Text(line)],
          )
  node.replaceChildren(...children)
  return children
}

/** Keeps `restore` for `restoreVideoSurfaceText`, which undoes the change. Returns how to forget it. */
export function trackVideoTextMutation(node: Node, restore: () => void): () => void {
  const restores = textMutations.get(node) ?? new Set()
  textMutations.set(node, restores.add(restore))
  return () => {
    restores.delete(restore)
    if (restores.size === 0 && textMutations.get(node) === restores) textMutations.delete(node)
  }
}

/** Undoes every live change under the root, the latest of each node first. Returns whether there was any. */
export function restoreVideoSurfaceText(root: Node): boolean {
  const live = [...textMutations].filter(([node]) => root.contains(node))
  for (const [, restores] of live) for (const restore of [...restores].reverse()) restore()
  return live.length > 0
}

// Identity

/** How many nodes of one frame carry each identifier. */
export interface VideoIdentitySnapshot {
  root: Element
  elements: Map<string, number>
  sources: Map<string, number>
  instances: Map<string, number>
}

export function videoIdentitySnapshot(root: Element): VideoIdentitySnapshot {
  const snapshot = { root, elements: new Map(), sources: new Map(), instances: new Map() }
  const count = (counts: Map<string, number>, value: string | null) => {
    if (value) counts.set(value, (counts.get(value) ?? 0) + 1)
  }
  for (const node of root.querySelectorAll(
    '[data-video-element], [data-video-source], [data-video-instance]',
  )) {
    count(snapshot.elements, node.getAttribute('data-video-element'))
    count(snapshot.sources, node.getAttribute('data-video-source'))
    count(snapshot.instances, node.getAttribute('data-video-instance'))
  }
  return snapshot
}

const countsFor = (root: Element, snapshot?: VideoIdentitySnapshot) =>
  snapshot?.root === root ? snapshot : videoIdentitySnapshot(root)

/** The id of the project element that this node alone shows. */
export function videoWritableElementId(
  root: Element,
  node: Element,
  snapshot?: VideoIdentitySnapshot,
): string | undefined {
  const id = node.getAttribute('data-video-element')
  if (!id || !root.contains(node)) return
  return countsFor(root, snapshot).elements.get(id) === 1 ? id : undefined
}

/** The source id of a node that is drawn once, or can be told from its like by its instance. */
export function videoWritableSourceId(
  root: Element,
  node: Element,
  snapshot?: VideoIdentitySnapshot,
): string | undefined {
  const id = node.getAttribute('data-video-source')
  if (!id || !/^n[a-f0-9]{24}$/.test(id) || !root.contains(node)) return
  const counts = countsFor(root, snapshot)
  const isWritable = counts.sources.get(id) === 1 || videoSourceInstance(root, node, counts)
  return isWritable ? id : undefined
}

export function videoSourceInstance(
  root: Element,
  node: Element,
  snapshot?: VideoIdentitySnapshot,
): VideoSourceInstance | undefined {
  const raw = node.getAttribute('data-video-instance')
  if (!raw || raw.length > 8192 || !root.contains(node)) return
  let known = sourceInstances.get(node)
  if (known?.raw !== raw) {
    known = { raw, instance: parseInstance(raw) }
    sourceInstances.set(node, known)
  }
  const { instance } = known
  if (instance?.path.at(-1)?.sourceId !== node.getAttribute('data-video-source')) return
  return countsFor(root, snapshot).instances.get(raw) === 1 ? instance : undefined
}

function parseInstance(raw: string): VideoSourceInstance | undefined {
  try {
    return parseVideoSourceInstance(JSON.parse(raw))
  } catch {
    return undefined // a project may write such an attribute itself
  }
}

// Targets

export function videoNodeTarget(
  root: Element,
  node: Element,
  content = readVideoTextContent(node),
): VideoDomTarget | undefined {
  if (node === root || !root.contains(node) || node.closest(IGNORED)) return
  const path: number[] = []
  for (let step = node; step !== root; step = step.parentElement!) path.unshift(indexOf(step))
  if (path.length > MAX_DEPTH) return
  const tag = node.localName.toLowerCase()
  const name = node.getAttribute('aria-label') ?? node.getAttribute('alt')
  const text = oneLine(content)
  return {
    path,
    tag,
    signature: designIdentities.get(node) ?? signatureOf(node, name ?? '', text),
    label: ((name ?? text) || tag).slice(0, 200),
  }
}

function indexOf(node: Element): number {
  let index = 0
  for (let step = node.previousElementSibling; step; step = step.previousElementSibling) index++
  return index
}

/** A text by which a node is recognised. Numbers count as "#", so that a counter keeps its signature while it runs. */
function signatureOf(node: Element, name: string, text: string): string {
  const words = text.replace(/\d+(?:[.,]\d+)*/g, '#')
  const parts = [
    node.localName.toLowerCase(),
    node.id.slice(0, 80),
    name.slice(0, 80),
    words.slice(0, 240),
  ]
  return parts.join('|')
}

/** Returns the very node that the target was made of, or null: never one that merely looks like it. */
export function findVideoNode(root: Element, target: VideoDomTarget): Element | null {
  let node: Element | undefined = root
  for (const index of target.path) node = node?.children[index]
  const found = node && videoNodeTarget(root, node)
  return found?.tag === target.tag && found.signature === target.signature ? node! : null
}

/** What can be selected, in document order. */
export function videoTargets(root: Element): Element[] {
  const hidden = new Set<Element>()
  return [...root.querySelectorAll('*')].slice(0, MAX_TARGETS).filter(node => {
    const { display, visibility, opacity } = getComputedStyle(node)
    const isHidden = display === 'none' || visibility === 'hidden' || Number(opacity) === 0
    if (isHidden || hidden.has(node.parentElement!)) {
      hidden.add(node)
      return false
    }
    const { width, height } = node.getBoundingClientRect()
    return (width > 0 || height > 0) && !node.closest(IGNORED)
  })
}

/** The node that a pointer at this place means. */
export function hitVideoNode(root: Element, x: number, y: number): Element | null {
  const candidates = videoTargets(root).filter(node => !isVideoBackgroundNode(root, node))
  const known = new Set(candidates)
  const painted = document.elementsFromPoint(x, y)
  const top = painted.find(node => known.has(node))
  if (top && hasOwnText(top)) return top

  // Boxes also cover drawings that ignore the pointer.
  const isHit = (node: Element) => {
    const { left, right, top, bottom } = node.getBoundingClientRect()
    const isInside = x >= left - 1 && x <= right + 1 && y >= top - 1 && y <= bottom + 1
    return isInside && (!hasOwnText(node) || painted.includes(node))
  }
  const ranked = candidates.filter(isHit).map(node => {
    const { width, height } = node.getBoundingClientRect()
    return { node, depth: depthOf(root, node), area: width * height }
  })
  ranked.sort((a, b) => b.depth - a.depth || a.area - b.area)
  return ranked[0]?.node ?? null
}

function depthOf(root: Element, node: Element): number {
  let depth = 0
  for (let step = node; step !== root; step = step.parentElement!) depth++
  return depth
}

const hasOwnText = (node: Element) =>
  [...node.childNodes].some(child => child instanceof Text && child.data.trim() !== '')

/** Whether this is canvas rather than an object on it: nothing, the surface, or a layer that fills it. */
export function isVideoBackgroundNode(root: Element, node: Element | null): boolean {
  if (!node || node === root) return true
  if (!/^(div|span|section|main)$/.test(node.localName)) return false
  if (node.hasAttribute('data-video-element') || hasOwnText(node)) return false
  const box = node.getBoundingClientRect()
  const all = root.getBoundingClientRect()
  return (
    box.left <= all.left + 1 &&
    box.top <= all.top + 1 &&
    box.right >= all.right - 1 &&
    box.bottom >= all.bottom - 1
  )
}

// Moves

/**
 * Leads from the canvas into the space of the node's own translate, which lies outside its own rotation, scale and
 * transform: only those of its ancestors count.
 */
export function videoSourceMoveBasis(root: Element, node: Element): VideoMoveBasis | undefined {
  if (!(node instanceof HTMLElement) || node === root || !root.contains(node)) return
  let matrix = new DOMMatrix()
  for (const ancestor of ancestorsOf(root, node)) {
    const own = ownMatrix(getComputedStyle(ancestor))
    if (!own?.is2D) return
    matrix = own.multiply(matrix)
  }
  const { a, b, c, d } = matrix.inverse()
  return parseVideoMoveBasis([a, b, c, d])
}

/** From the parent up to the root, without it. */
function ancestorsOf(root: Element, node: Element): Element[] {
  const ancestors: Element[] = []
  for (let step = node.parentElement!; step !== root; step = step.parentElement!)
    ancestors.push(step)
  return ancestors
}

const DEGREES_IN: Record<string, number> = { deg: 1, rad: 180 / Math.PI, turn: 360 }

function ownMatrix(style: CSSStyleDeclaration): DOMMatrix | undefined {
  if (style.perspective !== 'none') return
  const matrix = new DOMMatrix()
  if (style.rotate !== 'none') {
    const [, angle, unit] = /^(?:z )?(-?[\d.e+-]+)(deg|rad|turn)$/.exec(style.rotate) ?? []
    if (!unit) return
    matrix.rotateSelf(Number(angle) * DEGREES_IN[unit]!)
  }
  if (style.scale !== 'none') {
    const [x, y = x, ...more] = style.scale.split(' ').map(Number)
    if (!Number.isFinite(x) || !Number.isFinite(y) || more.length) return
    matrix.scaleSelf(x, y)
  }
  return matrix.multiply(new DOMMatrix(style.transform))
}

export function videoRenderedTranslation(node: Element): VideoTranslation | undefined {
  const { translate } = getComputedStyle(node)
  if (!translate || translate === 'none') return { x: 0, y: 0 }
  const parts = translate.split(/\s+/)
  if (parts.length > 2 || !parts.every(part => /^-?\d+(\.\d+)?(e-?\d+)?px$/.test(part))) return
  const [x, y = 0] = parts.map(Number.parseFloat)
  return parseVideoTranslation({ x, y })
}

/** Shows a move, in pixels of the scene, just as the project will have it once it is saved. */
export function shiftVideoSourceNode(root: Element, node: Element, dx: number, dy: number) {
  const basis = videoSourceMoveBasis(root, node)
  if (!basis) throw new Error('此变换无法直接移动，请使用批注')
  const from = videoRenderedTranslation(node)
  if (!from) throw new Error('此位移动画请使用批注修改')
  const move = localVideoMove(basis, dx, dy)
  return changeNode(node as HTMLElement, {
    ...boxOf(node),
    translate: `${from.x + move.dx}px ${from.y + move.dy}px`,
  })
}

/** Moves a node by pixels of the composition, as the design overrides of the older form ask. */
export function shiftVideoNode(
  root: Element,
  node: Element,
  dx: number,
  dy: number,
  width: number,
  height: number,
): () => void {
  if (!isStyled(node)) return () => {}
  const box = root.getBoundingClientRect()
  const scale = { x: box.width / width, y: box.height / height }
  const matrix = screenMatrix(root, node, scale)?.inverse()
  if (!matrix) return () => {}
  const x = matrix.a * dx * scale.x + matrix.c * dy * scale.y
  const y = matrix.b * dx * scale.x + matrix.d * dy * scale.y
  if (!Number.isFinite(x) || !Number.isFinite(y)) return () => {}
  const { transform } = getComputedStyle(node)
  const base = transform === 'none' ? '' : `${transform} `
  return changeNode(node, { transform: `${base}translate(${x}px,${y}px)` })
}

function screenMatrix(root: Element, node: Element, scale: { x: number; y: number }) {
  if (node instanceof SVGGraphicsElement) {
    const matrix = node.getScreenCTM()
    return matrix && new DOMMatrix([matrix.a, matrix.b, matrix.c, matrix.d, 0, 0])
  }
  return [node, ...ancestorsOf(root, node)]
    .reduce(
      (matrix, step) => new DOMMatrix(getComputedStyle(step).transform).multiply(matrix),
      new DOMMatrix(),
    )
    .preMultiplySelf(new DOMMatrix().scale(scale.x, scale.y))
}

// Designs

/**
 * Shows a change of text and style on a live node and returns how to undo it. With `keepNewer`, the undo leaves alone
 * what something else has written since.
 */
export function designVideoNode(
  root: Element,
  node: Element,
  patch: VideoDesignPatch,
  keepNewer = false,
): () => void {
  if (!isStyled(node)) throw new Error('此内容不支持直接设计，请使用批注')
  const { text, fontSize, color, opacity } = patch
  if (text !== undefined && !canEditVideoTextContent(node))
    throw new Error('组合文字请通过批注修改')
  const declarations = videoTypographyCss(patch)
  if (fontSize !== undefined) declarations['font-size'] = `${fontSize}px`
  if (color !== undefined) {
    declarations.color = color
    if (isSvgTextTag(node.localName)) declarations.fill = color
    else declarations['-webkit-text-fill-color'] = 'currentcolor' // a gradient title has a transparent one
  }
  if (opacity !== undefined) declarations.opacity = String(opacity)
  if (needsVideoBox(patch)) Object.assign(declarations, boxOf(node))

  const unfreeze = freezeIdentities(root, node)
  const undoText = text === undefined ? undefined : changeText(node, text, keepNewer)
  return changeNode(node, declarations, keepNewer, () => {
    undoText?.()
    unfreeze()
  })
}

/** Inline elements ignore a move or a width. The project makes them inline blocks when it gets such a change. */
function boxOf(node: Element): Record<string, string> {
  const isInline = node instanceof HTMLElement && getComputedStyle(node).display === 'inline'
  return isInline ? { display: 'inline-block' } : {}
}

type StyledElement = HTMLElement | SVGElement

const isStyled = (node: Element): node is StyledElement =>
  node instanceof HTMLElement || node instanceof SVGElement

/** Keeps the signatures of a node and those around it during a change, so that the editor's targets still find them. */
function freezeIdentities(root: Element, node: Element): () => void {
  const frozen = [node, ...ancestorsOf(root, node)].flatMap(step => {
    const target = designIdentities.has(step) ? undefined : videoNodeTarget(root, step)
    return target ? [[step, target.signature] as const] : []
  })
  for (const [step, signature] of frozen) designIdentities.set(step, signature)
  return () => {
    for (const [step] of frozen) designIdentities.delete(step)
  }
}

function changeText(node: Element, text: string, keepNewer: boolean): () => void {
  const former = [...node.childNodes]
  const texts = (children: ChildNode[]) => children.map(child => child.nodeValue)
  const own = replaceVideoTextContent(node, text)
  const written = texts(own)
  return () => {
    const now = [...node.childNodes]
    const isOwn =
      now.length === own.length &&
      now.every((child, at) => child === own[at] && child.nodeValue === written[at])
    if (isOwn || !keepNewer) node.replaceChildren(...former)
  }
}

/** Sets declarations as `!important`. The undo works once, at the latest before the surface is drawn again. */
function changeNode(
  node: StyledElement,
  declarations: Record<string, string>,
  keepNewer = false,
  andThen?: () => void,
): () => void {
  const { style } = node
  const read = (name: string) => ({
    value: style.getPropertyValue(name),
    priority: style.getPropertyPriority(name),
  })
  const names = Object.keys(declarations)
  const former = names.map(read)
  for (const name of names) style.setProperty(name, declarations[name]!, 'important')
  const written = names.map(name => read(name).value)

  let isLive = true
  const forget = trackVideoTextMutation(node, undo)
  function undo() {
    if (!isLive) return
    isLive = false
    forget()
    names.forEach((name, at) => {
      const now = read(name)
      if (keepNewer && (now.value !== written[at] || now.priority !== 'important')) return
      const { value, priority } = former[at]!
      if (value) style.setProperty(name, value, priority)
      else style.removeProperty(name)
    })
    andThen?.()
  }
  return undo
}
