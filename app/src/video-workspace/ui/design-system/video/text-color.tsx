/** A colour and the popup that changes it: fifty colours at hand, or any other. */
import { type KeyboardEvent, useState } from 'react'
import { VIDEO_TEXT_PALETTE } from '../../../shared/videoTypography'
import { Popover } from '../../components/popover'
import { useUiText } from '../../lib/ui-text'
import { Button } from '../button'
import { Tab, Tabs } from '../tabs'
import { VideoColorPicker, type VideoColorPickerProps } from './color-picker'
import { VideoTextSwatch } from './text-panel'

const COLUMNS = 5

export interface VideoTextColorProps extends VideoColorPickerProps {
  label: string
  disabled?: boolean
  compact?: boolean
}

export function VideoTextColor(props: VideoTextColorProps) {
  const { label, disabled, compact, ...color } = props
  const text = useUiText()
  const [tab, setTab] = useState('palette')
  return (
    <Popover
      label={label}
      placement="top"
      align="center"
      flipOnOverflow
      constrainToAnchorSpace
      resolveCssMinimum
      className="lds-video-color-popover"
      onOpenChange={() => setTab('palette')}
      trigger={
        <Button
          variant={compact ? 'video-quiet' : 'video-color'}
          aria-label={label}
          title={label}
          disabled={disabled}
          data-video-panel-trigger="text-menu"
        >
          {compact ? (
            <VideoTextSwatch color={color.value} />
          ) : (
            <span className="lds-video-color-fill" style={{ backgroundColor: color.value }} />
          )}
        </Button>
      }
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the popup would take the keys of the controls inside */}
      <div className="lds-video-color-content" onKeyDown={keepArrows}>
        <Tabs
          appearance="video-secondary"
          aria-label={text('颜色设置')}
          value={tab}
          onValueChange={setTab}
        >
          <Tab value="palette">{text('选择颜色')}</Tab>
          <Tab value="custom">{text('自定义')}</Tab>
        </Tabs>
        {tab === 'palette' ? <Palette {...color} /> : <VideoColorPicker {...color} />}
      </div>
    </Popover>
  )
}

const keepArrows = (event: KeyboardEvent) => {
  if (/^(Arrow|Home$|End$)/.test(event.key)) event.stopPropagation()
}

/** One tab stop; the arrow keys move over the grid. */
function Palette({ value, onValidityChange, onChange }: VideoColorPickerProps) {
  const selected = Math.max(0, VIDEO_TEXT_PALETTE.indexOf(value))
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the buttons inside get the keys
    <div className="lds-video-color-palette" onKeyDown={moveOverGrid}>
      {VIDEO_TEXT_PALETTE.map((color, index) => (
        <Button
          key={color}
          variant="swatch"
          colorValue={color}
          aria-label={color}
          title={color}
          selected={color === value}
          tabIndex={index === selected ? 0 : -1}
          onClick={() => {
            onValidityChange?.(true)
            onChange(color)
          }}
        />
      ))}
    </div>
  )
}

function moveOverGrid(event: KeyboardEvent<HTMLElement>) {
  const buttons = [...event.currentTarget.querySelectorAll('button')]
  const now = buttons.indexOf(event.target as HTMLButtonElement)
  const next = {
    ArrowRight: now + 1,
    ArrowLeft: now - 1,
    ArrowDown: now + COLUMNS,
    ArrowUp: now - COLUMNS,
    Home: 0,
    End: buttons.length - 1,
  }[event.key]
  if (next === undefined) return
  event.preventDefault()
  buttons[next]?.focus()
}
