/** What the selection toolbar and its host tell each other. Lengths count UTF-16 code units. */
import type { Theme } from '../channels'

export const MAX_SELECTION = 64_000
export const MAX_INSTRUCTION = 2000
export const MAX_IMAGE_URL_LENGTH = 28 * 1024 * 1024

export interface SelectionAction {
  label: string
  prompt: string
}

export interface SelectionConfig {
  /** The first action asks for an instruction; the others run at once. */
  actions: SelectionAction[]
  labels: Record<string, string | undefined>
  theme: Theme
  active: boolean
  /** Everything from here on is missing when the owner's configuration was refused. */
  kind?: string
  extension?: string
  supportsImageSelection?: boolean
  requiresLogin?: boolean
  supportsSelectionAnalytics?: boolean
}

export interface SelectionSnapshot {
  selectionId: string
  text: string
  type: 'text' | 'cells' | 'image'
  /** Where the selection lies, in its editor's own terms. */
  anchor: unknown
  rangeLabel: string
  image?: { dataUrl: string; mimeType: 'image/png' }
}

export type SelectionInput =
  | { selectionId: string; index: number; label: string; instruction: string }
  | { selectionId: string; index: 0; label: string; opened: true }
  | { requestLogin: true }

export type SubmitAnswer = { succ: boolean; requestId?: string }

export type SelectionStateMessage =
  | { type: 'configure'; config: SelectionConfig }
  | { type: 'started'; requestId: string }
  | { type: 'complete'; requestId: string; status: string }

/** `orvoOfficeSelection` in a document's page. */
export interface SelectionBridge {
  submit(input: SelectionInput): Promise<SubmitAnswer>
  cancel(requestId: string): Promise<{ succ: boolean }>
  onState(listener: (message: SelectionStateMessage) => void): () => void
}
