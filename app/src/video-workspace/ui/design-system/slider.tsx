import type { ComponentPropsWithoutRef, CSSProperties } from 'react'
import { cn } from '../lib/cn'

export interface SliderProps
  extends Omit<ComponentPropsWithoutRef<'input'>, 'onChange' | 'type' | 'value'> {
  label: string
  /** In the video appearance the label is not shown. */
  appearance?: 'default' | 'video'
  value: number
  onValueChange: (value: number) => void
}

export function Slider(props: SliderProps) {
  const { label, appearance = 'default', value, onValueChange, className, ...rest } = props
  const { min = 0, max = 100, step = 1 } = rest
  const progress = { '--lds-slider-progress': `${percentage(value, Number(min), Number(max))}%` }
  const style = { ...rest.style, ...progress } as CSSProperties
  return (
    <label className="lds-field" data-lds-appearance={appearance}>
      <span className="lds-field__label">{label}</span>
      <span className="lds-slider-control" style={style}>
        <span className="lds-slider__track" aria-hidden>
          <span className="lds-slider__fill" />
        </span>
        <input
          {...rest}
          type="range"
          aria-label={label}
          value={value}
          min={min}
          max={max}
          step={step}
          aria-valuenow={value}
          data-lds-component="slider"
          className={cn('lds-slider', className)}
          style={style}
          onChange={event => onValueChange(event.currentTarget.valueAsNumber)}
        />
      </span>
    </label>
  )
}

function percentage(value: number, min: number, max: number): number {
  if (!(max > min)) return 0
  return Math.min(100, Math.max(0, ((value - min) / (max - min)) * 100))
}
