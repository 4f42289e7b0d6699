/** The editor's changes that are not in the project yet, shown on the live picture. */
import {
  designVideoNode,
  readVideoTextContent,
  videoNodeTarget,
  videoSourceInstance,
  videoWritableElementId,
} from 'video-nodes'
import {
  isSameVideoText,
  parseVideoDesignPatch,
  parseVideoTarget,
  parseVideoWriteTarget,
  VIDEO_MAX_FRAMES,
  type VideoDesignPatch,
  type VideoDomTarget,
  type VideoWriteTarget,
} from '../../shared/videoEdit'
import type { VideoLocalDesign } from '../../shared/videoPreviewMessages'
import { parameters } from './host'
import type { View } from './view'

interface LocalDesign extends VideoLocalDesign {
  target: VideoDomTarget
}

const MAX_DESIGNS = 50
const MAX_PARAMETER = 500_000

export type Designs = ReturnType<typeof createDesigns>

export function createDesigns(view: View) {
  let designs = designsOfAddress()
  let undos: (() => void)[] = []
  let undoPreview: (() => void) | undefined
  /** What the texts that the designs word anew say in the project. */
  const written = new Map<Element, string>()

  function clearPreview() {
    undoPreview?.()
    undoPreview = undefined
  }

  function undoAll() {
    clearPreview()
    for (const undo of undos.reverse()) undo()
    undos = []
    written.clear()
  }

  return {
    clearPreview,

    /** The node's words in the project, whatever the designs show there. */
    writtenText: (node: Element) => written.get(node) ?? readVideoTextContent(node),

    /** One preview at a time: the change is made once the one before is undone. */
    preview(change: () => () => void) {
      clearPreview()
      undoPreview = change()
    },

    /** Ignores a list that is not valid as a whole. */
    replace(edits: unknown) {
      const next = attempt(() => parseEdits(edits))
      if (next) designs = next
      return !!next
    },

    /** Shows the designs of the present frame, on the picture as the project draws it, and over them what was `typed`. */
    replayLocalDesigns(typed: { node: Element; words?: string }[]) {
      undoAll()
      const surface = view.currentSurface()
      if (!surface) return
      const show = (node: Element, patch: VideoDesignPatch) => {
        if (patch.text !== undefined && !written.has(node))
          written.set(node, readVideoTextContent(node))
        const undo = attempt(() => designVideoNode(surface, node, patch, true))
        if (undo) undos.push(undo)
      }
      const { frame } = view.player
      for (const design of designs) {
        const { writeTarget, patch, start, end } = design
        if (frame < start || frame >= end) continue
        const node = nodeOfWriteTarget(surface, writeTarget)
        if (node && !showsOtherText(surface, node, design)) show(node, patch)
      }
      for (const { node, words } of typed) if (surface.contains(node)) show(node, { text: words })
    },
  }
}

/** The one node of the surface that a write would change; nothing when there are several. */
export function nodeOfWriteTarget(
  surface: HTMLElement,
  { sceneId, elementId, sourceId, instance }: VideoWriteTarget,
): Element | undefined {
  if (surface.dataset.videoScene !== sceneId) return
  const instanceText = JSON.stringify(instance)
  const found = [...surface.querySelectorAll('[data-video-source], [data-video-element]')].filter(
    node =>
      elementId
        ? videoWritableElementId(surface, node) === elementId
        : node.getAttribute('data-video-source') === sourceId &&
          (!instance || JSON.stringify(videoSourceInstance(surface, node)) === instanceText),
  )
  return found.length === 1 ? found[0] : undefined
}

/** One node shows all subtitles in turn: a new text belongs to the line that it was written for. */
function showsOtherText(
  surface: Element,
  node: Element,
  { target, patch, words }: LocalDesign,
): boolean {
  if (patch.text === undefined) return false
  if (videoNodeTarget(surface, node)?.signature === target.signature) return false
  const shown = readVideoTextContent(node)
  return ![patch.text, words ?? patch.text].some(text => isSameVideoText(text, shown))
}

/** A captured frame gets its designs with the address, as nobody sends messages to it. */
function designsOfAddress(): LocalDesign[] {
  const text = parameters.get('localDesigns')
  if (!text || text.length > MAX_PARAMETER) return []
  const parse = () =>
    listOf(JSON.parse(text)).map(entry => ({
      writeTarget: parseVideoWriteTarget(entry),
      target: parseVideoTarget(entry.target),
      patch: parseVideoDesignPatch(entry.patch),
      start: 0,
      end: VIDEO_MAX_FRAMES,
    }))
  return attempt(parse) ?? []
}

function parseEdits(edits: unknown): LocalDesign[] {
  return listOf(edits).map(({ writeTarget, target, patch, words, start, end }) => {
    const isSpan = Number.isInteger(start) && Number.isInteger(end)
    if (!isSpan || start < 0 || start >= end || end > VIDEO_MAX_FRAMES)
      throw new Error('Not a span of frames')
    return {
      writeTarget: parseVideoWriteTarget(writeTarget),
      target: parseVideoTarget(target),
      patch: parseVideoDesignPatch(patch),
      words,
      start,
      end,
    }
  })
}

// biome-ignore lint/suspicious/noExplicitAny: each field is parsed by its own rule.
function listOf(value: unknown): any[] {
  if (!Array.isArray(value) || value.length > MAX_DESIGNS) throw new Error('Not a list of designs')
  return value
}

/** What can't be applied or read is left out: the editor shows it among its changes all the same. */
function attempt<T>(action: () => T): T | undefined {
  try {
    return action()
  } catch {
    return undefined
  }
}
