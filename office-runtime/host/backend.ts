/** The main-process half of an editor: it turns a file into what the page shows, and the page's draft into a file. */
import type { Bytes } from '../package/zip'

export interface DocumentSource {
  bytes: Bytes
  /** The usual extension of the file's format, in lower case, without the dot. */
  extension: string
  editable: boolean
  /** Runs a script in the page. Rejects when the page is gone or the script fails. */
  runInPage(script: string): Promise<unknown>
}

export interface Backend {
  /** What the page opens. */
  content(): unknown
  /** Turns the page's draft, which is unchecked, into a file. `onSaved` is called once the file is on disk. */
  serialize(draft: unknown): Promise<{ bytes: Bytes; onSaved?(): void }>
  /** Answers the page's `callModel`. */
  answer?(message: unknown): unknown
  /** The document as agents' tools see and change it. */
  agent?: unknown
  /** Changes with each edit of an agent that goes through `agent`. */
  version?(): unknown
  dispose?(): void
}

export type OpenBackend = (source: DocumentSource) => Backend | Promise<Backend>

/** For a page that reads and writes the format itself. */
export const passBytes: OpenBackend = ({ bytes }) => ({
  content: () => bytes,
  async serialize(draft) {
    if (!(draft instanceof Uint8Array)) throw new TypeError('the draft is no file')
    return { bytes: draft as Bytes }
  },
})
