/** What agents have changed in each open view, and what it takes to undo it. Kept in memory only. */
import type { CellRecord, CellRegion, HistoryTop, Written } from '../editor-agents'
import type { View } from './views'

const MAX_LOG = 20

export interface SheetUndo {
  type: 'sheet'
  sheetId: string
  range: CellRegion
  afterText: string
  beforeCells: CellRecord[][]
  written?: Written
}

export interface SlidesUndo {
  type: 'slides'
  /** The newest step of the deck's history right after the edit. */
  top: HistoryTop
  checks: { slide: number; elementId: string; before: string }[]
}

export interface LoggedEdit {
  editId: string
  summary: string
  /** A text editor's page keeps what its undo needs itself. */
  undo: { type: 'page' } | SheetUndo | SlidesUndo
  at: string
  undone: boolean
}

export type EditLog = ReturnType<typeof createEditLog>

export function createEditLog() {
  /** A log goes with its view; a reopened file is a new view. */
  const logs = new WeakMap<View, LoggedEdit[]>()
  /** Oldest first. */
  const logFor = (view: View) => logs.get(view) ?? []

  return {
    logFor,

    remember(view: View, edit: Omit<LoggedEdit, 'at' | 'undone'>) {
      const entry = { ...edit, at: new Date().toISOString(), undone: false }
      logs.set(view, [...logFor(view), entry].slice(-MAX_LOG))
    },
  }
}
