/** What a device's page and the main process tell each other about previews of local files. */
import { push, request } from '../../lib/messages'
import type { VideoOpenDiagnostic } from '../../video-workspace/engine/open-failure'

export interface PreviewOpenRequest {
  /** Absolute, or a virtual path into the agents' workspace. */
  localPath: string
  /** One that begins with "video-open-" opens a film, which can be cancelled. */
  requestId?: string
  /** Whether the user may be asked for a document outside the admitted folders. */
  requestDirectoryAccess?: boolean
  /** The percent-decoded form of the path, for when nothing has the literal name. */
  directoryAccessFallbackPath?: string
}

export interface LocalPreviewOpenResult {
  resourceId: string
  previewUrl: string
  mimeType: string
  size: number
  revision: number
  versionTag: string
}

export interface PreviewCheck {
  available: boolean
  revision: number
  /** Only when available. */
  versionTag?: string
}

export interface LocalPreviewChange {
  resourceId: string
  revision: number
  eventType: 'changed' | 'deleted' | 'recreated' | 'revoked'
  /** Not with "revoked". */
  versionTag?: string
}

type Failure = { succ: false; error: { code: string; diagnostic?: VideoOpenDiagnostic } }

export type PreviewOpenReply = (
  | ({ succ: true; apiVersion: number; nativeVideoEntry?: true } & LocalPreviewOpenResult)
  | Failure
) & {
  directoryAccessFallbackHandled?: true
  /** How the page names a film when it asks for its repair. */
  videoRepair?: { projectRef: string }
}

export const PREVIEW_API_VERSION = 2

export const PREVIEW_OPEN = request<PreviewOpenRequest, PreviewOpenReply>('local-preview:open')
export const PREVIEW_CHECK = request<
  { resourceId: string; revision: number },
  ({ succ: true } & PreviewCheck) | Failure
>('local-preview:check')
export const PREVIEW_RELEASE = request<string, { succ: boolean }>('local-preview:release')
export const PREVIEW_CHANGED = push<LocalPreviewChange>('local-preview:changed')
