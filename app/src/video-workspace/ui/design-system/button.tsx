/**
 * The kit's buttons. A button keeps no state: its look follows from the attributes written here, which the kit's style
 * rules read.
 */
import ButtonBase from '@mui/material/ButtonBase'
import {
  type ComponentPropsWithoutRef,
  type CSSProperties,
  type ForwardedRef,
  forwardRef,
  type ReactNode,
} from 'react'
import { cn } from '../lib/cn'
import { useUiText } from '../lib/ui-text'
import type { LdsSize } from './field-frame'
import { Spinner } from './spinner'

export type ButtonVariant = 'primary' | 'secondary' | 'accent' | 'ghost' | 'danger' | 'outlined'
export type ActionTone =
  'default' | 'inherit' | 'muted' | 'danger' | 'accent' | 'success' | 'warning' | 'info'

const ACTION_SURFACES = [
  'video-notice',
  'video-annotation-primary',
  'video-annotation-link',
  'video-marker',
  'video-evidence',
  'video-pending-toggle',
  'video-generate',
  'video-field',
  'video-style',
  'video-reset',
  'video-preset',
  'video-align',
  'video-color',
  'video-primary',
  'video-quiet',
  'video-row',
  'video-play',
  'toolbar',
  'status-row',
  'template-filter',
  'catalog-filter',
  'catalog-filter-outline',
  'catalog-tab',
  'practice-card',
  'field-trigger',
  'underline-tab',
  'sidebar-navigation',
  'catalog-navigation',
  'catalog-action',
  'catalog-content',
  'security-entry',
  'neutral-link',
  'page-tab',
  'segmented-tab',
  'calendar-day',
  'window-menu',
  'swatch',
  'indicator',
  'window-control',
  'floating',
  'menu',
  'navigation',
  'card',
  'text',
  'backdrop',
  'handle',
  'tab',
  'chip',
  'trigger',
] as const

export type ActionSurface = (typeof ACTION_SURFACES)[number]

/** The variants whose content and look belong to one place in the interface. */
export const actionSurfaces: ReadonlySet<string> = new Set(ACTION_SURFACES)

/** Written by the caller, these replace what the kit would write. */
interface KitAttributes {
  'data-selected'?: boolean | 'true' | 'false'
  'data-lds-component'?: string
  'data-lds-size'?: string
  'data-lds-variant'?: string
}

interface ButtonState {
  selected?: boolean
  /** Disables the button and shows a spinner. */
  loading?: boolean
}

export interface ButtonProps
  extends ComponentPropsWithoutRef<'button'>,
    KitAttributes,
    ButtonState {
  variant?: ButtonVariant | ActionSurface | 'quick-action' | 'legacy'
  size?: LdsSize | 'compact'
  tone?: ActionTone
  layout?: 'default' | 'identity' | 'content' | 'media' | 'sound-preview'
  highlightSelection?: boolean
  leadingIcon?: ReactNode
  trailingIcon?: ReactNode
  /** Places the children without the label's wrapper. */
  contentMode?: 'direct'
  /** The colour that a swatch shows. */
  colorValue?: string
  /** How deep a tree row lies. */
  indentLevel?: number
  'data-lds-layout'?: string
}

export const Button = forwardRef<HTMLButtonElement, ButtonProps>(function Button(props, ref) {
  const {
    variant = 'secondary',
    size = 'medium',
    tone = 'default',
    layout = 'default',
    selected,
    highlightSelection = true,
    loading = false,
    leadingIcon,
    trailingIcon,
    contentMode,
    colorValue,
    indentLevel,
    children,
    ...rest
  } = props
  const text = useUiText()
  const isSurface = actionSurfaces.has(variant)
  const isDirect = isSurface || variant === 'legacy' || contentMode === 'direct'
  const ownClass = isSurface ? 'lds-action-surface' : 'lds-button'
  return (
    <ButtonBase
      {...rest}
      {...stateAttributes(props)}
      ref={ref}
      aria-label={
        rest['aria-label'] ?? (loading && typeof children === 'string' ? children : undefined)
      }
      data-lds-component={rest['data-lds-component'] ?? 'button'}
      data-lds-size={rest['data-lds-size'] ?? size}
      data-lds-variant={rest['data-lds-variant'] ?? variant}
      data-lds-layout={rest['data-lds-layout'] ?? layout}
      data-lds-tone={tone}
      data-lds-highlight-selection={highlightSelection ? undefined : 'false'}
      data-lds-indented={indentLevel === undefined ? undefined : 'true'}
      className={cn(variant !== 'legacy' && ownClass, rest.className)}
      style={ownStyle(rest.style, colorValue, indentLevel)}
    >
      {loading ? <Spinner size="small" label={text('加载中')} /> : leadingIcon}
      {isDirect ? children : <span className="lds-button__label">{children}</span>}
      {!loading && trailingIcon}
    </ButtonBase>
  )
})

