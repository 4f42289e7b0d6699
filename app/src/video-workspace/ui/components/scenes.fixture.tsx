/** The small pages that the tests of the overlays and selectors work with. What a page reports it writes into `log`. */
import { useRef, useState } from 'react'
import { Button, IconButton } from '../design-system/button'
import { Checkbox, Radio, Switch } from '../design-system/choice'
import { Slider } from '../design-system/slider'
import { SegmentedControl, Tab, Tabs } from '../design-system/tabs'
import { Input, Textarea } from '../design-system/text-fields'
import { Combobox } from './combobox'
import { ContextMenu } from './context-menu'
import { Dialog, Drawer } from './dialog'
import { Menu, MenuItem } from './menu'
import { NavigationDialog } from './navigation-dialog'
import { Popover } from './popover'
import type { PlacementOptions } from './popover-placement'
import { PopoverPortal } from './popover-portal'
import { Select, type SelectProps } from './select'
import { Tooltip } from './tooltip'

/**
 * One placement case. All numbers are CSS pixels.
 */
export interface Layout {
  /** left, top, width, height */
  anchor: [number, number, number, number]
  /**
   * Width and height of the content, from which the popup takes its size.
   */
  popup: [number, number]
  /**
   * When given, the anchor lies inside this box and its left and top count from the box's corner:
   * a clip at left 100 and an anchor at left 20 put the anchor 120 from where the clip itself is
   * measured.
   */
  clip?: [number, number, number, number]
  options?: Partial<PlacementOptions> & { closeWhenAnchorInvalid?: boolean }
}

/**
 * What a test reaches through the global object. `setLayout` is there only once `Placement` has
 * rendered.
 */
interface TestPage {
  log: unknown[]
  setLayout: (layout: Layout | null) => void
}

const testPage = globalThis as unknown as TestPage
// Set once, when the module loads. Mounting another page doesn't empty it, so entries add up until
// a test clears them.
testPage.log = []
/**
 * Also handed over directly as a change handler, so an entry may be a bare value such as `true` or
 * `'apple'` as well as a fixed word.
 */
const report = (entry: unknown) => testPage.log.push(entry)

/**
 * `as const` keeps `'absolute'` a literal type, which a style property demands; a plain `string`
 * would be refused.
 */
const box = ([left, top, width, height]: number[]) =>
  ({ position: 'absolute', left, top, width, height }) as const

/**
 * Shows nothing until a test passes a layout, and nothing again after `null`. The key is made from
 * the layout's content, so a different layout mounts a new popup that is measured from scratch,
 * while an equal one keeps the popup. A request to close is only logged: the popup stays until the
 * layout changes.
 */
export function Placement() {
  const anchorRef = useRef<HTMLDivElement>(null)
  const [layout, setLayout] = useState<Layout | null>(null)
  testPage.setLayout = setLayout
  if (!layout) return null
  const [width, height] = layout.popup
  return (
    <div style={layout.clip && { ...box(layout.clip), overflow: 'hidden' }}>
      <div ref={anchorRef} id="anchor" style={box(layout.anchor)} />
      <PopoverPortal
        key={JSON.stringify(layout)}
        anchorRef={anchorRef}
        onClose={() => report('close')}
        modal={false}
        {...layout.options}
      >
        <div style={{ width, height }} />
      </PopoverPortal>
    </div>
  )
}

/**
 * Both menus begin with a disabled entry, so a test can see whether the first focus and Home pass
 * over it. The word `disabled` in the log means that such an entry was chosen after all.
 */
export function Menus() {
  return (
    <>
      <Menu label="操作" trigger={<Button id="menu">操作</Button>}>
        <MenuItem disabled onSelect={() => report('disabled')}>
          不可用
        </MenuItem>
        <MenuItem onSelect={() => report('first')}>第一项</MenuItem>
        <MenuItem
          onSelect={() => {
            // Leaves no entry in the log, so what a failing handler does to the menu shows only on
            // the page itself.
            throw new Error('refused')
          }}
        >
          第二项
        </MenuItem>
        <MenuItem onSelect={() => report('last')}>第三项</MenuItem>
      </Menu>
      <ContextMenu
        label="更多"
        items={[
          { label: '不可用', disabled: true, onSelect: () => report('disabled') },
          { label: '复制', onSelect: () => report('copy') },
          { label: '删除', onSelect: () => report('delete') },
        ]}
      >
        <p id="target" tabIndex={-1} style={{ margin: 100 }}>
          画面
        </p>
      </ContextMenu>
    </>
  )
}

