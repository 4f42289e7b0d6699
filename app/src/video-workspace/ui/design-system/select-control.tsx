import { type ComponentPropsWithoutRef, forwardRef, type ReactNode } from 'react'
import { cn } from '../lib/cn'
import { Button } from './button'
import type { LdsSize } from './field-frame'
import { Icon } from './icon'
import { Spinner } from './spinner'

export interface SelectControlProps extends ComponentPropsWithoutRef<'button'> {
  children: ReactNode
  size?: LdsSize
  /** A value has been chosen. */
  selected?: boolean
  invalid?: boolean
  loading?: boolean
  pill?: boolean
  'data-lds-component'?: string
}

/** A button that looks like a select, for callers with a popup of their own. */
export const SelectControl = forwardRef<HTMLButtonElement, SelectControlProps>(
  function SelectControl(props, ref) {
    const { children, size = 'medium', selected, invalid, loading, pill, ...rest } = props
    return (
      <Button
        {...rest}
        ref={ref}
        variant="legacy"
        type="button"
        role={rest.role ?? 'combobox'}
        disabled={rest.disabled || loading}
        aria-busy={loading || rest['aria-busy']}
        aria-invalid={invalid || rest['aria-invalid']}
        data-lds-component={rest['data-lds-component'] ?? 'select-control'}
        size={size}
        selected={selected}
        data-pill={pill ? 'true' : undefined}
        className={cn('lds-select-control', rest.className)}
      >
        <span className="lds-select-control__label">{children}</span>
        {loading ? (
          <Spinner size="small" />
        ) : (
          <Icon name="chevron-down" className="lds-select-control__icon" />
        )}
      </Button>
    )
  },
)
