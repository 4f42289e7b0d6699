/** What the video editor's controls cost beside those of the component library, and a popover beside its content. */
import path from 'node:path'
import { build } from 'esbuild'
import { chromium, type Page } from 'playwright-core'
import { findChromium } from '../devshell/chromium/chromium.ts'
import { type Bench, median } from './harness/bench.ts'
import { busyTime, drawn } from './harness/page-time.ts'

const UI = path.join(import.meta.dirname, '..', 'app', 'src', 'video-workspace', 'ui')

/** Thirty of each on one page, as many as the editor shows at its fullest. */
const KIT_PAGE = `
  import './design-system'
  import './components/combobox'
  import './components/context-menu'
  import './components/navigation-dialog'
  import { Popover } from './components/popover'
  import { Tooltip } from './components/tooltip'
  import { Select } from './components/select'
  import { Button } from './design-system/button'
  import { Checkbox, Switch } from './design-system/choice'
  import { Slider } from './design-system/slider'
  import { Tab, Tabs } from './design-system/tabs'
  import { Input } from './design-system/text-fields'
  const none = () => {}
  const Controls = () => <>
    <Button>保存</Button>
    <Input label="名称" />
    <Checkbox label="启用" />
    <Switch label="启用" checked onCheckedChange={none} />
    <Slider label="字号" value={40} onValueChange={none} />
    <Tabs value="a" onValueChange={none}><Tab value="a">内容</Tab><Tab value="b">样式</Tab></Tabs>
    <Select label="字体" options={[{ value: 'a', label: '黑体' }]} value="a" />
    <Popover trigger={<Button>颜色</Button>} />
    <Tooltip content="说明"><Button>帮助</Button></Tooltip>
  </>`

const LIBRARY_PAGE = `
  import { Button, Checkbox, FormControlLabel, MenuItem, Popover, Slider, Switch, Tab, Tabs, TextField, Tooltip }
    from '@mui/material'
  const Controls = () => <>
    <Button>保存</Button>
    <TextField label="名称" />
    <FormControlLabel control={<Checkbox />} label="启用" />
    <Switch checked />
    <Slider value={40} />
    <Tabs value="a"><Tab value="a" label="内容" /><Tab value="b" label="样式" /></Tabs>
    <TextField select label="字体" value="a"><MenuItem value="a">黑体</MenuItem></TextField>
    <Button>颜色</Button><Popover open={false} />
    <Tooltip title="说明"><Button>帮助</Button></Tooltip>
  </>`

const THIRTY_TIMES = `
  const Page = () => Array.from({ length: 30 }, (_, index) => <Controls key={index} />)`

const BUTTONS = `
  import { useState } from 'react'
  import { Popover } from './components/popover'
  import { Button } from './design-system/button'
  import './styles/tokens.css'
  import './styles/index.css'
  const buttons = () => Array.from({ length: 500 }, (_, index) => <Button key={index}>第 {index} 项</Button>)
  function Page() {
    const [shown, setShown] = useState()
    globalThis.show = setShown
    return <>
      <Popover open={shown === 'popover'} trigger={<Button>打开</Button>}>{buttons()}</Popover>
      {shown === 'bare' && <div className="lds-popover" style={{ position: 'fixed', top: 40 }}>{buttons()}</div>}
    </>
  }`

export default async function ({ report }: Bench) {
  const [kit, library, buttons] = await Promise.all(
    [KIT_PAGE + THIRTY_TIMES, LIBRARY_PAGE + THIRTY_TIMES, BUTTONS].map(bundle),
  )
  const browser = await chromium.launch({
    executablePath: findChromium(),
    args: ['--no-sandbox'],
  })
  try {
    const mount = async (source: Bundle) => {
      const page = await browser.newPage()
      const time = await busyTime(page, () => show(page, source))
      await page.close()
      return time
    }
    report('parsing and mounting a page of controls, against the library alone', {
      ...(await inTurns(
        () => mount(kit!),
        () => mount(library!),
      )),
      limit: { ratio: 1.5 },
    })

    const page = await browser.newPage()
    await show(page, buttons!)
    const open = async (what: 'popover' | 'bare') => {
      const time = await busyTime(page, () => setShown(page, what))
      await setShown(page, undefined)
      return time
    }
    report('opening a popover with 500 buttons, against the buttons alone', {
      ...(await inTurns(
        () => open('popover'),
        () => open('bare'),
      )),
      limit: { ratio: 1.5 },
    })
  } finally {
    await browser.close()
  }
}

interface Bundle {
  script: string
  styles: string
}

async function bundle(source: string): Promise<Bundle> {
  const start = `
    import { StyledEngineProvider } from '@mui/material/styles'
    import { createRoot } from 'react-dom/client'
    createRoot(document.body).render(<StyledEngineProvider injectFirst><Page /></StyledEngineProvider>)`
  const { outputFiles } = await build({
    stdin: { contents: source + start, resolveDir: UI, loader: 'tsx' },
    outdir: UI,
    write: false,
    bundle: true,
    minify: true,
    jsx: 'automatic',
    define: { 'process.env.NODE_ENV': '"production"' },
  })
  const read = (kind: string) => outputFiles.find(file => file.path.endsWith(kind))?.text ?? ' '
  return { script: read('.js'), styles: read('.css') }
}

async function show(page: Page, { script, styles }: Bundle) {
  await page.addStyleTag({ content: styles })
  await page.addScriptTag({ content: script })
  await drawn(page)
}

async function setShown(page: Page, what: string | undefined) {
  await page.evaluate(value => (globalThis as unknown as Shown).show(value), what)
  await drawn(page)
}

interface Shown {
  show(what: string | undefined): void
}

async function inTurns(ours: () => Promise<number>, bare: () => Promise<number>) {
  const pairs: [number, number][] = []
  for (let round = 0; round < 16; round++) pairs.push([await ours(), await bare()])
  const settled = pairs.slice(1)
  return { ours: median(settled.map(([time]) => time)), bare: median(settled.map(pair => pair[1])) }
}
