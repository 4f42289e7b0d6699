/** Applies the editor's text and style changes to a project that is held in memory. */
import { lazy } from '../../../lib/lazy'
import {
  isSameVideoText,
  type VideoDesignPatch,
  type VideoInstanceEdit,
  type VideoReplacedEdit,
  type VideoScene,
  type VideoWriteCapabilities,
  type VideoWriteTarget,
  videoSourceInstanceKey,
} from '../../shared/videoEdit'
import { VIDEO_TYPOGRAPHY_KEYS } from '../../shared/videoTypography'
import { type Assessment, assessPlace, type DesignKey, findPlace } from './assess'
import { type Design, type Draft, type KnownText, withScene } from './draft'
import {
  hasOtherFill,
  instanceEditOf,
  withInstanceEdit,
  withoutInstanceEdit,
} from './instance-edits'
import { isNamedAlone } from './lists'
import { hasOtherWords, missingEdits, nestingsOf } from './missing-edits'
import { withOwnWords } from './own-words'
import { patchSource } from './patch'
import { surroundingsOf } from './surroundings'
import type { Code } from './trace'

const GONE = '画面内容已变化，请刷新后重新选择'
const REPEATED = '此内容在画面中重复出现，请重新选择或使用批注'
const UNNAMED = '列表中的各项无法区分，不能单独修改，请使用批注'
/** The preview reports only this much of a text. */
const MAX_TEXT = 2000

