/** Outline, background and shadow of the open text. Each can be turned off, and comes back with its last values. */
import type { VideoTextPreset } from '../../shared/videoTypography'
import { FIELD_LABELS } from './local-edits'
import type { DesignKey, DesignValues } from './state'
import { equivalent, presetDefaults, type TextFields } from './text-fields'

/**
 * The keys each effect owns. Toggling replaces a whole group at once, and a reset of one key
 * forgets the remembered values of its group, so a key belongs in one group only.
 */
export const effectFields = {
  描边: ['WebkitTextStrokeWidth', 'WebkitTextStrokeColor', 'paintOrder'],
  背景: ['backgroundColor', 'borderRadius'],
  投影: ['textShadow'],
} as const satisfies Record<string, DesignKey[]>
export type EffectGroup = keyof typeof effectFields
const EFFECT_GROUPS = Object.keys(effectFields) as EffectGroup[]
const EFFECT_KEYS: DesignKey[] = Object.values(effectFields).flat()

/**
 * Values that isOn reads as off. They are written sparsely: over a project without an outline,
 * width 0 leaves no change in the record, but over one with an outline it is recorded as 0.
 */
const OFF: Record<EffectGroup, DesignValues> = {
  描边: { WebkitTextStrokeWidth: 0 },
  背景: { backgroundColor: '#00000000' },
  投影: { textShadow: 'none' },
}

export const round2 = (value: number) => Math.round(value * 100) / 100

/**
 * Six digits mean opaque. With eight, the last two are the alpha: #00000066 gives 102 / 255 = 0.4.
 */
export const alphaOf = (color: string) =>
  color.length > 7 ? Number.parseInt(color.slice(7, 9), 16) / 255 : 1

/**
 * Replaces an alpha that is already there. 0.6 becomes 153, or 99 in hex; the padding keeps small
 * values at two digits, as 5 becomes 05. Alpha must be within 0 and 1.
 */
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

/**
 * Reads the one form that shadowText writes. Anything else, such as none, gives a transparent
 * shadow without offset or blur.
 */
