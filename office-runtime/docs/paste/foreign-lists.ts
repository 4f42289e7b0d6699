/** Chooses the lists that points from elsewhere are in. */
import type { ListItem } from '../format/numbering'
import { val } from '../format/values'
import type { WordFile } from '../model'
import { isChapter, type Place } from './foreign-looks'
import type { ForeignParagraph, HeadingOf } from './foreign-paragraph'

interface Point {
  list: string
  level: number
}

/**
 * Points copied from another Word file keep their signs, such as 1.1 or a box to tick. If the list that they are pasted into has the
 * same signs, they go on with its numbers: contracts are often made from one template. Pasted headings are numbered like those of
 * this file. Where these have no numbers, the clauses below each pasted heading begin at 1.
 */
export function chooseLists(
  file: WordFile,
  place: Place,
  paragraphs: ForeignParagraph[],
  headingOf: HeadingOf,
) {
  const { numbering } = file
  const chapters = paragraphs.filter(headingOf)
  const listsOfChapters = new Set(chapters.map(({ signed }) => signed?.list))
  const headings = headingsBeside(file, place)
  const ordinary = place.host.type.create().attrs
  /** The lists by which the styles of headings number them. */
  const byStyle = chapters.flatMap(
    one => numbering.itemOf({ ...ordinary, style: headingOf(one) })?.list ?? [],
  )
  const joined = joinLists()

  return (paragraph: ForeignParagraph): Point | undefined => {
    const { list, level = 0, signed } = paragraph
    const style = headingOf(paragraph)
    const usual = list && !style ? { list, level } : undefined
    if (!signed || (style && byStyle.length)) return usual
    const here = joined.get(signed.list)
    if (here) return { ...signed, list: here }
    const keepsNumbers = !byStyle.length && !headings.exist
    if (keepsNumbers || !listsOfChapters.has(signed.list)) return signed
    return style ? headings.numbers.get(style) : usual
  }

  /** Returns the copied lists that go on in one of this file. */
  function joinLists() {
    const ofPlace = numbering.itemOf(place.host.attrs)
    const first = paragraphs.find(({ runs, signed }) => signed || runs.length > 0)
    const points = paragraphs.filter(({ signed }) => signed)
    const copied = Array.from(Map.groupBy(points, ({ signed }) => signed!.list))
    const joined = new Map<string, string>()
    if (!points.length) return joined
    if (ofPlace) join(ofPlace.list, place.isInHeading ? areClauses : goOn)
    const clause = ofPlace ?? clauseAround(file, place)
    if (clause && isClause(clause))
      join(clause.list, points => levelsOf(points).includes(clause.level))
    const ofHeadings = Array.from(headings.numbers.values(), ({ list }) => list)
    if (chapters.length) for (const list of [...byStyle, ...ofHeadings]) join(list, areClauses)
    return joined

    function join(list: string, isMeant: (points: ForeignParagraph[]) => boolean) {
      const alike = copied.filter(
        ([one, points]) => isMeant(points) && numbering.isAlike(one, list, levelsOf(points)),
      )
      const [same] = alike[0] ?? []
      if (same && alike.length === 1 && !joined.has(same)) joined.set(same, list)
    }

    /** Steps below a heading are no chapters. */
    function areClauses(points: ForeignParagraph[]) {
      return points.every(one => one.signed!.level > 0 || headingOf(one))
    }

    /** Answers below a new question begin anew, and a simple list on the line of a sub-point becomes sub-points. */
    function goOn(points: ForeignParagraph[]) {
      const levels = levelsOf(points)
      return points[0] === first && (levels.length > 1 || levels[0]! >= ofPlace!.level)
    }
  }
}

const levelsOf = (points: ForeignParagraph[]) => [
  ...new Set(points.map(({ signed }) => signed!.level)),
]

/** Only clauses have signs such as § 1, Art. 1 or 第一条. Answers and steps can have the same numbers as their question. */
const isClause = ({ kind, node }: ListItem) =>
  kind === 'ordered' && /§|条|\bart/i.test(val(node, 'w:lvlText') ?? '')

/** The clause in whose text the place is, if its list goes on below. */
function clauseAround({ numbering }: WordFile, { $from, $to }: Place): ListItem | undefined {
  let [above, around]: ListItem[] = []
  $from.doc.descendants((node, position) => {
    const item = node.isTextblock && !around ? numbering.itemOf(node.attrs) : undefined
    if (!item || !isClause(item)) return
    if (position < $from.pos) above = item
    else if (position > $to.pos && item.list === above?.list) around = above
  })
  return around
}

/**
 * Whether this file has headings, apart from what is replaced, and how they are numbered: by style, the list and level of the last
 * one above the place, or else of the first one below.
 */
function headingsBeside(file: WordFile, { $from, $to }: Place) {
  let exist = false
  const numbers = new Map<string, Point>()
  $from.doc.descendants((node, position) => {
    const isReplaced = position < $to.pos && position + node.nodeSize > $from.pos
    if (isReplaced || !isChapter(file, node)) return
    exist = true
    const { style } = node.attrs
    const item = file.numbering.itemOf(node.attrs)
    if (item && (position < $from.pos || !numbers.has(style)))
      numbers.set(style, { list: item.list, level: item.level })
  })
  return { exist, numbers }
}
