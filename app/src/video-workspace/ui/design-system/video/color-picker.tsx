/** Picks any colour: a plane of saturation and brightness, a strip of hues, six digits, or a point of the screen. */
import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from 'react'
import { useUiText } from '../../lib/ui-text'
import { Button } from '../button'
import { Input } from '../text-fields'

interface Hsv {
  h: number
  s: number
  v: number
}

interface ScreenPicker {
  open(): Promise<{ sRGBHex: string }>
}

const HEX_COLOR = /^#?[\da-f]{6}$/i

const ARROWS: Record<string, { s: number; v: number }> = {
  ArrowRight: { s: 1, v: 0 },
  ArrowLeft: { s: -1, v: 0 },
  ArrowUp: { s: 0, v: 1 },
  ArrowDown: { s: 0, v: -1 },
}

export interface VideoColorPickerProps {
  /** "#" and six hexadecimal digits. */
  value: string
  /** The owner holds the text of the digit field for invalid: it stays as typed. */
  invalid?: boolean
  onValidityChange?: (valid: boolean) => void
  onChange: (color: string) => void
}

export function VideoColorPicker(props: VideoColorPickerProps) {
  const { value, invalid = false, onValidityChange, onChange } = props
  const text = useUiText()
  const [color, setColor] = useState(() => hexToHsv(value))
  const [hex, setHex] = useState(value)
  const [error, setError] = useState('')
  // Pointer moves between two renders build on the newest colour.
  const latest = useRef(color)

  const show = (next: Hsv) => {
    latest.current = next
    setColor(next)
  }

  const change = (next: Hsv) => {
    const picked = hsvToHex(next)
    show(next)
    setHex(picked)
    setError('')
    onValidityChange?.(true)
    onChange(picked)
  }

  const type = (typed: string) => {
    const valid = HEX_COLOR.test(typed)
    setHex(typed)
    onValidityChange?.(valid)
    if (!valid) return
    const picked = typed.startsWith('#') ? typed : `#${typed}`
    show(hexToHsv(picked))
    onChange(picked)
  }

  // A grey or black that comes back as the value has lost its hue: the picker keeps its own.
  useEffect(() => {
    if (!invalid) setHex(value)
    if (hsvToHex(latest.current) === value.toLowerCase()) return
    latest.current = hexToHsv(value)
    setColor(latest.current)
  }, [value, invalid])

  const changeRef = useRef(change)
  changeRef.current = change
  const Picker = (globalThis as { EyeDropper?: new () => ScreenPicker }).EyeDropper
  const pickFromScreen = async () => {
    if (!Picker) return
    try {
      const { sRGBHex } = await new Picker().open()
      changeRef.current(hexToHsv(sRGBHex))
    } catch (reason) {
      const cancelled = reason instanceof DOMException && reason.name === 'AbortError'
      if (!cancelled) setError(text('屏幕取色暂不可用，请手动选择颜色'))
    }
  }

  return (
    <div className="lds-video-color-custom">
      <Button
        variant="video-quiet"
        className="lds-video-color-eyedropper"
        disabled={!Picker}
        onClick={pickFromScreen}
      >
        {text('取色')}
      </Button>
      <ColorPlane color={color} latest={latest} onChange={change} />
      <input
        type="range"
        className="lds-video-color-hue"
        aria-label={text('色相')}
        min={0}
        max={360}
        step={1}
        value={color.h}
        onChange={event => change({ ...latest.current, h: Number(event.target.value) })}
      />
      <Input
        label={null}
        appearance="form"
        variant="video-text"
        aria-label={text('十六进制颜色')}
        aria-invalid={!HEX_COLOR.test(hex)}
        maxLength={7}
        value={hex}
        onChange={({ target, nativeEvent }) => {
          // An unfinished composition is shown but not judged: a new value would cut into it.
          if ((nativeEvent as InputEvent).isComposing) setHex(target.value)
          else type(target.value)
        }}
        onCompositionEnd={event => type(event.currentTarget.value)}
        onBlur={() => {
          setHex(value)
          onValidityChange?.(true)
        }}
      />
      {error && <p role="alert">{error}</p>}
    </div>
  )
}

interface ColorPlaneProps {
  color: Hsv
  latest: { readonly current: Hsv }
  onChange: (color: Hsv) => void
}

function ColorPlane({ color, latest, onChange }: ColorPlaneProps) {
  const text = useUiText()
  const saturation = Math.round(color.s * 100)
  const brightness = Math.round(color.v * 100)

  const pickAt = ({ currentTarget, clientX, clientY }: PointerEvent) => {
    const { left, top, width, height } = currentTarget.getBoundingClientRect()
    if (!width || !height) return
    const s = clamp((clientX - left) / width)
    const v = clamp(1 - (clientY - top) / height)
    onChange({ h: latest.current.h, s, v })
  }

  const onKeyDown = (event: KeyboardEvent) => {
    const arrow = ARROWS[event.key]
    if (!arrow) return
    event.preventDefault()
    const step = event.shiftKey ? 0.1 : 0.01
    const { h, s, v } = latest.current
    onChange({ h, s: clamp(s + arrow.s * step), v: clamp(v + arrow.v * step) })
  }

  return (
    <div
      role="slider"
      tabIndex={0}
      className="lds-video-color-plane"
      style={{ backgroundColor: `hsl(${color.h} 100% 50%)` }}
      aria-label={text('饱和度与亮度')}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={saturation}
      aria-valuetext={text('饱和度 {0}%，亮度 {1}%', [saturation, brightness])}
      onKeyDown={onKeyDown}
      onPointerDown={event => {
        event.preventDefault()
        event.currentTarget.focus()
        event.currentTarget.setPointerCapture(event.pointerId)
        pickAt(event)
      }}
      onPointerMove={event => {
        if (event.currentTarget.hasPointerCapture(event.pointerId)) pickAt(event)
      }}
      onPointerUp={({ currentTarget, pointerId }) => {
        if (currentTarget.hasPointerCapture(pointerId))
          currentTarget.releasePointerCapture(pointerId)
      }}
    >
      <span
        className="lds-video-color-cursor"
        style={{ left: `${color.s * 100}%`, top: `${(1 - color.v) * 100}%` }}
      />
    </div>
  )
}

const clamp = (share: number) => Math.min(1, Math.max(0, share))

/** A text that is no colour reads as black. */
function hexToHsv(hex: string): Hsv {
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map(
    at => (Number.parseInt(hex.slice(at, at + 2), 16) || 0) / 255,
  )
  const max = Math.max(red, green, blue)
  const delta = max - Math.min(red, green, blue)
  return { h: delta && 60 * sector(), s: max && delta / max, v: max }

  function sector() {
    if (max === red) return ((green - blue) / delta + 6) % 6
    return max === green ? (blue - red) / delta + 2 : (red - green) / delta + 4
  }
}

function hsvToHex({ h, s, v }: Hsv): string {
  const channels = [5, 3, 1].map(n => {
    const k = (n + h / 60) % 6
    const channel = v - v * s * Math.max(0, Math.min(k, 4 - k, 1))
    return Math.round(channel * 255)
      .toString(16)
      .padStart(2, '0')
  })
  return `#${channels.join('')}`
}
