/**
 * What the fields of the open text show, and what becomes of an entry: a valid one changes the text's record at once, any
 * other stays in its field until the text is left.
 */
import {
  parseVideoDesignPatch,
  VIDEO_DESIGN_DEFAULTS,
  type VideoDesignPatch,
} from '../../shared/videoEdit'
import type { LocalEditCommands } from './local-edit-commands'
import { isEmpty, readVideoDesignDraft, videoDesignDraftKey, withOutline } from './local-edits'
import type { Session } from './session'
import {
  type DesignKey,
  type DesignValue,
  type DesignValues,
  isTypedValid,
  openTextOf,
  readyTextOf,
  type TypedFields,
} from './state'
import type { Direction, TextHistory } from './text-history'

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

const omit = <T>(values: Record<string, T>, isOut: (key: string) => boolean) =>
  Object.fromEntries(Object.entries(values).filter(([key]) => !isOut(key)))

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

export type TextFields = ReturnType<typeof createTextFields>

/** The fields of the open text. */
export function createTextFields(
  session: Session,
  { stepText }: TextHistory,
  { changeOpenText, openText }: LocalEditCommands,
) {
  const typed = () => session.now.selection?.typed ?? NOTHING_TYPED
  const setTyped = (changes: Partial<TypedFields>) =>
    session.changeSelection({ typed: { ...typed(), ...changes } })
  const draft = (): DesignValues => openText()?.localEdit.patch ?? {}
  const initialOf = (key: DesignKey): DesignValue | undefined =>
    (session.now.selection?.initial as DesignValues | undefined)?.[key]
  /** The changed value, or else the one in the project. */
  const chosen = (key: DesignKey): DesignValue | undefined => draft()[key] ?? initialOf(key)
  /** The value as typed, as changed, or else as the picture shows it. */
  const shown = (key: DesignKey): DesignValue | undefined =>
    typed().raw[key] ?? chosen(key) ?? FALLBACKS[key]

  function can(key: DesignKey): boolean {
    const { fields, typography } = readyTextOf(session.now)?.writeCapabilities ?? {}
    const allowed: Record<string, boolean> = { ...typography, ...fields }
    return allowed[key] === true
  }

  function preview() {
    const { selection, frame } = session.now
    const { target, initial = {} } = selection ?? {}
    const patch = withOutline(draft() as VideoDesignPatch, initial)
    session.post(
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
    session.batch(() => {
      changeOpenText(next as VideoDesignPatch)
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

  /**
   * Changes several values at once, or none of them. Changes of the `replaced` keys are dropped first. With `isSparse`,
   * values that the text has anyway are left out.
   */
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

  return {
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
    isValid: () => isTypedValid(session.now),
    message: () => typed().error || Object.values(typed().invalid)[0] || '',

    /** Takes over what an older editor has stored of this text. */
    open() {
      const { state } = session.now
      const selected = openTextOf(session.now)
      if (!state || !selected) return
      const key = videoDesignDraftKey(session.sessionId, state.revision, selected.writeTarget)
      const stored = openText() ? undefined : readStored(key)
      const { patch = {}, raw = {} } = stored ?? {}
      try {
        if (!isEmpty(patch)) changeOpenText(patch)
        if (stored && !session.now.error) localStorage.removeItem(key)
      } catch {
        // The list is full: the older editor's draft stays in storage.
      }
      for (const [name, entry] of Object.entries(raw))
        if (!isValidInput(name, entry)) keepInvalid(name, '草稿中有无效值，请修正后保存', entry)
      if (openText()) preview()
    },

    dropInvalid(entry: string) {
      const { raw, invalid } = typed()
      const isThis = (name: string) => name === entry
      setTyped({ raw: omit(raw, isThis), invalid: omit(invalid, isThis) })
    },

    /** Undoes or redoes one step of this text. Returns false if there is none. */
    step(direction: Direction, isPreviewed = true): boolean {
      if (!stepText(direction, true)) return false
      session.changeSelection({ typed: undefined })
      if (isPreviewed) preview()
      return true
    },

    canReset: (keys: readonly DesignKey[]) =>
      keys.some(key => key in draft()) ||
      Object.keys(typed().invalid).some(entry => belongsTo(entry, keys)),

    /** Brings back the project's values. */
    reset: (keys: readonly DesignKey[]) => composite({}, false, keys),
  }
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
