/** Applies the editor's text and style changes to a project that is held in memory. */
import type { Fields } from '../../../lib/values'
import {
  type VideoDesignPatch,
  type VideoInstanceEdit,
  type VideoScene,
  type VideoSourceInstance,
  type VideoWriteCapabilities,
  type VideoWriteTarget,
  videoSourceInstanceKey,
} from '../../shared/videoEdit'
import { VIDEO_TYPOGRAPHY_KEYS } from '../../shared/videoTypography'
import { type Assessment, assessPlace, type DesignKey, findPlace } from './assess'
import { patchSource } from './patch'
import type { Sources } from './sources'

export interface Draft {
  /** The content of `project.json`, also what the engine doesn't know of. */
  film: Fields & { scenes: VideoScene[] }
  sources: Sources
  /** The module of a scene, by the scene's id. */
  modules: Record<string, string>
}

export interface Design extends VideoWriteTarget {
  patch: VideoDesignPatch
}

const GONE = '画面内容已变化，请刷新后重新选择'
const REPEATED = '此内容在画面中重复出现，请重新选择或使用批注'

export function capabilitiesOf(
  draft: Draft,
  target: VideoWriteTarget,
): Omit<VideoWriteCapabilities, 'revision'> {
  const assess = assessTarget(draft, target)
  const reasonOf = (key: DesignKey) => {
    const assessment = assess(key)
    return 'reason' in assessment ? assessment.reason : undefined
  }
  const typography = Object.fromEntries(
    VIDEO_TYPOGRAPHY_KEYS.map(key => [key, reasonOf(key) === undefined]),
  ) as VideoWriteCapabilities['typography']
  const reasons = {
    text: reasonOf('text'),
    fontSize: reasonOf('fontSize'),
    color: reasonOf('color'),
    opacity: reasonOf('opacity'),
    move: reasonOf('translate'),
  }
  const entries = Object.entries(reasons)
  const refused = entries.filter(([, reason]) => reason !== undefined)
  const isWhole = refused.length === entries.length && !Object.values(typography).includes(true)
  return {
    typography,
    fields: Object.fromEntries(
      entries.map(([field, reason]) => [field, reason === undefined]),
    ) as VideoWriteCapabilities['fields'],
    ...(isWhole && { reason: refused[0]![1] }),
    ...(refused.length && { fieldReasons: Object.fromEntries(refused) }),
  }
}

/** Throws with a message for the user when any part of the change can't be written. */
export function applyDesign(draft: Draft, design: Design): Draft {
  const { elementId, instance, patch } = design
  const assess = assessTarget(draft, design)
  if (elementId) {
    const scene = sceneOf(draft, design)
    const elements = scene.elements.map(element =>
      element.id === elementId ? { ...element, ...patch } : element,
    )
    return withScene(draft, { ...scene, elements })
  }

  const own: Fields = {}
  const forInstance: Fields = {}
  for (const [key, value] of Object.entries(patch)) {
    const assessment = assess(key as DesignKey)
    if ('reason' in assessment) throw new Error(assessment.reason)
    const part = assessment.to === 'source' ? own : forInstance
    part[key] = value
  }
  const withSource = Object.keys(own).length ? withPatchedSource(draft, design, own) : draft
  if (!instance) return withSource
  // What the source says now must not stay hidden behind an earlier change of the instance.
  return withInstanceEdit(withSource, design, instance, Object.keys(own), forInstance)
}

/** Throws when the target is gone. */
function assessTarget(draft: Draft, target: VideoWriteTarget): (key: DesignKey) => Assessment {
  const scene = sceneOf(draft, target)
  if (target.elementId) {
    if (!scene.elements.some(({ id }) => id === target.elementId)) throw new Error(GONE)
    return () => ({ to: 'source' })
  }
  const files = Object.values(draft.modules)
  const code = { sources: draft.sources, sceneModules: new Set(files) }
  const found = findPlace(code, target.sourceId!)
  if (!found) throw new Error(GONE)
  const module = draft.modules[scene.id]
  const isShared = files.filter(file => file === module).length > 1
  const { assess } = assessPlace(code, found, isShared ? undefined : module)
  return key => {
    const assessment = assess(key)
    const lacksInstance = 'to' in assessment && assessment.to === 'instance' && !target.instance
    return lacksInstance ? { reason: REPEATED } : assessment
  }
}

function withPatchedSource(draft: Draft, { sourceId }: Design, patch: VideoDesignPatch): Draft {
  const { source, place } = findPlace(draft, sourceId!)!
  const changed = patchSource(source, place, patch)
  return { ...draft, sources: new Map(draft.sources).set(source.file, changed) }
}

function withInstanceEdit(
  draft: Draft,
  design: Design,
  instance: VideoSourceInstance,
  dropped: string[],
  patch: VideoDesignPatch,
): Draft {
  const scene = sceneOf(draft, design)
  const key = videoSourceInstanceKey(instance)
  const edits = scene.instanceEdits ?? []
  const isOurs = (edit: VideoInstanceEdit) => videoSourceInstanceKey(edit.instance) === key
  const before = edits.filter(isOurs).map(edit => edit.patch)
  const kept = Object.entries(Object.assign({}, ...before)).filter(
    ([name]) => !dropped.includes(name),
  )
  const merged = { ...Object.fromEntries(kept), ...patch }
  const others = edits.filter(edit => !isOurs(edit))
  const isChanged = before.length > 0 || Object.keys(merged).length > 0
  if (!isChanged) return draft
  const instanceEdits = Object.keys(merged).length
    ? [...others, { instance, patch: merged }]
    : others
  return withScene(draft, { ...scene, instanceEdits })
}

function sceneOf({ film }: Draft, { sceneId }: VideoWriteTarget): VideoScene {
  const scene = film.scenes.find(({ id }) => id === sceneId)
  if (!scene) throw new Error(GONE)
  return { ...scene, elements: scene.elements ?? [] }
}

export function withScene(draft: Draft, scene: VideoScene): Draft {
  const scenes = draft.film.scenes.map(other => (other.id === scene.id ? scene : other))
  return { ...draft, film: { ...draft.film, scenes } }
}
