/*
 * Reads one small theme from XML and resolves colours, tints, fonts and styles against it. The
 * theme defines only dk1, the minor fonts and one style per fill list, so the other expected
 * colours come from Office's defaults.
 */
import { expect, test } from 'vitest'
import { NAMESPACES } from './namespaces'
import { applyTint, colorOf, formatStyle, readTheme, themeFont, workbookColor } from './theme'
import { parseXml } from './xml'

const drawing = (xml: string) => parseXml(`<a:x xmlns:a="${NAMESPACES.a![0]}">${xml}</a:x>`)
const theme = readTheme(
  drawing(`<a:themeElements>
    <a:clrScheme><a:dk1><a:sysClr val="windowText" lastClr="111111"/></a:dk1></a:clrScheme>
    <a:fontScheme><a:minorFont>
      <a:latin typeface="Calibri"/><a:ea typeface=""/><a:font script="Hans" typeface="等线"/>
    </a:minorFont></a:fontScheme>
    <a:fmtScheme>
      <a:fillStyleLst><a:solidFill/></a:fillStyleLst><a:bgFillStyleLst><a:gradFill/></a:bgFillStyleLst>
    </a:fmtScheme>
  </a:themeElements>`),
)

// bg1 gives #111111 because the context's map sends it to dk1, while tx2 is not in that map and
// falls back to dk2. An alpha of 40000 is 40%, and 0.4 × 255 = 102, or 66 in hex.
test.each([
  ['<a:schemeClr val="tx2"/>', '#44546A'],
  ['<a:schemeClr val="bg1"/>', '#111111'],
  ['<a:schemeClr val="accent1"><a:lumMod val="75000"/></a:schemeClr>', '#2F5597'],
  [
    '<a:schemeClr val="accent2"><a:lumMod val="20%"/><a:lumOff val="80%"/></a:schemeClr>',
    '#FBE5D6',
  ],
  ['<a:schemeClr val="phClr"><a:shade val="50000"/></a:schemeClr>', '#BC0000'],
  ['<a:prstClr val="black"><a:alpha val="40000"/></a:prstClr>', '#00000066'],
  ['<a:srgbClr val="0;background:red"/>', undefined],
])('%s is %s', (xml, color) => {
  const context = { theme, colorMap: { bg1: 'dk1' }, placeholder: '#FF0000' }
  expect(colorOf(drawing(xml), context)).toBe(color)
})

test('a workbook counts the light colour first, and tints it', () => {
  // Number 0 is lt1; number 5 is accent2, whose tint of 0.8 matches the 20% and 80% row above.
  expect(applyTint(workbookColor(theme, 0)!, -0.15)).toBe('#D9D9D9')
  expect(applyTint(workbookColor(theme, 5)!, 0.8)).toBe('#FBE5D6')
})

test('references lead to fonts and styles', () => {
  const fonts = ['+mn-lt', '+mn-ea', 'minorEastAsia', '+mj-lt', 'Arial']
  expect(fonts.map(name => themeFont(theme, name))).toEqual([
    'Calibri',
    '等线',
    '等线',
    undefined,
    'Arial',
  ])
  const style = (idx: number) =>
    formatStyle(theme, drawing(`<a:fillRef idx="${idx}"/>`).children[0])
  // Styles count from 1, so 0 finds none, and from 1001 for backgrounds.
  expect([0, 1, 1001].map(idx => style(idx)?.name)).toEqual([
    undefined,
    'a:solidFill',
    'a:gradFill',
  ])
})
