/** A menu that its trigger opens, and the rows of menus. */
import {
  type ComponentPropsWithoutRef,
  createContext,
  type ForwardedRef,
  forwardRef,
  type KeyboardEvent,
  type MouseEvent,
  type ReactElement,
  type ReactNode,
  useContext,
  useMemo,
  useRef,
  useState,
} from 'react'
import { Button } from '../design-system/button'
import { Checkbox, Radio } from '../design-system/choice'
import { cn } from '../lib/cn'
import type { PopoverPlacement } from './popover-placement'
import { PopoverPortal } from './popover-portal'
import { focusWrappedTrigger, OverlayTrigger } from './trigger'

/** How a chosen row closes the menu around it. */
export const MenuContext = createContext<{ close: () => void } | null>(null)

const FIRST_ROW =
  ':is([role=menuitem], [role=menuitemcheckbox], [role=menuitemradio]):not(:disabled)'

export interface MenuProps {
  label: string
  trigger: ReactElement
  children: ReactNode
  disabled?: boolean
  placement?: PopoverPlacement
  align?: 'start' | 'end'
  className?: string
}

export function Menu(props: MenuProps) {
  const { label, trigger, children, disabled, placement, align, className } = props
  const [open, setOpen] = useState(false)
  const wrapperRef = useRef<HTMLSpanElement>(null)
  const menu = useMemo(
    () => ({
      close: () => {
        setOpen(false)
        focusWrappedTrigger(wrapperRef.current)
      },
    }),
    [],
  )
  return (
    <>
      <OverlayTrigger
        trigger={trigger}
        wrapperRef={wrapperRef}
        popup="menu"
        open={open}
        disabled={disabled}
        onToggle={() => setOpen(!open)}
      />
      {open && (
        <PopoverPortal
          anchorRef={wrapperRef}
          onClose={menu.close}
          placement={placement}
          align={align}
          role="menu"
          ariaLabel={label}
          manageFocus
          initialFocusSelector={FIRST_ROW}
          modal={false}
          className={cn('lds-popover lds-menu', className)}
        >
          <MenuContext.Provider value={menu}>{children}</MenuContext.Provider>
        </PopoverPortal>
      )}
    </>
  )
}

export interface MenuItemProps
  extends Omit<ComponentPropsWithoutRef<'button'>, 'onSelect' | 'role'> {
  children: ReactNode
  role?: 'menuitem' | 'menuitemradio' | 'menuitemcheckbox'
  onSelect?: () => void
  /** Marked as the current choice. */
  selected?: boolean
  /** The state of a checkbox or radio row. */
  checked?: boolean
  destructive?: boolean
  icon?: ReactNode
  trailing?: ReactNode
}

export const MenuItem = forwardRef<HTMLButtonElement, MenuItemProps>(function MenuItem(props, ref) {
  const { children, onSelect, selected, checked, destructive, icon, trailing, ...rest } = props
  const { role = checked === undefined ? 'menuitem' : 'menuitemcheckbox', ...button } = rest
  const menu = useContext(MenuContext)
  const attributes = {
    ...button,
    role,
    'aria-checked': checked,
    'aria-disabled': rest.disabled ? true : undefined,
    'data-selected': selected ? ('true' as const) : undefined,
    'data-destructive': destructive ? 'true' : undefined,
    'data-lds-component': 'menu-item',
    className: cn('lds-menu-item', rest.className),
    children: <MenuColumns icon={icon} label={children} trailing={trailing} />,
    onClick: (event: MouseEvent<HTMLButtonElement>) => {
      rest.onClick?.(event)
      if (event.defaultPrevented || rest.disabled) return
      try {
        onSelect?.()
      } finally {
        menu?.close()
      }
    },
    onKeyDown: (event: KeyboardEvent<HTMLButtonElement>) => {
      rest.onKeyDown?.(event)
      if (event.defaultPrevented || (event.key !== 'Enter' && event.key !== ' ')) return
      event.preventDefault()
      // The key that opened the menu may still be held down.
      if (!event.repeat) event.currentTarget.click()
    },
  }
  if (role === 'menuitem') return <Button {...attributes} ref={ref} variant="legacy" />
  const Choice = role === 'menuitemradio' ? Radio : Checkbox
  return <Choice {...attributes} ref={ref as ForwardedRef<HTMLElement>} appearance="legacy" />
})

interface MenuRowProps {
  label: string
  icon?: ReactNode
  trailing?: ReactNode
}

/** A row that does nothing itself: its trailing controls do. */
export function MenuRow(props: MenuRowProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset brings a layout of its own
    <div
      role="group"
      aria-label={props.label}
      data-lds-component="menu-row"
      className="lds-menu-row"
    >
      <MenuColumns {...props} />
    </div>
  )
}

export function MenuColumns(props: { icon?: ReactNode; label: ReactNode; trailing?: ReactNode }) {
  const { icon, label, trailing } = props
  return (
    <>
      {icon != null && <span className="lds-menu-item__icon">{icon}</span>}
      <span className="lds-menu-item__label">{label}</span>
      {trailing !== undefined && <span className="lds-menu-item__trailing">{trailing}</span>}
    </>
  )
}
