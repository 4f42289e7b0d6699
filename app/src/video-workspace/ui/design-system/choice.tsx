/**
 * Checkbox, radio and switch. Each also has a surface form, in which a button or an article of the caller's own carries
 * the choice: a menu row, a card, a segment.
 */
import ButtonBase from '@mui/material/ButtonBase'
import {
  type ChangeEvent,
  type ComponentPropsWithoutRef,
  type ForwardedRef,
  forwardRef,
  type MouseEvent,
  type ReactNode,
} from 'react'
import { cn } from '../lib/cn'

export interface CheckProps extends Omit<ComponentPropsWithoutRef<'input'>, 'type'> {
  label?: ReactNode
  /** The native form is the input alone. */
  appearance?: 'default' | 'native'
}

export type ChoiceSurface =
  'menu' | 'menu-detail' | 'installed-card' | 'card' | 'chip' | 'segmented' | 'switch' | 'overlay'

export interface LegacyChoiceProps extends ComponentPropsWithoutRef<'button'> {
  /** The legacy appearance gets no look from the kit. */
  appearance: 'legacy' | 'surface'
  surface?: ChoiceSurface
  component?: 'button' | 'article'
  'data-lds-component'?: string
  'data-lds-size'?: string
  'data-lds-variant'?: string
  'data-lds-layout'?: string
}

export interface SwitchProps extends Omit<ComponentPropsWithoutRef<'button'>, 'onChange' | 'role'> {
  appearance?: 'default'
  label: string
  checked: boolean
  onCheckedChange: (checked: boolean) => void
  'data-lds-component'?: string
}

export interface NativeSwitchProps
  extends Omit<ComponentPropsWithoutRef<'input'>, 'type' | 'role' | 'size'> {
  appearance: 'native'
  label: string
  onCheckedChange?: (checked: boolean) => void
}

export const Checkbox = forwardRef<HTMLElement, CheckProps | LegacyChoiceProps>(
  function Checkbox(props, ref) {
    if (isSurfaceChoice(props)) return renderSurface(props, ref)
    return renderCheck(props, ref, 'checkbox')
  },
)

export const Radio = forwardRef<HTMLElement, CheckProps | LegacyChoiceProps>(
  function Radio(props, ref) {
    if (isSurfaceChoice(props)) return renderSurface(props, ref)
    return renderCheck(props, ref, 'radio')
  },
)

export const Switch = forwardRef<HTMLElement, SwitchProps | NativeSwitchProps | LegacyChoiceProps>(
  function Switch(props, ref) {
    if (isSurfaceChoice(props)) return renderSurface(props, ref)
    if (props.appearance === 'native') return renderNativeSwitch(props, ref)
    const { appearance, label, checked, onCheckedChange, onClick, className, ...rest } = props
    return (
      <button
        {...rest}
        ref={ref as ForwardedRef<HTMLButtonElement>}
        type={rest.type ?? 'button'}
        role="switch"
        aria-label={rest['aria-label'] ?? label}
        aria-checked={checked}
        data-lds-component={rest['data-lds-component'] ?? 'switch'}
        className={cn('lds-switch', className)}
        onClick={event => {
          onClick?.(event)
          if (!event.defaultPrevented) onCheckedChange(!checked)
        }}
      >
        <SwitchThumb />
      </button>
    )
  },
)

function isSurfaceChoice(props: { appearance?: string }): props is LegacyChoiceProps {
  return props.appearance === 'legacy' || props.appearance === 'surface'
}

function renderCheck(
  props: CheckProps,
  ref: ForwardedRef<HTMLElement>,
  type: 'checkbox' | 'radio',
) {
  const { label, appearance = 'default', className, ...rest } = props
  const attributes = {
    ...rest,
    ref: ref as ForwardedRef<HTMLInputElement>,
    type,
    'data-lds-component': type,
    // Browsers know no read-only checkbox: without these it would change all the same.
    onClick: (event: MouseEvent<HTMLInputElement>) => {
      rest.onClick?.(event)
      if (rest.readOnly) event.preventDefault()
    },
    onChange: (event: ChangeEvent<HTMLInputElement>) => {
      if (!rest.readOnly) rest.onChange?.(event)
    },
  }
  if (appearance === 'native')
    return <input {...attributes} className={cn('lds-native-check', className)} />
  return (
    <label className={cn('lds-check', className)}>
      <input {...attributes} className="lds-check__input" />
      <span className="lds-check__indicator" aria-hidden />
      <span>{label}</span>
    </label>
  )
}

function renderNativeSwitch(props: NativeSwitchProps, ref: ForwardedRef<HTMLElement>) {
  const { appearance, label, onChange, onCheckedChange, className, ...rest } = props
  return (
    <input
      {...rest}
      ref={ref as ForwardedRef<HTMLInputElement>}
      type="checkbox"
      // biome-ignore lint/a11y/useAriaPropsForRole: the browser tells whether it is checked
      role="switch"
      aria-label={rest['aria-label'] ?? label}
      data-lds-component="switch"
      className={cn('lds-native-switch', className)}
      onChange={event => {
        onChange?.(event)
        if (!event.defaultPrevented) onCheckedChange?.(event.currentTarget.checked)
      }}
    />
  )
}

function renderSurface(props: LegacyChoiceProps, ref: ForwardedRef<HTMLElement>) {
  const { appearance, surface = 'menu', component = 'button', className, ...rest } = props
  const governed = appearance === 'surface'
  const isSwitch = governed && surface === 'switch'
  const attributes = {
    ...rest,
    'data-lds-surface': governed ? surface : undefined,
    className: cn(
      governed && (isSwitch ? 'lds-switch lds-form-switch' : 'lds-choice-surface'),
      className,
    ),
    children: isSwitch ? <SwitchThumb /> : rest.children,
  }
  const name = rest['data-lds-component']
  if (component === 'article')
    return (
      <article
        {...(attributes as ComponentPropsWithoutRef<'article'>)}
        ref={ref}
        data-lds-component={name ?? 'choice-surface'}
      />
    )
  return (
    <ButtonBase
      {...attributes}
      ref={ref as ForwardedRef<HTMLButtonElement>}
      disableRipple
      data-lds-component={name ?? (governed ? 'choice-surface' : 'button')}
      data-lds-size={rest['data-lds-size'] ?? 'medium'}
      data-lds-variant={rest['data-lds-variant'] ?? (governed ? surface : 'legacy')}
      data-lds-layout={rest['data-lds-layout'] ?? 'default'}
    />
  )
}

function SwitchThumb() {
  return <span className="lds-switch__thumb" aria-hidden />
}
