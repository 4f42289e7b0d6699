/*
 * Joins a trigger, an open state and the portal popup. The trigger's toggle and the popup's wish
 * to close both go through `requestOpen`, and the popup is mounted only while `open` is true.
 * Placement, dismissal and keys are left to the popup, which gets all properties not handled here.
 */
import { type ReactElement, useRef } from 'react'
import { cn } from '../lib/cn'
import { useOpenState } from '../lib/open-state'
import { PopoverPortal, type PopoverPortalProps } from './popover-portal'
import { focusWrappedTrigger, OverlayTrigger } from './trigger'

/**
 * The four left out are set below: the name comes from `label`, closing from the open state.
 */
type PassedOn = Omit<PopoverPortalProps, 'anchorRef' | 'onClose' | 'ariaLabel' | 'componentId'>

export interface PopoverProps extends PassedOn {
  label?: string
  trigger?: ReactElement
  open?: boolean
  onOpenChange?: (open: boolean) => void
  /** An anchor elsewhere, in place of the trigger. */
  anchorRef?: PopoverPortalProps['anchorRef']
  appearance?: 'default' | 'legacy'
  size?: 'content' | 'navigation'
  /** `mixed-menu` puts one inset around a search field and its list. */
  contentLayout?: 'default' | 'mixed-menu'
}

/** A panel beside its trigger, which opens and closes it. The page around it stays usable. */
export function Popover(props: PopoverProps) {
  // Without a role, as `legacy` has by default, the popup itself falls back to `menu` when there
  // is a label, and Tab then closes it.
  const {
    label,
    trigger,
    open: givenOpen,
    onOpenChange,
    anchorRef,
    appearance = 'default',
    size = 'content',
    contentLayout = 'default',
    className,
    role = appearance === 'default' ? 'dialog' : undefined,
    manageFocus = true,
    modal = false,
    ...portal
  } = props
  const [open, requestOpen] = useOpenState(givenOpen, onOpenChange)
  const wrapperRef = useRef<HTMLSpanElement>(null)
  const close = () => {
    try {
      requestOpen(false)
    } finally {
      // Runs even when `requestOpen` throws, so the focus isn't lost with the popup. With an
      // anchor elsewhere the trigger's wrapper is the wrong place, and the popup's own cleanup
      // focuses that anchor.
      if (!anchorRef) focusWrappedTrigger(wrapperRef.current)
    }
  }
  return (
    <>
      {trigger && (
        <OverlayTrigger
          trigger={trigger}
          wrapperRef={wrapperRef}
          popup={role === 'region' || role === 'group' ? undefined : role}
          open={open}
          onToggle={() => requestOpen(!open)}
        />
      )}
      {open && (
        <PopoverPortal
          {...portal}
          componentId="popover"
          anchorRef={anchorRef ?? wrapperRef}
          onClose={close}
          role={role}
          ariaLabel={label}
          manageFocus={manageFocus}
          modal={modal}
          className={cn(
            appearance === 'default' && 'lds-popover',
            size === 'navigation' && 'lds-popover--navigation',
            contentLayout === 'mixed-menu' && 'lds-popover--mixed-menu',
            className,
          )}
        />
      )}
    </>
  )
}