/**
 * The content is 1500 high in a box of 500, so it can scroll by 1000 and carry the anchors along.
 * The outer popover asks to close on that, while the one with `closeOnExternalScroll={false}` just
 * follows its anchor. Scrolling `#unrelated` does neither, since that event comes from within a
 * popup. The inner popover is a React child of the outer one, so a press in it doesn't count as
 * outside.
 */
export function Popovers() {
  return (
    <div id="scroller" style={{ height: 500, overflow: 'auto' }}>
      <div
        style={{
          display: 'flex',
          justifyContent: 'space-between',
          alignItems: 'start',
          height: 1500,
        }}
      >
        <Popover
          label="外层"
          trigger={<Button id="outer">外层</Button>}
          initialFocusSelector="input"
        >
          <Input label="名称" />
          <Popover label="内层" trigger={<Button id="inner">内层</Button>}>
            <Button>内容</Button>
          </Popover>
        </Popover>
        <Popover
          label="另一个"
          closeOnExternalScroll={false}
          trigger={<Button id="other">另一个</Button>}
        >
          <div id="unrelated" style={{ height: 50, overflow: 'auto' }}>
            <div style={{ height: 100 }} />
          </div>
        </Popover>
      </div>
    </div>
  )
}

/**
 * Labels run from `字体0` to `字体49`, and some begin others: `字体4` also matches the start of `字体40`
 * to `字体49`.
 */
const FONTS = Array.from({ length: 50 }, (_, index) => ({
  value: `${index}`,
  label: `字体${index}`,
}))

/**
 * Has one popover on the page and one in the dialog, to compare both sides of the modal layer. The
 * dialog's first field is disabled, so the first one able to take the focus is `#name`.
 */
export function Dialogs() {
  const [open, setOpen] = useState(false)
  // Kept beside `open`, not derived from it: `setOpen` alone leaves the nested dialog's flag as it
  // was.
  const [isNested, setNested] = useState(false)
  return (
    <>
      <Button id="open" onClick={() => setOpen(true)}>
        打开
      </Button>
      <Popover label="页面上" trigger={<Button id="outside">页面上</Button>} modal={false}>
        内容
      </Popover>
      <Dialog open={open} onOpenChange={setOpen} title="设置">
        <Input label="不可用" disabled />
        <Input label="名称" id="name" />
        <Popover
          label="颜色"
          trigger={<Button id="color">颜色</Button>}
          initialFocusSelector="input"
        >
          <Input label="色值" id="value" />
        </Popover>
        <Select label="字体" id="font" options={FONTS} />
        <Button id="more" onClick={() => setNested(true)}>
          更多
        </Button>
        <Dialog open={isNested} onOpenChange={setNested} layer="nested" title="更多设置">
          内容
        </Dialog>
      </Dialog>
    </>
  )
}

/**
 * Each control that opens something by a click has the class `opener`, so one loop can go through
 * them; the tooltip's button has an id instead.
 */
export function EveryOverlay() {
  // Needed for the navigation dialog alone, which is opened by a separate button here rather than
  // by a trigger of its own.
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <Menu label="菜单" trigger={<Button className="opener">菜单</Button>}>
        <MenuItem>一项</MenuItem>
      </Menu>
      <Popover label="面板" trigger={<Button className="opener">面板</Button>}>
        内容
      </Popover>
      <Select label="选择" className="opener" options={[{ value: 'a', label: '甲' }]} />
      <Dialog title="对话框" trigger={<Button className="opener">对话框</Button>} />
      <Drawer title="抽屉" trigger={<Button className="opener">抽屉</Button>} />
      <Button className="opener" onClick={() => setOpen(true)}>
        导航
      </Button>
      <NavigationDialog
        open={isOpen}
        onOpenChange={setOpen}
        title="设置"
        closeLabel="关闭"
        navigation={null}
      />
      <Tooltip content="说明">
        <Button id="hint">提示</Button>
      </Tooltip>
    </>
  )
}

