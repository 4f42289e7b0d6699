/** Opens a pptx file part by part, and lets the main thread do other work between them. */
import { setImmediate as pause } from 'node:timers/promises'
import { readChart } from '../../package/chart'
import { unreadable } from '../../package/failure'
import type { OfficePackage, Relationship } from '../../package/package'
import { loadTheme, readTheme } from '../../package/theme'
import { child, childrenNamed, descendants, parseXml, type XmlNode } from '../../package/xml'
import type { Deck, Shape } from '../model'
import { type Part, placeholderOf, type ReadContext, shapeNodesOf } from './context'
import { readBackground } from './paint'
import { readShape } from './shapes'
import { readPieces, type SlideState, shapesOf } from './slide'
import { isOff, numberOf, points } from './values'

/** A part is parsed in one go, in the main process. */
const MAX_PART_LENGTH = 20_000_000
/** Parsed XML takes about 20 bytes for each character, and the client ends when its main process runs out of memory. */
const MAX_TOTAL_LENGTH = 50_000_000
const USUAL_SIZE = { width: 720, height: 540 }

export type Presentation = Awaited<ReturnType<typeof readPresentation>>
type LoadedPart = Part & { relationships: Relationship[] }

export async function readPresentation(file: OfficePackage) {
  const loadPart = once(readPart)
  const loadThemeOf = once(master => loadTheme(file, master))
  const pictures = new Set<string>()
  const backdrops: Shape[][] = []
  const backdropKeys: string[] = []
  let totalLength = 0

  const main = await loadPart(await file.mainPart())
  if (main.root.name !== 'p:presentation')
    throw unreadable('type_mismatch', 'it is no presentation')
  const lock = await findLock(main.root)
  const tableStyles = (await loadRelated(main, 'tableStyles'))?.root
  const defaultTextStyle = child(main.root, 'p:defaultTextStyle')
  const sections = sectionListsOf(main.root).map(list =>
    list.children.map(one => one.attributes.id),
  )
  const slides: SlideState[] = []
  for (const entry of childrenNamed(child(main.root, 'p:sldIdLst'), 'p:sldId')) {
    slides.push(await readSlide(entry, slides.length))
  }
  const size = child(main.root, 'p:sldSz')?.attributes
  return {
    main,
    width: Math.max(points(size?.cx), 0) || USUAL_SIZE.width,
    height: Math.max(points(size?.cy), 0) || USUAL_SIZE.height,
    lock,
    slides,
    backdrops,
    /** The names of the parts that the page may ask for. */
    pictures,
  }

  async function findLock(root: XmlNode): Promise<Deck['lock']> {
    if (await file.isSigned()) return 'signed'
    return child(root, 'p:modifyVerifier') ? 'password' : undefined
  }

  async function readSlide(entry: XmlNode, position: number): Promise<SlideState> {
    const link = main.relationships.find(one => one.id === entry.attributes['r:id'])
    const part = link && (await loadPart(link.target))
    if (part?.root.name !== 'p:sld' || slides.some(one => one.context.part === part))
      throw unreadable('corrupted', `slide ${position + 1} has no part of its own`)
    const layout = await loadRelated(part, 'slideLayout')
    const master = layout && (await loadRelated(layout, 'slideMaster'))
    const parts = [part, layout, master].filter(one => !!one)
    const common = {
      theme: master ? await loadThemeOf(master.name) : readTheme(),
      colorMap: parts.map(one => colorMapOf(one.root)).find(one => !!one),
      layout: layout?.root,
      master: master?.root,
      defaultTextStyle,
      tableStyles,
      isLocked: !!lock,
    }
    const background = parts
      .map(one => readBackground({ ...common, part: one }))
      .find(one => !!one) ?? { kind: 'solid', color: 'white' }
    const number = numberOf(main.root.attributes.firstSlideNum, 1) + position
    const context: ReadContext = { ...common, part, background, slideNumber: number }
    for (const one of parts) await loadCharts(one, context)
    await pause()
    const pieces = readPieces(context)
    return {
      context,
      entry,
      section: sections.findIndex(ids => ids.includes(entry.attributes.id)),
      pieces,
      view: {
        id: `slide-${position}`,
        number,
        isHidden: isOff(part.root.attributes.show),
        background,
        backdrop: backdropOf(parts, context),
        shapes: shapesOf(pieces),
      },
    }
  }

  /** Each of a slide and its layout can hide the shapes of all that lies behind it. */
  function backdropOf(parts: Part[], context: ReadContext): number {
    const last = parts.findIndex(one => isOff(one.root.attributes.showMasterSp))
    const shown = parts.slice(1, last < 0 ? undefined : last + 1).reverse()
    const key = JSON.stringify([shown.map(one => one.name), context.colorMap, context.background])
    if (!backdropKeys.includes(key)) {
      backdropKeys.push(key)
      backdrops.push(shown.flatMap(part => readDecoration({ ...context, part })))
    }
    return backdropKeys.indexOf(key)
  }

  async function readPart(name: string): Promise<LoadedPart> {
    const [root, all] = await Promise.all([readXml(name), file.relationships(name)])
    const relationships = all.filter(one => !one.isExternal && file.has(one.target))
    const images = relationships.filter(one => one.type === 'image')
    for (const { target } of images) pictures.add(target)
    const own = new Map(images.map(one => [one.id, one.target]))
    return { name, root, relationships, pictures: own, charts: new Map() }
  }

  async function readXml(name: string): Promise<XmlNode> {
    const text = await file.text(name)
    if (text.length > Math.min(MAX_PART_LENGTH, MAX_TOTAL_LENGTH - totalLength))
      throw unreadable('too_large', `${name} is too long`)
    totalLength += text.length
    await pause()
    return parseXml(text)
  }

  async function loadRelated(from: LoadedPart, type: string) {
    const found = from.relationships.find(one => one.type === type)
    return found && loadPart(found.target)
  }

  async function loadCharts({ relationships, charts }: LoadedPart, context: ReadContext) {
    for (const { id, type, target } of relationships) {
      if (type !== 'chart' || charts.has(id)) continue
      const chart = await readXml(target)
        .then(root => readChart(root, context))
        .catch(() => undefined) // it shows as a labelled frame, and its part is kept
      if (chart) charts.set(id, chart)
    }
  }
}

/** The `p14:sldIdLst` of each section. */
export const sectionListsOf = (presentation: XmlNode) =>
  descendants(child(presentation, 'p:extLst'), 'p14:sldIdLst')

function colorMapOf(root: XmlNode) {
  return (child(root, 'p:clrMapOvr', 'a:overrideClrMapping') ?? child(root, 'p:clrMap'))?.attributes
}

/** The placeholders of a layout or a master only lend their place and style to those of the slide. */
function readDecoration(context: ReadContext): Shape[] {
  const idOf = (label: XmlNode) => `${context.part.name}@${label.start}`
  return shapeNodesOf(context.part.root)
    .filter(node => !placeholderOf(node))
    .flatMap(node => readShape(node, { ...context, idOf, freedom: 'none' }) ?? [])
}

function once<Value>(load: (name: string) => Promise<Value>) {
  const loaded = new Map<string, Promise<Value>>()
  return (name: string) => {
    if (!loaded.has(name)) loaded.set(name, load(name))
    return loaded.get(name)!
  }
}
