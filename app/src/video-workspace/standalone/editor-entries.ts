/**
 * What the editor's page and its host tell each other. A film is open in one page at a time: the one that was opened last,
 * whose name the host has stored beside the film.
 */

/** The one editing session of a host, by which the page names its entries. */
export const SESSION = 'standalone'
/** A page that opens takes the film here. */
export const TAKE_PATH = '/api/take'
export const ENTRIES_PATH = '/api/entries'
/** The page's name, with each of its requests. */
export const PAGE_HEADER = 'x-video-page'
/** The status that a page gets once another one has taken the film. */
export const TAKEN = 423

export type Entries = Record<string, string>

export interface TakenFilm {
  /** The same for all hosts of one film. */
  film: string
  page: string
  /** The page that had the film before. */
  before?: string
  /** What is stored of the film's changes that are in no version yet. */
  entries: Entries
}

export interface EntryWrite {
  key: string
  /** Empty when the entry has been removed. */
  text: string
}