export function capabilitiesOf(
  draft: Draft,
  target: VideoWriteTarget,
  known: KnownText = {},
): Omit<VideoWriteCapabilities, 'revision'> {
  const missing = lazy(() => missingIn(draft))
  const assess = assessTarget(withoutOlder(draft, { ...target, ...known }, missing), target)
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

/** All designs together make one new state. With `isSteps` each makes a state of its own, starting from the draft. */
export function applyDesigns(draft: Draft, designs: Design[], isSteps: boolean): Draft[] {
  const isUntouched = ({ patch }: Design) => !Object.keys(patch).length
  // First of all, since the name of an instance may have passed on to another text that is changed here.
  const missing = lazy(() => missingIn(draft))
  const start = designs.reduce((draft, design) => withoutOlder(draft, design, missing), draft)
  const states = isSteps
    ? designs.map(design => (isUntouched(design) ? draft : applyDesign(start, design)))
    : [designs.filter(design => !isUntouched(design)).reduce(applyDesign, start)]
  return states.map(state => withSurroundings(state, draft, missing))
}

const editsIn = ({ film }: Draft) => film.scenes.flatMap(scene => scene.instanceEdits ?? [])

/** The changes that the film doesn't show. */
function missingIn(draft: Draft): Set<VideoInstanceEdit> {
  const { film, sources } = draft
  const missing = missingEdits(film.scenes, nestingsOf(sources), () => codeOf(draft))
  const names = new Set(missing.map(({ sceneId, instance }) => sceneId + instance))
  const isMissing = (sceneId: string, { instance }: VideoInstanceEdit) =>
    names.has(sceneId + videoSourceInstanceKey(instance))
  return new Set(
    film.scenes.flatMap(({ id, instanceEdits = [] }) =>
      instanceEdits.filter(edit => isMissing(id, edit)),
    ),
  )
}

/**
 * The new changes learn how their elements are written. So do all others if the user has written into the source, since that
 * makes no text another one. Only those that are missing keep what they know.
 */
function withSurroundings(
  state: Draft,
  before: Draft,
  missing: () => Set<VideoInstanceEdit>,
): Draft {
  const known = new Set(editsIn(before))
  const isSameSource = state.sources === before.sources
  const isKept = (edit: VideoInstanceEdit) =>
    known.has(edit) && (isSameSource || missing().has(edit))
  if (editsIn(state).every(isKept)) return state
  const code = codeOf(state)
  const scenes = state.film.scenes.map(scene => {
    if (!scene.instanceEdits) return scene
    const instanceEdits = scene.instanceEdits.map(edit =>
      isKept(edit) ? edit : { ...edit, surroundings: surroundingsOf(code, edit.instance) },
    )
    return { ...scene, instanceEdits }
  })
  return { ...state, film: { ...state.film, scenes } }
}

type ChangedText = VideoWriteTarget & KnownText & Partial<Pick<Design, 'patch'>>

/** Without what the project no longer has of the text once that is changed. */
const withoutOlder = (draft: Draft, text: ChangedText, missing: () => Set<VideoInstanceEdit>) =>
  withoutMissing(withoutReplaced(draft, text), text, missing)

function withoutReplaced(draft: Draft, { replaces, ...target }: ChangedText): Draft {
  const scene = draft.film.scenes.find(({ id }) => id === target.sceneId)
  if (!replaces || !scene || isShown(replaces, target)) return draft
  const left = withoutInstanceEdit(scene, replaces)
  return left === scene ? draft : withScene(draft, left)
}

/** A missing change may be one of another text with the same words, whose name this one has now. The editor's list has it. */
function withoutMissing(
  draft: Draft,
  { sceneId, instance, patch, original }: ChangedText,
  missing: () => Set<VideoInstanceEdit>,
): Draft {
  const scene = draft.film.scenes.find(({ id }) => id === sceneId)
  if (!scene?.instanceEdits || !instance || (patch && !Object.keys(patch).length)) return draft
  const name = videoSourceInstanceKey(instance)
  const left = scene.instanceEdits.filter(
    edit =>
      videoSourceInstanceKey(edit.instance) !== name ||
      !isSameVideoText(edit.original?.text ?? '', original?.text ?? '') ||
      !missing().has(edit),
  )
  return left.length === scene.instanceEdits.length
    ? draft
    : withScene(draft, { ...scene, instanceEdits: left })
}

/** Whether the text shows the change, which is back in its place: the new one is added to it. */
function isShown(
  { instance, patch, text }: VideoReplacedEdit,
  { instance: own, original }: ChangedText,
) {
  const isThere = own && videoSourceInstanceKey(own) === videoSourceInstanceKey(instance)
  const shown = original?.text ?? ''
  // A change of line breaks or capitals alone is the same text as before it.
  return isThere && patch.text !== undefined && shown !== text && isSameVideoText(patch.text, shown)
}

/** Throws with a message for the user when any part of the change can't be written. */
export function applyDesign(draft: Draft, design: Design): Draft {
  const { elementId, instance, patch, isOnlyText } = design
  const assess = assessTarget(draft, design)
  if (elementId) {
    const scene = sceneOf(draft, design)
    const elements = scene.elements.map(element =>
      element.id === elementId ? { ...element, ...patch } : element,
    )
    return withScene(draft, { ...scene, elements })
  }

  const own: VideoDesignPatch = {}
  const forInstance: VideoDesignPatch = {}
  for (const key of Object.keys(patch) as DesignKey[]) {
    const assessment = assess(key)
    if ('reason' in assessment) throw new Error(assessment.reason)
    Object.assign(assessment.to === 'source' ? own : forInstance, { [key]: patch[key] })
  }
  let withSource = Object.keys(own).length ? withPatchedSource(draft, design, own) : draft
  if (!instance) return withSource
  const written =
    !isShared(draft, design) &&
    forInstance.text !== undefined &&
    withOwnWords(codeOf(withSource), instance, forInstance.text)
  if (written) {
    withSource = { ...withSource, sources: new Map(withSource.sources).set(written.file, written) }
    own.text = forInstance.text
    delete forInstance.text
  }
  const { text = '', ...styles } = design.original ?? {}
  // An element can't be recognised by a text that changes from frame to frame, or of which only the beginning is known.
  const isKnownByText = 'to' in assess('text') && text.length < MAX_TEXT
  const scene = sceneOf(withSource, design)
  const code = codeOf(withSource)
  const known = { instance, ...instanceEditOf(scene, instance) }
  const changed = withInstanceEdit(scene, instance, {
    isReworded: hasOtherWords({ ...known, patch: {} }, () => code),
    patch: forInstance,
    own,
    shown: isKnownByText ? (design.original ?? {}) : styles,
    isOnlyText,
  })
  return changed === scene ? withSource : withScene(withSource, changed)
}

/** Whether another scene has the same module. */
const isShared = ({ modules }: Draft, { sceneId }: VideoWriteTarget) =>
  Object.values(modules).filter(file => file === modules[sceneId]).length > 1

export const codeOf = ({ sources, modules }: Draft): Code => ({
  sources,
  sceneModules: new Set(Object.values(modules)),
})

/** Throws when the target is gone. */
function assessTarget(
  draft: Draft,
  target: VideoWriteTarget & Pick<Design, 'original'>,
): (key: DesignKey) => Assessment {
  const scene = sceneOf(draft, target)
  if (target.elementId) {
    if (!scene.elements.some(({ id }) => id === target.elementId)) throw new Error(GONE)
    return () => ({ to: 'source' })
  }
  const code = codeOf(draft)
  const found = findPlace(code, target.sourceId!)
  if (!found) throw new Error(GONE)
  const module = draft.modules[scene.id]
  const changed = target.instance ? instanceEditOf(scene, target.instance).patch : {}
  const instance = target.instance ?? { path: [{ sourceId: found.place.id }] }
  const { assess } = assessPlace(
    code,
    found,
    isShared(draft, target) ? undefined : module,
    instance,
  )
  const isAlone = lazy(() => isNamedAlone(code, instance))
  const isFilled = target.instance && hasOtherFill(scene, target.instance, target.original)
  return key => {
    const assessment = assess(key)
    if ('to' in assessment && assessment.to === 'source' && !(key === 'color' && isFilled))
      return assessment
    if (key in changed) return { to: 'instance' } // it can at least be taken back
    if ('reason' in assessment) return assessment
    if (!isAlone()) return { reason: UNNAMED }
    return target.instance ? { to: 'instance' } : { reason: REPEATED }
  }
}

function withPatchedSource(draft: Draft, { sourceId }: Design, patch: VideoDesignPatch): Draft {
  const { source, place } = findPlace(draft, sourceId!)!
  const changed = patchSource(source, place, patch)
  return { ...draft, sources: new Map(draft.sources).set(source.file, changed) }
}

function sceneOf({ film }: Draft, { sceneId }: VideoWriteTarget): VideoScene {
  const scene = film.scenes.find(({ id }) => id === sceneId)
  if (!scene) throw new Error(GONE)
  return { ...scene, elements: scene.elements ?? [] }
}
