/** The text style panel: its frame, its groups and its rows. */
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { useUiText } from '../../lib/ui-text'
import { Button } from '../button'
import { Icon } from '../icon'
import { Tab, Tabs } from '../tabs'

/**
 * The owner holds `mode`: a click on a tab only calls `onModeChange`, and the panel changes when
 * the new value comes back. The tabs know 'content' and 'edit', though the type lets in other
 * strings.
 */
export interface VideoTextPanelProps {
  mode: string
  onModeChange: (mode: string) => void
  onClose: () => void
  children: ReactNode
}

/**
 * `children` are shown as given in both modes, so the owner decides what belongs to which mode.
 */
export function VideoTextPanel({ mode, onModeChange, onClose, children }: VideoTextPanelProps) {
  const text = useUiText()
  const body = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each mode begins at its top
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so the new mode isn't seen for a moment at
    // the scroll position of the old one.
    if (body.current) body.current.scrollTop = 0
  }, [mode])
  return (
    <section role="dialog" aria-label={text('文字设置')} className="lds-video-text-panel">
      <div className="lds-video-text-panel__head">
        <Tabs
          appearance="video-primary"
          aria-label={text('文字编辑方式')}
          value={mode}
          onValueChange={onModeChange}
        >
          <Tab value="content">{text('内容')}</Tab>
          <Tab value="edit">{text('样式')}</Tab>
        </Tabs>
        <Button variant="video-reset" aria-label={text('收起编辑面板')} onClick={onClose}>
          <Icon name="close" />
        </Button>
      </div>
      <div ref={body} className="lds-video-text-panel__body">
        {children}
      </div>
    </section>
  )
}

export interface VideoTextSectionProps {
  label: string
  /** Takes the whole width of the grid. */
  wide?: boolean
  /**
   * Laid out directly in the section below its heading, without a wrapper, so several children
   * become siblings there.
   */
  children: ReactNode
  resetControl?: ReactNode
}

/**
 * The label is written twice: as the heading to read, and as the name of the group. The name thus
 * leaves out the reset control, which lies inside the heading.
 */
export function VideoTextSection({ label, wide, children, resetControl }: VideoTextSectionProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has a layout of its own
    <section
      role="group"
      aria-label={label}
      className="lds-video-text-section"
      data-wide={wide ? 'true' : undefined}
    >
      <h3>
        {label}
        {resetControl}
      </h3>
      {children}
    </section>
  )
}

export interface VideoTextRowProps {
  label: string
  children: ReactNode
  resetControl?: ReactNode
}

/**
 * The label is a plain span and isn't tied to the control, so what is passed as `children` has to
 * bring its own accessible name.
 */
export function VideoTextRow({ label, children, resetControl }: VideoTextRowProps) {
  return (
    <div className="lds-video-text-row">
      <span className="lds-video-text-row__label">{label}</span>
      <div className="lds-video-text-row__control">{children}</div>
      {resetControl}
    </div>
  )
}

/**
 * Hidden from assistive technology, so the colour must also be told by something around it.
 */
export function VideoTextSwatch({ color }: { color: string }) {
  return <span className="lds-video-text-swatch" aria-hidden style={{ backgroundColor: color }} />
}

export interface VideoTextPresetSampleProps {
  color: string
  strokeColor?: string
  backgroundColor?: string
  none?: boolean
}

/** What a preset button shows of its style. */
export function VideoTextPresetSample(props: VideoTextPresetSampleProps) {
  // `none` wins over the colours: with it, two words are shown and `color` goes unused, although
  // the type still asks for it.
  const { color, strokeColor, backgroundColor, none } = props
  const text = useUiText()
  if (none)
    return (
      <span className="lds-video-text-preset-name">
        <span>{text('纯黑')}</span>
        <span>{text('无特效')}</span>
      </span>
    )
  // Without a stroke colour this stays undefined and React sets no such style. With '#1d4ed8' it
  // becomes '2px #1d4ed8'.
  const WebkitTextStroke = strokeColor && `2px ${strokeColor}`
  return (
    <span
      className="lds-video-text-preset-sample"
      aria-hidden
      style={{ color, backgroundColor, WebkitTextStroke }}
    >
      字
    </span>
  )
}
