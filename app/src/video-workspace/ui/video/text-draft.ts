/**
 * What the fields of the open text show, and what becomes of an entry: a valid one changes the text's record at once, any
 * other stays in its field until the text is left.
 */
import {
  parseVideoDesignPatch,
  VIDEO_DESIGN_DEFAULTS,
  type VideoDesignPatch,
} from '../../shared/videoEdit'
import { isEmpty, readVideoDesignDraft, videoDesignDraftKey, withOutline } from './local-edits'
import type { TextFields, Using } from './session'
import {
  type DesignKey,
  type DesignValue,
  type DesignValues,
  isTextOpen,
  type TypedFields,
} from './state'

const NUMERIC = new Set<string>([
  'fontSize',
  'opacity',
  'letterSpacing',
  'WebkitTextStrokeWidth',
  'borderRadius',
  'width',
])

const FALLBACKS: DesignValues = {
  text: '',
  ...VIDEO_DESIGN_DEFAULTS,
  WebkitTextStrokeColor: '#000000',
  letterSpacing: 0,
  WebkitTextStrokeWidth: 0,
  borderRadius: 0,
  fontFamily: 'sans-serif',
  fontWeight: 'normal',
  fontStyle: 'normal',
  textDecorationLine: 'none',
  textShadow: 'none',
  textAlign: 'left',
  backgroundColor: '#00000000',
  rotate: '0deg',
  translate: '0px 0px',
}

const NOTHING_TYPED: TypedFields = { raw: {}, invalid: {}, error: '' }

const belongsTo = (entry: string, keys: readonly string[]) => keys.includes(entry.split(':')[0]!)

const omit = <T>(record: Record<string, T>, isOut: (key: string) => boolean) =>
  Object.fromEntries(Object.entries(record).filter(([key]) => !isOut(key)))

/** The values of a text without any effect. */
export const presetDefaults: DesignValues = {
  opacity: 1,
  WebkitTextStrokeWidth: 0,
  WebkitTextStrokeColor: '#000000',
  paintOrder: 'normal',
  backgroundColor: '#00000000',
  borderRadius: 0,
  textShadow: 'none',
}

export function equivalent(a: unknown, b: unknown): boolean {
  const color = (value: unknown) =>
    typeof value === 'string' && /^#(?:[\da-f]{6}|[\da-f]{8})$/i.test(value)
      ? value.toLowerCase().padEnd(9, 'f')
      : undefined
  const first = color(a)
  if (first !== undefined && first === color(b)) return true
  return a === b || (typeof a === 'string' && a.trim() !== '' && Number(a) === b)
}

