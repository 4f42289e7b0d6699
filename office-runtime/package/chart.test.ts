/*
 * Checks how chart XML turns into plain data. Each test builds a small plot area from strings,
 * sends it through the real parser and the default theme, and looks only at the fields it is
 * about.
 */
import { expect, test } from 'vitest'
import { readChart } from './chart'
import { NAMESPACES } from './namespaces'
import { readTheme } from './theme'
import { parseXml } from './xml'

const read = (plots: string) =>
  readChart(
    parseXml(`<chartSpace xmlns="${NAMESPACES.c![0]}" xmlns:a="${NAMESPACES.a![0]}">
      <chart><plotArea>${plots}</plotArea></chart></chartSpace>`),
    { theme: readTheme() },
  )
/**
 * The point with index 1 is left out on purpose, so three points read as 1.5, null and 4.
 */
const series = (index: number, rest = '', count = 3) => `<ser><idx val="${index}"/>${rest}
  <val><ptCount val="${count}"/><pt idx="0"><v>1.5</v></pt><pt idx="2"><v>4</v></pt></val></ser>`

// Day 45292 counts from 30 December 1899, and categories without a cached point fall back to their
// number. Series index 1 takes the second accent colour. The line chart's second axis id is 4
// rather than 2, which puts it on the second axis.
test('a combined chart keeps its gaps, stacking, colours and second axis', () => {
  const dates = '<cat><formatCode>m/d/yy</formatCode><pt idx="0"><v>45292</v></pt></cat>'
  const red = '<spPr><a:ln><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></a:ln></spPr>'
  expect(
    read(`<barChart><grouping val="stacked"/>${series(1, dates)}<axId val="1"/><axId val="2"/></barChart>
      <lineChart>${series(2, red)}<axId val="3"/><axId val="4"/></lineChart>
      <valAx><axId val="2"/></valAx><valAx><axId val="4"/><scaling><max val="9"/></scaling></valAx>`),
  ).toMatchObject({
    categories: ['2024-01-01', '2', '3'],
    series: [
      { kind: 'bar', values: [1.5, null, 4], stacking: 'sum', color: '#ED7D31' },
      { kind: 'line', color: '#FF0000', isOnSecondAxis: true },
    ],
    axes: { secondValue: { max: 9 } },
  })
})

// One unknown plot rejects the whole chart. The stated four billion points are cut to the limit
// before any array is made.
test('a chart of another kind is not drawn in part, and a count of points is bounded', () => {
  expect(read(`<barChart>${series(0)}</barChart><stockChart/>`)).toBeUndefined()
  expect(read(`<pieChart>${series(0, '', 4e9)}</pieChart>`)?.categories).toHaveLength(32_000)
})

// The bars come before the axis in the XML, so the labels' white would be found first if it
// counted.
test('the white labels on dark bars leave the axes readable', () => {
  const look = (color: string) =>
    `<txPr><a:defRPr><a:solidFill><a:srgbClr val="${color}"/></a:solidFill></a:defRPr></txPr>`
  const labels = `<dLbls>${look('FFFFFF')}</dLbls>`
  const chart = read(`<barChart>${series(0, labels)}</barChart><catAx>${look('595959')}</catAx>`)
  expect(chart?.text.color).toBe('#595959')
})
