/** The global `floatingBall` of the ball, menu, prompt and cards pages. The main process decides who may use what. */

import type { ActivityMode, TaskIdentity } from '../../desktop-pets/records'
import type {
  CardsLayoutReport,
  CardsRevision,
  CardsState,
  FloatingBallViewState,
  ImagePreview,
  MenuAction,
  Result,
  ScreenshotIntent,
} from '../records'

/**
 * Pages with different states share one bridge type, so a reader of the state has to tell the two
 * shapes apart.
 */
type State = FloatingBallViewState | CardsState

export interface FloatingBallBridge {
  surface: string
  platform: string
  getState(): Promise<Result<State>>
  getPetImage(): Promise<Result<ImagePreview & { manifest: unknown }>>
  /**
   * A number is sent as the card's index, counted from 0, and an identity as its own two ids.
   */
  openPetTask(identity: number | TaskIdentity): Promise<Result>
  dismissPetTask(identity: TaskIdentity): Promise<Result>
  /**
   * The main process takes 1 to 50 identities and refuses the whole batch if one of them is
   * malformed.
   */
  dismissPetTasks(value: CardsRevision & { identities: TaskIdentity[] }): Promise<Result>
  /**
   * The report must carry the revision of the layout now in force, or it is answered with `STALE`.
   */
  resizePetCards(layout: CardsLayoutReport): Promise<Result>
  setPetActivityMode(value: CardsRevision & { mode: ActivityMode }): Promise<Result>
  setPetHovered(hovered: boolean): Promise<Result>
  openEntry(): Promise<Result>
  drag(phase: 'down' | 'up'): Promise<Result>
  menuAction(action: MenuAction): Promise<Result<unknown>>
  getPromptPreview(): Promise<Result<ImagePreview>>
  promptAction(intent: ScreenshotIntent): Promise<Result>
  closePrompt(): Promise<Result>
  /** Both return how to unsubscribe. */
  onPromptChanged(listener: () => void): () => void
  onStateChanged(listener: (state: State) => void): () => void
}