export function createTextFields(
  workspace: Using<'post' | 'changeSelection' | 'openText' | 'changeOpenText' | 'stepOpenText'>,
): { text: TextFields } {
  const typed = () => workspace.now.selection?.typed ?? NOTHING_TYPED
  const setTyped = (changes: Partial<TypedFields>) =>
    workspace.changeSelection({ typed: { ...typed(), ...changes } })
  const draft = (): DesignValues => workspace.openText()?.localEdit.patch ?? {}
  const initialOf = (key: DesignKey): DesignValue | undefined =>
    (workspace.now.selection?.initial as DesignValues | undefined)?.[key]
  /** The changed value, or else the one in the project. */
  const chosen = (key: DesignKey): DesignValue | undefined => draft()[key] ?? initialOf(key)
  const shown = (key: DesignKey): DesignValue | undefined =>
    typed().raw[key] ?? chosen(key) ?? FALLBACKS[key]

  function can(key: DesignKey): boolean {
    const { fields, typography } = workspace.now.selection!.writeCapabilities!
    return key in fields
      ? fields[key as keyof typeof fields]
      : typography[key as keyof typeof typography] === true
  }

  function preview() {
    const { selection, frame } = workspace.now
    const { target, initial = {} } = selection ?? {}
    const patch = withOutline(draft() as VideoDesignPatch, initial)
    workspace.post(
      isEmpty(patch)
        ? { type: 'clear-design-preview' }
        : { type: 'design-preview', target, patch, frame },
    )
  }

  /** Stores the values in the text's record, and removes the messages about these entries. */
  function keep(
    next: DesignValues,
    raw: Record<string, string>,
    isSettled: (entry: string) => boolean,
  ) {
    workspace.batch(() => {
      workspace.changeOpenText(next as VideoDesignPatch)
      setTyped({ raw, invalid: omit(typed().invalid, isSettled), error: '' })
    })
  }

  function change(key: DesignKey, input: DesignValue, isPreviewed = true) {
    const value = NUMERIC.has(key) ? (String(input).trim() ? Number(input) : Number.NaN) : input
    const raw = { ...typed().raw, [key]: String(input) }
    const next = { ...draft(), [key]: value }
    try {
      parseVideoDesignPatch(next)
      const isStill = key === 'translate' && initialOf(key) === undefined && value === '0px 0px'
      keep(isStill ? omit(next, name => name === key) : next, raw, entry => entry === key)
      if (isPreviewed) preview()
    } catch (error) {
      keepInvalid(
        key,
        (error instanceof Error && error.message) || '修改暂时无法保存',
        String(input),
      )
    }
  }

  /** Keeps an invalid entry in its field. The text's record stays as it was. */
  function keepInvalid(entry: string, message: string, input?: string) {
    const { raw, invalid } = typed()
    setTyped({
      raw: input === undefined ? raw : { ...raw, [entry]: input },
      invalid: { ...omit(invalid, name => name === entry), [entry]: message },
    })
  }

  function composite(values: DesignValues, isSparse = false, replaced: readonly DesignKey[] = []) {
    const keys: readonly string[] = [...replaced, ...Object.keys(values)]
    const isProject = (key: string) => {
      const original = initialOf(key as DesignKey) ?? presetDefaults[key as DesignKey]
      return isSparse && equivalent(values[key as DesignKey], original)
    }
    try {
      const next = { ...omit(draft(), key => keys.includes(key)), ...omit(values, isProject) }
      if (!isEmpty(next)) parseVideoDesignPatch(next)
      const raw = omit(typed().raw, key => keys.includes(key))
      keep(next, raw, entry => belongsTo(entry, keys))
      preview()
    } catch {
      setTyped({ error: '样式暂时无法保存' })
    }
  }

  const text: TextFields = {
    can,
    shown,
    chosen,
    change,
    composite,
    keepInvalid,
    preview,
    fontSize: () => Number(shown('fontSize')),
    isChanged: (key: DesignKey) => key in draft(),
    typed: (key: string): string | undefined => typed().raw[key],
    isInvalid: (entry: string) => entry in typed().invalid,
    isValid: () => !typed().error && isEmpty(typed().invalid),
    message: () => typed().error || Object.values(typed().invalid)[0] || '',

    /** The text is selected, and the host has said what of it can be changed. */
    isReady: () =>
      isTextOpen(workspace.now) && workspace.now.selection!.writeCapabilities !== undefined,

    /** Takes over what an older editor has stored of this text. */
    open() {
      const { state, selection } = workspace.now
      const { writeTarget } = selection!
      const key = videoDesignDraftKey(workspace.sessionId, state!.revision, writeTarget!)
      const stored = workspace.openText() ? undefined : readStored(key)
      const { patch = {}, raw = {} } = stored ?? {}
      try {
        if (!isEmpty(patch)) workspace.changeOpenText(patch)
        if (stored && !workspace.now.error) localStorage.removeItem(key)
      } catch {
        // The list is full: the older editor's draft stays in storage.
      }
      for (const [name, entry] of Object.entries(raw))
        if (!isValidInput(name, entry)) keepInvalid(name, '草稿中有无效值，请修正后保存', entry)
      if (workspace.openText()) preview()
    },

    dropInvalid(entry: string) {
      const { raw, invalid } = typed()
      const isThis = (name: string) => name === entry
      setTyped({ raw: omit(raw, isThis), invalid: omit(invalid, isThis) })
    },

    /** Undoes or redoes one step of this text. Returns false if there is none. */
    step(direction: 'undo' | 'redo', isPreviewed = true): boolean {
      if (!workspace.stepOpenText(direction)) return false
      workspace.changeSelection({ typed: undefined })
      if (isPreviewed) preview()
      return true
    },

    canReset: (keys: readonly DesignKey[]) =>
      keys.some(key => key in draft()) ||
      Object.keys(typed().invalid).some(entry => belongsTo(entry, keys)),

    /** Brings back the project's values. */
    reset: keys => composite({}, false, keys),
  }
  return { text }
}

function readStored(key: string) {
  try {
    return readVideoDesignDraft(key)
  } catch {
    return
  }
}

function isValidInput(key: string, typed: string): boolean {
  const isNumber = NUMERIC.has(key) || (key === 'lineHeight' && /^[\d.]+$/.test(typed))
  try {
    parseVideoDesignPatch({ [key]: isNumber ? Number(typed) : typed })
    return true
  } catch {
    return false
  }
}
