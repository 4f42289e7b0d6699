/** The panel beside the picture with all settings of the open text. */
import { useEffect, useId, useLayoutEffect, useRef } from 'react'
import { Tab, Tabs, VideoTextArea } from '../design-system'
import { useUiText } from '../lib/ui-text'
import { whyNotText } from './state'
import { fontNotice, type TextEditorProps, takeHistoryKey } from './text-controls'
import { effectFields } from './text-effects'
import { Effects, Place, Typography } from './text-setting-tabs'

/**
 * Each name is the tab's value, the key of its label and part of its element's id, so a new name
 * here also needs a case in tabOf and a branch in the tab panel.
 */
const TABS = ['排版', '效果', '位置'] as const
export type SettingsTab = (typeof TABS)[number]

const PLACE_KEYS = ['translate', 'rotate', 'width']
/**
 * Taken from effectFields, so a property added there opens the effects tab without a change here.
 */
const EFFECT_KEYS: string[] = Object.values(effectFields).flat()

/**
 * A field in neither list falls to 排版, so an unknown name still leads to a tab.
 */
export function tabOf(field: string): SettingsTab {
  if (PLACE_KEYS.includes(field)) return '位置'
  return EFFECT_KEYS.includes(field) ? '效果' : '排版'
}

/** The accessible name of each property's control. */
const CONTROLS: Record<string, string> = {
  text: '编辑选中文字',
  fontFamily: '字体',
  fontSize: '字号',
  color: '文字颜色',
  opacity: '不透明度',
  fontWeight: '加粗',
  fontStyle: '斜体',
  textDecorationLine: '下划线',
  letterSpacing: '字间距',
  lineHeight: '行高',
  textAlign: '段落左对齐',
  WebkitTextStrokeWidth: '描边粗细',
  WebkitTextStrokeColor: '描边颜色',
  paintOrder: '启用描边',
  backgroundColor: '背景颜色',
  borderRadius: '圆角半径',
  textShadow: '投影颜色',
  translate: '位移 X',
  rotate: '旋转角度',
  width: '宽度',
}

/**
 * The open tab is held by the parent, while the text and its styles go through the draft. Of the
 * two hooks, the pinned header works in layout effects, which run before the focus effect, so its
 * reset to the top can't undo the scroll to a requested control.
 */
export function TextSettings(
  props: TextEditorProps & {
    tab: SettingsTab
    onTabChange: (tab: SettingsTab) => void
    panelHost: HTMLElement
  },
) {
  const { workspace, selection, draft, busy, tab, onTabChange } = props
  const text = useUiText()
  const id = useId()
  const rootRef = useRef<HTMLDivElement>(null)
  const headerRef = useRef<HTMLDivElement>(null)
  const switchTab = usePinnedHeader(props, rootRef, headerRef)
  useFieldFocus(props, rootRef)
  const notice = selection.unavailableFont && fontNotice(selection, draft, text)
  // One reason makes the text area read-only and is shown as its title, its description and a line
  // below. Read-only text can still be focused and copied; only `busy` disables the field.
  const reason = draft.can('text') ? undefined : whyNotText(selection.writeCapabilities)
  const message = draft.message()
  return (
    <div className="video-text-settings" ref={rootRef}>
      {notice && <p role="status">{notice}</p>}
      <VideoTextArea
        className="video-text-settings__text"
        aria-label={text('编辑选中文字')}
        aria-description={reason}
        title={reason}
        maxLength={1200}
        value={String(draft.shown('text'))}
        disabled={busy}
        readOnly={reason !== undefined}
        onChange={event => draft.change('text', event.target.value)}
        onKeyDown={event => {
          // Undo and redo keys get the first look. A plain Enter passes through and starts a new
          // line; with Ctrl or Cmd it saves.
          if (takeHistoryKey(draft, event) || event.key !== 'Enter') return
          if (!event.ctrlKey && !event.metaKey) return
          // An Enter that only confirms a word in an input method must not save.
          if (event.nativeEvent.isComposing) return
          event.preventDefault()
          workspace.saveOpenText()
        }}
      />
      {reason && <p role="status">{reason}</p>}
      <div className="video-text-settings__tabs" ref={headerRef}>
        <Tabs
          appearance="video-secondary"
          aria-label={text('文字样式设置')}
          value={tab}
          onValueChange={next => {
            // This has to come first, since it measures the header while the old tab's content is
            // still laid out.
            switchTab()
            onTabChange(next as SettingsTab)
          }}
        >
          {TABS.map(name => (
            <Tab key={name} value={name} id={`${id}${name}`}>
              {text(name)}
            </Tab>
          ))}
        </Tabs>
      </div>
      <div
        className="video-text-settings__panel lds-video-text-grid"
        role="tabpanel"
        aria-labelledby={`${id}${tab}`}
        data-columns={tab === '效果' ? undefined : 2}
        onKeyDown={event => takeHistoryKey(draft, event)}
      >
        {tab === '排版' && <Typography {...props} />}
        {tab === '效果' && <Effects {...props} />}
        {tab === '位置' && <Place {...props} />}
      </div>
      {message && (
        <p className="video-text-message" role="alert">
          {message}
        </p>
      )}
    </div>
  )
}

