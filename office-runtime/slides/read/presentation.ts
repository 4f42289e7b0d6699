/** Opens a pptx file part by part. */
import { readChart } from '../../package/chart'
import { unreadable } from '../../package/failure'
import { createLinkTargets } from '../../package/link-targets'
import type { OfficePackage, Relationship } from '../../package/package'
import { loadTheme, OFFICE_COLORS, readTheme } from '../../package/theme'
import { child, childrenNamed, descendants, type XmlNode } from '../../package/xml'
import type { Deck, Shape } from '../model'
import {
  findPlaceholders,
  type Part,
  placeholderOf,
  type ReadContext,
  shapeNodesOf,
} from './context'
import { readBackground } from './paint'
import { readShape } from './shapes'
import { readPieces, type SlideState, shapesOf } from './slide'
import { findTableStyles } from './table-styles'
import { isOff, numberOf, points } from './values'

/**
 * In points, used when the file gives no size above zero.
 */
const USUAL_SIZE = { width: 720, height: 540 }

export type Presentation = Awaited<ReturnType<typeof readPresentation>>
/**
 * `links` holds only relationships to parts that the file has, by id.
 */
type LoadedPart = Part & { links: Map<string, Relationship> }

/**
 * Reads the main part, then what all slides share, then the slides one by one. The functions below
 * work on the maps and caches declared here, so these belong to one file. A failure to read a
 * slide fails the whole open.
 */
export async function readPresentation(file: OfficePackage) {
  // Slides that share a layout or master get the same `Part` object. `slideParts` relies on this
  // too, since it compares parts by identity.
  const loadPart = once(readPart)
  const loadThemeOf = once(master => loadTheme(file, master))
  const loadPlaceholders = once(async name => findPlaceholders((await loadPart(name)).root))
  const pictures = new Set<string>()
  const backdrops: Shape[][] = []
  const backdropPlaces = new Map<string, number>()

  const main = await loadPart(await file.mainPart())
  if (main.root.name !== 'p:presentation')
    throw unreadable('type_mismatch', 'it is no presentation')
  const lock = await findLock(main.root)
  const tableStyles = findTableStyles((await loadRelated(main, 'tableStyles'))?.root)
  const defaultTextStyle = child(main.root, 'p:defaultTextStyle')
  // From a slide's id to the index of its section. If two sections list the same id, the later one
  // counts.
  const sections = new Map(
    sectionListsOf(main.root).flatMap((list, section) =>
      list.children.map(one => [one.attributes.id, section]),
    ),
  )
  const slides: SlideState[] = []
  const slideParts = new Set<Part>()
  // Each slide is awaited before the next, so that `slides.length` is its position and backdrops
  // are numbered in the order of the slides.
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
    linkTargets: createLinkTargets(),
  }

  // A signature goes before a password when a file has both.
  async function findLock(root: XmlNode): Promise<Deck['lock']> {
    if (await file.isSigned()) return 'signed'
    return child(root, 'p:modifyVerifier') ? 'password' : undefined
  }

  async function readSlide(entry: XmlNode, position: number): Promise<SlideState> {
    const link = main.links.get(entry.attributes['r:id'] ?? '')
    const part = link && (await loadPart(link.target))
    // Covers an entry without a link, a part that is no slide, and a second entry for a part
    // already taken.
    if (part?.root.name !== 'p:sld' || slideParts.has(part))
      throw unreadable('corrupted', `slide ${position + 1} has no part of its own`)
    slideParts.add(part)
    const layout = await loadRelated(part, 'slideLayout')
    const master = layout && (await loadRelated(layout, 'slideMaster'))
    // Nearest first. The searches for colour map and background take the first hit, and
    // `findBackdrop` expects the slide at index 0.
    const parts = [part, layout, master].filter(one => !!one)
    const common = {
      theme: master ? await loadThemeOf(master.name) : readTheme(),
      colorMap: parts.map(one => colorMapOf(one.root)).find(one => !!one),
      layout: layout && (await loadPlaceholders(layout.name)),
      master: master && (await loadPlaceholders(master.name)),
      textStyles: child(master?.root, 'p:txStyles'),
      defaultTextStyle,
      tableStyles,
      isLocked: !!lock,
    }
    // Each part is read with its own pictures, as relationship ids differ from part to part.
    const background = parts
      .map(one => readBackground({ ...common, part: one }))
      .find(one => !!one) ?? { kind: 'solid', color: 'white' }
    // If the file starts at 5, the third slide has position 2 and the number 7.
    const number = numberOf(main.root.attributes.firstSlideNum, 1) + position
    const context: ReadContext = { ...common, part, background, slideNumber: number }
    // Loading a chart is asynchronous and `readPieces` is not, so the charts of all three parts
    // must be in place before it runs.
    for (const one of parts) await loadCharts(one, context)
    const pieces = readPieces(context)
    return {
      context,
      entry,
      section: sections.get(entry.attributes.id) ?? -1,
      pieces,
      view: {
        id: `slide-${position}`,
        number,
        isHidden: isOff(part.root.attributes.show),
        background,
        backdrop: findBackdrop(parts, context),
        shapes: shapesOf(pieces),
      },
    }
  }

  /** A slide and its layout can each hide the shapes of everything behind them. */
  function findBackdrop(parts: Part[], context: ReadContext): number {
    // `parts` is slide, layout, master. If the slide hides them, `last` is 0 and `slice(1, 1)` is
    // empty. If the layout does, `last` is 1 and only the layout remains. Otherwise both remain,
    // and reversing puts the master first, behind the layout.
    const last = parts.findIndex(one => isOff(one.root.attributes.showMasterSp))
    const shown = parts.slice(1, last < 0 ? undefined : last + 1).reverse()
    // Colour map and background are part of the key, since the same layout can look different with
    // others.
    const key = JSON.stringify([shown.map(one => one.name), context.colorMap, context.background])
    const known = backdropPlaces.get(key)
    if (known !== undefined) return known
    // `part` is swapped so that relationship ids are looked up in the part that holds the shape.
    backdrops.push(shown.flatMap(part => readDecoration({ ...context, part })))
    backdropPlaces.set(key, backdrops.length - 1)
    return backdrops.length - 1
  }

  async function readPart(name: string): Promise<LoadedPart> {
    const [root, all] = await Promise.all([file.xml(name), file.relationships(name)])
    // Links to missing parts are dropped here, so the loaders below needn't check. External ones
    // are kept only as addresses.
    const present = all.filter(one => !one.isExternal && file.has(one.target))
    const images = present.filter(one => one.type === 'image')
    // Loading a part is what allows the page to ask for its images.
    for (const { target } of images) pictures.add(target)
    return {
      name,
      root,
      links: new Map(present.map(one => [one.id, one])),
      pictures: new Map(images.map(one => [one.id, one.target])),
      charts: new Map(),
      addresses: new Map(all.filter(one => one.isExternal).map(one => [one.id, one.target])),
    }
  }

  // Takes the first relationship of the type, and gives undefined if there is none.
  async function loadRelated(from: LoadedPart, type: string) {
    const found = [...from.links.values()].find(one => one.type === type)
    return found && loadPart(found.target)
  }

  async function loadCharts({ links, charts }: LoadedPart, context: ReadContext) {
    for (const { id, type, target } of links.values()) {
      // Layouts and masters come by once for each slide that uses them, so their charts may have
      // been read already.
      if (type !== 'chart' || charts.has(id)) continue
      const chart = await file
        .xml(target)
        .then(root => readChart(root, context))
        .catch(() => undefined) // the chart is shown as a labelled frame, and its part stays in the file
      if (chart) charts.set(id, chart)
    }
  }
}

