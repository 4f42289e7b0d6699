/**
 * What the user has changed of one text: a draft that holds nothing but changes, with its own undo history. Fields keep
 * what was typed into them, also while it is no valid value.
 */
import {
  parseVideoDesignPatch,
  VIDEO_DESIGN_DEFAULTS,
  type VideoDesignPatch,
  type VideoWriteCapabilities,
} from '../../shared/videoEdit'
import {
  localVideoMove,
  parseVideoMoveBasis,
  type VideoMoveBasis,
  type VideoTranslation,
} from '../../shared/videoMoveGeometry'
import type { VideoTextPreset } from '../../shared/videoTypography'
import { isEmpty, readVideoDesignDraft } from './local-edits'
import type { DraftHistory, Region } from './state'
import { createStore } from './store'

export type DesignKey = keyof VideoDesignPatch
type Value = string | number
type Values = Partial<Record<DesignKey, Value>>

const MOST_STEPS = 101
/** As many as the host writes as steps of the project's history. */
const MOST_SAVED_STEPS = 11

const NUMERIC = new Set<string>([
  'fontSize',
  'opacity',
  'letterSpacing',
  'WebkitTextStrokeWidth',
  'borderRadius',
  'width',
])

const FALLBACKS: Values = {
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

export const effectFields = {
  描边: ['WebkitTextStrokeWidth', 'WebkitTextStrokeColor', 'paintOrder'],
  背景: ['backgroundColor', 'borderRadius'],
  投影: ['textShadow'],
} as const satisfies Record<string, DesignKey[]>
export type EffectGroup = keyof typeof effectFields
export const EFFECT_GROUPS = Object.keys(effectFields) as EffectGroup[]
const EFFECT_KEYS: DesignKey[] = Object.values(effectFields).flat()

/** An object without any effect. */
export const presetDefaults: Values = {
  opacity: 1,
  WebkitTextStrokeWidth: 0,
  WebkitTextStrokeColor: '#000000',
  paintOrder: 'normal',
  backgroundColor: '#00000000',
  borderRadius: 0,
  textShadow: 'none',
}

const PRESET_LABELS: Values = {
  color: '颜色',
  opacity: '不透明度',
  WebkitTextStrokeWidth: '描边粗细',
  WebkitTextStrokeColor: '描边颜色',
  paintOrder: '绘制顺序',
  backgroundColor: '背景颜色',
  borderRadius: '圆角半径',
  textShadow: '投影',
}

export interface TextGeometry {
  /** The selected box, also where it lies off the canvas. */
  region: Region
  width: number
  height: number
  basis: VideoMoveBasis
  translation: VideoTranslation
}

export interface TextDraftOptions {
  initial: VideoDesignPatch
  initialPatch?: VideoDesignPatch
  initialHistory?: DraftHistory
  draftKey?: string
  persistDraft?: boolean
  hasChanges?: boolean
  capabilities: VideoWriteCapabilities['fields']
  typographyCapabilities: Partial<VideoWriteCapabilities['typography']>
  geometry?: TextGeometry
  renderedLineHeightPixels?: number
  onPreview: (draft: VideoDesignPatch) => void
  onHistoryChange: (
    history: { canUndo: boolean; canRedo: boolean; key?: string } & Partial<DraftHistory>,
  ) => void
}

export interface TextDraftState {
  draft: VideoDesignPatch
  /** What was typed, by key. */
  raw: Record<string, string>
  /** Messages of entries that are no valid values, by key, or by key and part: "translate:x". */
  invalid: Record<string, string>
  error: string
  steps: VideoDesignPatch[]
  index: number
}

export const round2 = (value: number) => Math.round(value * 100) / 100

export const alphaOf = (color: string) =>
  color.length > 7 ? Number.parseInt(color.slice(7, 9), 16) / 255 : 1

export const withAlpha = (color: string, alpha: number) =>
  color.slice(0, 7) +
  Math.round(alpha * 255)
    .toString(16)
    .padStart(2, '0')

export interface Shadow {
  x: number
  y: number
  blur: number
  color: string
}

export function readShadow(value: unknown): Shadow {
  const [, x, y, blur, color] =
    /^(-?[\d.]+)px (-?[\d.]+)px ([\d.]+)px (#[\da-fA-F]{6,8})$/.exec(String(value)) ?? []
  if (!color) return { x: 0, y: 0, blur: 0, color: '#00000000' }
  return { x: Number(x), y: Number(y), blur: Number(blur), color }
}

const shadowText = ({ x, y, blur, color }: Shadow) =>
  `${round2(x)}px ${round2(y)}px ${round2(blur)}px ${color}`

const belongsTo = (entry: string, keys: readonly string[]) => keys.includes(entry.split(':')[0]!)

const omit = <T>(record: Record<string, T>, isOut: (key: string) => boolean) =>
  Object.fromEntries(Object.entries(record).filter(([key]) => !isOut(key)))

export function equivalent(a: unknown, b: unknown): boolean {
  const color = (value: unknown) =>
    typeof value === 'string' && /^#(?:[\da-f]{6}|[\da-f]{8})$/i.test(value)
      ? value.toLowerCase().padEnd(9, 'f')
      : undefined
  const first = color(a)
  if (first !== undefined && first === color(b)) return true
  return a === b || (typeof a === 'string' && a.trim() !== '' && Number(a) === b)
}

export type TextDraft = ReturnType<typeof createTextDraft>

export function createTextDraft(first: TextDraftOptions) {
  /** The newest properties of the editor. */
  let options = first
  let isComposing = false
  const memory = new Map<EffectGroup, Values>()
  const store = createStore<TextDraftState>(openDraft(first))

  const initialOf = (key: DesignKey): Value | undefined => (options.initial as Values)[key]
  /** The value without what was merely typed. */
  const chosen = (key: DesignKey): Value | undefined =>
    (store.now.draft as Values)[key] ?? initialOf(key)
  const shown = (key: DesignKey): Value | undefined =>
    store.now.raw[key] ?? chosen(key) ?? FALLBACKS[key]
  const fontSize = () => Number(shown('fontSize'))

  function can(key: DesignKey): boolean {
    const { capabilities, typographyCapabilities } = options
    return key in capabilities
      ? capabilities[key as keyof typeof capabilities]
      : typographyCapabilities[key as keyof typeof typographyCapabilities] === true
  }

  function persist(draft: VideoDesignPatch, raw: Record<string, string>) {
    const { draftKey, persistDraft = true, initial } = options
    if (!persistDraft || !draftKey) return
    const values = { ...VIDEO_DESIGN_DEFAULTS, text: '', ...initial, ...draft }
    const { text, fontSize, color, opacity } = values
    const texts = { text, fontSize: String(fontSize), color, opacity: String(opacity) }
    localStorage.setItem(draftKey, JSON.stringify({ ...texts, patch: draft, raw }))
  }

  function reportHistory() {
    const { steps, index } = store.now
    const canRedo = index < steps.length - 1
    options.onHistoryChange({ canUndo: index > 0, canRedo, key: options.draftKey, steps, index })
  }

  /** A draft that equals the step before it is no new step. */
  function record(draft: VideoDesignPatch, changes: Partial<TextDraftState>) {
    const { steps, index } = store.now
    if (isComposing || JSON.stringify(draft) === JSON.stringify(steps[index]))
      return store.set({ ...changes, draft })
    const next = [...steps.slice(0, index + 1), { ...draft }].slice(-MOST_STEPS)
    store.set({ ...changes, draft, steps: next, index: next.length - 1 })
    reportHistory()
  }

  function change(key: DesignKey, input: Value, isPreviewed = true) {
    const { now } = store
    const value = NUMERIC.has(key) ? (String(input).trim() ? Number(input) : Number.NaN) : input
    const raw = { ...now.raw, [key]: String(input) }
    try {
      let draft: VideoDesignPatch = { ...now.draft, [key]: value }
      parseVideoDesignPatch(draft)
      const isStill = key === 'translate' && initialOf(key) === undefined && value === '0px 0px'
      if (value === initialOf(key) || isStill) draft = omit(draft as Values, name => name === key)
      persist(draft, raw)
      record(draft, { raw, invalid: omit(now.invalid, entry => entry === key), error: '' })
      if (isPreviewed) options.onPreview(draft)
    } catch (error) {
      const message = (error instanceof Error && error.message) || '修改暂时无法保存'
      keepInvalid(key, message, raw)
    }
  }

  /** The typed text stays in its field, and the draft as it was. */
  function keepInvalid(entry: string, message: string, raw = store.now.raw) {
    const { draft, invalid } = store.now
    store.set({ raw, invalid: { ...omit(invalid, name => name === entry), [entry]: message } })
    try {
      persist(draft, raw)
    } catch {
      // The text is still on the screen.
    }
  }

  const dropInvalid = (entry: string) =>
    store.set({ invalid: omit(store.now.invalid, name => name === entry) })

  function composite(values: Values, isSparse = false, replaced: readonly DesignKey[] = []) {
    const { now } = store
    try {
      const keys = [...replaced, ...Object.keys(values)]
      let draft: Values = {
        ...omit(now.draft as Values, key => replaced.includes(key as DesignKey)),
        ...values,
      }
      if (isSparse)
        draft = omit(
          draft,
          key =>
            key in values &&
            equivalent(
              draft[key as DesignKey],
              initialOf(key as DesignKey) ?? presetDefaults[key as DesignKey],
            ),
        )
      if (!isEmpty(draft)) parseVideoDesignPatch(draft)
      const raw = omit(now.raw, key => keys.includes(key))
      persist(draft as VideoDesignPatch, raw)
      const invalid = omit(now.invalid, entry => belongsTo(entry, keys))
      record(draft as VideoDesignPatch, { raw, invalid, error: '' })
      options.onPreview(draft as VideoDesignPatch)
    } catch {
      store.set({ error: '样式暂时无法保存' })
    }
  }

  function navigate(direction: -1 | 1, isPreviewed = true): boolean {
    const { steps, index } = store.now
    const draft = steps[index + direction]
    if (!draft) return false
    store.set({ draft: { ...draft }, index: index + direction, raw: {}, invalid: {}, error: '' })
    try {
      persist(draft, {})
    } catch {
      // The step stands; the next change writes again.
    }
    reportHistory()
    if (isPreviewed) options.onPreview(draft)
    return true
  }

  function isOn(group: EffectGroup): boolean {
    if (group === '描边') return Number(chosen('WebkitTextStrokeWidth') ?? 0) > 0
    if (group === '背景') return alphaOf(String(chosen('backgroundColor') ?? '#00000000')) > 0
    const shadow = String(chosen('textShadow') ?? 'none')
    const color = /#[\da-f]{6,8}$/i.exec(shadow)?.[0]
    return color !== undefined && alphaOf(color) > 0
  }

  function remember(group: EffectGroup) {
    const values = effectFields[group].map(key => [key, chosen(key) ?? presetDefaults[key]])
    memory.set(group, Object.fromEntries(values.filter(([, value]) => value !== undefined)))
  }

  function defaultsOf(group: EffectGroup): Values {
    if (group === '描边')
      return {
        WebkitTextStrokeWidth: Math.max(1, round2(0.04 * fontSize())),
        WebkitTextStrokeColor: shown('WebkitTextStrokeColor'),
        paintOrder: 'stroke fill',
      }
    if (group === '背景')
      return {
        backgroundColor: withAlpha(String(shown('backgroundColor')), 0.6),
        borderRadius: chosen('borderRadius') === undefined ? 4 : shown('borderRadius'),
      }
    return { textShadow: `2px 2px 4px ${withAlpha(readShadow(shown('textShadow')).color, 0.4)}` }
  }

  const OFF: Record<EffectGroup, Values> = {
    描边: { WebkitTextStrokeWidth: 0 },
    背景: { backgroundColor: '#00000000' },
    投影: { textShadow: 'none' },
  }

  const translateNow = () => {
    const [x, y] = String(shown('translate')).split(' ').map(Number.parseFloat)
    return { x: x || 0, y: y || 0 }
  }

  /** Where the selected box is now, in fractions of the canvas. */
  function visualBox({ region, width, height, basis, translation }: TextGeometry): Region {
    const { x, y } = translateNow()
    const moved = localVideoMove(inverse(basis), x - translation.x, y - translation.y)
    return { ...region, x: region.x + moved.dx / width, y: region.y + moved.dy / height }
  }

  function moveBy(cx: number, cy: number) {
    const { x, y } = translateNow()
    const { dx, dy } = localVideoMove(options.geometry!.basis, cx, cy)
    change('translate', `${round2(x + dx)}px ${round2(y + dy)}px`)
  }

  function presetOf(preset: VideoTextPreset) {
    const { color, strokeColor, backgroundColor } = preset
    const values: Values = {
      color,
      opacity: 1,
      textShadow: 'none',
      backgroundColor: backgroundColor ?? '#00000000',
      WebkitTextStrokeWidth: strokeColor ? round2(0.08 * fontSize()) : 0,
      ...(strokeColor && { WebkitTextStrokeColor: strokeColor, paintOrder: 'stroke fill' }),
      ...(backgroundColor && { borderRadius: round2(0.16 * fontSize()) }),
    }
    const keys = Object.keys(values) as DesignKey[]
    const now = (key: DesignKey) =>
      store.now.raw[key] ?? chosen(key) ?? presetDefaults[key] ?? '#ffffff'
    const changed = keys.filter(key => !equivalent(now(key), values[key]))
    const blocked = changed.filter(key => !can(key)).map(key => String(PRESET_LABELS[key]))
    const writable = Object.fromEntries(keys.filter(can).map(key => [key, values[key]])) as Values
    return { values: writable, blocked, isSelected: !changed.length }
  }

  return {
    store,
    can,
    shown,
    chosen,
    fontSize,
    change,
    composite,
    keepInvalid,
    dropInvalid,
    isOn,
    presetOf,
    undo: (isPreviewed = true) => navigate(-1, isPreviewed),
    redo: (isPreviewed = true) => navigate(1, isPreviewed),
    preview: () => options.onPreview(store.now.draft),

    isValid: () => !store.now.error && isEmpty(store.now.invalid),
    hasChanges: () => options.hasChanges ?? !isEmpty(store.now.draft),
    /** The draft, and the steps that led to it. */
    toSave(): [VideoDesignPatch, VideoDesignPatch[]] {
      const { draft, steps, index } = store.now
      return [draft, steps.slice(1, index + 1).slice(-MOST_SAVED_STEPS)]
    },

    take(next: TextDraftOptions) {
      options = next
    },

    /** Once, when the editor has opened. */
    open() {
      reportHistory()
      if (options.initialPatch || !isEmpty(store.now.draft)) options.onPreview(store.now.draft)
    },

    /** What changes meanwhile is one step. */
    compose(next: boolean) {
      isComposing = next
      if (!next) record(store.now.draft, {})
    },
    isComposing: () => isComposing,

    message: () => store.now.error || Object.values(store.now.invalid)[0] || '',

    canReset: (keys: readonly DesignKey[]) =>
      keys.some(key => key in store.now.draft) ||
      Object.keys(store.now.invalid).some(entry => belongsTo(entry, keys)),

    /** Brings back the project's values. */
    reset(keys: readonly DesignKey[]) {
      const { now } = store
      for (const group of EFFECT_GROUPS)
        if (effectFields[group].some(key => (keys as readonly string[]).includes(key)))
          memory.delete(group)
      const isReset = (key: string) => belongsTo(key, keys)
      const draft = omit(now.draft as Values, isReset) as VideoDesignPatch
      const raw = omit(now.raw, isReset)
      record(draft, { raw, invalid: omit(now.invalid, isReset), error: '' })
      try {
        persist(draft, raw)
      } catch {
        // The next change writes again.
      }
      options.onPreview(draft)
    },

    /** Groups that are on keep their values for when they are turned on again. */
    rememberEffects() {
      for (const group of EFFECT_GROUPS) if (isOn(group)) remember(group)
    },

    toggleEffect(group: EffectGroup, isWanted: boolean) {
      if (!isWanted) remember(group)
      const values = isWanted ? (memory.get(group) ?? defaultsOf(group)) : OFF[group]
      const writable = Object.entries(values).filter(([key]) => can(key as DesignKey))
      composite(Object.fromEntries(writable), true, effectFields[group])
    },

    applyPreset(preset: VideoTextPreset) {
      const { values, blocked } = presetOf(preset)
      if (blocked.length) return
      memory.clear()
      composite(values, true, EFFECT_KEYS)
    },

    changeShadow: (changes: Partial<Shadow>) =>
      change('textShadow', shadowText({ ...readShadow(shown('textShadow')), ...changes })),

    /** An emptied width comes back with the colour, which nobody would see otherwise. */
    changeStrokeColor(color: string) {
      if (Number(shown('WebkitTextStrokeWidth'))) change('WebkitTextStrokeColor', color)
      else composite({ WebkitTextStrokeColor: color, WebkitTextStrokeWidth: 0.12 * fontSize() })
    },

    // The line's height: automatic, or in pixels of the film.
    isAutoLineHeight: () =>
      (chosen('lineHeight') ?? 'normal') === 'normal' && store.now.raw.lineHeight === undefined,

    lineHeightPixels(): number | undefined {
      const { draft, raw } = store.now
      const style = chosen('lineHeight') ?? 'normal'
      if (raw.lineHeight !== undefined) {
        const typed = Number.parseFloat(raw.lineHeight)
        return round2(typeof draft.lineHeight === 'number' ? typed * fontSize() : typed)
      }
      if (typeof style === 'number') return round2(style * fontSize())
      if (style === 'normal') return
      const rendered = options.renderedLineHeightPixels
      const isOriginal = draft.lineHeight === undefined && rendered !== undefined
      return round2(isOriginal ? rendered : Number.parseFloat(style))
    },

    changeLineHeight(entered: string) {
      const pixels = Number(entered)
      if (entered.trim() && pixels >= 0.1 && pixels <= 2500)
        return change('lineHeight', `${pixels}px`)
      const raw = { ...store.now.raw, lineHeight: `${entered}px` }
      keepInvalid('lineHeight', '行高请输入 0.1 至 2500 px', raw)
    },

    cancelLineHeight() {
      const { raw, invalid } = store.now
      const isLineHeight = (key: string) => key === 'lineHeight'
      store.set({ raw: omit(raw, isLineHeight), invalid: omit(invalid, isLineHeight) })
    },

    // The place on the canvas.
    /** In percent: 0 is the middle, 100 just outside an edge. */
    position(geometry: TextGeometry) {
      const { x, y, width, height } = visualBox(geometry)
      return {
        x: ((x + width / 2 - 0.5) / ((1 + width) / 2)) * 100,
        y: ((0.5 - (y + height / 2)) / ((1 + height) / 2)) * 100,
      }
    },

    changePosition(axis: 'x' | 'y', entered: string) {
      const geometry = options.geometry!
      const percent = Number(entered)
      const entry = `translate:${axis}`
      if (!entered.trim() || !(Math.abs(percent) <= 100))
        return keepInvalid(entry, `位移 ${axis.toUpperCase()}须为 -100 至 100 的数值`)
      const box = visualBox(geometry)
      const size = axis === 'x' ? box.width : box.height
      const way = axis === 'x' ? 1 : -1
      const start = 0.5 + (way * percent * (1 + size)) / 200 - size / 2
      if (axis === 'x') moveBy((start - box.x) * geometry.width, 0)
      else moveBy(0, (start - box.y) * geometry.height)
      dropInvalid(entry)
    },

    /** `edge` is 0, 0.5 or 1. */
    alignToCanvas(axis: 'x' | 'y', edge: number) {
      const geometry = options.geometry
      if (!geometry) return
      const box = visualBox(geometry)
      if (axis === 'x') moveBy((edge - box.x - box.width * edge) * geometry.width, 0)
      else moveBy(0, (edge - box.y - box.height * edge) * geometry.height)
    },
  }
}

/** The basis leads from the canvas into the text's own space; its inverse leads back. */
function inverse([a, b, c, d]: VideoMoveBasis): VideoMoveBasis {
  const determinant = a * d - b * c
  const basis = [d, -b, -c, a].map(part => part / determinant)
  return parseVideoMoveBasis(basis) ?? [1, 0, 0, 1]
}

function openDraft(options: TextDraftOptions): TextDraftState {
  const { initialPatch, initialHistory, draftKey } = options
  const stored = initialPatch || !draftKey ? undefined : readStored(draftKey)
  const draft = initialPatch ?? stored?.patch ?? {}
  const raw = initialPatch ? {} : (stored?.raw ?? {})
  const isChanged = !isEmpty(draft) && (options.hasChanges ?? true)
  const steps = isChanged ? [{}, draft] : [draft]
  return {
    draft,
    raw,
    invalid: Object.fromEntries(
      Object.entries(raw)
        .filter(([key, typed]) => !isValidInput(key, typed))
        .map(([key]) => [key, '草稿中有无效值，请修正后保存']),
    ),
    error: '',
    ...(initialHistory ?? { steps, index: steps.length - 1 }),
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
