/** Single-line and multi-line text fields, and the frame that joins a field with what stands beside it. */
import {
  type ComponentPropsWithoutRef,
  type CSSProperties,
  forwardRef,
  type HTMLAttributes,
  type ReactNode,
  useId,
  useRef,
} from 'react'
import { cn } from '../lib/cn'
import { describedBy, FieldDetails, FieldFrame, type LdsSize, useField } from './field-frame'

export type FieldVariant =
  | 'video-annotation'
  | 'video-text'
  | 'outlined'
  | 'plain'
  | 'code'
  | 'composer'
  | 'message'
  | 'title'
  | 'heading'
  | 'code-editor'
  | 'mention'

export interface FieldMetadata {
  label: ReactNode
  description?: ReactNode
  error?: ReactNode
  size?: LdsSize
  /**
   * `form`: a field inside a row that already labels it. `legacy`: the native element without a look of the kit's, for
   * callers that bring their own.
   */
  appearance?: 'default' | 'legacy' | 'form'
  unit?: string
  status?: ReactNode
  saving?: boolean
  variant?: FieldVariant
  sizing?: 'rows' | 'fill'
  'data-lds-component'?: string
  'data-lds-size'?: string
  'data-lds-variant'?: string
}

export interface InputProps extends Omit<ComponentPropsWithoutRef<'input'>, 'size'>, FieldMetadata {
  /** Leaves room for an icon there. */
  adornment?: 'start' | 'end' | 'both'
}

export interface TextareaProps
  extends ComponentPropsWithoutRef<'textarea'>,
    Omit<FieldMetadata, 'variant'> {
  variant?: FieldVariant | 'instructions'
  resize?: 'none' | 'vertical' | 'horizontal' | 'both'
  maxVisibleRows?: number
  /** The caller paints the text in a layer of its own: only caret and selection stay visible. */
  textOverlay?: boolean
  /** Painted over the text, and scrolled with it. */
  overlay?: ReactNode
}

export const Input = forwardRef<HTMLInputElement, InputProps>(function Input(props, ref) {
  const { adornment, ...field } = props
  const { attributes, frame } = useTextField(field, 'input')
  return frame(<input {...attributes} ref={ref} data-lds-adornment={adornment} />)
})

export const Textarea = forwardRef<HTMLTextAreaElement, TextareaProps>(
  function Textarea(props, ref) {
    const { resize, maxVisibleRows, textOverlay, overlay, ...field } = props
    const { attributes, frame } = useTextField(field, 'textarea')
    const overlayRef = useRef<HTMLDivElement>(null)
    const isPainted = overlay === undefined ? textOverlay : Boolean(overlay)
    const textarea = (
      <textarea
        {...attributes}
        ref={ref}
        data-lds-text-overlay={isPainted ? 'true' : undefined}
        style={{ ...attributes.style, ...sizeLimits(resize, maxVisibleRows) }}
        onScroll={event => {
          const { scrollLeft, scrollTop } = event.currentTarget
          overlayRef.current?.scrollTo(scrollLeft, scrollTop)
          attributes.onScroll?.(event)
        }}
      />
    )
    if (overlay === undefined) return frame(textarea)
    return frame(
      <div className="lds-mention-editor">
        <EditorTextOverlay ref={overlayRef}>{overlay}</EditorTextOverlay>
        {textarea}
      </div>,
    )
  },
)

export const EditorTextOverlay = forwardRef<HTMLDivElement, { children?: ReactNode }>(
  function EditorTextOverlay({ children }, ref) {
    return (
      <div ref={ref} className="lds-editor-text-overlay" aria-hidden>
        {children}
      </div>
    )
  },
)

export interface InputGroupProps extends HTMLAttributes<HTMLElement> {
  as?: 'label' | 'div'
  size?: LdsSize
}

export function InputGroup({ as: Element = 'div', size = 'medium', ...rest }: InputGroupProps) {
  return (
    <Element
      {...rest}
      data-lds-component="input-group"
      data-lds-size={size}
      className={cn('lds-input-group', rest.className)}
    />
  )
}

type NativeAttributes = Pick<
  ComponentPropsWithoutRef<'input'>,
  'id' | 'className' | 'disabled' | 'aria-describedby' | 'aria-invalid'
>

/** What both fields share: the attributes of the native element, and what is laid out around it. */
function useTextField<Props extends NativeAttributes & Omit<FieldMetadata, 'variant'>>(
  props: Props & { variant?: string },
  kind: 'input' | 'textarea',
) {
  const {
    label,
    description,
    error,
    size = 'medium',
    appearance = 'default',
    unit,
    status,
    saving = false,
    variant = 'outlined',
    sizing,
    ...native
  } = props
  const generatedId = useId()
  const id = native.id ?? generatedId
  const metadata = useField({ ...native, unit, error, status, saving })
  const isForm = appearance === 'form'
  const ownClass = { default: `lds-${kind}`, form: 'lds-form-control', legacy: undefined }[
    appearance
  ]
  const aria = isForm
    ? metadata.attributes
    : {
        'aria-invalid': error ? true : native['aria-invalid'],
        'aria-describedby': describedBy(id, description, error, native['aria-describedby']),
      }
  const attributes = {
    ...native,
    ...aria,
    id,
    disabled: native.disabled || (isForm && saving),
    'data-lds-component': native['data-lds-component'] ?? (isForm ? `form-${kind}` : kind),
    'data-lds-size': native['data-lds-size'] ?? size,
    'data-lds-sizing': sizing,
    'data-lds-variant': native['data-lds-variant'] ?? (isForm ? variant : undefined),
    className: cn(ownClass, native.className),
  }
  const frame = (field: ReactNode) => {
    if (isForm)
      return (
        <>
          {field}
          <FieldDetails id={metadata.id} unit={unit} error={error} status={status} />
        </>
      )
    if (appearance === 'legacy' && label == null && !description && !error) return <>{field}</>
    return (
      <FieldFrame id={id} label={label} description={description} error={error}>
        {field}
      </FieldFrame>
    )
  }
  return { attributes, frame }
}

function sizeLimits(resize?: CSSProperties['resize'], maxVisibleRows?: number): CSSProperties {
  const rows = maxVisibleRows && Math.max(1, maxVisibleRows)
  return {
    ...(resize && { resize }),
    ...(rows && {
      maxHeight: `calc(${rows} * var(--lds-line-height-control) + var(--lds-spacing-4))`,
    }),
  }
}
