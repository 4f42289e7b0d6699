/** Reads a chart part as plain data. The values are those that were cached in the chart. */
import { applyTint, type ColorContext, colorOf, schemeColor, themeFont } from './theme'
import { child, childrenNamed, descendants, type XmlNode } from './xml'

const MAX_POINTS = 32_000
/** Of all series together. A file can state a count without holding any point. */
const MAX_ALL_POINTS = 500_000
const MAX_SERIES = 1000
const NO_COLOR = '#00000000'
const EMU_PER_PIXEL = 9525
const ACCENTS = 6
/** A chart with more series than accent colours repeats these, darker or lighter each time. */
const ROUND_TINTS = [0, -0.4, 0.2, -0.2, 0.4]
const KINDS = new Map<string, ChartKind>([
  ['c:barChart', 'bar'],
  ['c:bar3DChart', 'bar'],
  ['c:lineChart', 'line'],
  ['c:line3DChart', 'line'],
  ['c:areaChart', 'area'],
  ['c:area3DChart', 'area'],
  ['c:pieChart', 'pie'],
  ['c:pie3DChart', 'pie'],
  ['c:doughnutChart', 'doughnut'],
  ['c:scatterChart', 'scatter'],
  ['c:radarChart', 'radar'],
])
const LEGEND_SIDES: Record<string, ChartData['legend']> = { t: 'top', b: 'bottom', l: 'left' }
const STACKINGS: Record<string, ChartSeries['stacking']> = {
  stacked: 'sum',
  percentStacked: 'percent',
}

type ChartKind = 'bar' | 'line' | 'area' | 'pie' | 'doughnut' | 'scatter' | 'radar'

export interface ChartData {
  title?: string
  legend?: 'top' | 'bottom' | 'left' | 'right'
  background: string
  text: { color: string; size: number; fonts: string[] }
  /** Whether the bars are horizontal. */
  isHorizontal: boolean
  /** The size of a doughnut's hole, in percent of the chart's width. */
  hole: number
  categories: string[]
  series: ChartSeries[]
  axes: { category: ChartAxis; value: ChartAxis; secondValue?: ChartAxis }
}

export interface ChartSeries {
  kind: ChartKind
  name: string
  values: (number | null)[]
  /** Of a scatter chart. */
  xValues: (number | null)[]
  /** The number format of the values. */
  format: string
  color: string
  /** One for each value, where they differ. */
  pointColors?: string[]
  stacking?: 'sum' | 'percent'
  /** In pixels. 0 means only markers. */
  lineWidth: number
  hasMarkers: boolean
  isSmooth: boolean
  isFilled: boolean
  isOnSecondAxis: boolean
  labels?: 'value' | 'percent'
}

export interface ChartAxis {
  title?: string
  isShown: boolean
  hasGrid: boolean
  isReversed: boolean
  min?: number
  max?: number
  format: string
}

/** Nothing for a chart without values, with too many, or of another kind, such as bubble, stock and surface charts. */
export function readChart(root: XmlNode, context: ColorContext): ChartData | undefined {
  const chart = child(root, 'c:chart')
  const area = child(chart, 'c:plotArea')
  const plots = area?.children.filter(one => one.name.endsWith('Chart')) ?? []
  if (!plots.every(plot => KINDS.has(plot.name))) return undefined
  const axes = new Map(
    area?.children
      .filter(one => one.name.endsWith('Ax'))
      .map(axis => [value(axis, 'c:axId'), axis]),
  )
  const axisOf = (plot: XmlNode | undefined, index: number) =>
    axes.get(childrenNamed(plot, 'c:axId')[index]?.attributes.val)
  const secondPlot = plots.find(plot => axisOf(plot, 1) !== axisOf(plots[0], 1))
  const sources = plots.flatMap(plot => childrenNamed(plot, 'c:ser').map(node => ({ node, plot })))
  if (sources.length > MAX_SERIES) return undefined
  const count = sources.reduce((sum, { node }) => sum + countPoints(valuesOf(node)), 0)
  if (!count || count > MAX_ALL_POINTS) return undefined
  const series = sources.map(({ node, plot }): ChartSeries => {
    const isOnSecondAxis = axisOf(plot, 1) !== axisOf(plots[0], 1)
    return { ...readSeries(node, plot, context), isOnSecondAxis }
  })

  const legend = child(chart, 'c:legend')
  const length = series.reduce((most, one) => Math.max(most, one.values.length), 0)
  const categories = readCategories(descendants(area, 'c:cat')[0])
  const hasTitle = child(chart, 'c:title') && series.length === 1
  return {
    title: textOf(child(chart, 'c:title', 'c:tx')) || (hasTitle ? series[0]!.name : undefined),
    legend: legend && (LEGEND_SIDES[value(legend, 'c:legendPos') ?? ''] ?? 'right'),
    background: fillOf(child(root, 'c:spPr'), context) ?? NO_COLOR,
    text: readText(root, context),
    isHorizontal: plots.some(plot => value(plot, 'c:barDir') === 'bar'),
    hole: numberOf(value(plots[0], 'c:holeSize')) ?? 50,
    categories: Array.from({ length }, (_, index) => categories[index] ?? String(index + 1)),
    series,
    axes: {
      category: readAxis(axisOf(plots[0], 0)),
      value: readAxis(axisOf(plots[0], 1)),
      secondValue: secondPlot && readAxis(axisOf(secondPlot, 1)),
    },
  }
}

