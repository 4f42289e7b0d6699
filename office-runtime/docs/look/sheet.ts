/** The one continuous page, which has the width and margins of the first section. */
import { child, childrenNamed, type XmlNode } from '../../package/xml'
import { points } from '../format/values'
import type { WordFile } from '../model'
import { cssText, paragraphCss, pt, runCss } from './css'

/** In points: A4, with Word's usual margins. */
const USUAL = { width: 595, height: 842, margin: 72 }
const MIN_WIDTH = 144

export function sheetOf(file: WordFile) {
  const { styles, theme } = file
  const [section] = sectionsOf(file)
  const size = child(section, 'w:pgSz')
  const width = Math.max(points(size, 'w:w') ?? USUAL.width, MIN_WIDTH)
  const margin = (side: string) =>
    Math.abs(points(child(section, 'w:pgMar'), `w:${side}`) ?? USUAL.margin)
  const grid = child(section, 'w:docGrid')
  const pitch =
    /^(lines|snap)/.test(grid?.attributes['w:type'] ?? '') && points(grid, 'w:linePitch')
  const css = cssText(
    {
      width: pt(width),
      'min-height': pt(points(size, 'w:h') ?? USUAL.height),
      ...Object.fromEntries(
        ['top', 'right', 'bottom', 'left'].map(side => [`--margin-${side}`, pt(margin(side))]),
      ),
      ...(pitch && { '--pitch': pt(pitch), '--snapped': `round(up, 1.25em, ${pitch}pt)` }),
    },
    runCss(styles.defaultRun, theme),
    paragraphCss(styles.defaultParagraph, theme),
  )
  return { width, textWidth: Math.max(width - margin('left') - margin('right'), MIN_WIDTH), css }
}

/** The relationship of the header or footer that most pages have. */
export function marginalOf(file: WordFile, kind: 'header' | 'footer'): string | undefined {
  const all = sectionsOf(file).flatMap(section => childrenNamed(section, `w:${kind}Reference`))
  return all.find(one => one.attributes['w:type'] === 'default')?.attributes['r:id']
}

function sectionsOf({ body, root }: WordFile): (XmlNode | undefined)[] {
  const breaks = body.markers.filter(marker => marker.place === 'section').map(({ node }) => node)
  return [...breaks, child(root, 'w:body', 'w:sectPr')]
}
