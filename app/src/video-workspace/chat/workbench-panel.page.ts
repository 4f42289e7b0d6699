/** What covers a film's preview until its editor shows: that it is being opened, or why it can't be. */
import { element, icon } from './elements.page'

/**
 * `fail` adopts a client's diagnostic only if `format` matches. The request id, elapsed time,
 * retries and the page's own stage durations are filled in by `showError`, whatever the client
 * sent.
 */
export interface OpenDiagnostic {
  format: 'orvo-video-open/1'
  diagnosticId?: string
  openRequestId?: string
  stage?: string
  code?: string
  title?: string
  message?: string
  retryable?: boolean
  repairable?: boolean
  observations?: Record<string, unknown>
  elapsedMs?: number
  retries?: number
  stageDurations?: Record<string, unknown>
  clientVersion?: string
}

/**
 * Marks the panel's element and is also the selector in the style below, so both have to come from
 * this constant.
 */
const STATUS = 'data-orvo-video-workbench-status'
/**
 * The only observations that are shown, in this order; other keys stay out of the text.
 */
const OBSERVED = ['bytes', 'limitBytes', 'files', 'limitFiles']

/**
 * The generic preview is hidden by `visibility`, so it keeps its room in the page while the
 * attribute is set. The panel is fixed, which fits the viewport coordinates that `place` receives,
 * and has no display until then.
 */
export const PANEL_STYLE = `
[data-orvo-video-workbench] .task-files__preview > * { visibility: hidden !important }
[${STATUS}] {
  position: fixed; z-index: 1000; display: none; flex-direction: column; align-items: center; justify-content: center;
  box-sizing: border-box; overflow: auto; padding: 24px; background: var(--ui-color-bg-primary, Canvas);
  color: var(--ui-color-text-primary, CanvasText); font-size: 14px; line-height: 1.6; text-align: center;
}
.orvo-video-status__content {
  display: flex; flex-direction: column; align-items: center; gap: 12px; width: 100%; max-width: 320px; margin: auto;
}
.orvo-video-status__mark { position: relative; display: grid; place-items: center; width: 56px; height: 56px }
[${STATUS}][data-state="loading"] .orvo-video-status__mark::after {
  content: ""; position: absolute; inset: 0; border: 2px solid var(--ui-color-border, GrayText);
  border-top-color: var(--ui-color-primary, Highlight); border-radius: 50%;
  animation: orvo-video-status 1s linear infinite;
}
@keyframes orvo-video-status { to { transform: rotate(360deg) } }
@media (prefers-reduced-motion: reduce) {
  [${STATUS}][data-state="loading"] .orvo-video-status__mark::after { animation: none }
}
.orvo-video-status__title { margin: 0; font-size: 16px }
.orvo-video-status__description { margin: 0; color: var(--ui-color-text-secondary, GrayText); overflow-wrap: anywhere }
.orvo-video-status__content button { font: inherit; cursor: pointer }
.orvo-video-status__retry {
  display: inline-flex; align-items: center; gap: 8px; padding: 6px 16px; border: 0; border-radius: 8px;
  background: var(--ui-color-primary, Highlight); color: var(--ui-color-on-primary, HighlightText);
}
.orvo-video-status__retry:disabled { opacity: .5 }
.orvo-video-status__content details { max-width: 100%; overflow-wrap: anywhere }
`

/**
 * The element joins the page at once but stays unseen until `place` gets a box. Whoever creates a
 * panel must therefore place it too, and call `remove` in the end.
 */
export function createPanel() {
  const panel = element('div', { [STATUS]: '' })
  document.body.append(panel)
  // No JSON text is empty, so the first `place` is applied even when it is given no box.
  let shownBox = ''

  return {
    remove: () => panel.remove(),

    show(state: 'loading' | 'error', title: string, description: string, ...more: Node[]) {
      // The style turns the spinner on for `loading` alone.
      panel.dataset.state = state
      panel.setAttribute('role', state === 'error' ? 'alert' : 'status')
      panel.setAttribute('aria-busy', String(state === 'loading'))
      // The whole content is rebuilt, so buttons and notes of an earlier state disappear with it.
      // The place is kept, as it is set on the panel itself.
      panel.replaceChildren(
        element(
          'div',
          { class: 'orvo-video-status__content' },
          element(
            'span',
            { class: 'orvo-video-status__mark', 'aria-hidden': 'true' },
            icon('film', 28),
          ),
          element('h2', { class: 'orvo-video-status__title' }, title),
          element('p', { class: 'orvo-video-status__description' }, description),
          ...more,
        ),
      )
    },

    place(box: { x: number; y: number; width: number; height: number } | undefined) {
      // Compared as text because callers measure a new object each time. An undefined box becomes
      // `null`, which hides the panel once and is then skipped.
      const next = JSON.stringify(box ?? null)
      if (next === shownBox) return
      shownBox = next
      const { x = 0, y = 0, width = 0, height = 0 } = box ?? {}
      const px = { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` }
      Object.assign(panel.style, px, { display: box ? 'flex' : 'none' })
    },
  }
}

/**
 * `elapsedMs` and `retries` are printed without a check, so the caller has to supply them, as
 * `showError` does. Durations and observations appear only if they are safe integers: an `access`
 * of 120 gives `access：120ms`, while 120.5 or a text is left out.
 */
export function describeDiagnostic(diagnostic: OpenDiagnostic, fallbackId = '—') {
  const { diagnosticId, stage, code, elapsedMs, retries, clientVersion } = diagnostic
  const pieces = [
    `诊断编号：${diagnosticId || fallbackId}`,
    `阶段：${stage || 'open'}`,
    `类别：${code || 'UNKNOWN'}`,
    `总耗时：${elapsedMs}ms`,
    `重试：${retries}`,
    ...(clientVersion ? [`客户端：${clientVersion}`] : []),
    ...Object.entries(diagnostic.stageDurations ?? {})
      .filter(([, value]) => Number.isSafeInteger(value))
      .map(([name, value]) => `${name}：${value}ms`),
    ...OBSERVED.filter(key => Number.isSafeInteger(diagnostic.observations?.[key])).map(
      key => `${key}：${diagnostic.observations![key]}`,
    ),
  ]
  return element(
    'details',
    {},
    element('summary', {}, '查看诊断详情'),
    element('p', {}, pieces.join('；')),
  )
}

export function createButton(label: string, isMain: boolean, onClick: () => void) {
  // The explicit type keeps the button from submitting a form around it. For a secondary button
  // the spread of `false` adds nothing, so it gets no class.
  const attributes = { type: 'button', ...(isMain && { class: 'orvo-video-status__retry' }) }
  const button = element('button', attributes, label) as HTMLButtonElement
  button.addEventListener('click', onClick)
  return button
}