export function readShadow(value: unknown): Shadow {
  const [, x, y, blur, color] =
    /^(-?[\d.]+)px (-?[\d.]+)px ([\d.]+)px (#[\da-fA-F]{6,8})$/.exec(String(value)) ?? []
  if (!color) return { x: 0, y: 0, blur: 0, color: '#00000000' }
  return { x: Number(x), y: Number(y), blur: Number(blur), color }
}

const shadowText = ({ x, y, blur, color }: Shadow) =>
  `${round2(x)}px ${round2(y)}px ${round2(blur)}px ${color}`

export function createTextEffects({
  can,
  shown,
  chosen,
  typed,
  fontSize,
  change,
  composite,
  ...fields
}: TextFields) {
  // Last values by effect. An entry outlives switching the effect off, and goes on a reset of its
  // keys, a preset or another text.
  const memory = new Map<EffectGroup, DesignValues>()

  // Goes by chosen, not shown, so an invalid entry still in its field does not switch an effect on
  // or off.
  function isOn(group: EffectGroup): boolean {
    if (group === '描边') return Number(chosen('WebkitTextStrokeWidth') ?? 0) > 0
    if (group === '背景') return alphaOf(String(chosen('backgroundColor') ?? '#00000000')) > 0
    const shadow = String(chosen('textShadow') ?? 'none')
    const color = /#[\da-f]{6,8}$/i.exec(shadow)?.[0]
    return color !== undefined && alphaOf(color) > 0
  }

  // Stores the whole group, including values that come from the project, so that switching on
  // again restores all of it.
  function remember(group: EffectGroup) {
    const values = effectFields[group].map(key => [key, chosen(key) ?? presetDefaults[key]])
    memory.set(group, Object.fromEntries(values.filter(([, value]) => value !== undefined)))
  }

  function defaultsOf(group: EffectGroup): DesignValues {
    // The width follows the font size but is at least 1: 48 px gives 1.92, 20 px gives 0.8 and so
    // 1.
    if (group === '描边')
      return {
        WebkitTextStrokeWidth: Math.max(1, round2(0.04 * fontSize())),
        WebkitTextStrokeColor: shown('WebkitTextStrokeColor'),
        paintOrder: 'stroke fill',
      }
    // A radius of 0 that was set stays 0; 4 is for a text without any radius.
    if (group === '背景')
      return {
        backgroundColor: withAlpha(String(shown('backgroundColor')), 0.6),
        borderRadius: chosen('borderRadius') === undefined ? 4 : shown('borderRadius'),
      }
    return { textShadow: `2px 2px 4px ${withAlpha(readShadow(shown('textShadow')).color, 0.4)}` }
  }

  function presetOf({ color, strokeColor, backgroundColor }: VideoTextPreset) {
    const values: DesignValues = {
      color,
      opacity: 1,
      textShadow: 'none',
      backgroundColor: backgroundColor ?? '#00000000',
      WebkitTextStrokeWidth: strokeColor ? round2(0.08 * fontSize()) : 0,
      ...(strokeColor && { WebkitTextStrokeColor: strokeColor, paintOrder: 'stroke fill' }),
      ...(backgroundColor && { borderRadius: round2(0.16 * fontSize()) }),
    }
    const keys = Object.keys(values) as DesignKey[]
    // What is typed counts first, so an invalid entry keeps the preset from showing as selected.
    const now = (key: DesignKey) => typed(key) ?? chosen(key) ?? presetDefaults[key]
    const changed = keys.filter(key => !equivalent(now(key), values[key]))
    // A locked field blocks the preset only if its value would have to change.
    const blocked = changed.filter(key => !can(key)).map(key => FIELD_LABELS[key]!)
    const writable = Object.fromEntries(
      keys.filter(can).map(key => [key, values[key]]),
    ) as DesignValues
    return { values: writable, blocked, isSelected: !changed.length }
  }

  return {
    isOn,
    presetOf,

    /** Remembers the values of effects that are on, for when they are turned on again. */
    rememberEffects() {
      // Skips effects that are off, or their off values would overwrite the ones to bring back.
      for (const group of EFFECT_GROUPS) if (isOn(group)) remember(group)
    },

    /** For when another text is opened. */
    forgetEffects: () => memory.clear(),

    reset(keys: readonly DesignKey[]) {
      for (const group of EFFECT_GROUPS)
        if (effectFields[group].some(key => keys.includes(key))) memory.delete(group)
      fields.reset(keys)
    },

    toggleEffect(group: EffectGroup, isWanted: boolean) {
      // Must come before the change below, which drops the group's values from the record.
      if (!isWanted) remember(group)
      const values = isWanted ? (memory.get(group) ?? defaultsOf(group)) : OFF[group]
      const writable = Object.entries(values).filter(([key]) => can(key as DesignKey))
      composite(Object.fromEntries(writable), true, effectFields[group])
    },

    applyPreset(preset: VideoTextPreset) {
      const { values, blocked } = presetOf(preset)
      if (blocked.length) return
      // Otherwise a later toggle would bring back an effect from before the preset.
      memory.clear()
      composite(values, true, EFFECT_KEYS)
    },

    changeShadow: (changes: Partial<Shadow>) =>
      change('textShadow', shadowText({ ...readShadow(shown('textShadow')), ...changes })),

    /** An outline without a width gets one with its colour, which would be invisible otherwise. */
    changeStrokeColor(color: string) {
      // Zero and an emptied field both count as no width. At 48 px the new width is 5.76, stored
      // together with the colour as one change.
      if (Number(shown('WebkitTextStrokeWidth'))) change('WebkitTextStrokeColor', color)
      else composite({ WebkitTextStrokeColor: color, WebkitTextStrokeWidth: 0.12 * fontSize() })
    },
  }
}