/** The `p14:sldIdLst` of each section. */
export const sectionListsOf = (presentation: XmlNode) =>
  descendants(child(presentation, 'p:extLst'), 'p14:sldIdLst')

/** Keeps only the names of colours, since each slide's map is compared with the earlier ones. */
function colorMapOf(root: XmlNode): ReadContext['colorMap'] {
  // An override in the slide or layout goes before the master's map. A part with neither gives
  // undefined, and the caller goes on to the next part.
  const map = child(root, 'p:clrMapOvr', 'a:overrideClrMapping') ?? child(root, 'p:clrMap')
  return (
    map &&
    Object.fromEntries(
      Object.entries(map.attributes).filter(
        ([, name]) => name && Object.hasOwn(OFFICE_COLORS, name),
      ),
    )
  )
}

/** Placeholders of a layout or a master are left out: they only give those of the slide their place and style. */
function readDecoration(context: ReadContext): Shape[] {
  // Layout and master may use the same shape ids, so the part's name and the position in it make
  // up the id.
  const idOf = (label: XmlNode) => `${context.part.name}@${label.start}`
  return shapeNodesOf(context.part.root)
    .filter(node => !placeholderOf(node))
    .flatMap(node => readShape(node, { ...context, idOf, freedom: 'none' }) ?? [])
}

/**
 * Keeps the promise rather than the value, so calls that come while a load is under way share it.
 * A failed load is kept as well and fails again for later callers.
 */
function once<Value>(load: (name: string) => Promise<Value>) {
  const loaded = new Map<string, Promise<Value>>()
  return (name: string) => {
    if (!loaded.has(name)) loaded.set(name, load(name))
    return loaded.get(name)!
  }
}
