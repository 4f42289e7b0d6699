/** What notes on a picture are made of: their fields, their markers, and the frame that they speak of. */
import {
  type ComponentProps,
  type CSSProperties,
  forwardRef,
  type ReactNode,
  type RefObject,
  useId,
} from 'react'
import { cn } from '../../lib/cn'
import { useUiText } from '../../lib/ui-text'
import { Button } from '../button'
import { FieldFrame } from '../field-frame'
import { Input, type InputProps, Textarea, type TextareaProps } from '../text-fields'

/** Fractions, 0 to 1, of the width and height of the element that holds the marker. */
export interface VideoPoint {
  x: number
  y: number
}

export const VideoAnnotationField = forwardRef<HTMLTextAreaElement, Omit<TextareaProps, 'label'>>(
  function VideoAnnotationField(props, ref) {
    return (
      <Textarea {...props} ref={ref} label={null} appearance="form" variant="video-annotation" />
    )
  },
)

export interface VideoAnnotationPinProps {
  number: number
  point: VideoPoint
  selected?: boolean
  /** Without one the pin takes no input. */
  onClick?: ComponentProps<'button'>['onClick']
  label: string
}

export function VideoAnnotationPin(props: VideoAnnotationPinProps) {
  const { number, point, selected, onClick, label } = props
  const style = { left: `${point.x * 100}%`, top: `${point.y * 100}%` }
  if (!onClick)
    return (
      <span className="lds-video-preview-pin" role="img" aria-label={label} style={style}>
        {number}
      </span>
    )
  return (
    <Button
      variant="video-marker"
      selected={selected}
      aria-label={label}
      data-video-panel-trigger="marker"
      style={style}
      onClick={onClick}
    >
      {number}
    </Button>
  )
}

/** The owner shows, moves and hides it through the reference: no render changes it. */
export function VideoAnnotationCursor(props: {
  cursorRef: RefObject<HTMLSpanElement>
  number: number
}) {
  return (
    <span
      ref={props.cursorRef}
      className="lds-video-preview-pin lds-video-annotation-cursor"
      aria-hidden
      hidden
    >
      {props.number}
    </span>
  )
}

export interface VideoFrameEvidenceProps {
  /** The picture's address. */
  image?: string
  number: number
  point: VideoPoint
  time?: string
  label: string
  loading?: boolean
  error?: string
  compact?: boolean
  onClick?: ComponentProps<'button'>['onClick']
  disabled?: boolean
  aspectRatio?: number
}

export function VideoFrameEvidence(props: VideoFrameEvidenceProps) {
  const { image, number, point, time, label, loading, error, compact, onClick, disabled } = props
  const { aspectRatio = 16 / 9 } = props
  const text = useUiText()
  const content = (
    <>
      <span className="lds-video-frame-image" style={{ aspectRatio }}>
        {image ? (
          <img src={image} alt={label} />
        ) : (
          <span role="status">
            {loading ? text('正在读取画面…') : text(error || '画面预览暂不可用')}
          </span>
        )}
      </span>
      {image && (
        <VideoAnnotationPin point={point} number={number} label={text('标记 {0}', [number])} />
      )}
      {time && <span className="lds-video-frame-time">{time}</span>}
    </>
  )
  if (onClick)
    return (
      <Button variant="video-evidence" aria-label={label} disabled={disabled} onClick={onClick}>
        {content}
      </Button>
    )
  return (
    // biome-ignore lint/a11y/useSemanticElements: a field set has a look of its own
    <div
      role="group"
      aria-label={label}
      className="lds-video-frame-evidence"
      data-compact={compact}
      style={{ '--lds-frame-ratio': aspectRatio } as CSSProperties}
    >
      {content}
    </div>
  )
}

type Labelled<Props> = Omit<Props, 'label'> & { label?: ReactNode }

export const VideoEditorField = forwardRef<HTMLTextAreaElement, Labelled<TextareaProps>>(
  function VideoEditorField({ label, id, className, ...rest }, ref) {
    const ownId = useId()
    const fieldId = id ?? ownId
    const field = (
      <Textarea
        appearance="form"
        {...rest}
        ref={ref}
        id={fieldId}
        label={null}
        className={cn('w-full', className)}
      />
    )
    return (
      <div className="lds-video-editor-field">
        {label == null ? (
          field
        ) : (
          <FieldFrame id={fieldId} label={label}>
            {field}
          </FieldFrame>
        )}
      </div>
    )
  },
)

export const VideoEditorInput = forwardRef<HTMLInputElement, Labelled<InputProps>>(
  function VideoEditorInput({ label, id, className, ...rest }, ref) {
    const ownId = useId()
    const fieldId = id ?? ownId
    return (
      <FieldFrame id={fieldId} label={label}>
        <Input
          appearance="form"
          {...rest}
          ref={ref}
          id={fieldId}
          label={null}
          className={cn('w-full', className)}
        />
      </FieldFrame>
    )
  },
)
