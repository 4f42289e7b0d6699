/** Describes a node for the editor: what it is, how it looks, and what a change of it would be written to. */
import {
  canEditVideoTextContent,
  readVideoTextContent,
  videoIdentitySnapshot,
  videoNodeTarget,
  videoRenderedTranslation,
  videoSourceInstance,
  videoSourceMoveBasis,
  videoTargets,
  videoWritableElementId,
  videoWritableSourceId,
} from 'video-nodes'
import {
  isSameVideoText,
  isSvgTextTag,
  VIDEO_SELECTION_STYLES,
  type VideoProject,
} from '../../shared/videoEdit'
import { VIDEO_FONT_OPTIONS } from '../../shared/videoTypography'
import type { Designs } from './designs'
import { videoAutoLineHeightPx, videoFontAvailable } from './fonts'
import { boxOf, visibleRegion } from './view'

const TRIAL_COLOR = 'rgb(1, 2, 3)'

export type ReportKind = 'select' | 'hover' | 'geometry'

export const isSvgText = (node: Element) =>
  node instanceof SVGElement && isSvgTextTag(node.localName)

/** Whether words stand directly in the node, not only in nodes inside it. */
export function hasText(node: Element): boolean {
  for (let child = node.firstChild; child; child = child.nextSibling)
    if (child instanceof Text ? child.data.trim() !== '' : child instanceof HTMLBRElement)
      return true
  return false
}

/** A selected text stays one when all of it is deleted. */
export const isText = (node: Element, selected: Element | undefined) =>
  hasText(node) || isSvgText(node) || (node === selected && canEditVideoTextContent(node))

export const nameOf = (node: Element) =>
  node.getAttribute('data-video-name') ??
  node.getAttribute('aria-label') ??
  node.getAttribute('alt') ??
  undefined

export const sourceOf = (node: Element) =>
  node.closest('[data-video-source]')?.getAttribute('data-video-source') || undefined

/** The texts of the picture that have any of these words in the project. */
export const textsWith = (surface: Element, words: unknown[], { writtenText }: Designs) =>
  videoTargets(surface).filter(node => {
    const written = hasText(node) || isSvgText(node) ? writtenText(node) : ''
    return written && words.some(text => isSameVideoText(String(text), written))
  })

export function describeNode(
  surface: Element,
  node: Element,
  options: { kind: ReportKind; isText: boolean; project: VideoProject; designs: Designs },
) {
  const { kind, isText, project, designs } = options
  const style = getComputedStyle(node)
  const box = node.getBoundingClientRect()
  const wholeRegion = boxOf(surface, node)
  const counts = videoIdentitySnapshot(surface)
  const elementId = videoWritableElementId(surface, node, counts)
  const isElement = project.scenes.some(({ elements }) =>
    elements.some(({ id }) => id === elementId),
  )
  return {
    instance: videoSourceInstance(surface, node, counts),
    writeSourceId: videoWritableSourceId(surface, node, counts),
    renderedTranslate: videoRenderedTranslation(node),
    moveBasis: videoSourceMoveBasis(surface, node),
    localDurationFrames: numberOf(node, 'data-video-local-duration'),
    localFrame: numberOf(node, 'data-video-local-frame'),
    sourceId: sourceOf(node),
    isOnlyText:
      kind === 'select' &&
      isText &&
      textsWith(surface, [designs.writtenText(node)], designs).length === 1,
    hasOtherFill: kind === 'select' && isText && hasOtherFill(node),
    autoLineHeightPx: isText && kind !== 'hover' ? videoAutoLineHeightPx(node, style) : undefined,
    selection: {
      text: (readVideoTextContent(node) || (node.getAttribute('alt') ?? '')).slice(0, 2000),
      tag: node.localName.toLowerCase(),
      name: nameOf(node)?.slice(0, 200),
      styles: stylesOf(node, style),
    },
    elementId: isElement ? elementId : undefined,
    target: videoNodeTarget(surface, node),
    region: visibleRegion(wholeRegion),
    wholeRegion,
    info: {
      tag: node.tagName.toLowerCase(),
      width: Math.round(box.width),
      height: Math.round(box.height),
      color: style.color,
      font: `${style.fontSize} ${style.fontFamily}`,
    },
  }
}

/**
 * Whether a gradient or another fill is seen in place of the text's colour. That fill may be the same colour at present, so
 * only a trial tells. An SVG text is filled with what is reported as its colour.
 */
function hasOtherFill(node: Element): boolean {
  if (!(node instanceof HTMLElement)) return false
  const { style } = node
  const value = style.getPropertyValue('color')
  const priority = style.getPropertyPriority('color')
  style.setProperty('color', TRIAL_COLOR)
  const { webkitTextFillColor } = getComputedStyle(node)
  style.setProperty('color', value, priority)
  return webkitTextFillColor !== TRIAL_COLOR
}

function numberOf(node: Element, attribute: string): number | undefined {
  const value = node.getAttribute(attribute)
  return value === null ? undefined : Number(value)
}

/** Which fonts there are, as far as they have been loaded. */
export function fontsOf(node: Element) {
  const family = getComputedStyle(node).fontFamily
  return {
    unavailableFont: videoFontAvailable(family) ? undefined : family,
    fontAvailability: Object.fromEntries(
      VIDEO_FONT_OPTIONS.map(([, option]) => [option, videoFontAvailable(option)]),
    ),
  }
}

/** Where a text stands that has no side of its own depends on its direction. */
function sideOf({ textAlign, direction }: CSSStyleDeclaration): string {
  const isFromRight = direction === 'rtl'
  if (textAlign === 'end') return isFromRight ? 'left' : 'right'
  return textAlign === 'start' && isFromRight ? 'right' : textAlign
}

function stylesOf(node: Element, style: CSSStyleDeclaration) {
  const values = VIDEO_SELECTION_STYLES.map(key => {
    if (key === 'textAlign') return [key, sideOf(style)]
    const value = key === 'color' && isSvgText(node) ? style.fill : style[key as 'color']
    return [key, String(value).slice(0, 300)]
  })
  return Object.fromEntries(values)
}
