/** A control that opens an overlay: what it tells about it, and how it gets the focus back. */
import { type AriaAttributes, cloneElement, type ReactElement, type RefObject } from 'react'

const FOCUSABLE =
  'button:not(:disabled), a[href], input:not(:disabled), [tabindex]:not([tabindex="-1"])'

interface OverlayTriggerProps {
  trigger: ReactElement
  wrapperRef: RefObject<HTMLSpanElement>
  popup: AriaAttributes['aria-haspopup']
  open: boolean
  disabled?: boolean
  onToggle: () => void
}

export function OverlayTrigger(props: OverlayTriggerProps) {
  const { trigger, wrapperRef, popup, open, onToggle } = props
  const disabled = props.disabled || trigger.props.disabled
  return (
    // biome-ignore lint/a11y: the control is the trigger inside, whose own click handler stays as it is
    <span ref={wrapperRef} className="lds-menu-anchor" onClick={disabled ? undefined : onToggle}>
      {cloneElement(trigger, { 'aria-haspopup': popup, 'aria-expanded': open, disabled })}
    </span>
  )
}

export function focusWrappedTrigger(wrapper: Element | null) {
  wrapper?.querySelector<HTMLElement>(FOCUSABLE)?.focus({ preventScroll: true })
}
