/** The height of a text's lines: as the font has it, or in pixels of the film. */
import { ChevronDown } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useState } from 'react'
import { Menu, MenuItem } from '../components/menu'
import { Button, Slider, VideoTextInput, VideoTextRow } from '../design-system'
import { useUiText } from '../lib/ui-text'
import { round2 } from './text-effects'

export interface VideoLineHeightRangeProps {
  isAuto: boolean
  /** The fixed height, if there is one. */
  pixels?: number
  autoPixels?: number
  fontSize: number
  disabled: boolean
  resetControl: ReactNode
  onChange: (pixels: string) => void
  onAuto: () => void
  onCancel: () => void
}

export function VideoLineHeightRange(props: VideoLineHeightRangeProps) {
  const { isAuto, pixels, autoPixels, fontSize, disabled, onChange, onAuto, onCancel } = props
  const text = useUiText()
  const [typed, setTyped] = useState<string>()
  const measured = isAuto ? autoPixels : pixels
  const isReady = Number(measured) > 0
  const current = isReady ? measured! : 0.5
  const hint = isAuto
    ? isReady
      ? text('自动行高：{0} px；拖动后使用固定行高', [round2(current)])
      : text('正在读取自动行高')
    : text('固定行高，单位为视频画布像素')

  /** Leaving the automatic height, an arrow key goes on from there in half pixels. */
  function onKeyDown(event: KeyboardEvent) {
    const step = { ArrowUp: 0.5, ArrowDown: -0.5 }[event.key]
    if (!isAuto || !step) return
    event.preventDefault()
    if (isReady) onChange(String(Math.max(0.5, Math.round(current * 2) / 2 + step)))
  }

  return (
    <VideoTextRow label={text('行高')} resetControl={props.resetControl}>
      <Slider
        appearance="video"
        label={text('行高滑块')}
        title={hint}
        value={current}
        min={0.5}
        max={Math.min(2500, Math.max(200, Math.ceil(5 * fontSize), current))}
        step={0.5}
        disabled={disabled || !isReady}
        aria-valuetext={isAuto && isReady ? text('自动：{0} px', [current]) : undefined}
        onValueChange={value => onChange(String(value))}
      />
      <span className="video-line-height">
        <span className="lds-video-text-number" data-suffix={!isAuto}>
          <VideoTextInput
            type="number"
            inputMode="decimal"
            min={0.1}
            max={2500}
            step={0.5}
            aria-label={text('行高')}
            aria-valuetext={isAuto ? text('自动') : undefined}
            title={hint}
            placeholder={isAuto ? text('自动') : undefined}
            disabled={disabled}
            value={typed ?? (isAuto ? '' : String(pixels ?? ''))}
            onFocus={() => setTyped(isAuto ? '' : String(pixels ?? ''))}
            onChange={event => {
              setTyped(event.target.value)
              if (event.target.value) onChange(event.target.value)
            }}
            onBlur={() => {
              if (typed === '') onCancel()
              setTyped(undefined)
            }}
            onKeyDown={onKeyDown}
          />
          {!isAuto && <span aria-hidden>px</span>}
        </span>
        <Menu
          label={text('行高选项')}
          placement="bottom"
          align="end"
          disabled={disabled}
          trigger={
            <Button variant="video-quiet" aria-label={text('行高选项')} disabled={disabled}>
              <ChevronDown aria-hidden />
            </Button>
          }
        >
          <MenuItem selected={isAuto} onSelect={onAuto}>
            {text('自动')}
          </MenuItem>
          <MenuItem
            selected={!isAuto}
            disabled={!isReady}
            onSelect={() => onChange(String(round2(current)))}
          >
            {text('固定像素')}
          </MenuItem>
        </Menu>
      </span>
    </VideoTextRow>
  )
}
