/*
 * Offers a menu behind a trigger, alone or beside a main action. `SplitButton` builds its second
 * half from `Dropdown`, which passes its props straight on to `Menu`, so opening and closing are
 * handled there.
 */
import type { ReactNode } from 'react'
import { Button, type ButtonProps, type ButtonVariant, IconButton } from '../design-system/button'
import type { LdsSize } from '../design-system/field-frame'
import { Icon } from '../design-system/icon'
import { Menu, type MenuProps } from './menu'

export function Dropdown(props: Pick<MenuProps, 'label' | 'trigger' | 'children' | 'disabled'>) {
  return <Menu {...props} />
}

export interface SplitButtonProps {
  label: string
  /**
   * Names both the arrow button and the menu it opens, as the button shows only an icon.
   */
  menuLabel: string
  /**
   * Called without the click event.
   */
  onClick: () => void
  disabled?: boolean
  /** Only the main action waits; the menu stays usable. */
  loading?: boolean
  size?: LdsSize
  variant?: ButtonVariant
  /** The menu's rows. */
  children: ReactNode
}

/** A main action, joined to a menu of further ones. */
export function SplitButton(props: SplitButtonProps) {
  const { label, menuLabel, onClick, disabled, loading, children } = props
  // Settled once, so that both halves share one look and the default `primary` applies to the two
  // alike.
  const look: Pick<ButtonProps, 'size'> & { variant: ButtonVariant } = {
    size: props.size,
    variant: props.variant ?? 'primary',
  }
  return (
    <span className="lds-split-button" data-lds-component="split-button">
      <Button {...look} onClick={() => onClick()} disabled={disabled} loading={loading}>
        {label}
      </Button>
      <Dropdown
        label={menuLabel}
        disabled={disabled}
        trigger={
          <IconButton
            aria-label={menuLabel}
            icon={<Icon name="chevron-down" />}
            size={props.size}
            variant={look.variant}
          />
        }
      >
        {children}
      </Dropdown>
    </span>
  )
}
