/** The fields of the text panel. Each keeps what is being typed until the owner's value really differs. */
import {
  type ChangeEvent,
  type CompositionEvent,
  forwardRef,
  type KeyboardEventHandler,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { useUiText } from '../../lib/ui-text'
import { Slider } from '../slider'
import { Input, type InputProps, Textarea, type TextareaProps } from '../text-fields'
import { VideoTextRow } from './text-panel'

export const VideoTextInput = forwardRef<HTMLInputElement, Omit<InputProps, 'label'>>(
  function VideoTextInput(props, ref) {
    return <Input {...props} ref={ref} label={null} appearance="form" variant="video-text" />
  },
)

export interface VideoTextAreaProps extends Omit<TextareaProps, 'label' | 'value'> {
  value: string
  /** A new one measures the height again. */
  resizeKey?: unknown
}

/** Grows with its text. The owner hears each text once, and none of an unfinished composition. */
export function VideoTextArea({ resizeKey, ...props }: VideoTextAreaProps) {
  const { value, readOnly = false, onChange, onCompositionStart, onCompositionEnd } = props
  const [draft, setDraft] = useState(value)
  const published = useRef(value)
  const isComposing = useRef(false)
  const field = useRef<HTMLTextAreaElement>(null)

  useEffect(() => {
    if (isComposing.current) return
    // Read-only or not, the field starts anew from the owner's value.
    void readOnly
    setDraft(value)
    published.current = value
  }, [value, readOnly])

  const publish = (event: ChangeEvent<HTMLTextAreaElement>) => {
    if (event.target.value === published.current) return
    published.current = event.target.value
    onChange?.(event)
  }

  const edit = (event: ChangeEvent<HTMLTextAreaElement>) => {
    if (readOnly) return
    setDraft(event.target.value)
    const isUnfinished = isComposing.current || (event.nativeEvent as InputEvent).isComposing
    if (!isUnfinished) publish(event)
  }

  const endComposition = (event: CompositionEvent<HTMLTextAreaElement>) => {
    isComposing.current = false
    onCompositionEnd?.(event)
    const committed = event.currentTarget.value
    // Nothing was committed: a value that came meanwhile may show now.
    const isUnchanged = readOnly || committed === published.current
    setDraft(isUnchanged ? value : committed)
    if (isUnchanged) published.current = value
    else publish(event as unknown as ChangeEvent<HTMLTextAreaElement>)
  }

  const wrapper = useFittingHeight(field, draft, resizeKey)
  return (
    <div ref={wrapper} className="lds-video-textarea">
      <Textarea
        dir="auto"
        {...props}
        ref={field}
        label={null}
        appearance="form"
        variant="video-text"
        rows={1}
        value={draft}
        onChange={edit}
        onCompositionStart={event => {
          isComposing.current = true
          onCompositionStart?.(event)
        }}
        onCompositionEnd={endComposition}
      />
    </div>
  )
}

/** The styles give each field the height of its text. Measuring hundreds of them takes many seconds. */
const isFittedByStyle = globalThis.CSS?.supports('field-sizing', 'content')

/**
 * For browsers that can't do this by styles. Returns the reference of the field's wrapper, whose width decides where lines
 * break.
 */
function useFittingHeight(
  field: { readonly current: HTMLTextAreaElement | null },
  text: string,
  resizeKey: unknown,
) {
  const wrapper = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: these decide the height
  useLayoutEffect(() => {
    if (!isFittedByStyle) fitHeight(field.current, wrapper.current)
  }, [field, text, resizeKey])
  useEffect(() => {
    if (isFittedByStyle) return
    let width = -1
    const observer = new ResizeObserver(() => {
      const next = wrapper.current?.clientWidth ?? width
      if (next === width) return
      width = next
      fitHeight(field.current, wrapper.current)
    })
    if (wrapper.current) observer.observe(wrapper.current)
    return () => observer.disconnect()
  }, [field])
  return wrapper
}

function fitHeight(field: HTMLTextAreaElement | null, wrapper: HTMLElement | null) {
  if (!field || !wrapper) return
  const style = getComputedStyle(field)
  const min = Number.parseFloat(style.minHeight) || 42
  const max = Number.parseFloat(style.maxHeight) || 220
  const borders =
    Number.parseFloat(style.borderTopWidth) + Number.parseFloat(style.borderBottomWidth)
  // While the field is measured its surroundings keep their height, or a scrolled panel would jump.
  wrapper.style.minHeight = `${wrapper.offsetHeight}px`
  field.style.height = 'auto'
  field.style.height = `${Math.min(max, Math.max(min, field.scrollHeight + borders))}px`
  wrapper.style.minHeight = ''
}

export interface VideoTextNumberProps {
  ariaLabel: string
  value: string | number
  min?: number
  max?: number
  step?: number
  /** Shown inside the field, as "px". */
  suffix?: string
  /** Stands in the field while it has no value. */
  emptyLabel?: string
  disabled?: boolean
  onChange: (text: string) => void
  /** Without one an empty field is a change like any other. */
  onEmpty?: () => void
  title?: string
  onKeyDown?: KeyboardEventHandler<HTMLInputElement>
}

export function VideoTextNumber(props: VideoTextNumberProps) {
  const { ariaLabel, value, step = 1, suffix = '', emptyLabel, onChange, onEmpty, ...rest } = props
  const [draft, setDraft] = useState(String(value))
  const [isFocused, setFocused] = useState(false)

  useEffect(() => {
    setDraft(now => {
      const isSameNumber = now !== '' && Number(now) === Number(value)
      return isFocused && (value === '' || isSameNumber) ? now : String(value)
    })
  }, [value, isFocused])

  return (
    <span className="lds-video-text-number" data-suffix={suffix !== ''}>
      <VideoTextInput
        {...rest}
        type="number"
        inputMode="decimal"
        aria-label={ariaLabel}
        placeholder={emptyLabel}
        step={step}
        value={isFocused ? draft : value}
        onFocus={() => {
          setDraft(String(value))
          setFocused(true)
        }}
        onChange={({ target }) => {
          setDraft(target.value)
          if (target.value !== '' || !onEmpty) onChange(target.value)
        }}
        onBlur={({ target }) => {
          setFocused(false)
          if (target.value === '') onEmpty?.()
        }}
      />
      {suffix && <span aria-hidden>{suffix}</span>}
    </span>
  )
}

export interface VideoTextRangeProps extends Omit<VideoTextNumberProps, 'ariaLabel'> {
  label: string
  ariaLabel?: string
  /** Takes the place of the slider. */
  slider?: ReactNode
  resetControl?: ReactNode
}

export function VideoTextRange(props: VideoTextRangeProps) {
  const { label, ariaLabel = label, slider, resetControl, ...number } = props
  const { value, min, max, step, disabled, emptyLabel, onChange } = number
  const text = useUiText()
  return (
    <VideoTextRow label={label} resetControl={resetControl}>
      {slider ??
        (emptyLabel && value === '' ? (
          <span className="lds-video-text-empty">{emptyLabel}</span>
        ) : (
          <Slider
            appearance="video"
            label={text('{0}滑块', [ariaLabel])}
            value={Number(value) || 0}
            min={min}
            max={max}
            step={step}
            disabled={disabled}
            onValueChange={position => onChange(String(position))}
          />
        ))}
      <VideoTextNumber {...number} ariaLabel={ariaLabel} />
    </VideoTextRow>
  )
}
