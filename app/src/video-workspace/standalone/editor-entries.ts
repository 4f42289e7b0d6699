/** What the editor's page and its host tell each other about the entries of the browser's storage. */

/** The one editing session of a host, by which the page names its entries. */
export const SESSION = 'standalone'
export const ENTRIES_PATH = '/api/entries'

export interface StoredEntries {
  /** The same for all hosts of one film. */
  film: string
  entries: Record<string, string>
  /** How often an entry has been written since the host began. Entries that nobody has written are missing. */
  numbers: Record<string, number>
}

export interface EntryWrite {
  key: string
  /** Missing when the entry has been removed. */
  text?: string
  /** The number of the entry that this text was made from. Without it, the text replaces any other. */
  number?: number
}

export interface WriteAnswer {
  number: number
  /** Nothing was written, since the entry has changed in another browser. This is its text, empty if it's gone. */
  newer?: string
}