/**
 * Disabled options stand first and in the middle. The first one to choose is thus `apple`, the
 * step down from `banana` should land on `brown`, and typing `br` meets the disabled `Broken`
 * before `Brown`.
 */
const FRUITS: SelectProps['options'] = [
  { value: 'none', label: 'none', disabled: true },
  { value: 'apple', label: 'Apple' },
  { value: 'banana', label: 'Banana' },
  { value: 'broken', label: 'Broken', disabled: true },
  { value: 'brown', label: 'Brown' },
  { value: 'cherry', label: 'Cherry' },
]

export function Selectors() {
  // The neighbour `c` is disabled, so a step forward from here has to reach `d`.
  const [tab, setTab] = useState('b')
  // Matches none of the options, so the control starts without a selected one, and its first
  // option is disabled besides.
  const [side, setSide] = useState('gone')
  const [fruit, setFruit] = useState('apple')
  return (
    <>
      <Tabs value={tab} onValueChange={setTab} aria-label="标签">
        <Tab value="a">甲</Tab>
        <Tab value="b">乙</Tab>
        <Tab value="c" disabled>
          丙
        </Tab>
        <Tab value="d">丁</Tab>
      </Tabs>
      <SegmentedControl
        label="对齐"
        value={side}
        onValueChange={setSide}
        options={[
          { value: 'left', label: '左', disabled: true },
          { value: 'center', label: '中' },
          { value: 'right', label: '右' },
        ]}
      />
      <Select label="水果" id="select" options={FRUITS} onValueChange={report} />
      <Select label="跟随" id="following" focusOptions options={FRUITS} onValueChange={report} />
      <Combobox
        label="查找"
        options={FRUITS}
        value={fruit}
        onValueChange={value => {
          // Logged before the state changes, exactly as the combobox hands it over. The two
          // selects above are given no value and only report.
          report(value)
          setFruit(value)
        }}
      />
      <Button id="after">之后</Button>
    </>
  )
}

/**
 * Several controls are held in place on purpose: the `静音` switch stays at `checked={false}`
 * whatever it reports, and the locked one cancels its own click. An entry in the log therefore
 * tells of a request, not of a changed state. The text area is 60 high for twenty lines, which
 * would fit only at 3 pixels a line, so it scrolls, and its overlay holds the same text.
 */
export function Controls() {
  const [size, setSize] = useState(40)
  return (
    <>
      <Button loading>保存</Button>
      <IconButton aria-label="关闭" icon="×" aria-disabled onClick={() => report('still heard')} />
      <Checkbox label="只读" readOnly defaultChecked onChange={() => report('changed')} />
      <Checkbox label="启用" onChange={event => report(event.target.checked)} />
      <Radio label="单选" disabled />
      <Switch label="静音" checked={false} onCheckedChange={report} />
      <Switch
        label="锁定"
        checked
        onClick={event => event.preventDefault()}
        onCheckedChange={report}
      />
      <Switch appearance="native" label="循环" defaultChecked onCheckedChange={report} />
      <Slider
        label="字号"
        value={size}
        min="10"
        max="50"
        onValueChange={value => {
          // The limits are given as strings but the value as a number, so the log also shows which
          // type comes back.
          report(value)
          setSize(value)
        }}
      />
      <Input label="名称" description="最多十个字" error="太长" />
      <Input label={null} appearance="form" aria-label="宽度" unit="像素" status="已保存" saving />
      <Textarea
        label="说明"
        style={{ height: 60 }}
        defaultValue={'一行\n'.repeat(20)}
        overlay={'一行\n'.repeat(20)}
      />
    </>
  )
}
