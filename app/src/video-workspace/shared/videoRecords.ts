/** The records that the video editor, its host and the preview exchange about a project. */
import type { VideoTranslation } from './videoMoveGeometry'
import type { VideoTypography } from './videoTypography'

/** The longest film, in frames. */
export const VIDEO_MAX_FRAMES = 36_000

/** A node of a scene's picture: its place, and a text by which the editor notices that another node is there now. */
export interface VideoDomTarget {
  /** The index among the element children at each level, from the scene's surface down. */
  path: number[]
  tag: string
  signature: string
  label: string
}

/** One of the places where a repeated source node is drawn, as the path from the outermost element to the node. */
export interface VideoSourceInstance {
  path: { sourceId: string; key?: string }[]
}

/** The place in the source, or the element of the project file, to which a change is written. */
export interface VideoWriteTarget {
  sceneId: string
  /** The frame of the whole film at which the object was picked. */
  frame: number
  instance?: VideoSourceInstance
  sourceId?: string
  elementId?: string
  /** The frame within the object's own timeline, and the length of that timeline. */
  localFrame?: number
  localDurationFrames?: number
}

export interface VideoMove extends VideoWriteTarget {
  target: VideoDomTarget
  dx: number
  dy: number
  /** The node's translate when the drag began. */
  renderedTranslate?: VideoTranslation
}

export interface VideoDesignPatch extends VideoTypography {
  text?: string
  fontSize?: number
  color?: string
  opacity?: number
}

export interface VideoPatch extends VideoDesignPatch {
  x?: number
  y?: number
}

export interface VideoRegion {
  x: number
  y: number
  width: number
  height: number
}

export interface VideoAnnotationMedia {
  kind: 'image' | 'video'
  path?: string
  sha256?: string
  sourceTimeSeconds?: number
}

export interface VideoAnnotationSelection {
  text: string
  tag: string
  name?: string
  styles: Partial<Record<VideoSelectionStyle, string>>
}

/** A note for the agent about a place in the film. */
export interface VideoAnnotation {
  sessionId: string
  revision: string
  sceneId: string
  frame: number
  note: string
  legacyMigration?: boolean
  draftId?: string
  kind?: 'replace-text' | 'instruction'
  before?: string
  replacement?: string
  includeScreenshot?: boolean
  elementId?: string
  sourceId?: string
  instance?: VideoSourceInstance
  media?: VideoAnnotationMedia
  target?: VideoDomTarget
  selection?: VideoAnnotationSelection
  region?: VideoRegion
}

export interface VideoContentTarget {
  target: VideoDomTarget
  kind: 'text' | 'shape' | 'media' | 'group'
  text: string
  label: string
  parentPath?: string
  elementId?: string
  sourceId?: string
}

export interface VideoElementRecord extends VideoTypography {
  id: string
  text: string
  x: number
  y: number
  fontSize: number
  color: string
  opacity?: number
}

/** A design override of an older form, which finds its node by the picture alone. */
export interface VideoLegacyMove {
  target: VideoDomTarget
  x: number
  y: number
  design?: VideoDesignPatch
}

/** A change of a single instance, which is applied while the instance is drawn. */
export interface VideoInstanceEdit {
  instance: VideoSourceInstance
  patch: VideoDesignPatch
  /** The original values of the changed keys. Their text identifies the element if its source has changed. */
  original?: VideoDesignPatch
  /** How each element of the path was written: when that has changed, the path may lead to another element. */
  surroundings?: string[]
  /** Other texts of the picture had the same words, so that these don't tell where the text has gone. */
  isOnlyText?: false
}

/** Names a change of a single instance that a new one takes the place of, since its text is elsewhere now. */
export interface VideoReplacedEdit extends Pick<VideoInstanceEdit, 'instance' | 'patch'> {
  /** The text that it was made for. */
  text?: string
}

export interface VideoScene {
  id: string
  name: string
  durationFrames: number
  background?: string
  elements: VideoElementRecord[]
  transforms?: VideoLegacyMove[]
  instanceEdits?: VideoInstanceEdit[]
}

