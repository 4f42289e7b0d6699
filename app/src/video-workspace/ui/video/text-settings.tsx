/** All settings of the selected text, in the panel beside the picture. */
import {
  AlignCenterHorizontal,
  AlignCenterVertical,
  AlignEndHorizontal,
  AlignEndVertical,
  AlignStartHorizontal,
  AlignStartVertical,
  Bold,
  ChevronDown,
  Italic,
  RotateCcw,
  Underline,
} from 'lucide-react'
import {
  type MouseEvent,
  type ReactNode,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { VIDEO_TEXT_PRESETS } from '../../shared/videoTypography'
import {
  Button,
  Tab,
  Tabs,
  VideoTextArea,
  VideoTextColor,
  VideoTextNumber,
  VideoTextPresetSample,
  VideoTextRange,
  type VideoTextRangeProps,
  VideoTextRow,
  VideoTextSection,
} from '../design-system'
import { Switch } from '../design-system/choice'
import { type UiText, useUiText } from '../lib/ui-text'
import { currentFontLabel, FontMenu, videoFontLabel } from './font-menu'
import { VideoInlineIcon } from './inline-icon'
import { VideoLineHeightRange } from './line-height-range'
import {
  ALIGNMENTS,
  colorEntry,
  isBold,
  takeHistoryKey,
  type VideoTextEditorProps,
  whyNotText,
} from './text-controls'
import {
  alphaOf,
  type DesignKey,
  type EffectGroup,
  effectFields,
  readShadow,
  type Shadow,
  type TextDraft,
  withAlpha,
} from './text-draft'

const TABS = ['排版', '效果', '位置'] as const
export type SettingsTab = (typeof TABS)[number]

const PLACE_KEYS = ['translate', 'rotate', 'width']
const EFFECT_KEYS: string[] = Object.values(effectFields).flat()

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

const NO_PLACE = '此对象的变换暂不支持直接定位，请通过批注修改位置'

interface SettingsProps extends VideoTextEditorProps {
  draft: TextDraft
}

export function fontNotice(
  {
    unavailableFont,
    fontAvailability,
  }: Pick<VideoTextEditorProps, 'unavailableFont' | 'fontAvailability'>,
  draft: TextDraft,
  text: UiText,
): string | undefined {
  const family = String(draft.shown('fontFamily'))
  const isOriginal = draft.store.now.draft.fontFamily === undefined
  const isMissing = fontAvailability[family] === false || (unavailableFont && isOriginal)
  if (!isMissing) return
  const name = isOriginal && unavailableFont ? unavailableFont.replaceAll('"', '') : undefined
  return text('字体不可用：{0}，请选择可用字体。', [name ?? currentFontLabel(family)])
}

export function TextSettings(
  props: SettingsProps & {
    tab: SettingsTab
    onTabChange: (tab: SettingsTab) => void
    isShown: boolean
    panelHost: HTMLElement
  },
) {
  const { draft, tab, onTabChange, busy, capabilityReason, fieldReasons } = props
  const text = useUiText()
  const id = useId()
  const rootRef = useRef<HTMLDivElement>(null)
  const headerRef = useRef<HTMLDivElement>(null)
  const switchTab = usePinnedHeader(props, rootRef, headerRef)
  useFieldFocus(props, rootRef)
  const notice = props.unavailableFont && fontNotice(props, draft, text)
  const reason = draft.can('text') ? undefined : whyNotText(fieldReasons, capabilityReason)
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
        onCompositionStart={() => draft.compose(true)}
        onCompositionEnd={() => draft.compose(false)}
        onChange={event => draft.change('text', event.target.value)}
        onKeyDown={event => {
          if (takeHistoryKey(draft, event) || event.key !== 'Enter') return
          if (!event.ctrlKey && !event.metaKey) return
          if (draft.isComposing() || event.nativeEvent.isComposing) return
          event.preventDefault()
          if (draft.isValid() && draft.hasChanges()) props.onSave(...draft.toSave())
        }}
      />
      {reason && <p role="status">{reason}</p>}
      <div className="video-text-settings__tabs" ref={headerRef}>
        <Tabs
          appearance="video-secondary"
          aria-label={text('文字样式设置')}
          value={tab}
          onValueChange={next => {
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
        className={`video-text-settings__panel${tab === '排版' ? '' : ' lds-video-text-grid'}`}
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
  props: SettingsProps & { tab: SettingsTab; isShown: boolean },
  rootRef: { current: HTMLElement | null },
) {
  const { fieldRequest, tab, isShown, onFieldOpened } = props
  // biome-ignore lint/correctness/useExhaustiveDependencies: a request is served once, on its tab.
  useEffect(() => {
    if (!fieldRequest || !isShown || tab !== tabOf(fieldRequest)) return
    const controls = rootRef.current!.querySelectorAll<HTMLElement>('input, textarea, button')
    const control = [...controls].find(
      element =>
        !element.matches(':disabled') &&
        element.getAttribute('aria-label') === CONTROLS[fieldRequest],
    )
    control?.focus({ preventScroll: true })
    control?.scrollIntoView({ block: 'nearest' })
    onFieldOpened()
  }, [fieldRequest, tab, isShown])
}

const ROOM_BELOW_HEADER = 96

/** The tabs stay in view, unless the panel is too low for that. Returns what to call before a switch of tabs. */
function usePinnedHeader(
  {
    panelHost,
    isShown,
    draftKey,
    tab,
  }: SettingsProps & {
    panelHost: HTMLElement
    isShown: boolean
    tab: SettingsTab
  },
  rootRef: { current: HTMLElement | null },
  headerRef: { current: HTMLElement | null },
) {
  const isTopWanted = useRef(false)
  const bodyOf = () =>
    panelHost.closest<HTMLElement>('.lds-video-text-panel__body') ?? panelHost.parentElement!

  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these opens the settings anew.
  useLayoutEffect(() => {
    if (!isShown) return
    const body = bodyOf()
    const header = headerRef.current!
    body.scrollTop = 0
    const check = () => {
      const isPinned = body.clientHeight >= header.offsetHeight + ROOM_BELOW_HEADER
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
    return () => {
      observer.disconnect()
      body.removeEventListener('scroll', check)
      body.style.scrollPaddingTop = ''
    }
  }, [panelHost, isShown, draftKey])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the new tab's first parameters come into view.
  useLayoutEffect(() => {
    if (!isTopWanted.current) return
    isTopWanted.current = false
    const first = rootRef.current!.querySelector('[role=tabpanel]')!.getBoundingClientRect().top
    bodyOf().scrollTop += first - headerRef.current!.getBoundingClientRect().bottom - 8
  }, [tab])

  return () => {
    const body = bodyOf()
    const top = headerRef.current!.getBoundingClientRect().top
    isTopWanted.current =
      body.scrollTop > 0 && Math.abs(top - body.getBoundingClientRect().top) <= 1
  }
}

/** Always in its place, so that rows don't move when it comes to life. */
function Reset({ draft, busy, name, keys }: SettingsProps & { name: string; keys: DesignKey[] }) {
  const text = useUiText()
  const label = text('重置{0}', [name])
  function reset(event: MouseEvent) {
    const setting = event.currentTarget.closest(
      '[data-video-setting], .lds-video-text-row, section',
    )
    draft.reset(keys)
    requestAnimationFrame(() => {
      const controls = setting?.querySelectorAll<HTMLElement>('input, button')
      const next = [...(controls ?? [])].find(
        control =>
          !control.matches(':disabled') && !control.getAttribute('aria-label')?.startsWith('重置'),
      )
      next?.focus({ preventScroll: true })
    })
  }
  return (
    <Button
      variant="video-reset"
      aria-label={label}
      title={label}
      disabled={busy || !draft.canReset(keys)}
      onClick={reset}
    >
      <RotateCcw aria-hidden />
    </Button>
  )
}

function Typography(props: SettingsProps) {
  const { draft, busy } = props
  const text = useUiText()
  const family = String(draft.shown('fontFamily'))
  const isOff = (key: DesignKey) => busy || !draft.can(key)
  const size = draft.fontSize() || 48
  const label = currentFontLabel(family)
  const opacity = draft.shown('opacity')
  return (
    <>
      {/* biome-ignore lint/a11y/useSemanticElements: a field set would bring its own look. */}
      <div className="video-text-group" role="group" aria-label={text('字体与颜色')}>
        <div className="video-text-fonts">
          <div data-video-setting>
            <FontMenu
              family={family}
              availability={props.fontAvailability}
              notice={fontNotice(props, draft, text)}
              onChange={next => draft.change('fontFamily', next)}
              trigger={
                <Button
                  variant="video-field"
                  aria-label={text('字体')}
                  disabled={isOff('fontFamily')}
                  data-video-panel-trigger="text-menu"
                >
                  {label === 'Noto Sans SC' ? 'Noto黑体' : videoFontLabel(label)}
                  <ChevronDown aria-hidden />
                </Button>
              }
            />
            <Reset {...props} name="字体" keys={['fontFamily']} />
          </div>
          <div data-video-setting>
            <VideoTextNumber
              ariaLabel={text('字号')}
              value={draft.shown('fontSize')!}
              min={6}
              max={500}
              step={0.5}
              suffix="px"
              disabled={isOff('fontSize')}
              onChange={value => draft.change('fontSize', value)}
            />
            <Reset {...props} name="字号" keys={['fontSize']} />
          </div>
        </div>
        <ColorRow {...props} label="文字颜色" field="color">
          <Reset {...props} name="文字颜色" keys={['color']} />
        </ColorRow>
        <Range
          {...props}
          field="opacity"
          label="不透明度"
          value={opacity === '' ? '' : Math.round(Number(opacity) * 1e6) / 1e4}
          min={0}
          max={100}
          step={1}
          suffix="%"
          onChange={value => draft.change('opacity', value.trim() ? Number(value) * 0.01 : '')}
        />
        <VideoTextRow label={text('字形')}>
          <Glyphs {...props} />
        </VideoTextRow>
      </div>
      {/* biome-ignore lint/a11y/useSemanticElements: a field set would bring its own look. */}
      <div className="video-text-group" role="group" aria-label={text('间距与对齐')}>
        <Range
          {...props}
          field="letterSpacing"
          label="字间距"
          value={draft.shown('letterSpacing')!}
          min={-0.5 * size}
          max={2 * size}
          step={0.1}
          suffix="px"
          resetControl={<Reset {...props} name="字间距" keys={['letterSpacing']} />}
          onChange={value => draft.change('letterSpacing', value)}
        />
        <VideoLineHeightRange
          isAuto={draft.isAutoLineHeight()}
          pixels={draft.lineHeightPixels()}
          autoPixels={props.autoLineHeightPixels}
          fontSize={size}
          disabled={isOff('lineHeight')}
          resetControl={<Reset {...props} name="行高" keys={['lineHeight']} />}
          onChange={draft.changeLineHeight}
          onCancel={draft.cancelLineHeight}
          onAuto={() =>
            (props.initial.lineHeight ?? 'normal') === 'normal'
              ? draft.reset(['lineHeight'])
              : draft.composite({ lineHeight: 'normal' }, true)
          }
        />
        <VideoTextRow label={text('段落对齐')}>
          {ALIGNMENTS.map(([value, name, icon]) => {
            const isSet = draft.shown('textAlign') === value
            return (
              <Button
                key={value}
                variant="video-style"
                aria-label={text('段落{0}', [name])}
                title={text('段落{0}', [name])}
                aria-pressed={isSet}
                selected={isSet}
                disabled={isOff('textAlign')}
                onClick={() => draft.change('textAlign', value)}
              >
                <VideoInlineIcon kind={icon} />
              </Button>
            )
          })}
        </VideoTextRow>
      </div>
    </>
  )
}

function Glyphs({ draft, busy }: SettingsProps) {
  const text = useUiText()
  const toggles = [
    ['fontWeight', '加粗', Bold, isBold(draft.shown('fontWeight')), 'bold', 'normal'],
    ['fontStyle', '斜体', Italic, draft.shown('fontStyle') === 'italic', 'italic', 'normal'],
    [
      'textDecorationLine',
      '下划线',
      Underline,
      draft.shown('textDecorationLine') === 'underline',
      'underline',
      'none',
    ],
  ] as const
  return toggles.map(([key, label, Icon, isOn, on, off]) => (
    <Button
      key={key}
      variant="video-style"
      aria-label={text(label)}
      title={text(label)}
      aria-pressed={isOn}
      selected={isOn}
      disabled={busy || !draft.can(key)}
      onClick={() => draft.change(key, isOn ? off : on)}
    >
      <Icon aria-hidden />
    </Button>
  ))
}

function ColorRow(
  props: SettingsProps & {
    label: string
    field: DesignKey
    value?: string
    onChange?: (color: string) => void
    children?: ReactNode
  },
) {
  const { draft, busy, label, field } = props
  const text = useUiText()
  return (
    <VideoTextRow label={text(label)} resetControl={props.children}>
      <VideoTextColor
        label={text(label)}
        value={props.value ?? String(draft.shown(field))}
        disabled={busy || !draft.can(field)}
        {...colorEntry(draft, field, text(label))}
        onChange={props.onChange ?? (color => draft.change(field, color))}
      />
    </VideoTextRow>
  )
}

/** A range that its property's rights govern. */
function Range({
  draft,
  busy,
  field,
  ...range
}: SettingsProps & VideoTextRangeProps & { field: DesignKey }) {
  const text = useUiText()
  const {
    label,
    ariaLabel,
    value,
    min,
    max,
    step,
    suffix,
    title,
    emptyLabel,
    onChange,
    resetControl,
  } = range
  return (
    <VideoTextRange
      {...{ value, min, max, step, suffix, title, emptyLabel, onChange, resetControl }}
      label={text(label)}
      ariaLabel={text(ariaLabel ?? label)}
      disabled={busy || range.disabled || !draft.can(field)}
    />
  )
}

function Effects(props: SettingsProps) {
  const { draft } = props
  const shadow = readShadow(draft.shown('textShadow'))
  const background = String(draft.shown('backgroundColor'))
  const changeAlpha = (value: number) =>
    draft.change('backgroundColor', withAlpha(background, value / 100))
  return (
    <>
      <Presets {...props} />
      <Effect {...props} name="描边">
        <ColorRow
          {...props}
          label="描边颜色"
          field="WebkitTextStrokeColor"
          onChange={draft.changeStrokeColor}
        />
        <Range
          {...props}
          field="WebkitTextStrokeWidth"
          label="粗细"
          ariaLabel="描边粗细"
          value={draft.shown('WebkitTextStrokeWidth')!}
          min={0}
          max={100}
          step={0.5}
          suffix="px"
          onChange={value => draft.change('WebkitTextStrokeWidth', value)}
        />
      </Effect>
      <Effect {...props} name="背景">
        <ColorRow
          {...props}
          label="背景颜色"
          field="backgroundColor"
          value={background.slice(0, 7)}
          onChange={color =>
            draft.change('backgroundColor', withAlpha(color, alphaOf(background) || 1))
          }
        />
        <CheckedRange
          {...props}
          field="backgroundColor"
          label="不透明度"
          value={Math.round(alphaOf(background) * 100)}
          min={0}
          max={100}
          step={1}
          suffix="%"
          onNumber={changeAlpha}
        />
        <CheckedRange
          {...props}
          field="borderRadius"
          label="圆角半径"
          value={draft.shown('borderRadius')!}
          min={0}
          max={800}
          step={0.5}
          suffix="px"
          onNumber={value => draft.change('borderRadius', value)}
        />
      </Effect>
      <Effect {...props} name="投影">
        <ColorRow
          {...props}
          label="投影颜色"
          field="textShadow"
          value={shadow.color.slice(0, 7)}
          onChange={color =>
            draft.changeShadow({ color: withAlpha(color, alphaOf(shadow.color) || 1) })
          }
        />
        <CheckedRange
          {...props}
          field="textShadow"
          label="不透明度"
          value={Math.round(alphaOf(shadow.color) * 100)}
          min={0}
          max={100}
          step={1}
          suffix="%"
          onNumber={value => draft.changeShadow({ color: withAlpha(shadow.color, value / 100) })}
        />
        {SHADOW_PARTS.map(([part, label, min, step]) => (
          <CheckedRange
            key={part}
            {...props}
            field="textShadow"
            label={label}
            value={shadow[part]}
            min={min}
            max={100}
            step={step}
            suffix="px"
            onNumber={value => draft.changeShadow({ [part]: value })}
          />
        ))}
      </Effect>
    </>
  )
}

const SHADOW_PARTS = [
  ['blur', '模糊', 0, 0.5],
  ['x', '水平偏移', -100, 0.1],
  ['y', '垂直偏移', -100, 0.1],
] as const satisfies [keyof Shadow, string, number, number][]

/** Keeps what was typed for as long as it is no valid value. */
function TypedRange({
  entry,
  ...props
}: SettingsProps & VideoTextRangeProps & { field: DesignKey; entry: string }) {
  const [typed, setTyped] = useState<string>()
  const isInvalid = entry in props.draft.store.now.invalid
  return (
    <Range
      {...props}
      value={(isInvalid ? typed : undefined) ?? props.value}
      onChange={entered => {
        setTyped(entered)
        props.onChange(entered)
      }}
    />
  )
}

/** A number that is only a part of its property's value is checked before it becomes one. */
function CheckedRange({
  onNumber,
  ...props
}: SettingsProps &
  Omit<VideoTextRangeProps, 'onChange'> & { field: DesignKey; onNumber: (value: number) => void }) {
  const { draft, field, label, min = 0, max = 100, suffix = '' } = props
  const text = useUiText()
  const unit = min < 0 ? '' : suffix
  return (
    <TypedRange
      {...props}
      entry={field}
      onChange={entered => {
        const value = Number(entered)
        if (entered.trim() && value >= min && value <= max) return onNumber(value)
        draft.keepInvalid(
          field,
          text(unit ? '{0}须为 {1} 至 {2}{3} 的数值' : '{0}须为 {1} 至 {2} 的数值', [
            label,
            min,
            max,
            unit,
          ]),
        )
      }}
    />
  )
}

function Effect(props: SettingsProps & { name: EffectGroup; children: ReactNode }) {
  const { draft, busy, name, children } = props
  const text = useUiText()
  const isOn = draft.isOn(name)
  const keys = effectFields[name] as readonly DesignKey[]
  return (
    <VideoTextSection
      label={text(name)}
      resetControl={
        <>
          <Reset {...props} name={name} keys={[...keys]} />
          <Switch
            className="lds-video-effect-switch"
            label={text('启用{0}', [name])}
            checked={isOn}
            disabled={busy || !draft.can(keys[0]!)}
            onCheckedChange={isWanted => draft.toggleEffect(name, isWanted)}
          />
        </>
      }
    >
      {isOn && children}
    </VideoTextSection>
  )
}

function Presets({ draft, busy, capabilityReason }: SettingsProps) {
  const text = useUiText()
  const presets = VIDEO_TEXT_PRESETS.map(preset => ({ preset, ...draft.presetOf(preset) }))
  const blocked = [...new Set(presets.flatMap(preset => preset.blocked))]
  const isNoneLeft = presets.every(preset => preset.blocked.length)
  return (
    <VideoTextSection label={text('预设样式')} wide>
      <div className="video-presets">
        {presets.map(({ preset, blocked, isSelected }, index) => {
          const isFirst = index === 0
          const name = text(isFirst ? '纯黑无特效' : preset.label)
          const hint = isFirst
            ? text('设为纯黑文字和100%不透明度，清除描边、背景和投影，保留字体、字号和排版')
            : name
          return (
            <Button
              key={preset.label}
              variant="video-preset"
              aria-label={name}
              title={
                blocked.length ? text('{0}：{1}不可直接修改', [name, blocked.join('、')]) : hint
              }
              aria-pressed={isSelected}
              selected={isSelected}
              disabled={busy || blocked.length > 0}
              onClick={() => draft.applyPreset(preset)}
            >
              <VideoTextPresetSample
                color={preset.color}
                strokeColor={preset.strokeColor}
                backgroundColor={preset.backgroundColor}
                none={isFirst}
              />
            </Button>
          )
        })}
      </div>
      {blocked.length > 0 && (
        <p role="status">
          {isNoneLeft && capabilityReason
            ? capabilityReason
            : blocked.map(label => text('{0}不可直接修改', [label])).join('；')}
        </p>
      )}
    </VideoTextSection>
  )
}

const CANVAS_EDGES = [
  ['左对齐', 'x', 0, AlignStartVertical],
  ['水平居中', 'x', 0.5, AlignCenterVertical],
  ['右对齐', 'x', 1, AlignEndVertical],
  ['顶部对齐', 'y', 0, AlignStartHorizontal],
  ['垂直居中', 'y', 0.5, AlignCenterHorizontal],
  ['底部对齐', 'y', 1, AlignEndHorizontal],
] as const

function Place(props: SettingsProps) {
  const { draft, busy, geometry, fieldReasons, capabilityReason } = props
  const text = useUiText()
  const position = geometry && draft.position(geometry)
  const isOff = busy || !geometry || !draft.can('translate')
  const rotation = Number.parseFloat(String(draft.shown('rotate')))
  return (
    <>
      {!geometry && <p role="status">{fieldReasons?.move ?? capabilityReason ?? NO_PLACE}</p>}
      <VideoTextSection
        label={text('位置与变化')}
        resetControl={<Reset {...props} name="位置" keys={['translate']} />}
      >
        {(['x', 'y'] as const).map(axis => (
          <TypedRange
            key={axis}
            {...props}
            field="translate"
            entry={`translate:${axis}`}
            label={`位移 ${axis.toUpperCase()}`}
            value={position ? Math.round(position[axis] * 10) / 10 : ''}
            min={-100}
            max={100}
            step={0.1}
            suffix="%"
            title={text('相对画布的位置；0 表示居中')}
            emptyLabel={position ? undefined : text('无法读取')}
            disabled={isOff}
            onChange={value => draft.changePosition(axis, value)}
          />
        ))}
        <Range
          {...props}
          field="rotate"
          label="旋转"
          ariaLabel="旋转角度"
          value={
            Number.isFinite(rotation) ? rotation : draft.store.now.raw.rotate === 'deg' ? '' : 0
          }
          min={0}
          max={360}
          step={1}
          suffix="°"
          resetControl={<Reset {...props} name="旋转" keys={['rotate']} />}
          onChange={value => draft.change('rotate', `${value}deg`)}
        />
      </VideoTextSection>
      <VideoTextSection label={text('画布对齐')}>
        <div className="video-canvas-edges">
          {CANVAS_EDGES.map(([label, axis, edge, Icon]) => (
            <Button
              key={label}
              variant="video-align"
              aria-label={text('画布{0}', [label])}
              disabled={isOff}
              onClick={() => draft.alignToCanvas(axis, edge)}
            >
              <Icon aria-hidden />
              {text(label)}
            </Button>
          ))}
        </div>
      </VideoTextSection>
    </>
  )
}
