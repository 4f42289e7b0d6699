/** Selectors with one tab stop: the arrow keys move through them, and what gets the focus is selected. */
import {
  type ComponentPropsWithoutRef,
  createContext,
  forwardRef,
  type KeyboardEvent,
  type ReactNode,
  useContext,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { cn } from '../lib/cn'
import { Button } from './button'
import { Radio } from './choice'

interface TabsContextValue {
  value: string
  onValueChange: (value: string) => void
}

const TabsContext = createContext<(TabsContextValue & { tabStop: string }) | null>(null)

export interface TabsProps
  extends Omit<ComponentPropsWithoutRef<'div'>, 'onChange'>,
    TabsContextValue {
  appearance?: 'default' | 'pill' | 'scene' | 'mode' | 'video-primary' | 'video-secondary'
}

export function Tabs(props: TabsProps) {
  const { value, onValueChange, appearance = 'default', className, children, ...rest } = props
  const listRef = useRef<HTMLDivElement>(null)
  const [firstTab, setFirstTab] = useState<string>()
  // Without a selected tab that can take the focus, the keyboard enters at the first one.
  useLayoutEffect(() => {
    const tabs = enabledItems(listRef.current!, 'tab')
    const hasSelected = tabs.some(tab => tab.ariaSelected === 'true')
    setFirstTab(hasSelected ? undefined : tabs[0]?.dataset.value)
  })
  return (
    <TabsContext.Provider value={{ value, onValueChange, tabStop: firstTab ?? value }}>
      <div
        {...rest}
        ref={listRef}
        role="tablist"
        data-lds-component="tabs"
        data-lds-appearance={appearance}
        className={cn('lds-tabs', className)}
        onKeyDown={event => {
          rest.onKeyDown?.(event)
          moveSelection(event, 'tab', { ArrowRight: 1, ArrowLeft: -1 }, onValueChange)
        }}
      >
        {children}
      </div>
    </TabsContext.Provider>
  )
}

export interface TabProps extends ComponentPropsWithoutRef<'button'> {
  value: string
}

export const Tab = forwardRef<HTMLButtonElement, TabProps>(function Tab(props, ref) {
  const { value, className, onClick, ...rest } = props
  const tabs = useContext(TabsContext)
  if (!tabs) throw new Error('Tab must be rendered inside Tabs')
  const isSelected = tabs.value === value
  return (
    <Button
      {...rest}
      ref={ref}
      variant="legacy"
      type="button"
      role="tab"
      data-value={value}
      data-lds-component="tab"
      aria-selected={isSelected}
      tabIndex={tabs.tabStop === value ? 0 : -1}
      className={cn('lds-tab', className)}
      onClick={event => {
        onClick?.(event)
        if (!event.defaultPrevented) tabs.onValueChange(value)
      }}
    />
  )
})

export interface SegmentedOption {
  value: string
  label: string
  disabled?: boolean
  icon?: ReactNode
}

export interface SegmentedControlProps {
  label: string
  value: string
  onValueChange: (value: string) => void
  options: readonly SegmentedOption[]
  className?: string
}

const RADIO_STEPS = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }

export function SegmentedControl(props: SegmentedControlProps) {
  const { label, value, onValueChange, options, className } = props
  const enabled = options.filter(option => !option.disabled)
  const tabStop = enabled.find(option => option.value === value) ?? enabled[0]
  return (
    <div
      role="radiogroup"
      aria-label={label}
      data-lds-component="segmented-control"
      className={cn('lds-segmented', className)}
      onKeyDown={event => moveSelection(event, 'radio', RADIO_STEPS, onValueChange)}
    >
      {options.map(option => (
        <Radio
          key={option.value}
          appearance="legacy"
          role="radio"
          data-value={option.value}
          aria-checked={option.value === value}
          tabIndex={option === tabStop ? 0 : -1}
          disabled={option.disabled}
          className="lds-segmented__item"
          onClick={() => onValueChange(option.value)}
        >
          {option.icon}
          {option.label}
        </Radio>
      ))}
    </div>
  )
}

/** Home and End go to the first and last item; the steps wrap around. Disabled items are passed over. */
function moveSelection(
  event: KeyboardEvent<HTMLElement>,
  role: 'tab' | 'radio',
  steps: Record<string, number>,
  onValueChange: (value: string) => void,
) {
  const { key, currentTarget } = event
  const step = steps[key]
  if (step === undefined && key !== 'Home' && key !== 'End') return
  const items = enabledItems(currentTarget, role)
  if (items.length === 0) return
  event.preventDefault()
  const current = items.indexOf(document.activeElement as HTMLElement)
  let target = (current + (step ?? 0) + items.length) % items.length
  if (key === 'Home') target = 0
  if (key === 'End') target = items.length - 1
  const item = items[target]!
  item.focus()
  if (item.dataset.value) onValueChange(item.dataset.value)
}

function enabledItems(list: HTMLElement, role: 'tab' | 'radio'): HTMLElement[] {
  return Array.from(list.querySelectorAll<HTMLElement>(`[role=${role}]:not(:disabled)`))
}
