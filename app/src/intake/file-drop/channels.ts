/** The messages by which dropped files reach the main window's page. Only its bridge script sees the paths. */
import { notice, push } from '../../lib/messages'

export const OS_DRAG_DROP = 'os-drag-drop'

export interface AcceptedFileDrop {
  paths: string[]
  /** The page must show this batch even when the user has closed the previous one. */
  forceHome: boolean
  source: string
}

export interface FileDropDiagnostic {
  stage: string
  deliveryId: string
  hostname?: string
  callbackReady?: boolean
}

export const DESKTOP_FILES_DROP = push<AcceptedFileDrop & { deliveryId: string }>(
  'file-drop:deliver',
)
export const DESKTOP_FILES_DROP_ACK = notice<{ deliveryId: string; error?: string }>(
  'file-drop:delivered',
)
export const DESKTOP_FILES_DROP_DIAGNOSTIC = notice<FileDropDiagnostic>('file-drop:diagnostic')