function readSeries(node: XmlNode, plot: XmlNode, context: ColorContext) {
  const kind = KINDS.get(plot.name)!
  const index = numberOf(value(node, 'c:idx')) ?? 0
  const source = valuesOf(node)
  const values = cachedPoints(source).map(text => numberOf(text) ?? null)
  const xValues = cachedPoints(child(node, 'c:xVal'), values.length).map(
    text => numberOf(text) ?? null,
  )
  const isFilled = kind === 'area' || value(plot, 'c:radarStyle') === 'filled'
  const isLine = ['line', 'scatter', 'radar'].includes(kind) && !isFilled
  const line = child(node, 'c:spPr', 'a:ln')
  const hasLine = isLine && !child(line, 'a:noFill')
  const looks = hasLine ? [line] : [child(node, 'c:marker', 'c:spPr'), child(node, 'c:spPr')]
  const color = looks.map(look => fillOf(look, context)).find(Boolean) ?? accent(index, context)
  const labels = child(node, 'c:dLbls') ?? child(plot, 'c:dLbls')
  const shown = isOn(labels, 'c:showPercent') && isRound(kind) ? 'percent' : undefined
  return {
    kind,
    name: textOf(child(node, 'c:tx')) || String(index + 1),
    values,
    // If the x values are texts, Office uses the points' numbers instead.
    xValues: xValues.some(x => x !== null) ? xValues : values.map((_, at) => at + 1),
    format: descendants(source, 'c:formatCode')[0]?.text ?? '',
    color,
    pointColors: isLine || isFilled ? undefined : pointColors(),
    stacking: STACKINGS[value(plot, 'c:grouping') ?? ''],
    lineWidth: hasLine ? (numberOf(line?.attributes.w) ?? 28_575) / EMU_PER_PIXEL : 0,
    hasMarkers: isLine && value(child(node, 'c:marker'), 'c:symbol') !== 'none',
    isSmooth: isOn(node, 'c:smooth'),
    isFilled,
    labels: shown ?? (isOn(labels, 'c:showVal') ? 'value' : undefined),
  } satisfies Partial<ChartSeries>

  function pointColors() {
    const isAlone = childrenNamed(plot, 'c:ser').length === 1 && !child(node, 'c:spPr')
    const varies = isOn(plot, 'c:varyColors') && (isRound(kind) || isAlone)
    const points = childrenNamed(node, 'c:dPt')
    if (!varies && !points.length) return undefined
    const own = new Map(points.map(one => [Number(value(one, 'c:idx')), child(one, 'c:spPr')]))
    const others = varies
      ? Array.from({ length: ACCENTS * ROUND_TINTS.length }, (_, at) => accent(at, context))
      : [color]
    return values.map((_, at) => fillOf(own.get(at), context) ?? others[at % others.length]!)
  }
}

const valuesOf = (series: XmlNode) => child(series, 'c:val') ?? child(series, 'c:yVal')

export const isRound = (kind: ChartKind) => kind === 'pie' || kind === 'doughnut'

