/** A field for one choice out of a list. */
import ButtonBase from '@mui/material/ButtonBase'
import {
  type AriaAttributes,
  type ComponentPropsWithoutRef,
  type KeyboardEvent,
  type ReactNode,
  useContext,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { describedBy, FieldContext, FieldFrame, type LdsSize } from '../design-system/field-frame'
import { Icon } from '../design-system/icon'
import { Spinner } from '../design-system/spinner'
import { cn } from '../lib/cn'
import { isComposing } from '../lib/composition'
import { runSafely } from '../lib/run-safely'
import { useUiText } from '../lib/ui-text'
import { useGlobalModal } from './modal-layer'
import type { PlacementOptions } from './popover-placement'
import { PopoverPortal } from './popover-portal'

export interface SelectOption {
  /** Also tells the option from its siblings. */
  value: string
  label: string
  disabled?: boolean
  /** A second line under the label. */
  description?: ReactNode
}

export interface SelectPopupLayout
  extends Partial<
    Pick<
      PlacementOptions,
      | 'width'
      | 'minWidth'
      | 'maxHeight'
      | 'align'
      | 'gap'
      | 'matchAnchorWidth'
      | 'constrainToAnchorSpace'
      | 'collisionBoundary'
      | 'snapToDevicePixels'
    >
  > {
  placement?: 'top' | 'bottom'
}

type TriggerProps = Pick<
  ComponentPropsWithoutRef<'button'>,
  'title' | 'style' | 'autoFocus' | 'tabIndex' | 'role'
> &
  AriaAttributes & { 'data-lds-component'?: string; 'data-lds-variant'?: string }

export interface SelectProps {
  label: string
  /** In the form appearance the row around the select labels it. */
  appearance?: 'default' | 'form'
  options: readonly SelectOption[]
  value?: string
  defaultValue?: string
  onValueChange?: (value: string) => void
  size?: LdsSize
  description?: ReactNode
  error?: ReactNode
  id?: string
  /** When given, a hidden form input carries the choice. */
  name?: string
  required?: boolean
  disabled?: boolean
  loading?: boolean
  placeholder?: string
  className?: string
  triggerProps?: TriggerProps
  menuLabel?: string
  popupLayout?: SelectPopupLayout
  menuPadding?: 'default' | 'compact' | 'flush' | 'compact-block'
  optionDensity?: 'default' | 'compact' | 'dense'
  onOpenChange?: (open: boolean) => void
  /** The keyboard focus follows the active option. */
  focusOptions?: boolean
  closeOnExternalScroll?: boolean
  /** For a popup that overlaps a native view. */
  suspendNativePreview?: boolean
}

const TYPEAHEAD_PAUSE_MS = 700
const NONE = -1

export function Select(props: SelectProps) {
  const { label, options, appearance = 'default', description, error, size = 'medium' } = props
  const { disabled, loading, triggerProps = {}, focusOptions = false } = props
  const text = useUiText()
  const generatedId = useId()
  const id = props.id ?? generatedId
  const listboxId = `${id}-listbox`
  const optionId = (index: number) => `${id}-option-${index}`

  const triggerRef = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const [active, setActive] = useState(NONE)
  const [ownValue, setOwnValue] = useState(props.defaultValue ?? '')
  const value = props.value ?? ownValue
  const selected = options.findIndex(option => option.value === value)
  const typed = useRef({ query: '', time: 0 })

  useGlobalModal(open && props.suspendNativePreview === true)
  useOpenReport(open, props.onOpenChange)
  useActiveOption(open, active === NONE ? undefined : optionId(active), focusOptions)
  useEffect(() => {
    if (open && isTriggerDisabled()) setOpen(false)
  })

  const isTriggerDisabled = () => triggerRef.current?.matches(':disabled') ?? true

  const close = () => {
    typed.current = { query: '', time: 0 }
    if (focusOptions) triggerRef.current?.focus({ preventScroll: true })
    setOpen(false)
    setActive(NONE)
  }

  const openAt = (index: number) => {
    setOpen(true)
    setActive(index)
  }

  const choose = (option: SelectOption) => {
    try {
      if (isTriggerDisabled()) return
      setOwnValue(option.value)
      props.onValueChange?.(option.value)
    } finally {
      close()
    }
  }

  /** The next enabled option from `start` on, around the end of the list if need be. */
  const step = (start: number, direction: 1 | -1) => {
    const count = options.length
    for (let steps = 1; steps <= count; steps++) {
      const index = (start + direction * steps + count * 2) % count
      if (!options[index]!.disabled) return index
    }
    return NONE
  }
  const firstEnabled = () => options.findIndex(option => !option.disabled)
  const lastEnabled = () => options.findLastIndex(option => !option.disabled)
  const initialActive = (direction: 1 | -1) => {
    if (options[selected] && !options[selected].disabled) return selected
    return direction === 1 ? firstEnabled() : lastEnabled()
  }

  /** Letters typed in one go search for their whole text, else for the last one alone. */
  const search = (character: string) => {
    const key = character.toLocaleLowerCase()
    const now = performance.now()
    const isContinued = now - typed.current.time < TYPEAHEAD_PAUSE_MS
    const query = isContinued ? typed.current.query + key : key
    const startsWith = (prefix: string) =>
      options.findIndex(
        option => !option.disabled && option.label.trim().toLocaleLowerCase().startsWith(prefix),
      )
    const match = startsWith(query) === NONE ? startsWith(key) : startsWith(query)
    typed.current = { query: match === NONE ? '' : query, time: now }
    return match
  }

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const { key } = event
    if (isTriggerDisabled() || isComposing(event.nativeEvent)) return
    if (key === 'Tab') return close()
    if (key === 'Escape') {
      if (!open) return
      event.stopPropagation()
      event.preventDefault()
      return close()
    }
    if (key === 'Enter' || key === ' ') {
      if (!open || active === NONE) return
      event.preventDefault()
      document.getElementById(optionId(active))?.click()
      return
    }
    let next: number | undefined
    if (key === 'Home') next = firstEnabled()
    else if (key === 'End') next = lastEnabled()
    else if (key === 'ArrowDown') next = open ? step(active, 1) : initialActive(1)
    else if (key === 'ArrowUp')
      next = open ? step(active === NONE ? options.length : active, -1) : initialActive(-1)
    else if (key.length === 1 && !event.ctrlKey && !event.altKey && !event.metaKey) {
      const match = search(key)
      if (match !== NONE) next = match
    }
    if (next === undefined) return
    event.preventDefault()
    openAt(next)
  }

  const hasError = Boolean(error)
  const field = useContext(FieldContext)
  const context = appearance === 'form' ? field : undefined
  const describing = describedBy(
    id,
    description,
    error,
    [triggerProps['aria-describedby'], context?.describedBy].filter(Boolean).join(' '),
  )

  return (
    <FieldFrame
      id={id}
      label={appearance === 'form' ? null : label}
      description={description}
      error={error}
    >
      <button
        role="combobox"
        {...triggerProps}
        ref={triggerRef}
        id={id}
        type="button"
        disabled={disabled || loading}
        value={options[selected]?.value ?? ''}
        aria-label={label || triggerProps['aria-label']}
        aria-labelledby={triggerProps['aria-labelledby'] ?? (label ? undefined : context?.labelId)}
        aria-busy={loading || triggerProps['aria-busy']}
        aria-invalid={hasError || context?.invalid || triggerProps['aria-invalid']}
        aria-describedby={describing && [...new Set(describing.split(/\s+/))].join(' ')}
        aria-haspopup="listbox"
        aria-expanded={open}
        aria-controls={listboxId}
        aria-activedescendant={
          open && !focusOptions && active !== NONE ? optionId(active) : undefined
        }
        data-lds-component={triggerProps['data-lds-component'] ?? 'select'}
        data-lds-size={size}
        data-lds-variant={triggerProps['data-lds-variant'] ?? 'legacy'}
        data-lds-layout="default"
        data-lds-appearance={appearance === 'form' ? 'form' : undefined}
        data-selected={selected === NONE ? undefined : 'true'}
        className={cn(
          'lds-select-control',
          appearance === 'form' && 'lds-form-control',
          props.className,
        )}
        onClick={() => (open ? close() : openAt(initialActive(1)))}
        onKeyDown={onKeyDown}
      >
        <span className="lds-select-control__label">
          {options[selected]?.label ?? props.placeholder ?? text('请选择')}
        </span>
        {loading ? (
          <Spinner size="small" />
        ) : (
          <span className="lds-select-control__chevron" aria-hidden>
            <Icon name="chevron-down" className="lds-select-control__icon" />
          </span>
        )}
      </button>
      {open && (
        <PopoverPortal
          matchAnchorWidth
          constrainToAnchorSpace
          {...props.popupLayout}
          id={listboxId}
          anchorRef={triggerRef}
          onClose={close}
          closeOnExternalScroll={props.closeOnExternalScroll}
          role="listbox"
          ariaLabel={props.menuLabel ?? text('{0}选项', [label])}
          modal={false}
          resolveCssMinimum={props.popupLayout !== undefined}
          className={cn(
            'lds-popover lds-listbox',
            props.menuPadding &&
              props.menuPadding !== 'default' &&
              `lds-select-popup--${props.menuPadding}`,
          )}
        >
          {options.map((option, index) => (
            <ButtonBase
              key={option.value}
              id={optionId(index)}
              role="option"
              tabIndex={-1}
              disableRipple
              disabled={option.disabled}
              aria-disabled={option.disabled || undefined}
              aria-selected={index === selected}
              data-active={index === active ? 'true' : undefined}
              data-lds-option-density={
                props.optionDensity === 'default' ? undefined : props.optionDensity
              }
              data-lds-component="button"
              data-lds-size="medium"
              data-lds-variant="legacy"
              data-lds-layout="default"
              className={cn('lds-option', option.description != null && 'lds-option--described')}
              onMouseDown={event => event.preventDefault()}
              onClick={() => choose(option)}
              onKeyDown={focusOptions ? onKeyDown : undefined}
            >
              <OptionText {...option} />
            </ButtonBase>
          ))}
        </PopoverPortal>
      )}
      {props.name !== undefined && (
        <input
          type="hidden"
          name={props.name}
          value={options[selected]?.value ?? ''}
          required={props.required}
        />
      )}
    </FieldFrame>
  )
}

function OptionText({ label, description }: SelectOption) {
  if (description == null) return <span className="lds-option__label">{label}</span>
  return (
    <span className="lds-option__copy">
      <span className="lds-option__label">{label}</span>
      <small className="lds-option__description">{description}</small>
    </span>
  )
}

function useOpenReport(open: boolean, onOpenChange: SelectProps['onOpenChange']) {
  const latest = useRef(onOpenChange)
  latest.current = onOpenChange
  useEffect(() => {
    if (!open) return
    runSafely(() => latest.current?.(true))
    return () => runSafely(() => latest.current?.(false))
  }, [open])
}

/** Keeps the active option in view and, where asked to, under the focus. */
export function useActiveOption(open: boolean, id: string | undefined, takesFocus = false) {
  useLayoutEffect(() => {
    const option = open && id ? document.getElementById(id) : null
    if (!option) return
    const focus = () => {
      if (takesFocus) option.focus({ preventScroll: true })
    }
    focus()
    // Before the next frame the list may not stand in its place yet, and the press that opened it may move the focus.
    const frame = requestAnimationFrame(() => {
      focus()
      option.scrollIntoView({ block: 'nearest' })
    })
    return () => cancelAnimationFrame(frame)
  }, [open, id, takesFocus])
}
