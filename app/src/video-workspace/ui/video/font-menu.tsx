/** A menu of the fonts that a text can have, with a search field. */
import { type KeyboardEvent, type ReactElement, useRef, useState } from 'react'
import {
  BUILT_IN_FONT,
  primaryFont,
  VIDEO_FONT_OPTIONS,
  videoFontLabel,
} from '../../shared/videoTypography'
import { Popover } from '../components/popover'
import { Button, VideoTextInput } from '../design-system'
import { useUiText } from '../lib/ui-text'

export function currentFontLabel(family: string): string {
  const known = VIDEO_FONT_OPTIONS.find(([, option]) => primaryFont(option) === primaryFont(family))
  return videoFontLabel(known?.[0] ?? primaryFont(family))
}

export interface FontMenuProps {
  family: string
  availability?: Record<string, boolean>
  /** A warning about the present font. */
  notice?: string
  trigger: ReactElement
  onChange: (family: string) => void
}

export function FontMenu({ family, availability, notice, trigger, onChange }: FontMenuProps) {
  const text = useUiText()
  const [isOpen, setIsOpen] = useState(false)
  const [search, setSearch] = useState('')
  const menuRef = useRef<HTMLDivElement>(null)
  const isCurrent = (option: string) => primaryFont(option) === primaryFont(family)
  const isKnown = VIDEO_FONT_OPTIONS.some(([, option]) => isCurrent(option))
  const fonts = isKnown
    ? VIDEO_FONT_OPTIONS
    : [[currentFontLabel(family), family] as const, ...VIDEO_FONT_OPTIONS]
  const wanted = search.trim().toLowerCase()
  const found = fonts.filter(font => font.join(' ').toLowerCase().includes(wanted))

  const open = (isWanted: boolean) => {
    setSearch('')
    setIsOpen(isWanted)
  }
  const choose = (option: string) => {
    if (!isCurrent(option)) onChange(option)
    open(false)
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Tab') return open(false)
    const options = [
      ...menuRef.current!.querySelectorAll<HTMLElement>('[role=option]:not(:disabled)'),
    ]
    const isSearch = event.target instanceof HTMLInputElement
    const at = options.indexOf(document.activeElement as HTMLElement)
    const last = options.length - 1
    const targets: Record<string, number | undefined> = {
      ArrowDown: at === last ? 0 : at + 1,
      ArrowUp: at <= 0 ? last : at - 1,
      Home: isSearch ? undefined : 0,
      End: isSearch ? undefined : last,
    }
    const target = targets[event.key]
    if (event.key === 'Enter' && isSearch) options[Math.max(0, at)]?.click()
    else if (target === undefined) return
    else options[target]?.focus()
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <Popover
      label={text('字体')}
      open={isOpen}
      onOpenChange={open}
      placement="top"
      align="center"
      flipOnOverflow
      constrainToAnchorSpace
      resolveCssMinimum
      initialFocusSelector="input"
      trigger={trigger}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys belong to the controls inside. */}
      <div className="video-fonts" ref={menuRef} onKeyDown={onKeyDown}>
        <VideoTextInput
          type="search"
          aria-label={text('搜索字体')}
          placeholder={text('搜索字体')}
          value={search}
          onChange={event => setSearch(event.target.value)}
        />
        <div role="listbox" aria-label={text('字体')}>
          {found.map(([label, option]) => (
            <Button
              key={option}
              variant="video-row"
              role="option"
              tabIndex={-1}
              aria-selected={isCurrent(option)}
              selected={isCurrent(option)}
              disabled={availability?.[option] === false}
              title={
                availability?.[option] === false ? text('字体不可用：{0}', [label]) : undefined
              }
              data-video-panel-trigger="text-menu"
              onClick={() => choose(option)}
            >
              {videoFontLabel(label)}
              {primaryFont(option).toLowerCase() !== BUILT_IN_FONT && (
                <span aria-hidden style={{ fontFamily: option }}>
                  字 Aa
                </span>
              )}
            </Button>
          ))}
        </div>
        {!found.length && <p role="status">{text('没有匹配的字体')}</p>}
        {notice && <p role="status">{notice}</p>}
      </div>
    </Popover>
  )
}
