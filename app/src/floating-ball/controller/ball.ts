/**
 * What all modules of the controller share: the state, the rules that follow from it, the queue that orders its
 * changes, and the collaborators. Each module adds its operations over this one record.
 */
import type { SerialQueue } from '../../lib/serial-queue'
import type { Log, NativeSide, WindowManager } from '../contracts'
import type { OpenMainTarget, ProductEvent, Result } from '../records'
import type { SettingsStore } from '../settings/settings-store'
import type { BallRules, BallState } from './state'

export interface Ball {
  state: BallState
  rules: BallRules
  /** A queued step never awaits another queued operation, and tests its preconditions again in its turn. */
  transitions: SerialQueue
  store: SettingsStore
  /** Undefined on a platform without a ball. */
  native: NativeSide | undefined
  /** Undefined until a floating window was first needed. */
  windows(): WindowManager | undefined
  /** Throws when the window manager cannot be made. */
  ensureWindows(): WindowManager
  broadcast(): void
  /** Never rejects. */
  openMain(target: OpenMainTarget): Promise<Result>
  /** Neither of these throws. */
  report(event: ProductEvent): void
  log: Log
}
