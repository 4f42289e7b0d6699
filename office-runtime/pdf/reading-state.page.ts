/** Where the reader was in the PDFs that were open last. */

const KEY = 'pdf.readingStates'
const MAX_FILES = 100

export interface ReadingState {
  /** The first page in view. `left` and `top` are the point of it that lies in the view's corner. */
  page: number
  left?: number
  top?: number
  /** A factor, or a name such as "page-width". */
  zoom: string
}

export const recall = (fileKey: string) => readAll().get(fileKey)

export function remember(fileKey: string, state: ReadingState) {
  const others = [...readAll()].filter(([key]) => key !== fileKey)
  localStorage.setItem(KEY, JSON.stringify([[fileKey, state], ...others].slice(0, MAX_FILES)))
}

function readAll(): Map<string, ReadingState> {
  try {
    return new Map(JSON.parse(localStorage.getItem(KEY) ?? '[]'))
  } catch {
    return new Map() // the document opens at its start
  }
}
