/** Text from elsewhere: nothing of it is kept but its words, pictures, links, tables and these formats. */
import type { Formats } from '../format/properties'
import type { ForeignPicture } from './new-picture'
import type { TableForm } from './new-table'

export interface ForeignParagraph {
  heading?: number
  /** Null for a line that is no point; undefined where the source doesn't say. */
  list?: string | null
  level?: number
  /** The same with the signs that it has in another Word file. */
  signed?: { list: string; level: number }
  /** Null for a common line; undefined where its style or its direction may put it elsewhere. */
  align?: string | null
  /** The indent and spacing that it has in a Word file. */
  layout?: Formats
  /** Stands here in place of the paragraph, with the content of its cells in their order. */
  table?: TableForm & { cells: ForeignParagraph[][] }
  runs: ForeignRun[]
}

export interface ForeignRun {
  /** A line feed is a line break. */
  text: string
  picture?: ForeignPicture
  address?: string
  formats: Formats
}

/** The id of the style that makes a line a heading of this file. */
export type HeadingOf = (paragraph: ForeignParagraph) => string | undefined
