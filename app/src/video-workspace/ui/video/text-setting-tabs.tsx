/** The three tabs of a text's settings. */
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
  Underline,
} from 'lucide-react'
import type { ReactNode } from 'react'
import { VIDEO_TEXT_PRESETS, videoFontLabel } from '../../shared/videoTypography'
import {
  Button,
  VideoTextNumber,
  VideoTextPresetSample,
  VideoTextRow,
  VideoTextSection,
} from '../design-system'
import { Switch } from '../design-system/choice'
import { useUiText } from '../lib/ui-text'
import { currentFontLabel, FontMenu } from './font-menu'
import { VideoInlineIcon } from './inline-icon'
import { VideoLineHeightRange } from './line-height-range'
import type { DesignKey } from './state'
import { ALIGNMENTS, fontNotice, isBold, type TextEditorProps } from './text-controls'
import {
  alphaOf,
  type EffectGroup,
  effectFields,
  readShadow,
  type Shadow,
  withAlpha,
} from './text-effects'
import { CheckedRange, ColorRow, Range, Reset, TypedRange } from './text-setting-rows'

/**
 * Shown last of all, when the selection gives no reason of its own why the text can't be placed.
 */
const NO_PLACE = '此对象的变换暂不支持直接定位，请通过批注修改位置'

/**
 * Font, colour and spacing of the text. The controls keep no values here: they show what the draft
 * returns and hand each entry back to it, so a change made elsewhere, as by undo, appears at the
 * next rendering.
 */
