/** What the fill handle continues otherwise than Univer would. */
import { Direction, type ICellData, type Nullable, numfmt } from '@univerjs/core'
import {
  AUTO_FILL_APPLY_TYPE,
  AUTO_FILL_HOOK_TYPE,
  AutoFillTools,
  type IAutoFillRule,
  IAutoFillService,
} from '@univerjs/preset-sheets-core'
import { toGridInput } from './cells'
import { fromText } from './csv.page'
import type { Grid } from './grid.page'
import { readWrittenDate, writeDate } from './typed-numbers'
import { csvSetting } from './univer.page'

type Series = NonNullable<NonNullable<IAutoFillRule['applyFunctions']>['SERIES']>

/** "6.90", "1.250,00" or "€ 5". A code, date, version or IP address has zeros in front or more points. */
const AMOUNT =
  /^(?=.*[.,\p{Sc}%])(?!\d+(?:\.\d+){3}$)[-+]?(?:\p{Sc}\s?)?(?:0|[1-9]\d*|[1-9]\d{0,2}(?:([.,])\d{3})+(?!\1))(?:[.,]\d+)?(?:\s?[\p{Sc}%])?$/u

const HOUR = 3_600_000
const DAY = 24 * HOUR
const DAY_IN_SECONDS = DAY / 1000

export function fillAsExcel({ injector, isCsv, workbook }: Grid) {
  const rules = injector.get(IAutoFillService).getRules()
  const replace = (type: string, change: (rule: IAutoFillRule, series: Series) => object) => {
    const index = rules.findIndex(rule => rule.type === type)
    const rule = rules[index]!
    rules[index] = { ...rule, ...change(rule, rule.applyFunctions!.SERIES!) }
  }
  const countUp = rules.find(({ type }) => type === 'extendNumber')!.applyFunctions!.SERIES!
  if (isCsv) replace('number', rule => countAmounts(rule, countUp))
  replace('date', (_, series) =>
    isCsv
      ? countWrittenDates(series)
      : countHours(series, cell => isTime(workbook.getStyles().getStyleByCell(cell)?.n?.pattern)),
  )
  fillLinks(injector.get(IAutoFillService), workbook)
}

function isTime(pattern = ''): boolean {
  const { year, month, day, hours } = numfmt.getFormatDateInfo(pattern)
  return !!hours && !year && !month && !day
}

/** Univer would copy no links, and remove those of the filled cells. */
function fillLinks(service: IAutoFillService, workbook: Grid['workbook']) {
  service.addHook({
    id: 'links',
    type: AUTO_FILL_HOOK_TYPE.APPEND,
    onBeforeSubmit({ subUnitId, source, target }, direction, applyType, cells) {
      const sheet = workbook.getSheetBySheetId(subUnitId)!
      const isBackwards = direction === Direction.UP || direction === Direction.LEFT
      // The source is repeated, starting beside it.
      const sourceOf = (from: number[], to: number[], at: number) =>
        isBackwards ? from.at(-1 - ((to.length - 1 - at) % from.length))! : from[at % from.length]!
      for (const [down, row] of target.rows.entries())
        for (const [across, column] of target.cols.entries()) {
          const cell = cells[row]?.[column]
          const sourceRow = sourceOf(source.rows, target.rows, down)
          const sourceColumn = sourceOf(source.cols, target.cols, across)
          const copied =
            applyType !== AUTO_FILL_APPLY_TYPE.ONLY_FORMAT &&
            sheet.getCellRaw(sourceRow, sourceColumn)?.custom
          const custom = copied || sheet.getCellRaw(row, column)?.custom
          if (cell && custom) cell.custom = custom
        }
    },
  })
}

/** Univer rounds to five decimals of a day: 9:30 would be 9:29 in other programs. */
function toSeconds(cell: Nullable<ICellData>): Nullable<ICellData> {
  const seconds = Math.round(Number(cell?.v) * DAY_IN_SECONDS)
  return typeof cell?.v === 'number' ? { ...cell, v: seconds / DAY_IN_SECONDS } : cell
}

