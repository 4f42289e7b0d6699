/** What the shapes of one part are read with, and how a placeholder finds those it inherits from. */
import type { ChartData } from '../../package/chart'
import type { ColorContext } from '../../package/theme'
import { child, type XmlNode } from '../../package/xml'
import type { Fill } from '../model'

const TITLES = ['title', 'ctrTitle']
const FOOTERS = ['dt', 'ftr', 'hdr', 'sldNum']

/** A slide, a layout or a master. */
export interface Part {
  name: string
  root: XmlNode
  /** By relationship id: the names of its pictures, and those of its charts that can be drawn. */
  pictures: Map<string, string>
  charts: Map<string, ChartData>
  /** By relationship id: where its links lead. Those of pasted links are added, and written by a save. */
  addresses: Map<string, string>
}

export interface ReadContext extends ColorContext {
  part: Part
  layout?: Placeholders
  master?: Placeholders
  /** The master's `p:txStyles` element. */
  textStyles?: XmlNode
  defaultTextStyle?: XmlNode
  /** By id. */
  tableStyles?: Map<string | undefined, XmlNode>
  background?: Fill
  slideNumber?: number
  isLocked?: boolean
}

/** The first placeholder of a layout or a master for each index, type and family. */
export interface Placeholders {
  byIndex: Map<string, XmlNode>
  byType: Map<string, XmlNode>
  byFamily: Map<string, XmlNode>
}

export const shapeNodesOf = (root: XmlNode | undefined) =>
  child(root, 'p:cSld', 'p:spTree')?.children ?? []

/** The element with the shape's name and id: `p:nvSpPr`, `p:nvPicPr` and so on. */
export const identityOf = (shape: XmlNode) => shape.children.find(one => child(one, 'p:cNvPr'))

export function placeholderOf(shape: XmlNode): { type: string; index?: string } | undefined {
  const found = child(identityOf(shape), 'p:nvPr', 'p:ph')?.attributes
  return found && { type: found.type ?? 'body', index: found.idx }
}

/** The shape, then its placeholder on the layout, then that one's on the master. */
export function lineageOf(shape: XmlNode, { layout, master }: ReadContext): XmlNode[] {
  const own = placeholderOf(shape)
  if (!own) return [shape]
  const family = familyOf(own.type)
  const onLayout =
    layout?.byIndex.get(`${family} ${own.index}`) ??
    layout?.byType.get(own.type) ??
    layout?.byFamily.get(family)
  return [shape, onLayout, master?.byFamily.get(family)].filter(one => !!one)
}

export function findPlaceholders(root: XmlNode): Placeholders {
  const found: Placeholders = { byIndex: new Map(), byType: new Map(), byFamily: new Map() }
  // The first one of each counts, so it is set last.
  for (const shape of shapeNodesOf(root).toReversed()) {
    const placeholder = placeholderOf(shape)
    if (!placeholder) continue
    const family = familyOf(placeholder.type)
    found.byIndex.set(`${family} ${placeholder.index}`, shape)
    found.byType.set(placeholder.type, shape)
    found.byFamily.set(family, shape)
  }
  return found
}

/** The master's text style for this kind of placeholder. */
export function masterStyleOf(shape: XmlNode, { textStyles }: ReadContext): XmlNode | undefined {
  const own = placeholderOf(shape)
  if (!own) return undefined
  const style = FOOTERS.includes(own.type) ? 'other' : familyOf(own.type)
  return child(textStyles, `p:${style}Style`)
}

/** A master has one title, one body, which stands for every kind of content, and the footers. */
function familyOf(type: string): string {
  if (TITLES.includes(type)) return 'title'
  return FOOTERS.includes(type) ? type : 'body'
}
