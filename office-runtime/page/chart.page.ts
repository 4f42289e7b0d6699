/** Draws a document's chart as a still picture. */
import {
  type BarElement,
  Chart,
  type ChartConfiguration,
  type ChartDataset,
  type Plugin,
  registerables,
} from 'chart.js'
import { type ChartAxis, type ChartData, type ChartSeries, isRound } from '../package/chart'
import { html } from './dom.page'

const GRID_COLOR = '#8884'
const MAX_SIDE_PIXELS = 4096
const TYPES = {
  bar: 'bar',
  line: 'line',
  area: 'line',
  pie: 'pie',
  doughnut: 'doughnut',
  scatter: 'scatter',
  radar: 'radar',
} as const

/** The size is in CSS pixels. The canvas is finished when it is returned, and needs no release. */
export function drawChart(
  data: ChartData,
  width: number,
  height: number,
  pixelRatio = devicePixelRatio,
): HTMLCanvasElement {
  Chart.register(...registerables)
  const { color, size, fonts } = data.text
  const family = [...fonts.map(name => JSON.stringify(name)), 'system-ui', 'sans-serif'].join()
  Object.assign(Chart.defaults, { color }, { font: { ...Chart.defaults.font, family, size } })

  const scratch = html('canvas', { width: Math.max(width, 1), height: Math.max(height, 1) })
  const ratio = Math.min(pixelRatio, MAX_SIDE_PIXELS / Math.max(width, height))
  const chart = new Chart(scratch, configure(data, ratio))
  // Chart.js keeps every chart until it is destroyed, which clears its canvas.
  const canvas = html('canvas', {
    width: scratch.width || 1,
    height: scratch.height || 1,
    style: `width: ${width}px; height: ${height}px`,
  })
  const context = canvas.getContext('2d')!
  context.fillStyle = data.background
  context.fillRect(0, 0, canvas.width, canvas.height)
  if (scratch.width && scratch.height) context.drawImage(scratch, 0, 0)
  chart.destroy()
  return canvas
}

function configure(data: ChartData, devicePixelRatio: number): ChartConfiguration {
  const { title, legend, text, series } = data
  const { kind } = series[0]!
  // Of a pie's series only the first shows; a doughnut's first one is its innermost ring.
  const shown = kind === 'pie' ? series.slice(0, 1) : isRound(kind) ? series.toReversed() : series
  const box = text.size * 0.7
  return {
    type: series.some(one => one.kind === 'bar') ? 'bar' : TYPES[kind],
    data: { labels: data.categories, datasets: shown.map(one => toDataset(one, data)) },
    plugins: [valueLabels(shown, data)],
    options: {
      responsive: false,
      animation: false,
      events: [],
      devicePixelRatio,
      layout: { padding: text.size },
      indexAxis: data.isHorizontal ? 'y' : 'x',
      ...(kind === 'doughnut' && { cutout: `${data.hole}%` }),
      scales: scalesOf(data),
      plugins: {
        title: {
          display: !!title,
          text: title?.split('\n'),
          font: { size: text.size * 1.4, weight: 'normal' },
          padding: { bottom: text.size },
        },
        legend: {
          display: !!legend,
          position: legend,
          labels: {
            boxWidth: box,
            boxHeight: box,
            sort: (one, other) => (one.datasetIndex ?? 0) - (other.datasetIndex ?? 0),
          },
        },
      },
    },
  } as ChartConfiguration
}

function toDataset(one: ChartSeries, data: ChartData): ChartDataset {
  const { kind, color, stacking } = one
  const values = stacking === 'percent' ? sharesOf(one, data) : one.values
  const stack = data.series.filter(other => other.kind === kind)
  return {
    type: TYPES[kind],
    label: one.name,
    data: kind === 'scatter' ? values.map((y, index) => ({ x: one.xValues[index], y })) : values,
    backgroundColor: one.pointColors ?? color,
    borderColor: isRound(kind) ? '#FFF' : color,
    borderWidth: isRound(kind) ? 1 : one.lineWidth,
    showLine: one.lineWidth > 0 || one.isFilled,
    pointRadius: one.hasMarkers ? 3 : 0,
    pointBorderWidth: 0,
    tension: one.isSmooth ? 0.35 : 0,
    fill: one.isFilled && (stacking && stack[0] !== one ? '-1' : 'origin'),
    ...(!isRound(kind) && { stack: stacking ? kind : `${data.series.indexOf(one)}` }),
    // Lower numbers are drawn in front: lines before bars before areas, later areas before earlier ones.
    order:
      kind === 'bar' ? 1 : one.isFilled ? 2 + (stacking ? 0 : 1 / (stack.indexOf(one) + 1)) : 0,
    ...(one.isOnSecondAxis && { [data.isHorizontal ? 'xAxisID' : 'yAxisID']: 'second' }),
  } as ChartDataset
}