/** After 8:00 comes 9:00, where Univer would add a day. */
function countHours(
  series: Series,
  isTime: (cell: Nullable<ICellData>) => boolean,
): Partial<IAutoFillRule> {
  return {
    applyFunctions: {
      SERIES(group, count, direction, ...rest) {
        const [cell] = group.data
        if (group.data.length > 1 || !isTime(cell))
          return series(group, count, direction, ...rest).map(toSeconds)
        const isBackwards = direction === Direction.UP || direction === Direction.LEFT
        const filled = AutoFillTools.fillCopy(group.data, count).map((copy, index) => {
          const hours = isBackwards ? -index - 1 : index + 1
          const time = Math.round(Number(cell?.v) * DAY) + hours * HOUR
          return { ...copy, v: (time < 0 ? (time % DAY) + DAY : time) / DAY }
        })
        return AutoFillTools.reverseIfNeed(filled, isBackwards)
      },
    },
  }
}

/** A csv file keeps 31/12/2026 and 17:59 as texts, whose last digits Univer would count up. */
function countWrittenDates(series: Series): Partial<IAutoFillRule> {
  const read = (cell: Nullable<ICellData>) =>
    typeof cell?.v === 'string' && !cell.f && !cell.si
      ? readWrittenDate(cell.v, csvSetting(cell.v))
      : undefined
  return {
    match: cell => !!read(cell),
    applyFunctions: {
      SERIES(group, ...rest) {
        const texts = group.data.map(cell => String(cell?.v))
        const dates = group.data.map(cell => read(cell)!)
        // After 9/1/2027 and 10/10/2027 no month needs two digits.
        const [pattern = ''] = dates
          .map(date => date.pattern)
          .sort((one, other) => one.length - other.length)
        const data = group.data.map((cell, index) => ({ ...cell, v: dates[index]!.value }))
        const { SERIES } = countHours(series, () => isTime(pattern)).applyFunctions!
        return SERIES!({ ...group, data }, ...rest).map(cell => {
          const value = Number(cell?.v)
          const clock = isTime(pattern) ? value - Math.floor(value) : value
          return { ...cell, ...toGridInput(fromText(writeDate(clock, pattern, texts)), {}, true) }
        })
      },
    },
  }
}

/** A csv file keeps 6.90 as a text, whose last digits Univer would count up. */
function countAmounts(
  { match, applyFunctions }: IAutoFillRule,
  countUp: Series,
): Partial<IAutoFillRule> {
  const series = applyFunctions!.SERIES!
  const isAmount = (value: unknown) => typeof value === 'string' && AMOUNT.test(value)
  return {
    match: (cell, accessor) => match(cell, accessor) || isAmount(cell?.v),
    applyFunctions: {
      SERIES(group, count, direction, ...rest) {
        const values = group.data.map(cell => cell?.v)
        const decimals = Math.max(...values.map(value => `${value}`.split('.')[1]?.length ?? 0))
        const isSingle = values.length === 1 && (decimals > 0 || isAmount(values[0]))
        // After "5%" and "10%" comes "15%".
        const around = values.map(value => `${value}`.replace(/^(\D+)?\d+(\D+)?$/, '$1 $2'))
        if (!isSingle && isAmount(values[0]) && new Set(around).size === 1)
          return countUp(group, count, direction, ...rest)
        if (isSingle || values.some(value => Number.isNaN(Number(value)))) {
          const isBackwards = direction === Direction.UP || direction === Direction.LEFT
          const data = isBackwards ? group.data.toReversed() : group.data
          return AutoFillTools.reverseIfNeed(AutoFillTools.fillCopy(data, count), isBackwards)
        }
        const filled = series(group, count, direction, ...rest)
        if (!values.some(isAmount)) return filled
        return filled.map(cell => {
          const content = fromText(Number(cell?.v).toFixed(decimals))
          return { ...cell, ...toGridInput(content, {}, true) }
        })
      },
    },
  }
}
