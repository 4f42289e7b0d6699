/** The page's header: the film's title, the list of changes, and the making of a new version. */
import { ArrowRight, ChevronDown, ChevronUp, Moon, Sun } from 'lucide-react'
import type { VideoState } from '../../shared/videoEdit'
import { Tooltip } from '../components/tooltip'
import { Button, IconButton } from '../design-system'
import { useUiText } from '../lib/ui-text'

export interface VideoWorkbenchToolbarProps {
  title: string
  state?: VideoState
  busy: boolean
  queueCount: number
  queueOpen: boolean
  needsAgent: boolean
  transferMode?: 'copy'
  submitDisabled: boolean
  theme: 'light' | 'dark'
  onThemeChange: (theme: 'light' | 'dark') => void
  onQueue: () => void
  onSubmit: () => void
}

export function VideoWorkbenchToolbar(props: VideoWorkbenchToolbarProps) {
  const { title, state, busy, queueCount, queueOpen, transferMode, theme } = props
  const text = useUiText()
  const isDark = theme === 'dark'
  const switchLabel = text(isDark ? '切换至浅色模式' : '切换至深色模式')
  const isCopy = transferMode === 'copy'
  const submitLabel = text(isCopy && props.needsAgent ? '复制修改要求' : '生成新版')
  const canOpenQueue = !busy && queueCount > 0
  const canSubmit = !busy && state && !props.submitDisabled
  const toggle = (
    <Button
      variant="video-pending-toggle"
      className="video-pending"
      data-video-panel-trigger="queue"
      data-empty={queueCount === 0 || undefined}
      aria-expanded={queueOpen}
      aria-label={text(queueOpen ? '收起修改项' : '展开修改项')}
      disabled={!canOpenQueue}
      onClick={props.onQueue}
    >
      <b data-video-pending-count>{queueCount}</b>
      {text('项修改')}
      {queueOpen ? <ChevronUp aria-hidden /> : <ChevronDown aria-hidden />}
    </Button>
  )
  return (
    <header className="video-header">
      <strong className="video-header__product">{text('流光视频编辑器')}</strong>
      <span className="video-header__title" title={title}>
        {title}
      </span>
      {/* biome-ignore lint/a11y/useSemanticElements: a field set would bring its own look. */}
      <div className="video-header__actions" role="group" aria-label={text('视频编辑操作')}>
        <IconButton
          variant="toolbar"
          aria-label={switchLabel}
          title={switchLabel}
          icon={isDark ? <Sun aria-hidden /> : <Moon aria-hidden />}
          onClick={() => props.onThemeChange(isDark ? 'light' : 'dark')}
        />
        <div className="video-header__pill">
          {canOpenQueue ? <Tooltip content={text('查看修改明细')}>{toggle}</Tooltip> : toggle}
          <span className="video-header__divider" aria-hidden />
          <Button
            variant="video-generate"
            data-video-panel-trigger="generate"
            aria-label={submitLabel}
            disabled={!canSubmit}
            // The second click of a double click would send a begun note that the first one has only shown.
            onClick={({ detail }) => detail < 2 && props.onSubmit()}
          >
            {submitLabel}
            <ArrowRight aria-hidden />
          </Button>
        </div>
      </div>
    </header>
  )
}
