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
}

export interface ReadContext extends ColorContext {
  part: Part
  layout?: XmlNode
  master?: XmlNode
  defaultTextStyle?: XmlNode
  tableStyles?: XmlNode
  background?: Fill
  slideNumber?: number
  isLocked?: boolean
}

export const shapeNodesOf = (root: XmlNode | undefined) =>
  child(root, 'p:cSld', 'p:spTree')?.children ?? []

/** `p:nvSpPr`, `p:nvPicPr` and so on. */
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
  const kin = placeholdersOf(layout, family)
  const onLayout =
    kin.find(one => placeholderOf(one)?.index === own.index) ??
    kin.find(one => placeholderOf(one)?.type === own.type) ??
    kin[0]
  return [shape, onLayout, placeholdersOf(master, family)[0]].filter(one => !!one)
}

/** The master's text style for this kind of placeholder. */
export function masterStyleOf(shape: XmlNode, { master }: ReadContext): XmlNode | undefined {
  const own = placeholderOf(shape)
  if (!own) return undefined
  const style = FOOTERS.includes(own.type) ? 'other' : familyOf(own.type)
  return child(master, 'p:txStyles', `p:${style}Style`)
}

function placeholdersOf(root: XmlNode | undefined, family: string): XmlNode[] {
  return shapeNodesOf(root).filter(one => {
    const placeholder = placeholderOf(one)
    return placeholder && familyOf(placeholder.type) === family
  })
}

/** A master has one title, one body, which stands for every kind of content, and the footers. */
function familyOf(type: string): string {
  if (TITLES.includes(type)) return 'title'
  return FOOTERS.includes(type) ? type : 'body'
}
