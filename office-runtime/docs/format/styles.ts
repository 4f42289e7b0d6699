/** A file's styles, and the usual headings where it lacks them: Word stores a style only once it has been used. */
import { child, childrenNamed, parseXml, type XmlNode } from '../../package/xml'
import { element } from '../../package/xml-edit'
import { isOn, val } from './values'

/** Sizes in half points. */
const HEADING_SIZES = [36, 32, 28]

export interface Style {
  id: string
  /** Built-in styles have their English name, whatever the language of the file. */
  name: string
  type: string
  node: XmlNode
  /** Not in the file yet. */
  isNew: boolean
}

export type Styles = ReturnType<typeof readStyles>

export function readStyles(root: XmlNode | undefined) {
  const all = new Map<string, Style>()
  const defaults = new Map<string, Style>()
  const chains = new Map<Style, XmlNode[]>()
  for (const node of childrenNamed(root, 'w:style')) add(node, false)
  HEADING_SIZES.forEach(addHeading)

  return {
    all,
    find,
    named,
    defaultRun: child(root, 'w:docDefaults', 'w:rPrDefault', 'w:rPr'),
    defaultParagraph: child(root, 'w:docDefaults', 'w:pPrDefault', 'w:pPr'),

    /** The style and those it is based on, the most basic first. */
    chain(type: string, id: string | null | undefined): XmlNode[] {
      const style = find(type, id)
      if (style && !chains.has(style)) chains.set(style, follow(style))
      return style ? chains.get(style)! : []
    },
  }

  /** The type's default stands in for an unknown style. */
  function find(type: string, id: string | null | undefined): Style | undefined {
    const style = all.get(id ?? '')
    return style?.type === type ? style : defaults.get(type)
  }

  function named(name: string): Style | undefined {
    return [...all.values()].find(style => style.name.toLowerCase() === name)
  }

  function follow(style: Style): XmlNode[] {
    const chain = new Set<XmlNode>()
    let node: XmlNode | undefined = style.node
    for (; node && !chain.has(node); node = all.get(val(node, 'w:basedOn') ?? '')?.node) {
      chain.add(node)
    }
    return [...chain].reverse()
  }

  function add(node: XmlNode, isNew: boolean) {
    const { 'w:styleId': id, 'w:type': type = 'paragraph' } = node.attributes
    if (!id) return
    const style = { id, name: val(node, 'w:name') ?? id, type, node, isNew }
    all.set(id, style)
    if (isOn(node.attributes['w:default'])) defaults.set(type, style)
  }

  function addHeading(size: number, index: number) {
    const [id, name] = [`Heading${index + 1}`, `heading ${index + 1}`]
    if (all.has(id) || named(name)) return
    const normal = defaults.get('paragraph')?.id
    const link = (kind: string) => (normal ? element(kind, { 'w:val': normal }) : '')
    const xml = [
      `<w:name w:val="${name}"/>${link('w:basedOn')}${link('w:next')}<w:uiPriority w:val="9"/><w:qFormat/>`,
      `<w:pPr><w:keepNext/><w:keepLines/><w:spacing w:before="240" w:after="120"/><w:outlineLvl w:val="${index}"/></w:pPr>`,
      `<w:rPr><w:b/><w:bCs/><w:sz w:val="${size}"/><w:szCs w:val="${size}"/></w:rPr>`,
    ]
    add(
      parseXml(element('w:style', { 'w:type': 'paragraph', 'w:styleId': id }, xml.join(''))),
      true,
    )
  }
}
