/** A text field that narrows a list of options as the user types. */
import { type KeyboardEvent, type ReactNode, useId, useRef, useState } from 'react'
import { Button } from '../design-system/button'
import { describedBy } from '../design-system/field-frame'
import { Input } from '../design-system/text-fields'
import { isComposing } from '../lib/composition'
import { useUiText } from '../lib/ui-text'
import { PopoverPortal } from './popover-portal'
import { type SelectOption, useActiveOption } from './select'

export interface ComboboxProps {
  label: string
  options: readonly SelectOption[]
  value: string
  onValueChange: (value: string) => void
  placeholder?: string
  disabled?: boolean
  emptyText?: string
  description?: ReactNode
  error?: ReactNode
}

/**
 * Keeps the typed text apart from the chosen value: typing only narrows the list, and
 * `onValueChange` is called by `commit` alone. Text that matches no option is therefore never
 * reported to the caller.
 */
export function Combobox(props: ComboboxProps) {
  const { label, options, value, onValueChange, description, error } = props
  const text = useUiText()
  const id = useId()
  const listboxId = `${id}-listbox`
  const inputRef = useRef<HTMLInputElement>(null)
  const [open, setOpen] = useState(false)
  // An index into `matches`, not into `options`; -1 means that no row is active.
  const [active, setActive] = useState(-1)

  const selectedLabel = options.find(option => option.value === value)?.label ?? ''
  const [query, setQuery] = useState(selectedLabel)
  const [shownFor, setShownFor] = useState(value)
  // Follows a value changed from outside, during the render itself. `shownFor` is set along with
  // the text, so the next render passes this check and doesn't loop. A new value without an option
  // of its own leaves the typed text as it is.
  if (shownFor !== value) {
    setShownFor(value)
    if (selectedLabel) setQuery(selectedLabel)
  }

  // An empty query is part of every label, so it shows all options. After a choice the query is
  // the whole label, so reopening the list shows only the options that contain it.
  const wanted = query.toLocaleLowerCase()
  const matches = options.filter(option => option.label.toLocaleLowerCase().includes(wanted))
  // Undefined while the list is closed or the index has no row, so that `aria-activedescendant`
  // never names an element that isn't rendered.
  const activeId = open && matches[active] ? `${id}-option-${active}` : undefined
  useActiveOption(open, activeId)

  // Clicks and Enter both end here. A disabled option changes nothing and leaves the list open.
  // The text is set here as well because choosing the current value again doesn't change `value`,
  // and the check above would not restore the label.
  const commit = (option: SelectOption) => {
    if (option.disabled) return
    setQuery(option.label)
    setOpen(false)
    setActive(-1)
    onValueChange(option.value)
  }

  // Escape is left to the list itself: of several open popups only the topmost takes it.
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and the arrows belong to its candidate window.
    if (isComposing(event.nativeEvent)) return
    const { key } = event
    if (key === 'ArrowDown' || key === 'ArrowUp') {
      // Otherwise the arrow would also move the caret in the text.
      event.preventDefault()
      if (key === 'ArrowDown') setOpen(true)
      // Stops at both ends instead of wrapping. With three matches, down goes from -1 to 0 and
      // stays at 2; up from -1 gives 0. With no matches the upper bound is -1, so nothing becomes
      // active.
      const next = key === 'ArrowDown' ? active + 1 : Math.max(0, active - 1)
      setActive(Math.min(next, matches.length - 1))
    }
    if (key === 'Tab') setOpen(false)
    // Without an active row, Enter keeps its usual effect, such as submitting a form.
    if (key === 'Enter' && open && matches[active]) {
      event.preventDefault()
      commit(matches[active])
    }
  }

  return (
    <div className="lds-field lds-combobox">
      <label className="lds-field__label" htmlFor={id}>
        {label}
      </label>
      <Input
        ref={inputRef}
        id={id}
        label={null}
        appearance="legacy"
        role="combobox"
        aria-autocomplete="list"
        aria-invalid={error ? true : undefined}
        aria-describedby={describedBy(id, description, error)}
        aria-controls={listboxId}
        aria-expanded={open}
        aria-activedescendant={activeId}
        autoComplete="off"
        data-lds-component="combobox"
        className="lds-input"
        value={query}
        placeholder={props.placeholder}
        disabled={props.disabled}
        onChange={event => {
          // A new query makes a new list, in which the old index could point at a different
          // option.
          setQuery(event.currentTarget.value)
          setOpen(true)
          setActive(-1)
        }}
        onClick={() => setOpen(true)}
        onKeyDown={onKeyDown}
      />
      {description && (
        <span id={`${id}-description`} className="lds-field__description">
          {description}
        </span>
      )}
      {error && (
        <span id={`${id}-error`} className="lds-field__error">
          {error}
        </span>
      )}
      {open && (
        <PopoverPortal
          id={listboxId}
          anchorRef={inputRef}
          onClose={() => setOpen(false)}
          role="listbox"
          ariaLabel={text('{0}选项', [label])}
          modal={false}
          matchAnchorWidth
          className="lds-popover lds-listbox"
        >
          {matches.map((option, index) => (
            <Button
              key={option.value}
              id={`${id}-option-${index}`}
              variant="legacy"
              role="option"
              tabIndex={-1}
              aria-selected={option.value === value}
              aria-disabled={option.disabled || undefined}
              data-active={index === active ? 'true' : undefined}
              className="lds-option"
              onMouseDown={event => event.preventDefault()}
              onClick={() => commit(option)}
            >
              <span>{option.label}</span>
              {option.description && <small>{option.description}</small>}
            </Button>
          ))}
          {matches.length === 0 && (
            <span className="lds-option lds-option--empty">
              {props.emptyText ?? text('没有匹配项')}
            </span>
          )}
        </PopoverPortal>
      )}
    </div>
  )
}
