/** The rows of which a text's settings are made. */
import { RotateCcw } from 'lucide-react'
import { type MouseEvent, type ReactNode, useState } from 'react'
import {
  Button,
  VideoTextColor,
  VideoTextRange,
  type VideoTextRangeProps,
  VideoTextRow,
} from '../design-system'
import { useUiText } from '../lib/ui-text'
import type { DesignKey } from './state'
import { colorEntry, type TextEditorProps } from './text-controls'

/** Always in its place, so that rows don't move when it comes to life. */
export function Reset({
  draft,
  busy,
  name,
  keys,
}: TextEditorProps & { name: string; keys: DesignKey[] }) {
  // Translation is needed for the label alone here. The reset itself goes by `keys`, so one button
  // can take back several properties at once, as for a whole effect.
  const text = useUiText()
  const label = text('重置{0}', [name])
  function reset(event: MouseEvent) {
    // Looked up during the click, because `currentTarget` is cleared once the event has been
    // handled. The nearest match wins, so a button within a row stays in that row and doesn't
    // reach the section around it.
    const setting = event.currentTarget.closest(
      '[data-video-setting], .lds-video-text-row, section',
    )
    draft.reset(keys)
    // After the reset there may be nothing left to take back, which disables this button, and a
    // disabled button can't keep the focus. A frame later the new states are rendered, so the
    // focus can go to a control that is still enabled.
    requestAnimationFrame(() => {
      const controls = setting?.querySelectorAll<HTMLElement>('input, button')
      const next = [...(controls ?? [])].find(
        control =>
          !control.matches(':disabled') && !control.getAttribute('aria-label')?.startsWith('重置'),
      )
      next?.focus({ preventScroll: true })
    })
  }
  return (
    <Button
      variant="video-reset"
      aria-label={label}
      title={label}
      disabled={busy || !draft.canReset(keys)}
      onClick={reset}
    >
      <RotateCcw aria-hidden />
    </Button>
  )
}

export function ColorRow(
  props: TextEditorProps & {
    label: string
    field: DesignKey
    /**
     * Needed where the property holds more than a plain colour, such as a shadow. Without it the
     * whole value of `field` is shown.
     */
    value?: string
    /**
     * Replaces the direct write of the colour to `field`, which would drop the other parts of a
     * combined value.
     */
    onChange?: (color: string) => void
    children?: ReactNode
  },
) {
  const { draft, busy, label, field } = props
  const text = useUiText()
  return (
    <VideoTextRow label={text(label)} resetControl={props.children}>
      <VideoTextColor
        label={text(label)}
        value={props.value ?? String(draft.shown(field))}
        disabled={busy || !draft.can(field)}
        {...colorEntry(draft, field, text(label))}
        onChange={props.onChange ?? (color => draft.change(field, color))}
      />
    </VideoTextRow>
  )
}

/** A range that can be used only if the host allows its property to be changed. */
export function Range({
  draft,
  busy,
  field,
  ...range
}: TextEditorProps & VideoTextRangeProps & { field: DesignKey }) {
  const text = useUiText()
  // Props are picked by name, since `range` still contains others, such as `selection`, that
  // aren't meant for the design system's range. A new prop has to be added here and below to get
  // through.
  const {
    label,
    ariaLabel,
    value,
    min,
    max,
    step,
    suffix,
    title,
    emptyLabel,
    onChange,
    resetControl,
  } = range
  return (
    <VideoTextRange
      {...{ value, min, max, step, suffix, title, emptyLabel, onChange, resetControl }}
      label={text(label)}
      ariaLabel={text(ariaLabel ?? label)}
      disabled={busy || range.disabled || !draft.can(field)}
    />
  )
}

/** A range that keeps an invalid entry until it is corrected. */
export function TypedRange({
  entry,
  ...props
}: TextEditorProps & VideoTextRangeProps & { field: DesignKey; entry: string }) {
  const [typed, setTyped] = useState<string>()
  // The draft knows only that the entry is invalid, while the text itself is kept here. Once the
  // draft drops the entry, the property's value shows again, even though `typed` still has the old
  // text.
  const isInvalid = props.draft.isInvalid(entry)
  return (
    <Range
      {...props}
      value={(isInvalid ? typed : undefined) ?? props.value}
      onChange={entered => {
        setTyped(entered)
        props.onChange(entered)
      }}
    />
  )
}

/** A range for a number that is only a part of its property's value. The number itself is checked first. */
export function CheckedRange({
  onNumber,
  ...props
}: TextEditorProps &
  Omit<VideoTextRangeProps, 'onChange'> & { field: DesignKey; onNumber: (value: number) => void }) {
  const { draft, field, label, min = 0, max = 100, suffix = '' } = props
  const text = useUiText()
  // A range that goes below zero names its limits without the unit, as in "-100 至 100".
  const unit = min < 0 ? '' : suffix
  return (
    <TypedRange
      {...props}
      entry={field}
      onChange={entered => {
        const value = Number(entered)
        // An empty field must be caught by itself, because `Number('')` is 0 and would pass where
        // 0 is allowed. Other text gives NaN, which fails both comparisons.
        if (entered.trim() && value >= min && value <= max) return onNumber(value)
        draft.keepInvalid(
          field,
          text(unit ? '{0}须为 {1} 至 {2}{3} 的数值' : '{0}须为 {1} 至 {2} 的数值', [
            label,
            min,
            max,
            unit,
          ]),
        )
      }}
    />
  )
}
