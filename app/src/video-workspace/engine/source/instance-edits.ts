/**
 * What a scene keeps of the changes of single instances. Instances are counted, so each change remembers the text that
 * it was made for, and the values that it has replaced.
 */
import { isDeepStrictEqual } from 'node:util'
import {
  isSameVideoText,
  type VideoDesignPatch,
  type VideoInstanceEdit,
  type VideoReplacedEdit,
  type VideoScene,
  type VideoSourceInstance,
  videoSourceInstanceKey,
} from '../../shared/videoEdit'

interface InstanceChange {
  /** Whether the source surely has other words than the original ones. */
  isReworded?: boolean
  patch: VideoDesignPatch
  /** Values that are written to the source at the same time. Older changes of the instance must not hide them. */
  own: VideoDesignPatch
  /** The values in the project until now. */
  shown: VideoDesignPatch
  isOnlyText?: boolean
}

type Edit = Required<Pick<VideoInstanceEdit, 'patch' | 'original'>> &
  Pick<VideoInstanceEdit, 'isOnlyText'>

/** All that was changed of the instance. */
export function instanceEditOf(
  { instanceEdits = [] }: VideoScene,
  instance: VideoSourceInstance,
): Edit {
  const edits = instanceEdits.filter(edit => isEditOf(edit, instance))
  return {
    patch: Object.assign({}, ...edits.map(({ patch }) => patch)),
    original: Object.assign({}, ...edits.map(({ original }) => original)),
    ...(edits.some(({ isOnlyText }) => isOnlyText === false) && { isOnlyText: false }),
  }
}

/**
 * Whether the project gives the text a gradient, a transparent colour or a fill beside its colour. A colour in the source
 * would neither replace these nor could it be put back. The picture names no original colour then, unless a change of the
 * text hides them, or one of what is around it, which knows no original colour itself.
 */
export function hasOtherFill(
  { instanceEdits = [] }: VideoScene,
  instance: VideoSourceInstance,
  original?: VideoDesignPatch,
): boolean {
  const name = videoSourceInstanceKey(instance)
  const isHidden = instanceEdits.some(edit => {
    const outer = videoSourceInstanceKey(edit.instance)
    const isHiding = outer === name || edit.original?.color === undefined
    return edit.patch.color !== undefined && isHiding && name.startsWith(outer.slice(0, -1))
  })
  return isHidden || (original !== undefined && original.color === undefined)
}

/** Adds a change of the instance. Values that are the original ones again are dropped, and so is an empty change. */
export function withInstanceEdit(
  scene: VideoScene,
  instance: VideoSourceInstance,
  { isReworded, patch, own, shown, isOnlyText }: InstanceChange,
): VideoScene {
  const { instanceEdits = [] } = scene
  const at = instanceEdits.findIndex(edit => isEditOf(edit, instance))
  const others = instanceEdits.filter(edit => !isEditOf(edit, instance))
  const known = instanceEditOf(scene, instance)
  const before = editBefore(known, shown.text, isReworded)
  const original: VideoDesignPatch = {
    ...pick(shown, key => !(key in before.patch)), // what was changed before isn't the original
    ...before.original,
    ...own,
  }
  const isBack = (key: keyof VideoDesignPatch) => key in patch && patch[key] === original[key]
  const changed = pick({ ...before.patch, ...patch }, key => !(key in own) && !isBack(key))
  if (isEmpty(changed))
    return others.length === instanceEdits.length ? scene : { ...scene, instanceEdits: others }

  const replaced = pick(original, key => key === 'text' || key in changed)
  // The words that the user has given to the text say nothing about the original ones.
  const isAlone = isEmpty(before.patch) ? isOnlyText !== false : before.isOnlyText !== false
  const edit: VideoInstanceEdit = {
    instance,
    patch: changed,
    ...(!isEmpty(replaced) && { original: replaced }),
    ...(!isAlone && { isOnlyText: false }),
  }
  const place = at < 0 ? others.length : at // the same change again leaves the project as it is
  return { ...scene, instanceEdits: others.toSpliced(place, 0, edit) }
}

/** Without this change, unless the instance has got another one since. */
export function withoutInstanceEdit(
  scene: VideoScene,
  { instance, patch, text }: VideoReplacedEdit,
): VideoScene {
  const { instanceEdits = [] } = scene
  const left = instanceEdits.filter(
    edit =>
      !isEditOf(edit, instance) ||
      edit.original?.text !== text ||
      !isDeepStrictEqual(edit.patch, patch),
  )
  return left.length === instanceEdits.length ? scene : { ...scene, instanceEdits: left }
}

const isEditOf = (edit: VideoInstanceEdit, instance: VideoSourceInstance) =>
  videoSourceInstanceKey(edit.instance) === videoSourceInstanceKey(instance)

/** What the new change is added to. The source may have changed since. */
function editBefore(known: Edit, shown: string | undefined, isReworded = false): Edit {
  const { patch, original } = known
  if (shown === undefined || original.text === undefined) return known
  const isChanged = patch.text !== undefined && isSameVideoText(patch.text, shown)
  // The instance's name belongs to another text.
  if (!isChanged && !isSameVideoText(original.text, shown)) return { patch: {}, original: {} }
  if (!isChanged || !isReworded) return known
  // Others have written the changed words into the source, so that these are the original ones now.
  const isStyle = (key: keyof VideoDesignPatch) => key !== 'text'
  return { ...known, patch: pick(patch, isStyle), original: pick(original, isStyle) }
}

const isEmpty = (values: object) => !Object.keys(values).length

function pick(
  values: VideoDesignPatch,
  isIn: (key: keyof VideoDesignPatch) => boolean,
): VideoDesignPatch {
  return Object.fromEntries(
    Object.entries(values).filter(([key]) => isIn(key as keyof VideoDesignPatch)),
  )
}
