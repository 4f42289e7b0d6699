/** A sheet's conditional formats, as the grid's rules. Those that the grid can't show are left out. */
import { child, childrenNamed, type XmlNode } from '../../package/xml'
import { shownFormula } from '../formulas/tokens'
import type { Range, Sheet } from '../model'
import { cellName, parseRange } from './address'
import type { Styles } from './styles'
import { isOff, isOn, numberOf } from './values'

/**
 * The brackets keep an operand whole: equal with the operand A1=A2 gives B2=(A1=A2), where
 * B2=A1=A2 would compare from left to right.
 */
const COMPARISONS: Record<string, (cell: string, first?: string, second?: string) => string> = {
  equal: (cell, first) => `${cell}=(${first})`,
  notEqual: (cell, first) => `${cell}<>(${first})`,
  greaterThan: (cell, first) => `${cell}>(${first})`,
  greaterThanOrEqual: (cell, first) => `${cell}>=(${first})`,
  lessThan: (cell, first) => `${cell}<(${first})`,
  lessThanOrEqual: (cell, first) => `${cell}<=(${first})`,
  between: (cell, first, second) => `AND(${cell}>=(${first}),${cell}<=(${second}))`,
  notBetween: (cell, first, second) => `OR(${cell}<(${first}),${cell}>(${second}))`,
}

/**
 * Counts for each range of a rule by itself, not for their sum.
 */
const MAX_RULE_CELLS = 500_000

const TEXT_TESTS = [
  'containsText',
  'notContainsText',
  'beginsWith',
  'endsWith',
  'containsBlanks',
  'notContainsBlanks',
  'containsErrors',
  'notContainsErrors',
]

/**
 * Rules are sorted over all groups, since their priorities hold for the whole sheet. The sort is
 * stable, so equal priorities keep the file's order, and a rule without one counts as 0.
 */
export function readConditionalFormats(root: XmlNode, sheet: Sheet, styles: Styles) {
  const rules = childrenNamed(root, 'conditionalFormatting').flatMap(group => {
    // One attribute can list several ranges, parted by spaces. A group that keeps none of them
    // gives no rules, so each rule read below has a first range.
    const ranges = (group.attributes.sqref ?? '')
      .split(/\s+/)
      .flatMap(text => clip(parseRange(text), sheet) ?? [])
    return ranges.length ? childrenNamed(group, 'cfRule').map(node => ({ node, ranges })) : []
  })
  const priority = ({ attributes }: XmlNode) => numberOf(attributes.priority) ?? 0
  const read = rules
    .sort((one, other) => priority(one.node) - priority(other.node))
    .flatMap(({ node, ranges }, at) => {
      // A rule is tried as a graphic first, which gives nothing for types without an element of
      // their own. The index in cfId is that of the sorted list, so rules left out leave gaps but
      // ids stay unique.
      const rule = readGraphic(node, styles) ?? readHighlight(node, ranges[0]!, styles)
      const stopIfTrue = isOn(node.attributes.stopIfTrue)
      return rule ? [{ cfId: `${sheet.id}-${at}`, ranges, stopIfTrue, rule }] : []
    })
  // The grid declares these texts as enumerations, which only its own code can name.
  return read as Sheet['conditionalFormats']
}

/** Shortens a rule's range. The grid works the rule out for each cell, and would hang on whole columns. */
function clip(range: Range | undefined, { rowCount, columnCount }: Sheet): Range | undefined {
  if (!range || range.startRow >= rowCount || range.startColumn >= columnCount) return undefined
  const endColumn = Math.min(range.endColumn, columnCount - 1)
  // Four columns keep at most 125,000 rows. The range's start never moves, as a rule's relative
  // references count from its first cell.
  const height = Math.ceil(MAX_RULE_CELLS / (endColumn - range.startColumn + 1))
  const endRow = Math.min(range.endRow, rowCount - 1, range.startRow + height - 1)
  return { ...range, endRow, endColumn }
}

/**
 * A rule without a test is dropped, even if it has a style. The comparison is written for the top
 * left cell of the rule's first range.
 */
function readHighlight(node: XmlNode, range: Range, styles: Styles): object | undefined {
  const test = readTest(node, cellName(range.startRow, range.startColumn))
  const style = styles.ofDifference(node.attributes.dxfId)
  return test && { type: 'highlightCell', style, ...test }
}

