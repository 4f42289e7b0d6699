/** The kit's icons: 25 named glyphs, or a drawing of the caller's own. */
import {
  ArrowUp,
  Bell,
  Check,
  ChevronDown,
  ChevronRight,
  CircleAlert,
  CircleCheck,
  CircleX,
  Copy,
  Ellipsis,
  File,
  Folder,
  House,
  ImageOff,
  Info,
  Mic,
  Paperclip,
  Pause,
  Plus,
  Search,
  Send,
  Settings,
  Sparkles,
  TriangleAlert,
  X,
} from 'lucide-react'
import type { ReactElement } from 'react'
import { cn } from '../lib/cn'

export const LDS_ICON_CATALOG = {
  add: Plus,
  attachment: Paperclip,
  check: Check,
  'check-circle': CircleCheck,
  'chevron-down': ChevronDown,
  'chevron-right': ChevronRight,
  close: X,
  copy: Copy,
  error: CircleAlert,
  file: File,
  folder: Folder,
  home: House,
  'image-off': ImageOff,
  info: Info,
  microphone: Mic,
  more: Ellipsis,
  notification: Bell,
  pause: Pause,
  search: Search,
  send: Send,
  'send-up': ArrowUp,
  settings: Settings,
  sparkles: Sparkles,
  warning: TriangleAlert,
  'x-circle': CircleX,
} as const

export type LdsIconName = keyof typeof LDS_ICON_CATALOG
export type LdsIconSize = 'small' | 'medium' | 'large'
export type LdsIconAppearance = 'stroke' | 'filled' | 'source'

export const LDS_ICON_NAMES = Object.freeze(Object.keys(LDS_ICON_CATALOG) as LdsIconName[])

export interface IconProps {
  name?: LdsIconName
  /** An SVG drawing, shown when no name is given. */
  children?: ReactElement
  /** Without one the icon is decoration and hidden from assistive technology. */
  label?: string
  size?: LdsIconSize
  appearance?: LdsIconAppearance
  className?: string
}

export function Icon({
  name,
  children,
  label,
  size = 'medium',
  appearance = 'stroke',
  className,
}: IconProps) {
  const Glyph = name && LDS_ICON_CATALOG[name]
  if (!Glyph && !children) throw new Error('LDS Icon requires a catalog name or an SVG child')
  return (
    <span
      {...(label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true })}
      data-lds-component="icon"
      data-lds-icon-name={name}
      data-lds-icon-source={name ? 'lucide' : 'custom'}
      data-lds-icon-appearance={appearance}
      data-lds-size={size}
      className={cn('lds-icon', className)}
    >
      {Glyph ? <Glyph aria-hidden focusable={false} /> : children}
    </span>
  )
}
