/**
 * The messages between the film editor's page and the preview in its frame, one table for each direction: the names with
 * the fields of each. A message is one record: the channel, the name as its `type`, and the fields. Requests are window
 * messages. Reports come as JSON through a port that the preview hands over before the film's own code runs.
 */

import type { VideoMoveBasis, VideoTranslation } from './videoMoveGeometry'
import type {
  VideoAnnotationMedia,
  VideoAnnotationSelection,
  VideoContentTarget,
  VideoDesignPatch,
  VideoDomTarget,
  VideoProject,
  VideoRegion,
  VideoSourceInstance,
  VideoWriteTarget,
} from './videoRecords'
import type { VideoTextEntry } from './videoTextIndex'

export const VIDEO_PREVIEW_CHANNEL = 'lattice-video'

type NoFields = Record<never, never>

interface Point {
  x: number
  y: number
}

/** What the editor asks of the preview. A report that answers a request has the same `requestId`. */
export interface VideoPreviewRequests {
  seek: { frame: number }
  play: NoFields
  /** Answered by `pause-settled`. */
  pause: { requestId?: string }
  /** Whether texts can be dragged, and whether blank canvas shows the editor's own cursor. */
  'interaction-mode': { annotation: boolean; cursor: boolean }

  /** A place in fractions of the page. This editor doesn't send it: the preview watches the pointer itself. */
  'probe-hover': Point & { requestId?: string; inline?: boolean }
  'probe-select': Point & { requestId?: string; inline?: boolean }
  /** Answered by `select` or `target-missing`. Where the target is gone, the node of the write target is meant. */
  'select-target': {
    target: VideoDomTarget
    frame: number
    requestId: string
    writeTarget?: VideoWriteTarget
  }
  'select-element': { elementId: string; requestId?: string }
  'select-parent': NoFields
  'clear-selection': NoFields

  /**
   * Begins typing into the selected text. The `inline-` reports answer it. If a double click has begun the edit, it
   * keeps the id that the preview has given it.
   */
  'inline-start': { target?: VideoDomTarget; frame: number; requestId: string }
  /** Ends or refuses the edit with this id. Without an id, ends the present one. */
  'inline-stop': { requestId?: string }
  /** Answered by `typing-told` once the editor has got all that was typed in the picture. */
  'tell-typing': { requestId: string }

  'design-preview': { target?: VideoDomTarget; patch: VideoDesignPatch; frame: number }
  'clear-design-preview': NoFields
  /** A move in the composition's pixels. */
  'transform-preview': { target?: VideoDomTarget; dx: number; dy: number }
  /** The project that is drawn instead of the compiled one. */
  parameters: { project: VideoProject }
  /** All changes that aren't in the project yet. */
  'local-designs': { revision: string; edits: VideoLocalDesign[] }
  'cancel-text-drag': NoFields
  /** Answered by `contents`. */
  'list-contents': { requestId: string; revision?: string }

  /** Only for the hidden copy of the preview, which lists the texts of the whole film. */
  'index-contents': { requestId: string; revision: string }
  'cancel-contents-index': NoFields
}

export interface VideoLocalDesign {
  writeTarget: VideoWriteTarget
  target?: VideoDomTarget
  patch: VideoDesignPatch
  /** What the text says in the project. */
  words?: string
  /** Frames of the whole film. The end is not included. */
  start: number
  end: number
}

/** What the preview tells the editor. Each message also has the `revision` that the film was compiled from. */
export interface VideoPreviewReports {
  ready: NoFields
  frame: { frame: number }
  /** Whether all of the frame's picture is there. */
  'frame-ready': { frame: number; ready: boolean }
  playback: { frame: number; playing: boolean }
  'pause-settled': { frame?: number; requestId?: string }
  /** How many nodes can be picked now. */
  targets: { count: number }

  /** The user or a request has picked a node, or none. */
  select: VideoNodeReport
  /** The node under the pointer. */
  hover: VideoNodeReport
  /** The selected node has moved or has another size. */
  geometry: VideoNodeReport
  'target-missing': { requestId: string }

  'inline-text': { text: string; history?: 'undo' | 'redo'; requestId: string; frame: number }
  'inline-end': { requestId: string; frame: number }
  'inline-unavailable': { requestId: string; frame: number }

  'typing-told': { requestId: string }

  'text-drag': {
    phase: 'start' | 'move' | 'end' | 'cancel'
    requestId: string
    point?: Point
    frame: number
  }
  /** The keys for undo and redo, pressed in the picture. */
  history: { direction: 'undo' | 'redo'; frame: number }
  'escape-selection': { frame: number }

  contents: { requestId: string; revision?: string; frame: number; items: VideoContentTarget[] }
  'contents-index': { requestId: string; items: VideoTextEntry[]; complete: boolean }
  'contents-index-error': { requestId: string; error: string }
  /**
   * A change in the project is not shown, as its text is gone or has become another one. `instance` is the key under which
   * the scene has it. With `isReworded` its element is still there, and somebody has given it other words since, or
   * the source has the user's words itself. The film has the old words nowhere else.
   */
  'edit-missing': { sceneId: string; instance: string; text: string; isReworded?: boolean }
  error: { error: string }
}

/**
 * What the user really does in the picture: it comes through the same port, as one of these words, a blank, and the text
 * that he has put in. `key` stands for everything that changes a text, and `undo` is the key for it or for redo.
 */
export const VIDEO_USER_ACTS = [
  'press',
  'release',
  'click',
  'dblclick',
  'key',
  'undo',
  'escape',
] as const
export type VideoUserAct = (typeof VIDEO_USER_ACTS)[number]

/** A node of the picture. Places are fractions of the scene's box. */
interface VideoNodeReport {
  frame: number
  requestId?: string
  point?: Point
  /** The user wants to type into it. */
  inline?: boolean
  /** The id of the edit that a double click has begun. `inline-start` or `inline-stop` answers it. */
  inlineId?: string
  textEditable?: boolean
  contentKind?: 'text' | 'other'
  /** No other text of the picture has its words in the project. */
  isOnlyText?: boolean
  /** Something else than its colour decides how the text looks. */
  hasOtherFill?: boolean
  target?: VideoDomTarget
  elementId?: string
  sourceId?: string
  /** Only where a change of the source would change this node alone, or its instance. */
  writeSourceId?: string
  instance?: VideoSourceInstance
  localFrame?: number
  localDurationFrames?: number
  moveBasis?: VideoMoveBasis
  renderedTranslate?: VideoTranslation
  /** The visible part, and the whole box. */
  region?: VideoRegion
  wholeRegion?: VideoRegion
  selection?: VideoAnnotationSelection
  info?: { tag: string; width: number; height: number; color: string; font: string }
  media?: VideoAnnotationMedia
  autoLineHeightPx?: number
  /** The text's font, if it isn't available here. */
  unavailableFont?: string
  fontAvailability?: Record<string, boolean>
}

type Named<Table> = { [Name in keyof Table]: { type: Name } & Table[Name] }

export type VideoPreviewRequest = Named<VideoPreviewRequests>[keyof VideoPreviewRequests]

/** A report as the editor receives it: the film's own code can send anything, in any field. */
export type VideoPreviewReport<Name extends keyof VideoPreviewReports = keyof VideoPreviewReports> =
  { type: Name; channel?: unknown; revision?: unknown } & {
    [Field in FieldOf<VideoPreviewReports[Name]>]?: unknown
  }

type FieldOf<Fields> = Fields extends unknown ? keyof Fields : never
