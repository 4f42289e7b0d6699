/** What the user sees in place of a film's generic preview: the editor, or a panel that says how far it is. */
import { steadyNow } from '../../lib/clock'
import { element, icon } from './elements.page'
import {
  type Box,
  enter,
  type Item,
  type OfficePreview,
  quietly,
  retriesOf,
} from './workbench-item.page'
import {
  createButton,
  createPanel,
  describeDiagnostic,
  type OpenDiagnostic,
} from './workbench-panel.page'

/**
 * Sent as the bounds together with `visible: false` when there is no box to show a view in.
 */
export const NOWHERE: Box = { x: 0, y: 0, width: 1, height: 1 }
/**
 * The phases whose times go into a diagnostic. `ready` and `failed` are phases of the item too,
 * but are left out.
 */
const OWN_STAGES = ['metadata', 'access', 'authorization', 'initialization', 'retry']
/**
 * What `showError` reports when its caller passes no diagnostic.
 */
const NO_METADATA: OpenDiagnostic = {
  format: 'orvo-video-open/1',
  code: 'METADATA_TIMEOUT',
  stage: 'metadata',
}
const PREPARING = '正在准备工程和视频预览，请稍候。'

export const themeNow = () => (document.documentElement.dataset.theme === 'dark' ? 'dark' : 'light')

/**
 * Returns viewport coordinates, or undefined for a surface that is detached, not rendered,
 * transparent, invisible or without area. Where `checkVisibility` doesn't exist, that test is
 * passed over.
 */
export function boxOf(surface: Element): Box | undefined {
  if (!surface.isConnected || !surface.getClientRects().length) return
  const visibility = { opacityProperty: true, visibilityProperty: true }
  if (surface.checkVisibility?.(visibility) === false) return
  const { x, y, width, height } = surface.getBoundingClientRect()
  if (width > 0 && height > 0) return { x, y, width, height }
}

/**
 * `active` has to be true, whereas an unset `nativePreviewVisible` counts as visible.
 */
export const visibleBox = ({ node, surface }: Item) =>
  node.active === true && node.nativePreviewVisible !== false ? boxOf(surface) : undefined

interface ItemViewOptions {
  office: OfficePreview
  isCurrent(item: Item): boolean
  openAnew(item: Item): void
}

export type ItemView = ReturnType<typeof createItemView>