function readAxis(node: XmlNode | undefined): ChartAxis {
  const scaling = child(node, 'c:scaling')
  return {
    title: textOf(child(node, 'c:title', 'c:tx')) || undefined,
    isShown: !isOn(node, 'c:delete'),
    hasGrid: !!child(node, 'c:majorGridlines'),
    isReversed: value(scaling, 'c:orientation') === 'maxMin',
    min: numberOf(value(scaling, 'c:min')),
    max: numberOf(value(scaling, 'c:max')),
    format: child(node, 'c:numFmt')?.attributes.formatCode ?? '',
  }
}

/** Uses the style of the first text outside a title that has one. All texts of the chart get it. */
function readText(root: XmlNode, context: ColorContext): ChartData['text'] {
  const { theme } = context
  let color: string | undefined
  let size = Infinity
  const search = (node: XmlNode, isLook: boolean, isOnValues: boolean) => {
    for (const one of node.children) {
      if (isLook && one.name === 'a:defRPr') {
        // Labels on the values are left out, since they can be white on dark bars.
        if (!isOnValues) color ??= fillOf(one, context)
        size = Math.min(size, numberOf(one.attributes.sz) ?? Infinity)
      }
      search(one, isLook || one.name === 'c:txPr', isOnValues || one.name === 'c:dLbls')
    }
  }
  search(root, false, false)
  const fonts = ['+mn-lt', '+mn-ea'].flatMap(name => themeFont(theme, name) ?? [])
  return {
    color: color ?? schemeColor('tx1', context) ?? '#000000',
    size: (size < Infinity ? size : 1000) / 75,
    fonts,
  }
}

/** Dates are cached as day numbers. */
function readCategories(source: XmlNode | undefined): (string | undefined)[] {
  const format = descendants(source, 'c:formatCode')[0]?.text ?? ''
  const isDate = /yy|m.*d|d.*m/i.test(format.replace(/"[^"]*"|\[[^\]]*\]/g, ''))
  return cachedPoints(source).map(text => {
    const date = new Date(Date.UTC(1899, 11, 30 + (numberOf(text) ?? NaN)))
    return isDate && !Number.isNaN(+date) ? date.toISOString().slice(0, 10) : (text ?? '')
  })
}

/** Returns the cached values, with gaps for empty cells. If categories have several levels, the innermost is used. */
function cachedPoints(source: XmlNode | undefined, count = countPoints(source)) {
  const points = descendants(descendants(source, 'c:lvl')[0] ?? source, 'c:pt')
  const texts = new Map(points.map(one => [Number(one.attributes.idx), child(one, 'c:v')?.text]))
  return Array.from({ length: count }, (_, index) => texts.get(index))
}

function countPoints(source: XmlNode | undefined): number {
  const stated = numberOf(descendants(source, 'c:ptCount')[0]?.attributes.val)
  return Math.min(Math.max(stated ?? descendants(source, 'c:pt').length, 0), MAX_POINTS)
}

/** A text is either typed in or cached from cells. */
function textOf(node: XmlNode | undefined): string {
  const join = (parent: XmlNode | undefined, name: string, gap: string) =>
    descendants(parent, name)
      .map(one => one.text)
      .join(gap)
  const lines = childrenNamed(child(node, 'c:rich'), 'a:p').map(paragraph =>
    join(paragraph, 'a:t', ''),
  )
  return lines.join('\n').trim() || join(node, 'c:v', ' ')
}

/** Returns one colour for a fill: a gradient's first colour, or a pattern's foreground. */
function fillOf(look: XmlNode | undefined, context: ColorContext): string | undefined {
  if (child(look, 'a:noFill')) return NO_COLOR
  const fill =
    child(look, 'a:solidFill') ??
    child(look, 'a:gradFill', 'a:gsLst', 'a:gs') ??
    child(look, 'a:pattFill', 'a:fgClr')
  return colorOf(fill, context)
}

function accent(index: number, context: ColorContext): string {
  const color = schemeColor(`accent${(index % ACCENTS) + 1}`, context) ?? '#808080'
  return applyTint(color, ROUND_TINTS[Math.floor(index / ACCENTS) % ROUND_TINTS.length] ?? 0)
}

const value = (node: XmlNode | undefined, name: string) => child(node, name)?.attributes.val

/** Whether a switch is on. One without a value is. */
const isOn = (node: XmlNode | undefined, name: string) =>
  !!child(node, name) && !['0', 'false'].includes(value(node, name) ?? '')

function numberOf(text: string | undefined): number | undefined {
  return text?.trim() && Number.isFinite(Number(text)) ? Number(text) : undefined
}