type IconButtonVariant =
  | ButtonVariant
  | 'floating'
  | 'legacy'
  | 'toolbar'
  | 'toolbar-accent'
  | 'toolbar-danger'
  | 'title-edit'

export interface IconButtonProps
  extends Omit<ComponentPropsWithoutRef<'button'>, 'aria-label' | 'children'>,
    KitAttributes,
    ButtonState {
  'aria-label': string
  icon: ReactNode
  variant?: IconButtonVariant
  size?: LdsSize | 'tiny' | 'compact'
  shape?: 'rounded' | 'circle'
  tone?: ActionTone
  'data-lds-shape'?: string
}

export interface CircularButtonProps extends Omit<IconButtonProps, 'shape'> {
  variant?: ButtonVariant | 'legacy'
}

export const IconButton = forwardRef<HTMLButtonElement, IconButtonProps>(
  function IconButton(props, ref) {
    return renderIconButton(props, ref, 'icon-button')
  },
)

export const CircularButton = forwardRef<HTMLButtonElement, CircularButtonProps>(
  function CircularButton(props, ref) {
    return renderIconButton({ ...props, shape: 'circle' }, ref, 'circular-button')
  },
)

const TOOLBAR_FAMILY = new Set(['toolbar', 'toolbar-accent', 'toolbar-danger', 'title-edit'])

function renderIconButton(
  props: IconButtonProps,
  ref: ForwardedRef<HTMLButtonElement>,
  componentName: string,
) {
  const { icon, variant = 'ghost', shape = 'rounded', tone, selected, loading, ...rest } = props
  const isToolbar = TOOLBAR_FAMILY.has(variant)
  const { size = isToolbar ? 'small' : 'medium', ...attributes } = rest
  const ownClass = isToolbar ? 'lds-toolbar-icon' : 'lds-icon-button'
  return (
    <ButtonBase
      {...attributes}
      {...stateAttributes(props)}
      ref={ref}
      data-lds-component={rest['data-lds-component'] ?? componentName}
      data-lds-tone={tone}
      data-lds-shape={rest['data-lds-shape'] ?? shape}
      data-lds-size={rest['data-lds-size'] ?? size}
      data-lds-variant={rest['data-lds-variant'] ?? variant}
      className={cn(variant !== 'legacy' && ownClass, rest.className)}
    >
      {loading ? <Spinner size="small" /> : icon}
    </ButtonBase>
  )
}

function stateAttributes(props: (ButtonProps | IconButtonProps) & ButtonState) {
  const { selected, loading = false } = props
  return {
    disableRipple: true,
    disabled: props.disabled || loading,
    'aria-busy': loading || props['aria-busy'],
    'data-selected':
      selected === undefined ? props['data-selected'] : selected ? ('true' as const) : undefined,
  }
}

function ownStyle(
  style: CSSProperties | undefined,
  colorValue: string | undefined,
  indentLevel: number | undefined,
): CSSProperties | undefined {
  if (colorValue === undefined && indentLevel === undefined) return style
  return {
    ...style,
    ...(colorValue !== undefined && { backgroundColor: colorValue }),
    ...(indentLevel !== undefined && {
      '--lds-action-indent': Math.max(0, Math.floor(indentLevel)),
    }),
  }
}
