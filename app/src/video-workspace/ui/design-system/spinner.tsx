import type { ComponentPropsWithoutRef } from 'react'
import { cn } from '../lib/cn'
import { useUiText } from '../lib/ui-text'
import type { LdsSize } from './field-frame'

export interface SpinnerProps extends ComponentPropsWithoutRef<'span'> {
  label?: string
  size?: LdsSize
}

export function Spinner({ label, size = 'medium', className, ...rest }: SpinnerProps) {
  const text = useUiText()
  return (
    <span
      {...rest}
      role="status"
      aria-label={label ?? text('加载中')}
      data-lds-component="spinner"
      data-lds-size={size}
      className={cn('lds-spinner', className)}
    />
  )
}
