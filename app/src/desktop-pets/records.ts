/** The records that the desktop pet's modules and pages hand each other. Usable on both sides. */
import type { Rectangle } from '../lib/rectangle'

export type PetAction = 'idle' | 'running' | 'waiting' | 'failed' | 'waving' | 'jumping' | 'review'
export type PetSource = 'preset' | 'generated'

/** A validated `pet.json`. The install hash covers its JSON text, so the order of its keys is fixed. */
export interface PetManifest {
  id: string
  displayName: string
  description: string
  format: string
  spritesheetPath: string
  thumbnailPath?: string
  cellSize: Extent
  grid: { columns: number; rows: number }
  states: { idle: SpriteRow } & Partial<Record<PetAction, SpriteRow>>
}

export interface SpriteRow {
  row: number
  frames: number
}

export interface Extent {
  width: number
  height: number
}

/** From the first visible row of each action to one past its last. */
export type ActionBounds = Partial<Record<PetAction, { top: number; bottom: number }>>

/** The silhouette of all poses together, in the pixels of one cell. */
export interface PetGeometry {
  bounds: Rectangle
  /** One flag for each pixel of a cell, row by row. */
  mask: Uint8Array
  actionBounds: ActionBounds
}

/** In device-independent pixels, but for `bounds`, which is the part of each cell that is drawn. */
export interface PetLayout extends Extent {
  windowWidth: number
  windowHeight: number
  bounds?: Rectangle
  hitShape?: Rectangle[]
  actionBounds?: ActionBounds
}

/** PNG data URLs. */
export interface IdlePreview {
  frames: string[]
  fallbackImage: string
}

/** An installed pet. One that was listed without decoding is "pending" and has no pictures yet. */
export interface PetRecord {
  petId: string
  name: string
  description: string
  source: PetSource
  installedAt: string
  hash: string
  thumbnail?: string
  manifestPath?: string
  visualBounds?: Extent
  catalogId?: string
  previewStatus?: 'pending'
  idlePreview: IdlePreview
}

export interface PetAsset {
  manifest: PetManifest
  /** The encoded sprite sheet. */
  bytes: Uint8Array
  geometry: PetGeometry
  record: PetRecord
}

/** A valid package that is not installed. */
export interface PetPreview {
  manifest: PetManifest
  bytes: Uint8Array
  thumbnail: string
  hash: string
  visualBounds: Extent
  idlePreview: IdlePreview
  mimeType: string
}

/** A pet as the workspace pages see it. */
export interface DesktopPet {
  id: string
  source: 'preset' | 'user'
  catalogId?: string
  name: string
  description: string
  previewStatus?: 'pending'
  idlePreview: IdlePreview
  visualBounds: Extent
  assetManifest: string
  assetVersion: string
  assetChecksum: string
  available: true
  createdAt?: string
}

export type ActivityMode = 'hidden' | 'collapsed' | 'expanded'

export interface TaskIdentity {
  taskId: string
  turnId: string
}

export type TaskState =
  'needs_input' | 'success' | 'failed' | 'blocked' | 'reviewing' | 'ready' | 'running' | 'idle'

export interface TaskStep {
  id: string
  text: string
  state: 'running' | 'completed' | 'failed'
}

export interface PetTask extends TaskIdentity {
  state: TaskState
  title: string
  message: string
  steps?: TaskStep[]
  /** The conversation that a click on the card opens. */
  target?: { sessionId: string; sessionKey: string }
}

/** One report of the agents' work. */
export interface PetStatus extends PetTask {
  eventSeq: number
  viewGeneration: number
  tasks?: PetTask[]
}

/** A task as it is shown: a finished one keeps the pet's action until `terminalUntil`. */
export interface PresentedTask extends PetTask {
  terminalUntil?: number
}

export interface PetCard extends PresentedTask {
  slot: 'current' | 'completed'
}

export interface PetPresentation {
  action: PetAction
  actionKey: string
  activityMode: ActivityMode
  activityRevision: number
  deletedTaskIds: string[]
  cards: PetCard[]
}

export interface ChannelDefaultPet {
  channelId?: string
  catalogId: string
  configVersion: string
  assetChecksum: string
}

/** What the settings pages see. */
export interface DesktopPetState {
  available: boolean
  selectedPetId: string | null
  selectedPet: DesktopPet | null
  visible: boolean
  sizePx: number
  minSizePx: number
  maxSizePx: number
  sizeStepPx: number
  contextEpoch: number
  errorCode: string | null
  channelDefaultPet?: (ChannelDefaultPet & { policyRevision: number; eligible: boolean }) | null
  revision: number
  updatedAt: string
}

/** What the windows of the pet and its cards draw. */
export interface PetState extends DesktopPetState, PetPresentation {
  supported: boolean
  collapsed: boolean
  pet: (PetRecord & { manifest: PetManifest; layout: PetLayout; hitShape?: Rectangle[] }) | null
}

export interface SettingsFailure {
  succ: false
  error: { code: string }
}

export type SettingsReply =
  { succ: true; state: DesktopPetState; pet?: DesktopPet } | SettingsFailure

/** The package of an install channel's default pet, with what the catalogue says of it. */
export interface LoadedDefaultPet {
  descriptor: Required<ChannelDefaultPet>
  bytes: Uint8Array
}
