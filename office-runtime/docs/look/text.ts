/** How a story's paragraphs and runs look. It is worked out from the very properties that a save would write. */
import { child, childrenNamed, type XmlNode } from '../../package/xml'
import { type Formats, PARAGRAPH, RUN } from '../format/properties'
import { flag, points, val } from '../format/values'
import type { Story, WordFile } from '../model'
import { type Css, cssText, merge, paragraphCss, runCss } from './css'

export interface TabStop {
  /** In points from the edge of the page's text, or of the cell. */
  at: number
  align: string
  leader?: string
}

export type TextLook = ReturnType<typeof createTextLook>

export function createTextLook({ styles, numbering, theme }: WordFile, story: Story) {
  const inStyles = (type: string, id: string | null | undefined, name: string) =>
    styles.chain(type, id).map(style => child(style, name))
  const runsCss = (layers: (XmlNode | undefined)[]) => layers.map(one => runCss(one, theme))

  const runLayers = (formats: Formats) => {
    const own = RUN.apply(story.runProperties[formats.properties], formats)
    return [...inStyles('character', val(own, 'w:rStyle'), 'w:rPr'), own]
  }

  return {
    run: remember(
      formats => Object.values(formats).join('\0'),
      formats => cssText(...runsCss(runLayers(formats))),
    ),
    paragraph: remember(
      ({ properties, style, align, list, level }) =>
        [properties, style, align, list, level].join('\0'),
      lookOfParagraph,
    ),

    /** All that applies to a run, from the document's defaults to its own properties. */
    layersOf: (paragraph: Formats, run: Formats) =>
      [
        styles.defaultRun,
        ...inStyles('paragraph', paragraph.style, 'w:rPr'),
        ...runLayers(run),
      ].filter(layer => !!layer),
  }

  function lookOfParagraph(formats: Formats) {
    const own = PARAGRAPH.apply(story.paragraphProperties[formats.properties], formats)
    const item = numbering.itemOf(formats)
    const ofStyle = inStyles('paragraph', formats.style, 'w:pPr')
    const layers = [...ofStyle, own]
    // A list's indents count as part of the layer that names the list.
    layers.splice(
      layers.findLastIndex(one => child(one, 'w:numPr')),
      0,
      child(item?.node, 'w:pPr'),
    )
    const mark = runCss(child(own, 'w:rPr'), theme)
    const css = merge([
      ...layers.map(one => paragraphCss(one, theme)),
      ...runsCss(inStyles('paragraph', formats.style, 'w:rPr')),
      { '--mark-size': mark['--size'] },
      item ? labelCss(item.node, merge([mark, runCss(child(item.node, 'w:rPr'), theme)])) : {},
    ])
    const last = (name: string) =>
      flag(
        layers.findLast(one => child(one, name)),
        name,
      )
    return {
      css: cssText(css),
      item,
      style: styles.find('paragraph', formats.style),
      side: sideOf(css),
      tabs: tabStops(layers),
      /** Whether the space between it and a neighbour of the same style is left out. */
      isTight: last('w:contextualSpacing'),
      startsPage: last('w:pageBreakBefore'),
    }
  }
}

/** The side on which the text lies: in Arabic and Hebrew a line starts on the right. */
function sideOf({ 'text-align': align = 'start', direction }: Css): string {
  if (align !== 'start' && align !== 'end') return align
  return (align === 'start') === (direction === 'rtl') ? 'right' : 'left'
}

function labelCss(level: XmlNode, run: Css): Css {
  const suffix = val(level, 'w:suff') ?? 'tab'
  const isBullet = val(level, 'w:numFmt') === 'bullet'
  return {
    '--label-width': suffix === 'tab' ? undefined : '0',
    '--label-gap': suffix === 'nothing' ? '0' : undefined,
    '--label-size': run['--size'],
    '--label-weight': run['font-weight'],
    '--label-color': run.color,
    '--label-latin': isBullet ? 'Arial, system-ui' : run['--latin'],
    '--label-east': run['--east'],
  }
}

/** A hanging indent is a stop too. */
function tabStops(layers: (XmlNode | undefined)[]): TabStop[] {
  const stops = new Map<number, TabStop>()
  for (const tab of layers.flatMap(one => childrenNamed(child(one, 'w:tabs'), 'w:tab'))) {
    const [at, align] = [points(tab, 'w:pos') ?? 0, val(tab) ?? 'left']
    if (align === 'clear') stops.delete(at)
    else if (align !== 'bar') stops.set(at, { at, align, leader: tab.attributes['w:leader'] })
  }
  const indent = layers.map(one => child(one, 'w:ind')).findLast(Boolean)
  const start = points(indent, 'w:hanging') && points(indent, 'w:left', 'w:start')
  if (start && !stops.has(start)) stops.set(start, { at: start, align: 'left' })
  return [...stops.values()].sort((one, other) => one.at - other.at)
}

function remember<Result>(
  keyOf: (formats: Formats) => string,
  compute: (formats: Formats) => Result,
) {
  const results = new Map<string, Result>()
  return (formats: Formats): Result => {
    const key = keyOf(formats)
    if (!results.has(key)) results.set(key, compute(formats))
    return results.get(key)!
  }
}
