/** Finds the formulas whose results must not be saved. Whoever opens the file next calculates those. */
import { overlap } from '../rules'
import type { Area, Inputs } from './inputs'

/** A range with more columns isn't listed under each of them. */
const MAX_LISTED_COLUMNS = 32

/** A formula: the cells that it fills, and what it reads. */
export type Formula = Area & Inputs

interface Happenings {
  /** Cells whose content differs from the file's. */
  edited: Area[]
  /** Cells whose value in the grid may be wrong, whatever their formulas are. */
  unsound: Area[]
}

/** Those that an edit reaches but the engine can't calculate, and all that depend on them or on an unsound cell. */
export function doubtfulAmong<One extends Formula>(
  formulas: One[],
  { edited, unsound }: Happenings,
): Set<One> {
  const isAnyBeyond = formulas.some(formula => formula.isBeyondEngine)
  const reached = isAnyBeyond ? [...reach(formulas, edited)] : []
  return reach(formulas, [...unsound, ...reached.filter(formula => formula.isBeyondEngine)])
}

/** The formulas within the areas, and all that read them, directly or not. */
function reach<One extends Formula>(formulas: One[], start: Area[]): Set<One> {
  if (!start.length) return new Set()
  const takeReaders = indexReaders(formulas)
  const reached = new Set(formulas.filter(formula => formula.readsAnything))
  const due = [...start, ...reached]
  for (const area of due) {
    for (const reader of takeReaders(area)) {
      if (!reached.has(reader)) due.push(reader)
      reached.add(reader)
    }
  }
  return reached
}

/** Returns the look-up. It gives each reader of a range only once. */
function indexReaders<One extends Formula>(formulas: One[]) {
  const lists = new Map<string, Set<Area & { reader: One }>>()
  for (const reader of formulas) {
    for (const { sheetId, range } of [reader, ...reader.areas]) {
      const { startRow, endRow, startColumn, endColumn } = range
      const entry = { sheetId, range, reader }
      const add = (key: string) => lists.set(key, (lists.get(key) ?? new Set()).add(entry))
      if (startRow === endRow) add(`${sheetId} row ${startRow}`)
      else if (endColumn - startColumn >= MAX_LISTED_COLUMNS) add(sheetId)
      else for (let at = startColumn; at <= endColumn; at++) add(`${sheetId} column ${at}`)
    }
  }

  return function* takeReaders({ sheetId, range }: Area) {
    const keys = [sheetId]
    for (let at = range.startRow; at <= range.endRow; at++) keys.push(`${sheetId} row ${at}`)
    for (let at = range.startColumn; at <= range.endColumn; at++)
      keys.push(`${sheetId} column ${at}`)
    for (const list of keys.flatMap(key => lists.get(key) ?? [])) {
      for (const entry of list) {
        if (!overlap(entry.range, range)) continue
        list.delete(entry)
        yield entry.reader
      }
    }
  }
}
