/** One task's card. It lives as long as the task is listed, and is rewritten only when the task changes. */
import type { PetCard, TaskState } from '../records'

const STATUS_ICONS: Partial<Record<TaskState, { icon: string; label: string }>> = {
  success: { icon: 'task-status-success', label: '已完成' },
  failed: { icon: 'task-status-failed', label: '任务失败' },
  blocked: { icon: 'task-status-failed', label: '任务受阻' },
  needs_input: { icon: 'task-status-waiting', label: '等待回复' },
}

export type Row = ReturnType<typeof createRow>

export function createRow(card: PetCard) {
  const template = document.querySelector<HTMLTemplateElement>('#row')!
  const element = document.importNode(template.content.firstElementChild as HTMLElement, true)
  const part = (name: string) => element.querySelector<HTMLElement>(`.${name}`)!
  const [summary, close] = [part('summary'), part('close')]
  let shownText = ''

  const row = {
    element,
    summary,
    close,
    card,
    isOpening: false,
    showProgress: (text: string) => write(part('progress'), text),

    /** `foldedCount` is the number of cards of the folded stack that this one is in; 0 when it stands for itself. */
    refresh(next: PetCard, foldedCount: number) {
      const title = next.title || next.taskId
      row.card = next
      summary.ariaLabel = foldedCount ? `展开 ${foldedCount} 项活动` : `打开会话：${title}`
      close.title = foldedCount ? '隐藏全部卡片（任务继续运行）' : '隐藏卡片（任务继续运行）'
      close.ariaLabel = foldedCount ? '隐藏全部任务卡片' : '隐藏此任务卡片'

      const text = JSON.stringify(next)
      if (text === shownText) return
      shownText = text
      element.dataset.state = next.state
      write(part('title'), title)
      row.showProgress(next.message || next.steps?.at(-1)?.text || '')
      showStatus(part('status') as HTMLImageElement, next.state)
    },
  }
  return row
}

function write(line: HTMLElement, text: string) {
  line.textContent = line.title = text
}

function showStatus(image: HTMLImageElement, state: TaskState) {
  const status = STATUS_ICONS[state]
  image.hidden = !status
  image.title = image.alt = status?.label ?? ''
  if (status) image.src = `assets/${status.icon}.svg`
}
