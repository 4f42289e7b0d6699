/** Every piece of the kit side by side, in both themes, with short texts and with texts that have no room. */
import { ThemeProvider } from '@mui/material/styles'
import { type ReactNode, useRef, useState } from 'react'
import { Combobox } from './components/combobox'
import { ContextMenu } from './components/context-menu'
import { Drawer, Modal } from './components/dialog'
import { SplitButton } from './components/dropdown'
import { NavigationDialog } from './components/navigation-dialog'
import { Popover } from './components/popover'
import { Select } from './components/select'
import { Tooltip } from './components/tooltip'
import {
  Button,
  Dialog,
  Icon,
  IconButton,
  Menu,
  MenuItem,
  Slider,
  Tab,
  Tabs,
  VideoAnnotationCursor,
  VideoAnnotationField,
  VideoAnnotationPin,
  VideoEditorField,
  VideoEditorInput,
  VideoEditorPanel,
  VideoFrameEvidence,
  VideoTextArea,
  VideoTextColor,
  VideoTextInput,
  VideoTextPanel,
  VideoTextPresetSample,
  VideoTextRange,
  VideoTextRow,
  VideoTextSection,
  VideoTextToolbar,
} from './design-system'
import { type ActionSurface, actionSurfaces, CircularButton } from './design-system/button'
import { Checkbox, Radio, Switch } from './design-system/choice'
import { LDS_ICON_NAMES } from './design-system/icon'
import { SelectControl } from './design-system/select-control'
import { Spinner } from './design-system/spinner'
import { SegmentedControl } from './design-system/tabs'
import { Input, InputGroup, Textarea } from './design-system/text-fields'
import { createLdsMuiTheme } from './design-system/theme'
import { mirrorDocumentTheme } from './lib/theme-mirror'
import './gallery.fixture.css'

/**
 * One run without spaces or punctuation, which is appended to the short text, so that the
 * beginning of each text stays recognisable.
 */
const LONG =
  '这是一段非常非常长的中文文字用来检查控件在空间不足时是否仍然完整清晰而不会溢出或者错位'
/**
 * `t` reads this at the moment it is called. Texts made with `t` therefore have to be built during
 * a render, which is why `options`, `surfaceContent` and `menu` are functions and not constants.
 */
let isLong = false

/** The text as it is, or one that has no room. */
const t = (text: string) => (isLong ? `${text}${LONG}` : text)

/** Whatever the pieces report, in order. */
const heard: unknown[] = []
// Put on the global object because module variables can't be reached from outside, while the tests
// read `heard` by evaluating code in the page.
Object.assign(globalThis, { heard, mirrorDocumentTheme })
/**
 * Takes the name first and gives back a handler. Objects are dropped, above all the events that
 * React hands over, so a click on a pin leaves ['pin'] and a typed text leaves ['text', '你好'].
 * Null is dropped too, as its type is 'object'.
 */
const hear =
  (name: string) =>
  (...values: unknown[]) =>
    heard.push([name, ...values.filter(value => typeof value !== 'object')])

/**
 * `as const` keeps the three literal types, so that the values fit the `size` props when they are
 * mapped over.
 */
const SIZES = ['small', 'medium', 'large'] as const
/**
 * Built anew for each call so that the labels follow `isLong`. The three cover a plain option, one
 * with a description and one that is disabled.
 */
const options = () => [
  { value: 'hei', label: t('内置黑体') },
  { value: 'song', label: t('宋体'), description: t('适合标题') },
  { value: 'mono', label: t('等宽'), disabled: true },
]
/**
 * An image inside the page itself, so that showing it needs no request. It has to be encoded
 * because a bare '#' in the colours would begin the fragment of the URL and cut the image off.
 */