/** Opens the settings at one property's control. */
function useFieldFocus(
  { workspace, now: { contentsOpen }, selection, tab }: TextEditorProps & { tab: SettingsTab },
  rootRef: { current: HTMLElement | null },
) {
  const { fieldRequest } = selection
  // biome-ignore lint/correctness/useExhaustiveDependencies: a request is served once, on its tab.
  useEffect(() => {
    // A request that can't be served yet stays in the selection, and the effect runs again once
    // the contents close or the field's tab opens. The tab isn't switched here.
    if (!fieldRequest || contentsOpen || tab !== tabOf(fieldRequest)) return
    const controls = rootRef.current!.querySelectorAll<HTMLElement>('input, textarea, button')
    // Disabled controls can't take the focus, so they are passed over.
    const control = [...controls].find(
      element =>
        !element.matches(':disabled') &&
        element.getAttribute('aria-label') === CONTROLS[fieldRequest],
    )
    // Focusing alone would scroll in the browser's own way. The next call moves only as far as
    // needed and respects the scroll padding that keeps controls clear of the pinned header.
    control?.focus({ preventScroll: true })
    control?.scrollIntoView({ block: 'nearest' })
    // Cleared even if no control was found, or the request would steal the focus at a later change
    // of tab.
    workspace.changeSelection({ fieldRequest: undefined })
  }, [fieldRequest, tab, contentsOpen])
}

const ROOM_BELOW_HEADER = 96

/** The tabs stay in view, unless the panel is too low for that. Returns what to call before a switch of tabs. */
function usePinnedHeader(
  {
    panelHost,
    now: { contentsOpen },
    tab,
  }: TextEditorProps & { panelHost: HTMLElement; tab: SettingsTab },
  rootRef: { current: HTMLElement | null },
  headerRef: { current: HTMLElement | null },
) {
  // Carries the decision from the click to the layout effect after the render; a ref, as it needs
  // no render itself.
  const isTopWanted = useRef(false)
  const bodyOf = () =>
    panelHost.closest<HTMLElement>('.lds-video-text-panel__body') ?? panelHost.parentElement!

  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these opens the settings anew.
  useLayoutEffect(() => {
    if (contentsOpen) return
    const body = bodyOf()
    const header = headerRef.current!
    // Each opening starts at the top, before the first check measures anything.
    body.scrollTop = 0
    const check = () => {
      // A header of 44 pixels is pinned only if the body is at least 140 high.
      const isPinned = body.clientHeight >= header.offsetHeight + ROOM_BELOW_HEADER
      // Half a pixel of tolerance absorbs fractional layout positions.
      const isAtTop =
        Math.abs(header.getBoundingClientRect().top - body.getBoundingClientRect().top) <= 0.5
      header.dataset.pinned = String(isPinned)
      header.dataset.line = String(isPinned && body.scrollTop > 0 && isAtTop)
      body.style.scrollPaddingTop = isPinned ? `${header.offsetHeight + 8}px` : ''
    }
    check()
    const observer = new ResizeObserver(check)
    observer.observe(body)
    observer.observe(header)
    body.addEventListener('scroll', check, { passive: true })
    // The body lies outside this component and outlives it, so the listener and the inline style
    // must be taken back.
    return () => {
      observer.disconnect()
      body.removeEventListener('scroll', check)
      body.style.scrollPaddingTop = ''
    }
  }, [panelHost, contentsOpen])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the new tab's first parameters come into view.
  useLayoutEffect(() => {
    // Without the flag, as on the first render, the scroll position is left alone.
    if (!isTopWanted.current) return
    isTopWanted.current = false
    const first = rootRef.current!.querySelector('[role=tabpanel]')!.getBoundingClientRect().top
    // With the panel's top at 40 and the header's bottom at 144, this scrolls by -112, which puts
    // the panel 8 pixels below the header.
    bodyOf().scrollTop += first - headerRef.current!.getBoundingClientRect().bottom - 8
  }, [tab])

  return () => {
    const body = bodyOf()
    const top = headerRef.current!.getBoundingClientRect().top
    isTopWanted.current =
      body.scrollTop > 0 && Math.abs(top - body.getBoundingClientRect().top) <= 1
  }
}