export interface VideoProject {
  version: 1 | 2
  width: number
  height: number
  fps: number
  title?: string
  scenes: VideoScene[]
}

export interface VideoState {
  revision: string
  project: VideoProject
  canUndo: boolean
  canRedo: boolean
  /** How many design overrides of the older form there are, and how many of them find their node no more. */
  legacyTransforms?: number
  staleTransforms?: number
  readOnlyReason?: string
  /** Only from the standalone host: the delivered notes that a publication has resolved. */
  resolvedAnnotationIds?: string[]
}

export type VideoWriteField = 'text' | 'fontSize' | 'color' | 'opacity' | 'move'

export interface VideoWriteCapabilities {
  revision: string
  typography: Record<keyof VideoTypography, boolean>
  fields: Record<VideoWriteField, boolean>
  reason?: string
  fieldReasons?: Partial<Record<VideoWriteField, string>>
  /** Whether the project has the design that was asked about. Undefined where others have changed it since. */
  isWritten?: boolean
  /** Whether others have changed the project, and put the words back that this design had replaced. */
  isTakenBack?: boolean
  /** Whether the picture surely shows the change of this instance that the project has. */
  isShown?: boolean
}

/** The address that shows the film at this revision. */
export interface VideoPreview {
  revision: string
  url: string
  /**
   * A hash for each scene, by its id, of all that it is made of but its styles and changes of single instances. While it
   * stays the same, each text of the scene is what it was.
   */
  madeOf: Record<string, string>
}

export interface VideoExport {
  status: 'idle' | 'rendering' | 'done' | 'error' | 'cancelled'
  progress: number
  revision?: string
  outputId?: string
  error?: string
  /** The state of the programs that rendering needs, while they are being downloaded. */
  dependency?: { status: string; downloadedBytes?: number; totalBytes?: number }
}

/** A design with the object that it is written to. An empty patch is the untouched text. */
export interface VideoDesign extends VideoWriteTarget {
  target: VideoDomTarget
  patch: VideoDesignPatch
  /** The values that the text has in the project now. */
  original?: VideoDesignPatch
  /** Leaves the project with this design. */
  replaces?: VideoReplacedEdit
  isOnlyText?: boolean
}

/** A note that is ready to be sent to the agent. */
export interface VideoPrepared {
  annotation: {
    id: string
    note: string
    sceneName: string
    frame: number
    fps: number
    targetLabel?: string
    hasScreenshot?: boolean
  }
  contextPath: string
  imagePath?: string
  attachment?: unknown
  number?: number
}

/** How far the agent is with a generation. */
export interface VideoSubmission {
  status:
    | 'idle'
    | 'copy'
    | 'resolved'
    | 'preparing'
    | 'submitting'
    | 'submitted'
    | 'editing'
    | 'rendering'
    | 'reviewing'
    | 'done'
    | 'error'
    | 'cancelled'
    | 'cancel_requested'
  text?: string
  summary?: string
  requestId?: string
  error?: string
  progress?: number
  revision?: string
  outputId?: string
}

/** Shown for a text if neither its element nor its rendered style has these values. */
export const VIDEO_DESIGN_DEFAULTS = { fontSize: 48, color: '#ffffff', opacity: 1 } as const

/** The computed styles that the preview reports of a picked node. */
export const VIDEO_SELECTION_STYLES = [
  'color',
  'fontSize',
  'fontFamily',
  'fontWeight',
  'fontStyle',
  'textDecorationLine',
  'textAlign',
  'letterSpacing',
  'lineHeight',
  'WebkitTextStrokeWidth',
  'WebkitTextStrokeColor',
  'paintOrder',
  'backgroundColor',
  'borderRadius',
  'textShadow',
  'whiteSpace',
  'opacity',
  'translate',
  'scale',
  'rotate',
  'transform',
  'width',
  'height',
] as const

export type VideoSelectionStyle = (typeof VIDEO_SELECTION_STYLES)[number]
