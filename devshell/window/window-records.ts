/** What a window only has to remember, because nothing of it can be seen here. */
import type { BrowserWindow, BrowserWindowConstructorOptions } from 'electron'

const FLAGS = {
  AlwaysOnTop: false,
  Closable: true,
  DocumentEdited: false,
  Enabled: true,
  Focusable: true,
  FullScreenable: true,
  Kiosk: false,
  Maximizable: true,
  Minimizable: true,
  Movable: true,
  Resizable: true,
  VisibleOnAllWorkspaces: false,
}
const VALUES = {
  BackgroundColor: '#FFFFFF',
  Opacity: 1,
  ParentWindow: null,
  RepresentedFilename: '',
  Title: '',
}
const SETTINGS = [
  'AppDetails',
  'AspectRatio',
  'AutoHideMenuBar',
  'BackgroundMaterial',
  'ContentProtection',
  'HasShadow',
  'Icon',
  'IgnoreMouseEvents',
  'Menu',
  'MenuBarVisibility',
  'OverlayIcon',
  'ProgressBar',
  'SkipTaskbar',
  'ThumbarButtons',
  'TitleBarOverlay',
  'Vibrancy',
  'WindowButtonPosition',
  'WindowButtonVisibility',
] as const

type Members = Pick<
  BrowserWindow,
  | `${'set' | 'is'}${keyof typeof FLAGS}`
  | `${'set' | 'get'}${keyof typeof VALUES}`
  | `set${(typeof SETTINGS)[number]}`
>

/** The records have the names of the setters, without their "set"; a test can read them. */
export function createRecords(options: BrowserWindowConstructorOptions) {
  const given = Object.entries(options).map(([name, value]) => [
    name.charAt(0).toUpperCase() + name.slice(1),
    value,
  ])
  const records: Record<string, unknown> = {
    ...FLAGS,
    ...VALUES,
    ...Object.fromEntries(given),
    FullScreenable: options.fullscreenable ?? true,
    ParentWindow: options.parent ?? null,
  }
  const members: Record<string, unknown> = {}
  const read = (name: string) => () => records[name]
  for (const name in FLAGS) members[`is${name}`] = read(name)
  for (const name in VALUES) members[`get${name}`] = read(name)
  for (const name of [...Object.keys(FLAGS), ...Object.keys(VALUES), ...SETTINGS])
    members[`set${name}`] = (value: unknown) => {
      records[name] = value
    }
  return { records, members: members as unknown as Members }
}