export function Typography(props: TextEditorProps) {
  const { draft, selection, busy } = props
  const text = useUiText()
  const family = String(draft.shown('fontFamily'))
  // For controls that take `disabled` directly. `Range`, `ColorRow` and `Reset` make the same kind
  // of check themselves.
  const isOff = (key: DesignKey) => busy || !draft.can(key)
  // The limits of the letter spacing depend on the size: at 48 px they are -24 and 96 px. The
  // fallback keeps the range from shrinking to nothing when the size is 0 or not a number, as
  // while its field is empty.
  const size = draft.fontSize() || 48
  const label = currentFontLabel(family)
  // Held as a fraction but shown in percent, rounded to four decimals so that 0.07 gives 7 and not
  // 7.000000000000001. An empty string means a cleared field and is passed through both ways,
  // because converting it would show 0 while the user is still typing.
  const opacity = draft.shown('opacity')
  // Automatic line height has two ways back. If the film's own value is already `normal`, or not
  // given, the change is simply reset, so that no needless change remains. Otherwise `normal` has
  // to be written over the film's value.
  return (
    <>
      {/* biome-ignore lint/a11y/useSemanticElements: a field set would bring its own look. */}
      <div className="video-text-group" role="group" aria-label={text('字体与颜色')}>
        <div className="video-text-fonts">
          <div data-video-setting>
            <FontMenu
              family={family}
              availability={selection.fontAvailability}
              notice={fontNotice(selection, draft, text)}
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
          autoPixels={selection.autoLineHeightPixels}
          fontSize={size}
          disabled={isOff('lineHeight')}
          resetControl={<Reset {...props} name="行高" keys={['lineHeight']} />}
          onChange={draft.changeLineHeight}
          onCancel={draft.cancelLineHeight}
          onAuto={() =>
            (selection.initial.lineHeight ?? 'normal') === 'normal'
              ? draft.reset(['lineHeight'])
              : draft.composite({ lineHeight: 'normal' }, true)
          }
        />
        <VideoTextRow label={text('段落对齐')}>
          {ALIGNMENTS.map(([value, name, icon]) => {
            // Only an exact match counts, so a value that isn't among `ALIGNMENTS` leaves all the
            // buttons unpressed.
            const isSet = draft.shown('textAlign') === value
            // Unlike the glyph buttons, these don't toggle: pressing the selected one sets the
            // same value again, so an alignment can be replaced here but not removed.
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

/**
 * Three independent toggles, so a text can be bold, italic and underlined at once. They have no
 * reset button: switching one off writes a fixed value, not the film's original one.
 */
function Glyphs({ draft, busy }: TextEditorProps) {
  const text = useUiText()
  // Each entry has the property, its label and icon, whether it is on, and the values written for
  // on and off. The weight is judged by `isBold`, whereas the other two need exactly `italic` or
  // `underline`. An `oblique` text therefore counts as off, and a click makes it italic. `as
  // const` keeps the property names as literal types, which `draft.change` can check.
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

/**
 * Presets, then stroke, background and shadow. Colour and opacity of the last two share one
 * property, so their controls must split that value to show it and join it again to change it.
 * Whoever adds a control here has to keep the parts that it doesn't edit.
 */
export function Effects(props: TextEditorProps) {
  const { draft } = props
  // One property holds colour, blur and both offsets. Each shadow control passes only its own part
  // to `changeShadow`, so that it needn't know the others.
  const shadow = readShadow(draft.shown('textShadow'))
  // Contains the opacity too. The colour field gets the first seven characters, `#` and six
  // digits, and the opacity field reads the rest through `alphaOf`.
  const background = String(draft.shown('backgroundColor'))
  // Takes percent and keeps the colour: 40 writes the present colour with an alpha of 0.4.
  const changeAlpha = (value: number) =>
    draft.change('backgroundColor', withAlpha(background, value / 100))
  // A newly picked colour keeps the present opacity, except that 0 becomes 1. Otherwise a colour
  // chosen for a fully transparent background or shadow would stay invisible, and the choice would
  // seem to have no effect. An alpha of 0.4 stays 0.4.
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

/**
 * Part, label, lower limit and step, while the upper limit is 100 for all. A blur can't be
 * negative in CSS, but an offset can, to the left or upwards. The negative limit also makes
 * `CheckedRange` leave the unit out of its message. The parts are used as keys for `changeShadow`,
 * and `satisfies` checks them against `Shadow`.
 */
const SHADOW_PARTS = [
  ['blur', '模糊', 0, 0.5],
  ['x', '水平偏移', -100, 0.1],
  ['y', '垂直偏移', -100, 0.1],
] as const satisfies [keyof Shadow, string, number, number][]

/**
 * The frame of one effect, with its reset button and its switch. Both stay in the heading while
 * the effect is off, so that it can be switched on or reset from there.
 */
function Effect(props: TextEditorProps & { name: EffectGroup; children: ReactNode }) {
  const { draft, busy, name, children } = props
  const text = useUiText()
  // Read from the draft at each rendering and not kept here, so the switch also follows a preset,
  // an undo or a reset.
  const isOn = draft.isOn(name)
  // The order matters: the first property alone decides whether the switch can be used, while the
  // reset button covers them all.
  const keys = effectFields[name] as readonly DesignKey[]
  // The controls are removed while the effect is off, not just hidden. An invalid entry that a
  // `TypedRange` has kept in its own state is gone when the effect is switched on again.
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

function Presets({ draft, selection, busy }: TextEditorProps) {
  // Explains why the text as a whole can't be written. It replaces the list of blocked properties
  // only if no preset is left to use.
  const capabilityReason = selection.writeCapabilities.reason
  const text = useUiText()
  // Asks the draft about each preset once per rendering: which of its properties can't be changed,
  // and whether the text already looks like it. A single blocked property disables the preset,
  // since it couldn't be applied in full.
  const presets = VIDEO_TEXT_PRESETS.map(preset => ({ preset, ...draft.presetOf(preset) }))
  // Presets often share properties, so each blocked label is kept once: two presets that both lack
  // the stroke give one message, not two.
  const blocked = [...new Set(presets.flatMap(preset => preset.blocked))]
  // While even one preset can be used, the general reason would be misleading, and the blocked
  // properties are named one by one instead.
  const isNoneLeft = presets.every(preset => preset.blocked.length)
  // Within the loop, `blocked` is the list of that one preset and hides the outer one. The message
  // below the buttons uses the outer list, joined from all presets.
  return (
    <VideoTextSection label={text('预设样式')} wide>
      <div className="video-presets">
        {presets.map(({ preset, blocked, isSelected }, index) => {
          // The plain preset is known only by its place. `VIDEO_TEXT_PRESETS` must keep it first,
          // or another preset would get its name, its hint and the sample without effects.
          const isFirst = index === 0
          const name = text(isFirst ? '纯黑无特效' : preset.label)
          // The plain preset also clears effects, which its sample can't show, so the hint spells
          // out what is removed and what is kept. For the others the name is enough. A blocked
          // preset shows its blocked properties instead of either.
          const hint = isFirst
            ? text('设为纯黑文字和100%不透明度，清除描边、背景和投影，保留字体、字号和排版')
            : name
          // The label serves as the key, so no two presets may have the same one.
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

/**
 * Label, axis, edge and icon. `edge` is the same fraction of the canvas and of the text's box, and
 * these two points are brought together. A box 0.3 wide begins at 0 for the left edge, at 0.35 for
 * the middle and at 0.7 for the right. The `x` entries take the icons named Vertical, because
 * those show a vertical line to which things are aligned.
 */
const CANVAS_EDGES = [
  ['左对齐', 'x', 0, AlignStartVertical],
  ['水平居中', 'x', 0.5, AlignCenterVertical],
  ['右对齐', 'x', 1, AlignEndVertical],
  ['顶部对齐', 'y', 0, AlignStartHorizontal],
  ['垂直居中', 'y', 0.5, AlignCenterHorizontal],
  ['底部对齐', 'y', 1, AlignEndHorizontal],
] as const

/**
 * Position, rotation and alignment to the canvas. X, Y and the alignment buttons all end in a
 * change of `translate`, so one reset button takes back any of them. X and Y have separate entries
 * for invalid input, so a wrong X doesn't mark Y. These names must match those that
 * `changePosition` uses, which also checks the limits.
 */
export function Place(props: TextEditorProps) {
  const { draft, selection, busy } = props
  // The reason given for moving comes first, then the general one, and `NO_PLACE` only if both are
  // absent.
  const { fieldReasons, reason } = selection.writeCapabilities
  const text = useUiText()
  // Undefined if the place can't be worked out. The fields are then empty with a note and not 0,
  // which would claim that the text is in the middle. Otherwise they show one decimal, as 33.3 for
  // 33.333.
  const position = draft.position()
  // Applies to X, Y and the alignment buttons, which need to know where the text is. The rotation
  // doesn't depend on that and stays usable without a position.
  const isOff = busy || !position || !draft.can('translate')
  // `parseFloat` drops the unit, so `45deg` gives 45, while `none` gives NaN and is shown as 0.
  // Clearing the field writes a bare `deg`, which is NaN as well. That case is told apart by
  // `typed` and shown as empty, or the field would jump to 0 while the user is about to enter a
  // new angle.
  const rotation = Number.parseFloat(String(draft.shown('rotate')))
  return (
    <>
      {!position && <p role="status">{fieldReasons?.move ?? reason ?? NO_PLACE}</p>}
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
          value={Number.isFinite(rotation) ? rotation : draft.typed('rotate') === 'deg' ? '' : 0}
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
