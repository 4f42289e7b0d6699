/** Changes the words and the look of the selected text: a bar beside it, and all settings in the panel. */
import {
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { Popover } from '../components/popover'
import { Button, VideoTextColor, VideoTextRange, VideoTextToolbar } from '../design-system'
import { useUiText } from '../lib/ui-text'
import { FontMenu } from './font-menu'
import { VideoInlineIcon } from './inline-icon'
import { useStore } from './store'
import {
  ALIGNMENTS,
  colorEntry,
  isBold,
  joinDragSteps,
  takeHistoryKey,
  type VideoTextEditorHandle,
  type VideoTextEditorProps,
} from './text-controls'
import { createTextDraft, type DesignKey, type TextDraft } from './text-draft'
import { fontNotice, type SettingsTab, TextSettings, tabOf } from './text-settings'

export function VideoTextEditor(props: VideoTextEditorProps) {
  const { expanded, panelMode, panelHost, fieldRequest, onDraftChange } = props
  const [draft] = useState(() => createTextDraft(props))
  const now = useStore(draft.store)
  const [tab, setTab] = useState<SettingsTab>('排版')
  const newest = useRef(props)
  newest.current = props
  useLayoutEffect(() => draft.take(props))
  useLayoutEffect(() => draft.rememberEffects())

  useEffect(() => {
    draft.open()
    newest.current.editorRef(createHandle(draft, newest))
    return () => {
      newest.current.editorRef(null)
      newest.current.onHistoryChange({ canUndo: false, canRedo: false })
    }
  }, [draft])

  useEffect(() => joinDragSteps(draft), [draft])

  const isValid = draft.isValid()
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a change of the draft is reported.
  useEffect(() => onDraftChange(now.draft, isValid), [now.draft, isValid])

  // biome-ignore lint/correctness/useExhaustiveDependencies: each request opens the panel once.
  useEffect(() => {
    if (!fieldRequest) return
    setTab(tabOf(fieldRequest))
    props.onPanelModeChange('edit')
    props.onExpandedChange(true)
  }, [fieldRequest])

  const message = draft.message()
  if (!expanded)
    return (
      <>
        <QuickBar {...props} draft={draft} />
        {message && (
          <p className="video-text-message" role="alert">
            {message}
          </p>
        )}
      </>
    )
  if (!panelHost) return null
  return createPortal(
    <TextSettings
      {...props}
      draft={draft}
      tab={tab}
      onTabChange={setTab}
      isShown={panelMode === 'edit'}
      panelHost={panelHost}
    />,
    panelHost,
  )
}

function createHandle(
  draft: TextDraft,
  newest: RefObject<VideoTextEditorProps>,
): VideoTextEditorHandle {
  return {
    undo: () => draft.undo(),
    redo: () => draft.redo(),
    changeText: text => draft.change('text', text),
    changeField: (field, value) => draft.change(field, value),
    changeTranslation(value) {
      if (draft.can('translate')) draft.change('translate', value)
    },
    setInlineText(text, history) {
      if (history) draft[history](false)
      else draft.change('text', text, false)
    },
    preview: draft.preview,
    expand: () => newest.current!.onExpandedChange(true),
  }
}

function QuickBar(props: VideoTextEditorProps & { draft: TextDraft }) {
  const { draft, busy, anchorRef, onClose } = props
  const text = useUiText()
  const isOff = (key: DesignKey) => busy || !draft.can(key)
  const size = Math.round(draft.fontSize() * 10) / 10
  const isBoldNow = isBold(draft.shown('fontWeight'))
  const openPanel = () => {
    props.onPanelModeChange('edit')
    props.onExpandedChange(true)
  }
  return (
    <VideoTextToolbar label={text('选中文字快捷编辑')} anchorRef={anchorRef} onClose={onClose}>
      <VideoTextColor
        compact
        label={text('文字颜色')}
        value={String(draft.shown('color'))}
        disabled={isOff('color')}
        {...colorEntry(draft, 'color', text('文字颜色'))}
        onChange={color => draft.change('color', color)}
      />
      <FontMenu
        family={String(draft.shown('fontFamily'))}
        availability={props.fontAvailability}
        notice={fontNotice(props, draft, text)}
        onChange={family => draft.change('fontFamily', family)}
        trigger={
          <Button
            variant="video-quiet"
            aria-label={text('字体')}
            title={text('字体')}
            disabled={isOff('fontFamily')}
            data-video-panel-trigger="text-menu"
          >
            <VideoInlineIcon kind="font" />
          </Button>
        }
      />
      <Popover
        label={text('调整字号')}
        placement="top"
        align="center"
        flipOnOverflow
        constrainToAnchorSpace
        resolveCssMinimum
        initialFocusSelector="input[type=number]"
        trigger={
          <Button
            variant="video-quiet"
            aria-label={text('字号')}
            title={text('字号')}
            disabled={isOff('fontSize')}
            data-video-panel-trigger="text-menu"
          >
            {size}px
          </Button>
        }
      >
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys belong to the fields inside. */}
        <div className="video-font-size" onKeyDown={event => takeHistoryKey(draft, event)}>
          <VideoTextRange
            label={text('字号')}
            value={draft.shown('fontSize')!}
            min={6}
            max={500}
            step={0.5}
            suffix="px"
            disabled={isOff('fontSize')}
            onChange={value => draft.change('fontSize', value)}
          />
        </div>
      </Popover>
      <Button
        variant="video-quiet"
        aria-label={text('加粗')}
        title={text('加粗')}
        aria-pressed={isBoldNow}
        selected={isBoldNow}
        disabled={isOff('fontWeight')}
        onClick={() => draft.change('fontWeight', isBoldNow ? 'normal' : 'bold')}
      >
        <b>B</b>
      </Button>
      <QuickAlignment draft={draft} disabled={isOff('textAlign')} />
      <span className="video-text-bar__divider" aria-hidden />
      <Button
        variant="video-quiet"
        aria-label={text('更多文字设置')}
        title={text('更多文字设置')}
        data-video-panel-trigger="text-menu"
        onClick={openPanel}
      >
        <VideoInlineIcon kind="more" />
      </Button>
    </VideoTextToolbar>
  )
}

