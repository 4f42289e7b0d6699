/** Changes the words and the look of the selected text: a bar beside it, and all settings in the panel. */
import { type KeyboardEvent, useEffect, useLayoutEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { Popover } from '../components/popover'
import { Button, VideoTextColor, VideoTextRange, VideoTextToolbar } from '../design-system'
import { useUiText } from '../lib/ui-text'
import { FontMenu } from './font-menu'
import { VideoInlineIcon } from './inline-icon'
import type { DesignKey } from './state'
import {
  ALIGNMENTS,
  colorEntry,
  createTextDraft,
  fontNotice,
  isBold,
  joinDragSteps,
  type TextDraft,
  type TextEditorProps,
  takeHistoryKey,
} from './text-controls'
import { type SettingsTab, TextSettings, tabOf } from './text-settings'

/** To be mounted anew for each text. */
export function VideoTextEditor({
  panelHost,
  ...outer
}: Omit<TextEditorProps, 'draft'> & { panelHost: HTMLElement | null }) {
  const { workspace, now, selection } = outer
  // The initializer runs on the first render alone, so one draft, with its memory of effects,
  // serves this mounted editor for as long as it stays. A later workspace prop would not reach it.
  const [draft] = useState(() => createTextDraft(workspace))
  const props = { ...outer, draft }
  const { fieldRequest } = selection
  const [tab, setTab] = useState<SettingsTab>('排版')
  // Has no dependency list on purpose: it runs after each commit, so the memory follows the latest
  // values of an outline, background or shadow that is on. With a list, switching an effect back
  // on could bring values from before the last edits.
  useLayoutEffect(draft.rememberEffects)
  // Runs on mount, not on later renders, which is why another text needs a new mount.
  useEffect(draft.open, [])
  // The arrow hands the result of joinDragSteps back to React as the effect's cleanup. Braces
  // around the call would lose it.
  useEffect(() => joinDragSteps(workspace), [workspace])

  // Acts when fieldRequest changes, not on each render, so a tab that the user picks afterwards
  // stays until another request comes in. The tab is set before the settings are opened, so they
  // show the requested field's group.
  useEffect(() => {
    if (!fieldRequest) return
    setTab(tabOf(fieldRequest))
    workspace.set({ contentsOpen: false })
    workspace.showTextSettings(true)
  }, [workspace, fieldRequest])

  // Read on each render from the typed entries: an error of a composite change comes first, then
  // the first invalid field, else an empty string, which draws no alert.
  const message = draft.message()
  if (!now.textSettings)
    return (
      <>
        <QuickBar {...props} />
        {message && (
          <p className="video-text-message" role="alert">
            {message}
          </p>
        )}
      </>
    )
  // The panel's element may not be there yet. Nothing is drawn until it is, but the effects above
  // have already run, since hooks must come before any early return.
  if (!panelHost) return null
  return createPortal(
    <TextSettings {...props} tab={tab} onTabChange={setTab} panelHost={panelHost} />,
    panelHost,
  )
}

function QuickBar({ workspace, selection, draft, busy }: TextEditorProps) {
  const text = useUiText()
  // A control is off while the workspace is busy, or when the text's write capabilities do not
  // have its key set to true.
  const isOff = (key: DesignKey) => busy || !draft.can(key)
  // Rounds to one decimal for the button's label alone: 48.26 reads 48.3px, while the slider below
  // gets the exact value.
  const size = Math.round(draft.fontSize() * 10) / 10
  const isBoldNow = isBold(draft.shown('fontWeight'))
  // Leaves the tab alone, unlike a field request. The tab is state of VideoTextEditor, which stays
  // mounted, so the panel opens where the user last was.
  const openPanel = () => {
    workspace.set({ contentsOpen: false })
    workspace.showTextSettings(true)
  }
  // The controls write through the draft, so an entry here is checked, recorded and previewed in
  // the same way as one in the panel. Each trigger is disabled by its own key; the button for more
  // settings stays usable even for a text that cannot be written.
  return (
    <VideoTextToolbar
      label={text('选中文字快捷编辑')}
      anchorRef={workspace.elements.selectionBox}
      onClose={() => {
        // Closing takes the preview out of the picture first, and then drops the selection.
        workspace.post({ type: 'clear-design-preview' })
        workspace.clearSelection()
      }}
    >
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
        availability={selection.fontAvailability}
        notice={fontNotice(selection, draft, text)}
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
            data-video-text-size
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
        data-video-text-bold
        onClick={() => draft.change('fontWeight', isBoldNow ? 'normal' : 'bold')}
      >
        B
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
  // An alignment that the list lacks gets the first entry's icon. No button in the menu is marked
  // as pressed then, because those compare with the shown value itself.
  const [, , icon] = ALIGNMENTS.find(([value]) => value === shown) ?? ALIGNMENTS[0]

  // Moves the focus between the buttons and wraps at both ends. With three buttons, left from the
  // first gives (0 + 3 - 1) % 3 = 2, the last, and right from the last gives (2 + 1) % 3 = 0. The
  // alignment itself changes on a click, not on an arrow key.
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
    // Compares with undefined, since 0 is a valid target for Home. Other keys, such as Tab or
    // Enter, go on untouched.
    if (target === undefined) return
    // Keeps the browser from scrolling, and the next line keeps handlers further out from acting
    // on the same key.
    event.preventDefault()
    event.stopPropagation()
    buttons[target]!.focus()
  }

  // The focus starts on the pressed button, so the first arrow key moves on from the present
  // alignment.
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
