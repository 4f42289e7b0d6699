/** The messages about documents that the system opened with the client, or that the user chose in a page. */
import { notice, push, request } from '../../../lib/messages'

/** What a page knows of a file: never its path. */
export interface DocumentFileDescriptor {
  fileOpenId: string
  fileType: string
  fileId: string
  name: string
  defaultOpenId: string
  kind: string
  size: number
  previewLimit: number
}

export interface DocumentDelivery {
  deliveryId: string
  files: DocumentFileDescriptor[]
  errors: { name: string; code: string }[]
}

export interface DefaultChangeResult {
  fileId: string
  success: boolean
}

/** Why the page is told of a change. Undefined means that documents wait for the page to fetch them. */
export type ChangeReason =
  undefined | 'analytics' | { defaults: true; result?: DefaultChangeResult }

export const DOCUMENT_REQUEST = request<{ method: string; input?: unknown }, object>(
  'document-open:invoke',
)
export const DOCUMENTS_CHANGED = push<ChangeReason>('document-open:changed')
export const DOCUMENT_VIEW_STATUS = push<object>('document-open:office-status')
export const DOCUMENT_SELECTION = push<object>('document-open:office-selection')

/** From an editor's own page, for the analytics. */
export const DOCUMENT_OPERATION = notice<{
  type: 'edit' | 'parse-start' | 'parse-result'
  id?: string
  result?: 'success' | 'partial' | 'fail'
  reason?: string
}>('orvo:document-operation')
