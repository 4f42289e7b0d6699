/** What the steps of one binding share: the binder's collaborators, the caller's options and the trace. */
import type { ImportReport } from '../../core/cookies/cookie-import'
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
  /** True when the core acknowledged them. */
  syncCredentials: (credentials: ServerCredentials) => Promise<boolean>
  /** True when the browser's store holds the pair. */
  syncBrowserLogin: (login: LoginPair, report: ImportReport) => Promise<boolean>
  /** Brings the workspace page onto the new login; without it that is left to the caller. */
  refreshPage?: () => Promise<'refreshed' | 'deferred' | 'failed'>
  emit: (record: Fields) => void
  /** Binds the login that the client holds, in place of one that the caller gives. */
  bindCurrentClientSession?: boolean
}

export type DeviceCheck = Answer<{ device: DeviceRecord | undefined }>

export interface BindingRuntime {
  source?: string
  /** The client may be signed in already, but only to the account of the given login. */
  accountPolicy?: 'require_same_account'
  includeTargetUrl?: boolean
  signal?: AbortSignal
  onProgress?: (event: ProgressEvent) => void
  /** The client's login has been read: a later change of it means another account. */
  onAuthContextLocked?: () => void
  onDiagnosticStage?: (stage: string) => void
  onDiagnosticError?: (error: unknown) => void
  /** Waits for the device to be listed; without it the list is read once. */
  waitForDeviceReady?: (verifyCurrentDevice: () => Promise<DeviceCheck>) => Promise<DeviceCheck>
}

export interface BindingRun extends BinderOptions {
  runtime: BindingRuntime
  trace: BindingTrace
}

/** The user's login, and the device that is bound to its account. */
export interface Subject {
  login: LoginPair
  identity: DeviceIdentity
  /** Whether the binding may go on when this is the client's login now. */
  agreesWith: (clientLogin: LoginPair | null) => boolean
}
