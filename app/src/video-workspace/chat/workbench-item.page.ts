/** What is known of one film that the workspace's page previews, and of the attempt to open it. */
import { steadyNow } from '../../lib/clock'
import type { createPanel, OpenDiagnostic } from './workbench-panel.page'

export interface Failure {
  code?: string
  message?: string
  diagnostic?: OpenDiagnostic
}
export interface Box {
  x: number
  y: number
  width: number
  height: number
}
export interface ViewStatus {
  requestId?: string
  resourceId?: string
  viewId?: string
  state: string
  awaitingInput?: boolean
  error?: Failure
}
/** What the client offers the page: to open files, and to lay a view over the page. */
export interface LocalPreview {
  open?(input: object): Promise<{
    succ: boolean
    resourceId?: string
    nativeVideoEntry?: boolean
    videoRepair?: { projectRef?: string }
    error?: Failure
  }>
  release(resourceId: string): Promise<unknown>
}
export interface OfficePreview {
  open?(input: object): Promise<{ succ: boolean; viewId?: string; error?: Failure }>
  close(viewId: string): Promise<unknown>
  layout(input: object): Promise<unknown>
  cancelOpen?(requestId: string): Promise<unknown>
  setTheme?(input: object): Promise<unknown>
  status?(input: { viewId: string }): Promise<{ succ: boolean; status?: ViewStatus }>
  subscribe?(listener: (status: ViewStatus) => void): (() => void) | undefined
  videoRepair?(input: object): Promise<{
    succ: boolean
    filled?: boolean
    pending?: boolean
    state?: string
    query?: string
    error?: Failure
  }>
}
interface TaskFile {
  file_id?: string
  url?: string
  file_name?: string
  local_path?: string
  previewMetadataError?: string | { code?: string }
  artifact_href?: string
}
/** The page's preview of one file of a task. */
export interface FilePreview extends Element {
  file?: TaskFile
  active?: boolean
  inline?: boolean
  nativePreviewVisible?: boolean
  unavailableReason?: unknown
  onRetryMetadata?: (file: TaskFile) => unknown
}

export interface Attempt {
  requestId: string
  stage: 'access' | 'view'
  isCancelled: boolean
  isReady: boolean
  hasFailed: boolean
  resourceId?: string
  viewId?: string
  statusTimer?: ReturnType<typeof setInterval>
}
export interface Item {
  node: FilePreview
  surface: Element
  path?: string
  identity: string
  task: string
  isDisposed: boolean
  startedAt: number
  deadline: number
  phase: string
  phaseAt: number
  stageDurations: Record<string, number>
  openRequestId: string
  metadataRetries: number
  isMetadataPending: boolean
  isMetadataStopped: boolean
  retryCounts: { access: number; view: number }
  attempt?: Attempt
  projectRef?: string
  authorizationStarted?: number
  diagnostic?: OpenDiagnostic
  panel?: ReturnType<typeof createPanel>
  layout: string
  waitTimer?: ReturnType<typeof setTimeout>
  retryTimer?: ReturnType<typeof setTimeout>
}

/** Marks a preview that the editor has taken over. */
export const ADOPTED = 'data-orvo-video-workbench'
/** The wait before the first retry; each further one takes this much longer. */
export const RETRY_STEP_MS = 350

export const quietly = (work: () => unknown) => {
  Promise.resolve()
    .then(work)
    .catch(() => {}) // nothing depends on whether it succeeds
}
export const newId = (prefix: string) =>
  prefix +
  (globalThis.crypto?.randomUUID?.() ??
    `${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}`)

/** Begins the next phase, and adds the time since the last call to the phase that ends. */
export function enter(item: Item, phase: string) {
  const now = steadyNow()
  const spent = item.stageDurations[item.phase] ?? 0
  item.stageDurations[item.phase] = spent + Math.max(0, now - item.phaseAt)
  item.phase = phase
  item.phaseAt = now
}

export const retriesOf = ({ retryCounts, metadataRetries }: Item) =>
  retryCounts.access + retryCounts.view + metadataRetries
