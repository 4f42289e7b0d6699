/** What the steps of one binding share: the binder's collaborators, the caller's options and the trace. */
import type { ImportOptions, ImportReport } from '../../core/cookies/cookie-import'
import type { ServerCredentials } from '../../core/cookies/login-delivery'
import type { LoginPair } from '../../foundation/login-cookie-names'
import type { Fields } from '../../lib/values'
import type { DeviceRecord } from '../../startup/first-page/device-selection'
import type { AccountClient, Answer, DeviceIdentity } from '../account/account-client'
import type { BindingTrace, ProgressEvent } from './binding-trace'

export interface BinderOptions {
  account: AccountClient
  getIdentity: () => DeviceIdentity
  getClientLogin: () => Promise<LoginPair | null>
  /** Resolves to true if the core has confirmed the credentials. */
  syncCredentials: (credentials: ServerCredentials) => Promise<boolean>
  /** Resolves to true if the browser's store contains the login. */
  syncBrowserLogin: (
    login: LoginPair,
    report: ImportReport,
    options: ImportOptions,
  ) => Promise<boolean>
  /** Reloads the workspace page with the new login. If absent, the caller does that. */
  refreshPage?: () => Promise<PageRefresh>
  emit: (record: Fields) => void
  /** If true, binds the client's own login instead of one that the caller gives. */
  bindCurrentClientSession?: boolean
}

export type PageRefresh = 'refreshed' | 'deferred' | 'failed'

export type DeviceCheck = Answer<{ device: DeviceRecord | undefined }>

export interface BindingRuntime {
  source?: string
  /** If set, the client may already be signed in, but only to the same account. */
  accountPolicy?: 'require_same_account'
  includeTargetUrl?: boolean
  signal?: AbortSignal
  onProgress?: (event: ProgressEvent) => void
  /** Called when the client's login has been read. From then on the binding belongs to its account. */
  onAuthContextLocked?: () => void
  onDiagnosticStage?: (stage: string) => void
  onDiagnosticError?: (error: unknown) => void
  /** Waits until the device is listed. If absent, the list is read only once. */
  waitForDeviceReady?: (verifyCurrentDevice: () => Promise<DeviceCheck>) => Promise<DeviceCheck>
}

export interface BindingRun extends BinderOptions {
  runtime: BindingRuntime
  trace: BindingTrace
}

/** The user's login, and the device that is bound to its account. */
export interface Subject {
  /** The login for the next request. The service may renew the client's own; a `BindingStop` says that it has ended. */
  getLogin: () => Promise<LoginPair>
  identity: DeviceIdentity
  /** Whether the binding may go on when this is the client's login now. */
  agreesWith: (clientLogin: LoginPair | null) => boolean
}