function QuickAlignment({ draft, disabled }: { draft: TextDraft; disabled: boolean }) {
  const text = useUiText()
  const shown = draft.shown('textAlign')
  const [, , icon] = ALIGNMENTS.find(([value]) => value === shown) ?? ALIGNMENTS[0]

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const buttons = [...event.currentTarget.querySelectorAll('button')]
    const at = buttons.indexOf(document.activeElement as HTMLButtonElement)
    const { length } = buttons
    const target = {
      ArrowLeft: (at + length - 1) % length,
      ArrowRight: (at + 1) % length,
      Home: 0,
      End: length - 1,
    }[event.key]
    if (target === undefined) return
    event.preventDefault()
    event.stopPropagation()
    buttons[target]!.focus()
  }

  return (
    <Popover
      label={text('段落对齐')}
      placement="top"
      align="center"
      flipOnOverflow
      constrainToAnchorSpace
      resolveCssMinimum
      initialFocusSelector="[aria-pressed=true]"
      trigger={
        <Button
          variant="video-quiet"
          aria-label={text('段落对齐')}
          title={text('段落对齐')}
          disabled={disabled}
          data-video-panel-trigger="text-menu"
        >
          <VideoInlineIcon kind={icon} />
        </Button>
      }
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys move between the buttons inside. */}
      <div className="video-alignments" onKeyDown={onKeyDown}>
        {ALIGNMENTS.map(([value, label, kind]) => (
          <Button
            key={value}
            variant="video-style"
            aria-label={text('段落{0}', [label])}
            title={text('段落{0}', [label])}
            aria-pressed={value === (shown ?? 'left')}
            selected={value === (shown ?? 'left')}
            data-video-panel-trigger="text-menu"
            onClick={() => draft.change('textAlign', value)}
          >
            <VideoInlineIcon kind={kind} />
          </Button>
        ))}
      </div>
    </Popover>
  )
}