export function createItemView({ office, isCurrent, openAnew }: ItemViewOptions) {
  return { position, showLoading, showError, removePanel }

  /** One layout call for each change of the place or the theme. */
  function position(item: Item) {
    const box = visibleBox(item)
    // The panel follows the surface even before there is a view; what comes after needs the view's
    // id.
    item.panel?.place(box)
    const viewId = item.attempt?.viewId
    if (!viewId) return
    const theme = themeNow()
    // The theme is part of the key, so switching it alone also gets through. A hidden film gives
    // `[null,"dark"]`, for example.
    const layout = JSON.stringify([box, theme])
    if (layout === item.layout) return
    item.layout = layout
    const input = { viewId, bounds: box ?? NOWHERE, visible: box !== undefined }
    // Within a frame the layout is left to the parent window, which receives bounds measured in
    // this frame's viewport.
    if (window === window.top) quietly(() => office.layout(input))
    else window.parent.postMessage({ action: 'orvo-office-preview-layout', ...input }, '*')
    quietly(() => office.setTheme?.({ viewId, theme }))
  }

  function showLoading(item: Item, description = PREPARING) {
    if (!isCurrent(item)) return
    item.panel ??= createPanel()
    item.panel.show('loading', '正在打开流光视频编辑器', description)
    // Must follow the creation of the panel, which has no place until then.
    position(item)
  }

  function showError(item: Item, description: string, given: OpenDiagnostic = NO_METADATA) {
    if (!isCurrent(item)) return
    // Closes the running phase before the durations are read: if `access` began 300 ms ago, those
    // 300 ms are in the diagnostic.
    enter(item, 'failed')
    // A failure before any attempt, such as missing metadata, has only the item's own id.
    const openRequestId = item.attempt?.requestId ?? item.openRequestId
    const own = OWN_STAGES.filter(stage => stage in item.stageDurations)
    // The given fields come first, so the page's own measurements replace those of the same name.
    // Other stages that the client timed are kept.
    const diagnostic: OpenDiagnostic = {
      ...given,
      diagnosticId: given.diagnosticId || openRequestId,
      openRequestId,
      elapsedMs: Math.max(0, steadyNow() - item.startedAt),
      retries: retriesOf(item),
      stageDurations: {
        ...given.stageDurations,
        ...Object.fromEntries(own.map(stage => [stage, item.stageDurations[stage]])),
      },
    }
    item.diagnostic = diagnostic
    console.info('video open failed', diagnostic)
    const retry = createButton('重试打开', true, () => openAnew(item))
    retry.prepend(icon('refresh', 16))
    // An editor that was ready has had its panel removed, so a later error needs a new one.
    item.panel ??= createPanel()
    item.panel.show(
      'error',
      diagnostic.title || '暂时无法打开流光视频编辑器',
      description,
      describeDiagnostic(diagnostic, openRequestId),
      ...repairActions(item, diagnostic),
      retry,
    )
    position(item)
  }

  // Offers nothing if opening the file gave no project reference, the client can't repair, or the
  // diagnostic rules it out. An unset `repairable` still allows it.
  function repairActions(item: Item, diagnostic: OpenDiagnostic): Node[] {
    const { projectRef } = item
    if (!projectRef || !office.videoRepair || diagnostic.repairable === false) return []
    const ask = office.videoRepair
    const text = { class: 'orvo-video-status__description' }
    const note = element('p', { ...text, role: 'status' })
    // Answers may arrive after the item has been replaced; they are then dropped.
    const tell = (message: string) => {
      if (isCurrent(item)) note.textContent = message
    }
    const request = createButton('让Agent修复', true, async () => {
      if (!isCurrent(item) || request.disabled) return
      request.disabled = true
      try {
        // Both flags are needed for the success message. Otherwise the client's own message is
        // shown, if it sent one.
        const { succ, filled, error } = await ask({ action: 'request', projectRef, diagnostic })
        tell(
          succ && filled
            ? '已填入原会话输入框，请检查后发送。'
            : error?.message || '回填暂未完成，请返回原会话后重试。',
        )
      } catch {
        tell('修复请求暂未回填，请返回原会话后重试。')
      } finally {
        request.disabled = false
      }
    })
    const copy = createButton('复制修复说明', false, async () => {
      try {
        const { succ, query } = await ask({ action: 'copy', projectRef })
        // Thrown so that a missing text ends in the same message as a clipboard that refuses.
        if (!succ || typeof query !== 'string') throw new Error('No text came')
        await navigator.clipboard.writeText(query)
        tell('说明已复制，请在工程所属原会话中粘贴并确认发送。')
      } catch {
        tell('复制暂未完成，请重试或返回原会话回填修复请求。')
      }
    })
    quietly(async () => {
      const { succ, pending, state } = await ask({ action: 'pending', projectRef })
      // This question is asked as soon as the panel is built. If a button has written a message in
      // the meantime, that one stays.
      if (!succ || !pending || note.textContent) return
      tell(
        state === 'filled'
          ? '该修复请求已回填，请检查原会话输入框或发送记录。'
          : '已有待回填修复请求，点击回填继续。',
      )
    })
    return [request, element('p', text, '填入当前对话，确认发送后开始修复。'), copy, note]
  }

  function removePanel(item: Item) {
    item.panel?.remove()
    // Cleared so that the next loading or error state creates a panel instead of filling the
    // detached one.
    item.panel = undefined
  }
}
