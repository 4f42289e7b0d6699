/** Says that the newest state of the project can't be shown yet; the preview before it stays in use. */
import { ChevronDown, CircleAlert, LoaderCircle, RotateCw } from 'lucide-react'
import { useEffect, useState } from 'react'
import { EDITOR_GONE } from '../../shared/editorGone'
import { Button } from '../design-system'
import { useUiText } from '../lib/ui-text'
import type { VideoRefreshIssue } from './state'

/** Details are shown only after this time: an agent that writes file by file has mostly finished by then. */
const DETAIL_DELAY = 8000

export interface VideoRefreshNoticeProps {
  issue: VideoRefreshIssue
  hasPreview: boolean
  retrying: boolean
  onRetry: () => void
}

export function VideoRefreshNotice(props: VideoRefreshNoticeProps) {
  const { issue, hasPreview, retrying, onRetry } = props
  const text = useUiText()
  const isPersistent = useIsPersistent(issue.since)
  const Icon = isPersistent ? CircleAlert : LoaderCircle
  return (
    <section className="video-refresh-notice" data-persistent={isPersistent}>
      <Icon className={isPersistent ? undefined : 'video-spinning'} aria-hidden />
      <div className="video-refresh-notice__text" role="status" aria-live="polite">
        <strong>{text(isPersistent ? '新画面暂时未就绪' : '正在同步修改')}</strong>
        <span>
          {text(
            issue.message.includes(EDITOR_GONE)
              ? EDITOR_GONE
              : hasPreview
                ? '已保留当前预览，准备好后会自动切换。'
                : '正在准备视频预览，就绪后会自动显示。',
          )}
        </span>
      </div>
      {isPersistent && (
        <>
          <Button variant="video-quiet" disabled={retrying} onClick={onRetry}>
            <RotateCw aria-hidden />
            {text('重试')}
          </Button>
          <details className="video-reason">
            <summary>
              {text('查看原因')}
              <ChevronDown aria-hidden />
            </summary>
            <strong>{text('预览检查提示')}</strong>
            <pre>{issue.message}</pre>
            <span>{text('会继续自动尝试更新，也可以在修改完成后重试。')}</span>
          </details>
        </>
      )}
    </section>
  )
}

function useIsPersistent(since: number): boolean {
  const isDue = () => performance.now() - since >= DETAIL_DELAY
  const [persistentSince, setPersistentSince] = useState(isDue() ? since : undefined)
  useEffect(() => {
    const left = Math.max(0, since + DETAIL_DELAY - performance.now())
    const timer = setTimeout(() => setPersistentSince(since), left)
    return () => clearTimeout(timer)
  }, [since])
  return persistentSince === since
}