const FRAME = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" width="160" height="90"><rect width="160" height="90" fill="#1d4ed8"/><circle cx="120" cy="25" r="12" fill="#f59e0b"/></svg>',
)}`

/**
 * The name serves as heading and as id, so it has to be unique within the page.
 */
function Group({ name, children }: { name: string; children: ReactNode }) {
  return (
    <section className="gallery-group" id={name}>
      <h2>{name}</h2>
      <div className="gallery-row">{children}</div>
    </section>
  )
}

/** Keeps the value of a control that its owner must keep. */
function Kept<T>(props: { start: T; children: (value: T, set: (value: T) => void) => ReactNode }) {
  // `start` counts for the first render alone; a later change of it has no effect. A function
  // would not work as a value, because React calls functions given to `useState` and to its
  // setter.
  const [value, set] = useState(props.start)
  return props.children(value, set)
}

/**
 * Each of these is drawn in three sizes and then selected, disabled and loading, so a new variant
 * is added here and nowhere else in the gallery.
 */
const VARIANTS = ['primary', 'secondary', 'accent', 'ghost', 'danger', 'outlined'] as const

function Buttons() {
  // Called in the render and not at the top of the module, so that the texts inside have the right
  // length. One result serves all the surfaces below.
  const content = surfaceContent()
  return (
    <>
      <Group name="buttons">
        {VARIANTS.map(variant => (
          <div key={variant} className="gallery-row">
            {SIZES.map(size => (
              <Button key={size} variant={variant} size={size} leadingIcon={<Icon name="add" />}>
                {t('保存')}
              </Button>
            ))}
            <Button variant={variant} selected>
              {t('选中')}
            </Button>
            <Button variant={variant} disabled>
              {t('停用')}
            </Button>
            <Button variant={variant} loading>
              {t('加载')}
            </Button>
            <IconButton variant={variant} aria-label="更多" icon={<Icon name="more" />} />
            <CircularButton variant={variant} aria-label="发送" icon={<Icon name="send-up" />} />
          </div>
        ))}
        <IconButton variant="toolbar" aria-label="工具" icon={<Icon name="settings" />} />
        <IconButton variant="toolbar" selected aria-label="工具" icon={<Icon name="settings" />} />
        <SplitButton label={t('发布')} menuLabel="更多发布方式" onClick={hear('split')}>
          <MenuItem>{t('定时发布')}</MenuItem>
        </SplitButton>
      </Group>
      <Group name="surfaces">
        {[...actionSurfaces].map(name => (
          <span key={name} className="gallery-case" data-surface={name}>
            <small>{name}</small>
            {['', 'selected', 'disabled'].map(state => (
              <Button
                key={state}
                variant={name as ActionSurface}
                colorValue={name === 'swatch' ? '#3b82f6' : undefined}
                selected={state === 'selected'}
                disabled={state === 'disabled'}
              >
                {content[name] ?? t('操作')}
              </Button>
            ))}
          </span>
        ))}
      </Group>
    </>
  )
}

/**
 * What a surface shows when a plain word would not suit it. A surface that is missing here falls
 * back to a word through `??`. That lets the empty strings pass, so a swatch or a handle stays
 * empty instead of getting the word.
 */
const surfaceContent = (): Record<string, ReactNode> => ({
  'video-play': <Icon name="pause" />,
  'video-reset': <Icon name="close" />,
  'video-style': <Icon name="check" />,
  'video-marker': '1',
  'video-evidence': <img src={FRAME} alt="" />,
  'video-color': <span className="lds-video-color-fill" style={{ background: '#3b82f6' }} />,
  'video-preset': <VideoTextPresetSample color="#ffffff" strokeColor="#1d4ed8" />,
  'video-align': (
    <>
      <Icon name="home" />
      {t('左对齐')}
    </>
  ),
  'video-pending-toggle': (
    <>
      <b>12</b>
      {t('项修改')}
    </>
  ),
  swatch: '',
  indicator: '',
  backdrop: '',
  handle: '',
  'calendar-day': '12',
  'window-control': <Icon name="close" />,
})

/**
 * The select, the combobox and the segmented control share one kept value, so a choice in one of
 * them shows in the other two. They can do so because they take the same list, with the same
 * `value` strings. Fields without a visible label get an `aria-label` instead.
 */
function Fields() {
  return (
    <Group name="fields">
      {SIZES.map(size => (
        <Input key={size} size={size} label={t('标题')} placeholder="请输入" />
      ))}
      <Input label={t('邮箱')} description={t('用于接收通知')} error={t('格式不正确')} />
      <Input label={t('停用')} disabled defaultValue={t('内容')} />
      <Input label={null} appearance="form" aria-label="宽度" unit="px" status="已保存" />
      <Textarea label={t('说明')} defaultValue={t('多行文字')} />
      <InputGroup>
        <Icon name="search" />
        <Input label={null} appearance="form" aria-label="搜索" placeholder={t('搜索')} />
      </InputGroup>
      <Kept start="hei">
        {(value, set) => (
          <>
            <Select label={t('字体')} options={options()} value={value} onValueChange={set} />
            <Combobox label={t('查找字体')} options={options()} value={value} onValueChange={set} />
            <SegmentedControl label="字体" options={options()} value={value} onValueChange={set} />
          </>
        )}
      </Kept>
      <SelectControl>{t('选择')}</SelectControl>
      <SelectControl loading>{t('选择')}</SelectControl>
    </Group>
  )
}

/**
 * The switches share one boolean, and the last of them shows its opposite. It starts at true, so
 * the first two are on and the third is off; turning the third on passes true, keeps false and
 * turns the others off. The rows of tabs each have a keeper of their own, so they move
 * independently. The two radios exclude each other through their common name.
 */
function Choices() {
  return (
    <Group name="choices">
      <Checkbox label={t('同意')} />
      <Checkbox label={t('同意')} defaultChecked />
      <Checkbox label={t('停用')} disabled />
      <Radio label={t('单选')} name="radio" defaultChecked />
      <Radio label={t('单选')} name="radio" />
      <Checkbox appearance="native" aria-label="原生" defaultChecked />
      <Kept start={true}>
        {(checked, set) => (
          <>
            <Switch label="启用" checked={checked} onCheckedChange={set} />
            <Switch
              label="启用描边"
              className="lds-video-effect-switch"
              checked={checked}
              onCheckedChange={set}
            />
            <Switch
              label="启用背景"
              className="lds-video-effect-switch"
              checked={!checked}
              onCheckedChange={value => set(!value)}
            />
          </>
        )}
      </Kept>
      <Switch label="停用" checked={false} disabled onCheckedChange={hear('switch')} />
      <Kept start={40}>
        {(value, set) => (
          <>
            <Slider label={t('音量')} value={value} onValueChange={set} />
            <Slider label="音量" value={value} disabled onValueChange={set} />
          </>
        )}
      </Kept>
      {SIZES.map(size => (
        <Spinner key={size} size={size} />
      ))}
      {(['default', 'pill', 'scene', 'mode', 'video-primary', 'video-secondary'] as const).map(
        appearance => (
          <Kept key={appearance} start="a">
            {(value, set) => (
              <Tabs appearance={appearance} value={value} onValueChange={set}>
                <Tab value="a">{t('内容')}</Tab>
                <Tab value="b">{t('样式')}</Tab>
                <Tab value="c" disabled>
                  {t('停用')}
                </Tab>
              </Tabs>
            )}
          </Kept>
        ),
      )}
    </Group>
  )
}

/**
 * Goes through the exported list of names, so an icon added there appears here by itself. The
 * label is the name, which tells the pictures apart.
 */
function Icons() {
  return (
    <Group name="icons">
      {LDS_ICON_NAMES.map(name => (
        <Icon key={name} name={name} size="large" label={name} />
      ))}
      {SIZES.map(size => (
        <Icon key={size} name="settings" size={size} />
      ))}
      <Icon name="notification" appearance="filled" />
    </Group>
  )
}

/**
 * Shared by the menu among the overlays and the one inside the stage's panel. The test of the
 * panel finds the selected item by its text, so a change of that text has to be made there too.
 */
const menu = () => (
  <>
    <MenuItem icon={<Icon name="copy" />} trailing="Ctrl+C">
      {t('复制')}
    </MenuItem>
    <MenuItem selected>{t('已选中')}</MenuItem>
    <MenuItem disabled>{t('停用')}</MenuItem>
    <MenuItem destructive>{t('删除')}</MenuItem>
  </>
)

function Overlays() {
  // Spread into each dialog, so that they differ in nothing but what is written beside it. What
  // comes after the spread wins, as do children between the tags.
  const parts = {
    title: t('使用帮助'),
    description: t('三步完成一段视频'),
    children: <p>{t('选中文字即可修改')}</p>,
    footer: <Button variant="primary">{t('知道了')}</Button>,
  }
  // Most of these bring a trigger and are left to open themselves. The navigation dialog is given
  // `open` and no trigger, so a keeper holds that state and a separate button sets it. With
  // several dialogs in one page, the words on the triggers are kept different and short.
  return (
    <Group name="overlays">
      <Tooltip content={t('上一段')}>
        <Button>提示</Button>
      </Tooltip>
      <Menu label="菜单" trigger={<Button>菜单</Button>}>
        {menu()}
      </Menu>
      <ContextMenu label="右键菜单" items={[{ label: t('重命名'), onSelect: hear('rename') }]}>
        <div>{t('右键点击这里')}</div>
      </ContextMenu>
      <Popover label="浮层" trigger={<Button>浮层</Button>}>
        {t('浮层内容')}
      </Popover>
      {SIZES.map(size => (
        <Dialog key={size} {...parts} size={size} trigger={<Button>{`对话框 ${size}`}</Button>} />
      ))}
      <Modal {...parts} trigger={<Button>模态框</Button>} />
      <Dialog {...parts} variant="feedback" trigger={<Button>反馈</Button>} />
      <Dialog {...parts} variant="video-help" trigger={<Button>帮助</Button>} header={<Help />}>
        {parts.children}
      </Dialog>
      <Drawer {...parts} trigger={<Button>抽屉</Button>} />
      <Kept start={false}>
        {(open, set) => (
          <>
            <Button onClick={() => set(true)}>导航</Button>
            <NavigationDialog
              title="设置"
              open={open}
              onOpenChange={set}
              closeLabel="关闭"
              navigation={<Icon name="settings" />}
            >
              {t('设置内容')}
            </NavigationDialog>
          </>
        )}
      </Kept>
    </Group>
  )
}

/**
 * Handed to the help dialog as its `header`, while the title and description are still passed
 * along with the other parts.
 */
function Help() {
  return (
    <div>
      <p className="lds-video-help__kicker">{t('快速上手')}</p>
      <h2 className="lds-video-help__title">流光视频编辑器</h2>
      <p className="lds-video-help__intro">{t('三步完成一段视频')}</p>
      <ol className="lds-video-help__steps">
        <li>{t('点击画面中的文字')}</li>
        <li>{t('修改文字或样式')}</li>
      </ol>
      <div className="lds-video-help__shortcuts">
        <span>
          <kbd>Ctrl</kbd>
          <kbd>Z</kbd>撤销
        </span>
        <span>
          <kbd>空格</kbd>播放
        </span>
      </div>
    </div>
  )
}

function Evidence() {
  // Shared by all the frames, so that only their state differs. Measured on `FRAME`, 0.75 of 160
  // is 120, the middle of its circle, and 0.3 of 90 is 27, two below that middle.
  const frame = { number: 3, point: { x: 0.75, y: 0.3 }, label: t('第 3 处修改') }
  return (
    <Group name="evidence">
      <VideoFrameEvidence {...frame} image={FRAME} time="00:12.4" />
      <VideoFrameEvidence {...frame} image={FRAME} compact />
      <VideoFrameEvidence {...frame} image={FRAME} onClick={hear('evidence')} />
      <VideoFrameEvidence {...frame} image={FRAME} onClick={hear('evidence')} disabled />
      <VideoFrameEvidence {...frame} loading />
      <VideoFrameEvidence {...frame} error={t('画面已改变')} aspectRatio={1} />
      <VideoAnnotationField placeholder={t('写下修改意见')} aria-label="修改意见" />
      <VideoEditorField label={t('文字')} defaultValue={t('标题')} />
      <VideoEditorInput label={t('宽度')} defaultValue="1280" />
    </Group>
  )
}

/**
 * Exported because the tests open it by its name, as they do with `Stage`. It owns the values that
 * the controls show: they report a change, the state here takes it, and the next render hands it
 * back. The mode changes the tab alone, since the same sections are passed for both. The starting
 * values matter to the tests, which add to '你好' and compare the whole text.
 */
export function TextPanel() {
  const [mode, setMode] = useState('edit')
  const [value, setValue] = useState('你好')
  const [size, setSize] = useState('48')
  const [color, setColor] = useState('#2563eb')
  // One element used in several places, which React allows since an element is only a description.
  // It has no handler, so pressing it resets nothing in the gallery.
  const reset = (
    <Button variant="video-reset" aria-label="重置">
      <Icon name="close" />
    </Button>
  )
  // The size is kept as text and not as a number, so the state can hold whatever the field reports
  // while someone is typing.
  const fieldProps = { min: 6, max: 500, suffix: 'px', value: size, onChange: setSize }
  return (
    <div className="gallery-panel">
      <VideoTextPanel mode={mode} onModeChange={setMode} onClose={hear('close text panel')}>
        <div className="lds-video-text-grid">
          <VideoTextSection label={t('文字内容')} wide>
            <VideoTextArea
              aria-label="文字内容"
              value={value}
              onChange={event => {
                // Reported from the handler itself, so the list shows how often the field called
                // it. Watching the state instead would miss a second report of the same text. The
                // string is passed rather than the event, which `hear` would drop.
                hear('text')(event.target.value)
                setValue(event.target.value)
              }}
            />
          </VideoTextSection>
          <VideoTextSection label={t('字体与颜色')} resetControl={reset}>
            <VideoTextRow label={t('字体')} resetControl={reset}>
              <Button variant="video-field">
                {t('内置黑体')}
                <Icon name="chevron-down" />
              </Button>
            </VideoTextRow>
            <VideoTextRange
              label={t('字号')}
              ariaLabel="字号"
              resetControl={reset}
              {...fieldProps}
            />
            <VideoTextRow label="描边颜色" resetControl={reset}>
              <VideoTextColor label="文字颜色" value={color} onChange={setColor} />
            </VideoTextRow>
            <VideoTextRow label="字形">
              <Button variant="video-style" aria-label="加粗" selected>
                <b>B</b>
              </Button>
              <Button variant="video-style" aria-label="斜体">
                <i>I</i>
              </Button>
              <Button variant="video-style" aria-label="下划线" disabled>
                <u>U</u>
              </Button>
            </VideoTextRow>
          </VideoTextSection>
          <VideoTextSection label={t('间距与对齐')}>
            <Kept start="">
              {(height, set) => (
                <VideoTextRange
                  label="行高"
                  value={height}
                  step={0.5}
                  suffix="px"
                  emptyLabel="自动"
                  onChange={text => {
                    // Takes the text as it was typed. The test relies on an empty text not
                    // arriving here but through `onEmpty`.
                    hear('height')(text)
                    set(text)
                  }}
                  onEmpty={() => {
                    // Stands in the list as 'auto', so that the test can tell a field left empty
                    // from a typed height. The value kept for it is the empty string, the same as
                    // at the start.
                    hear('height')('auto')
                    set('')
                  }}
                />
              )}
            </Kept>
            <VideoTextRow label="段落对齐">
              {['左对齐', '居中对齐', '右对齐'].map(name => (
                <Button key={name} variant="video-style" aria-label={name}>
                  <Icon name="more" />
                </Button>
              ))}
            </VideoTextRow>
            <VideoTextRow label="名称">
              <VideoTextInput aria-label="名称" defaultValue={t('标题')} />
            </VideoTextRow>
          </VideoTextSection>
          <VideoTextSection label={t('预设样式')} wide>
            <div className="gallery-presets">
              <Button variant="video-preset">
                <VideoTextPresetSample color="#000000" none />
              </Button>
              <Button variant="video-preset" selected>
                <VideoTextPresetSample color="#ffffff" strokeColor="#dc2626" />
              </Button>
              <Button variant="video-preset">
                <VideoTextPresetSample color="#111111" backgroundColor="#facc15" />
              </Button>
            </div>
          </VideoTextSection>
        </div>
      </VideoTextPanel>
    </div>
  )
}

/** The canvas of the editor with what floats over it. */
export function Stage() {
  // Refs to the real elements, from which the panel and the toolbar take their places. They are
  // null during the first render and are filled before layout effects run, so they are to be read
  // in effects or handlers.
  const anchor = useRef<HTMLButtonElement>(null)
  const words = useRef<HTMLDivElement>(null)
  const cursor = useRef<HTMLSpanElement>(null)
  // Undefined means closed. The other two differ in one prop: 'anchored' passes the opener's ref,
  // 'free' passes none, and the tests expect the panel beside the button or in the corner
  // accordingly. Both buttons feed the same panel, so there is one at most.
  const [panel, setPanel] = useState<'anchored' | 'free' | undefined>()
  // Belongs to the quick toolbar alone; the text panel keeps its own colour, so the two don't
  // follow each other.
  const [color, setColor] = useState('#2563eb')
  return (
    <div className="gallery-stage" id="stage">
      <VideoAnnotationPin
        number={1}
        label="标记 1"
        point={{ x: 0.1, y: 0.8 }}
        selected
        onClick={hear('pin')}
      />
      <VideoAnnotationPin number={12} label="标记 12" point={{ x: 0.15, y: 0.8 }} />
      <VideoAnnotationCursor cursorRef={cursor} number={4} />
      <div className="gallery-words" ref={words}>
        选中的文字
      </div>
      <Button ref={anchor} className="gallery-opener" onClick={() => setPanel('anchored')}>
        打开面板
      </Button>
      <Button className="gallery-opener" onClick={() => setPanel('free')}>
        打开角落面板
      </Button>
      <VideoTextToolbar label="快捷编辑" anchorRef={words} onClose={hear('close toolbar')}>
        <Button variant="video-quiet" data-video-text-size>
          48
        </Button>
        <Button variant="video-quiet" data-video-text-bold aria-pressed>
          B
        </Button>
        <hr />
        <VideoTextColor compact label="快捷颜色" value={color} onChange={setColor} />
        <Button variant="video-quiet" disabled aria-label="停用">
          <Icon name="more" />
        </Button>
        <Button variant="video-quiet" aria-label="更多样式">
          <Icon name="more" />
        </Button>
      </VideoTextToolbar>
      {panel && (
        <VideoEditorPanel
          label="修改意见"
          kind="annotation"
          anchorRef={panel === 'anchored' ? anchor : undefined}
          onClose={() => {
            // Called without a value, so the entry is just the name. It is written before the
            // panel goes, and the test counts on its absence after a press on a pin.
            hear('close panel')()
            // The panel only asks to be closed. It leaves the page because this state removes it;
            // without this line it would stay open after Escape.
            setPanel(undefined)
          }}
        >
          <b>{t('修改意见')}</b>
          <VideoAnnotationField placeholder={t('写下修改意见')} aria-label="修改意见" />
          <Menu label="更多操作" trigger={<Button variant="video-annotation-link">更多</Button>}>
            {menu()}
          </Menu>
          <Button variant="video-annotation-primary">{t('提交')}</Button>
        </VideoEditorPanel>
      )}
    </div>
  )
}

function Gallery({ mode = 'light', long = false }: { mode?: 'light' | 'dark'; long?: boolean }) {
  // Set in the body of the render because React renders a parent before its children, so their
  // calls of `t` already see the new value. In an effect it would come too late for the first
  // render. The variable belongs to the module, so two galleries in one page would share it.
  isLong = long
  // The theme sits on the root element, outside React's tree, so that styles bound to the class
  // reach popups mounted elsewhere in the document. It replaces the other classes there, and one
  // page can show one theme at a time.
  document.documentElement.className = mode
  // The same `mode` goes to both sides: the class above for the stylesheets, the theme here for
  // the MUI components. Changed in one place alone, they would show different themes.
  return (
    <ThemeProvider theme={createLdsMuiTheme(mode)}>
      <Stage />
      <TextPanel />
      <Evidence />
      <Icons />
      <Buttons />
      <Fields />
      <Choices />
      <Overlays />
    </ThemeProvider>
  )
}

/**
 * The four scenes take no props, so each can be opened by its name alone. Together they cover both
 * themes, each with short and with long texts.
 */
export const Light = () => <Gallery />
export const Dark = () => <Gallery mode="dark" />
export const LightLong = () => <Gallery long />
export const DarkLong = () => <Gallery mode="dark" long />
