/** Collects a story while its XML is walked, and handles what every level has: markers, wrappers, objects. */
import type { JSONContent } from '@tiptap/core'
import { child, outerXml, parseXml, type XmlNode } from '../../package/xml'
import { contentRange } from '../../package/xml-edit'
import { order } from '../format/properties'
import { textIn, val } from '../format/values'
import type { KeptObject, Level, Marker, Story, Wrapper } from '../model'

const RANGE_END = /^w:(bookmark|perm|\w+Range)(Start|End)$/
const WRAPPERS = new Set(order('sdt customXml'))
const INLINE_WRAPPERS = new Set(order('hyperlink ins moveTo smartTag dir bdo'))
const LOCKING = /:(checkbox|dropDownList|picture|equation|citation)$/
const BINDING = /:dataBinding$/
/** Beside the words of a date, the day that they stand for. */
const FULL_DATE = /\s[\w.-]+:fullDate=("[^"]*"|'[^']*')/
/** Elements that must not be copied, since they have an id or a part of their own. */
const UNIQUE =
  /<(\w+:)?(\w+Start|commentReference|txbxContent|chart|object|pict|relIds|altChunk|contentPart|subDoc)[\s/>]/

export type Reader = ReturnType<typeof createReader>

const isRangeEnd = (node: XmlNode) => RANGE_END.test(node.name)

const emptyStory = (): Story => ({
  content: [],
  markers: [],
  positions: [],
  paragraphs: [],
  paragraphProperties: [],
  runProperties: [],
  markProperties: [],
  wrappers: [],
  objects: [],
  tables: [],
  rows: [],
  cells: [],
  namespaces: {},
})

export function createReader(story = emptyStory()) {
  const interned = new Map<string, number>()

  const reader = {
    story,
    /** The position in the editor's document that the reader has reached. */
    position: 0,
    /** All texts so far, as the editor's document has them. */
    texts: [] as string[],
    addMarker,
    noteNamespaces,

    /** Returns the node's index in the list, which holds equal nodes only once. `xml` takes the place of the node's own. */
    intern(list: XmlNode[], node: XmlNode | undefined, xml?: string): number | null {
      if (!node) return null
      const key = xml ?? outerXml(node)
      if (!interned.has(key))
        interned.set(key, list.push(xml ? parseXml(xml, node.scope) : node) - 1)
      return interned.get(key)!
    },

    addText(text: string) {
      reader.position += text.length
      reader.texts.push(text)
    },

    addObject(object: Omit<KeptObject, 'isUnique' | 'isPinned'>, nodes = [object.node]): number {
      const isPinned = hasLooseEnd(nodes)
      reader.position++
      const isUnique = isPinned || UNIQUE.test(object.xml)
      return story.objects.push({ ...object, isUnique, isPinned }) - 1
    },

    /** A node of the document around what `read` gives. */
    enclose(type: string, attrs: object, read: () => JSONContent[]): JSONContent {
      reader.position++
      const content = read()
      reader.position++
      return { type, attrs, content }
    },

    /** Takes a range's end or a wrapper, whose children go to `read`. False for anything else. */
    readCommon(
      node: XmlNode,
      level: Level,
      parent: number | null,
      read: (children: XmlNode[], wrapper: number) => void,
    ): boolean {
      // Word's notes of where it saw spelling mistakes are out of date in a changed paragraph.
      if (node.name === 'w:proofErr') return true
      if (isRangeEnd(node)) {
        addMarker(node, 'anywhere', parent, node.name.endsWith('Start') ? 1 : -1)
        return true
      }
      if (!WRAPPERS.has(node.name) && !(level === 'inline' && INLINE_WRAPPERS.has(node.name))) {
        return false
      }
      const holder = node.name === 'w:sdt' ? child(node, 'w:sdtContent') : node
      const children = holder?.children.filter(one => !one.name.endsWith('Pr')) ?? []
      const progress = () => reader.position + story.markers.length
      const before = progress()
      if (holder && children.length) {
        for (const one of [node, holder]) noteNamespaces(one)
        const isLocked = locks(node) || (parent !== null && story.wrappers[parent]!.isLocked)
        const wrapper = { node, level, parent, isLocked, ...shellOf(node, holder, children[0]!) }
        const [start, firstText] = [reader.position, reader.texts.length]
        read(children, story.wrappers.push(wrapper) - 1)
        if (wrapper.known) {
          wrapper.known.text = reader.texts.slice(firstText).join('')
          wrapper.known.size = reader.position - start
        }
      }
      // An empty wrapper has no content that could carry it. Around cells, the row does.
      if (progress() === before && !(level === 'cell' && children.length)) {
        addMarker(node, level === 'inline' ? 'inline' : 'anywhere', parent, -1)
      }
      return true
    },
  }
  return reader

  function addMarker(
    node: XmlNode,
    place: Marker['place'],
    wrapper: number | null,
    side: Marker['side'],
    xml = outerXml(node),
  ) {
    story.markers.push({ node, xml, place, side, wrapper })
    story.positions.push(reader.position)
  }

  function noteNamespaces({ attributes }: XmlNode) {
    for (const name in attributes) {
      if (name.startsWith('xmlns:')) story.namespaces[name] = attributes[name]!
    }
  }
}

/** Whether these elements hold one end of a range or of a field without the other. */
export function hasLooseEnd(nodes: XmlNode[]): boolean {
  const open = new Map<string, number>()
  const count = (key: string, step: number) => open.set(key, (open.get(key) ?? 0) + step)
  const visit = (node: XmlNode) => {
    const [, kind, end] = node.name.match(RANGE_END) ?? []
    if (kind) count(`${kind} ${node.attributes['w:id']}`, end === 'Start' ? 1 : -1)
    if (node.name === 'w:fldChar') count('field', fieldStep(node))
    node.children.forEach(visit)
  }
  nodes.forEach(visit)
  return [...open.values()].some(Boolean)
}

/** 1 where a field begins and -1 where it ends. */
export function fieldStep({ attributes }: XmlNode): number {
  const type = attributes['w:fldCharType']
  return type === 'begin' ? 1 : type === 'end' ? -1 : 0
}

function locks(node: XmlNode): boolean {
  const properties = child(node, 'w:sdtPr')
  if (/contentLocked/i.test(val(properties, 'w:lock') ?? '')) return true
  return !!properties?.children.some(one => LOCKING.test(one.name))
}

function shellOf(node: XmlNode, holder: XmlNode, first: XmlNode) {
  const { source, start } = node
  const shell: Pick<Wrapper, 'open' | 'close' | 'prompt' | 'known'> = {
    open: source.slice(start, first.start),
    close: source.slice(contentRange(holder).end, node.end),
  }
  const properties = child(node, 'w:sdtPr')
  const prompt = child(properties, 'w:showingPlcHdr')
  if (prompt) shell.prompt = textIn(holder)
  // Word would put the old text back from the data that a control is bound to. A plain one may hold only one paragraph.
  const bindings = properties?.children.filter(one => BINDING.test(one.name)) ?? []
  const plain = bindings.length ? child(properties, 'w:text') : undefined
  const outdated = [prompt, ...bindings, plain].filter(one => !!one)
  if (outdated.length || child(properties, 'w:date')) {
    const open = outdated.reduce((xml, one) => xml.replace(outerXml(one), ''), shell.open)
    shell.known = { text: '', size: 0, open: open.replace(FULL_DATE, '') }
  }
  return shell
}