function sharesOf({ kind, values }: ChartSeries, { series }: ChartData) {
  const stack = series.filter(other => other.kind === kind && other.stacking === 'percent')
  return values.map((value, index) => {
    const total = sum(stack.map(other => other.values[index]))
    return value === null || !total ? null : value / total
  })
}

function scalesOf({ series, axes, isHorizontal, text }: ChartData) {
  const { kind } = series[0]!
  if (isRound(kind)) return {}
  const isPercent = series.some(one => one.stacking === 'percent' && !one.isOnSecondAxis)
  const value = valueScale(isPercent ? { max: 1, ...axes.value, format: '0%' } : axes.value)
  if (kind === 'radar') {
    const ticks = { ...value.ticks, showLabelBackdrop: false, maxTicksLimit: 6, z: 1 }
    const pointLabels = { font: { size: text.size } }
    return { r: { ...value, display: true, ticks, pointLabels, angleLines: { color: GRID_COLOR } } }
  }
  const isAreaAlone = series.every(one => one.kind === 'area')
  const category =
    kind === 'scatter'
      ? { ...valueScale(axes.category), beginAtZero: false }
      : { ...scale(axes.category), stacked: true, offset: !isAreaAlone }
  const second = axes.secondValue && {
    second: { ...valueScale(axes.secondValue), position: isHorizontal ? 'top' : 'right' },
  }
  // Office counts lying bars from the bottom, Chart.js from the top.
  return isHorizontal
    ? { y: { ...category, reverse: !category.reverse }, x: value, ...second }
    : { x: category, y: value, ...second }
}

const scale = ({ isShown, hasGrid, isReversed, title }: ChartAxis) => ({
  reverse: isReversed,
  ticks: { display: isShown, padding: 6 },
  grid: { display: hasGrid, drawTicks: false, color: GRID_COLOR },
  border: { display: isShown, color: GRID_COLOR },
  title: { display: !!title, text: title },
})

function valueScale(axis: ChartAxis) {
  const { min, max, format } = axis
  const callback = (value: number) => formatNumber(value, format)
  const ticks = { ...scale(axis).ticks, maxTicksLimit: 8, callback }
  return { ...scale(axis), min, max, beginAtZero: true, grace: '4%', stacked: true, ticks }
}

/** Writes the values at their bars, points and slices. */
function valueLabels(series: ChartSeries[], { text, isHorizontal }: ChartData): Plugin {
  return {
    id: 'value-labels',
    afterDatasetsDraw(chart) {
      const { ctx } = chart
      ctx.font = `${text.size}px ${Chart.defaults.font.family}`
      ctx.textBaseline = 'middle'
      for (const [index, one] of series.entries()) if (one.labels) write(one, index)

      function write(one: ChartSeries, datasetIndex: number) {
        const isInside = isRound(one.kind) || (one.kind === 'bar' && !!one.stacking)
        const isBeside = isHorizontal && !isInside
        const total = sum(one.values)
        ctx.textAlign = isBeside ? 'left' : 'center'
        for (const [index, shape] of chart.getDatasetMeta(datasetIndex).data.entries()) {
          const value = one.values[index]
          if (typeof value !== 'number') continue
          const place = isInside ? (shape as BarElement).getCenterPoint() : shape
          const [x, y] = [place.x ?? 0, place.y ?? 0]
          const label =
            one.labels === 'percent'
              ? formatNumber(value / (total || 1), '0%')
              : formatNumber(value, one.format)
          ctx.fillStyle = isInside ? inkOn(one.pointColors?.[index] ?? one.color) : text.color
          ctx.fillText(label, isBeside ? x + 4 : x, isInside || isBeside ? y : y - text.size * 0.8)
        }
      }
    },
  }
}

function inkOn(color: string): string {
  const [red = 0, green = 0, blue = 0] = color.match(/\w\w/g)!.map(hex => parseInt(hex, 16))
  return 0.3 * red + 0.59 * green + 0.11 * blue > 160 ? '#222' : '#FFF'
}

/** Follows a number format in its percent sign, decimals and grouping. */
function formatNumber(value: number, format: string): string {
  const digits = format.match(/[#,]*0(?:\.(0+))?/)
  const decimals = Math.min(digits?.[1]?.length ?? 0, 10)
  return value.toLocaleString('en', {
    style: /[0#]%/.test(format) ? 'percent' : 'decimal',
    useGrouping: !!digits?.[0].includes(','),
    minimumFractionDigits: decimals,
    maximumFractionDigits: digits ? decimals : 4,
  })
}

const sum = (values: (number | null | undefined)[]) =>
  values.reduce<number>((total, value) => total + Math.abs(value ?? 0), 0)