function readTest(node: XmlNode, firstCell: string): object | undefined {
  const { type = '', operator = '', text, timePeriod, rank, bottom, percent } = node.attributes
  const formulas = childrenNamed(node, 'formula').map(one => one.text)
  // These tests go by the rule's text attribute, so formulas that come with them aren't used.
  if (TEXT_TESTS.includes(type)) return { subType: 'text', operator: type, value: text }
  switch (type) {
    case 'uniqueValues':
    case 'duplicateValues':
      return { subType: type }
    case 'timePeriod':
      return { subType: type, operator: timePeriod }
    case 'top10':
      return {
        subType: 'rank',
        isBottom: isOn(bottom),
        isPercent: isOn(percent),
        value: Number(rank),
      }
    case 'aboveAverage': {
      // The two attributes together name the operator: aboveAverage off and equalAverage on give
      // "lessThanOrEqual".
      const side = isOff(node.attributes.aboveAverage) ? 'lessThan' : 'greaterThan'
      const orEqual = isOn(node.attributes.equalAverage) ? 'OrEqual' : ''
      return { subType: 'average', operator: side + orEqual }
    }
  }
  // The types that are left work by a formula, so without one there is nothing to test.
  if (!formulas[0]) return undefined
  if (type === 'expression') return { subType: 'formula', value: shownFormula(formulas[0]) }
  // Only the table's own keys count, as a plain lookup would also find inherited names such as
  // "toString".
  if (type !== 'cellIs' || !Object.hasOwn(COMPARISONS, operator)) return undefined
  const numbers = formulas.map(numberOf)
  // One operand that isn't a plain number turns the whole comparison into a formula: greaterThan
  // with $A$1, for a range from B2, becomes B2>($A$1).
  if (numbers.includes(undefined))
    return {
      subType: 'formula',
      value: shownFormula(COMPARISONS[operator]!(firstCell, ...formulas)),
    }
  // Both between and notBetween take the pair of numbers, the other operators a single one.
  return { subType: 'number', operator, value: /between/i.test(operator) ? numbers : numbers[0] }
}

/**
 * The details are in a child element named like the rule's type. If it is absent or has fewer than
 * two stops, the result is undefined and readHighlight gets its turn. With three icons, the
 * highest stop gets the id "0", or "2" when the set is reversed.
 */
function readGraphic(node: XmlNode, { color }: Styles): object | undefined {
  const { type = '' } = node.attributes
  const graphic = child(node, type)
  const stops = childrenNamed(graphic, 'cfvo')
  // A colour that can't be told becomes white rather than being dropped, as stops and colours are
  // paired by position.
  const colors = childrenNamed(graphic, 'color').map(one => color(one) ?? '#ffffff')
  if (!graphic || stops.length < 2) return undefined
  const isShowValue = !isOff(graphic.attributes.showValue)

  if (type === 'colorScale') {
    const config = stops.map((stop, index) => ({
      index,
      color: colors[index],
      value: limitOf(stop),
    }))
    return { type, config }
  }
  if (type === 'dataBar') {
    const [min, max] = stops.map(limitOf)
    const config = { min, max, isGradient: true, positiveColor: colors[0], nativeColor: '#ff0000' }
    return { type, isShowValue, config }
  }
  // The file lists the icons from the lowest value up, the grid from the highest down.
  const config = stops.toReversed().map((stop, at) => ({
    operator: isOff(stop.attributes.gte) ? 'greaterThan' : 'greaterThanOrEqual',
    value: limitOf(stop),
    iconType: graphic.attributes.iconSet ?? '3TrafficLights1',
    iconId: String(isOn(graphic.attributes.reverse) ? stops.length - 1 - at : at),
  }))
  return { type, isShowValue, config }
}

/**
 * The lowest and highest value need no number. A limit that isn't a number is a formula whatever
 * its type says, and a plain number given as a formula becomes "num": the type formula with "10"
 * gives num and 10.
 */
function limitOf({ attributes: { type, val = '0' } }: XmlNode) {
  if (type === 'min' || type === 'max') return { type }
  const value = numberOf(val)
  if (value === undefined) return { type: 'formula', value: shownFormula(val) }
  return { type: type === 'formula' ? 'num' : type, value }
}
