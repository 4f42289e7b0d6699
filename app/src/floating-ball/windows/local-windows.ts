/** Opens the transparent windows that show the floating ball's own pages. */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { BrowserWindow, BrowserWindowConstructorOptions, Rectangle } from 'electron'
import { SURFACE_ARGUMENT, TOKEN_ARGUMENT } from '../channels'
import type { Log } from '../contracts'
import {
  type FloatingServices,
  floatingOptions,
  keepOnTop,
  LOCKED_DOWN_PAGE,
} from './floating-window'
import { LOCAL_PARTITION } from './local-session'
import { type FloatingWindowRecord, loadPage, type PageRecords } from './page-records'

const TRANSPARENT: BrowserWindowConstructorOptions = {
  transparent: true,
  backgroundColor: '#00000000',
  thickFrame: false,
  resizable: false,
  hasShadow: false,
  roundedCorners: false,
}

const BALL_PAGES = path.join(__dirname, '..', 'pages')
const PET_PAGES = path.join(__dirname, '..', '..', 'desktop-pets', 'pages')

export type LocalWindows = ReturnType<typeof createLocalWindows>

/** Throws when a page is missing. */
export function createLocalWindows(services: FloatingServices, records: PageRecords) {
  const { electron, platform, resolvePath, givePageArguments } = services
  const pageUrls = {
    ball: pageUrl('ball'),
    menu: pageUrl('menu'),
    prompt: pageUrl('prompt'),
    cards: pageUrl('cards', PET_PAGES),
  }
  type PageName = keyof typeof pageUrls
  const isOverFullScreen = new WeakMap<BrowserWindow, boolean>()

  return {
    /** To be called when the user may have changed whether the ball hides from full-screen windows. */
    applyWorkspacePolicies: () => records.all().forEach(applyWorkspacePolicy),

    /** Holds at most one window of this page. */
    slot(surface: PageName) {
      let record: FloatingWindowRecord | undefined
      const destroy = () => {
        const window = record?.window
        record = undefined
        window?.destroy()
      }
      return {
        destroy,
        record: () => record,
        /** The window's record. Undefined without a window, and when its page has failed. */
        working: () => (record?.requiresReload ? undefined : record),

        /** Replaces the window with a new, hidden one. */
        open(bounds: Rectangle, trace?: Log): FloatingWindowRecord {
          destroy()
          const opened = openWindow(surface, bounds, trace)
          record = opened
          opened.window.once('closed', () => {
            if (record === opened) record = undefined
          })
          return opened
        },
      }
    },
  }

  function openWindow(surface: PageName, bounds: Rectangle, trace?: Log): FloatingWindowRecord {
    const token = randomUUID()
    const diagnostic = records.windowDiagnostic(surface, trace)
    if (surface === 'ball') diagnostic('create-start')
    const window = new electron.BrowserWindow(windowOptions(surface, bounds))
    givePageArguments(window, [`${SURFACE_ARGUMENT}=${surface}`, `${TOKEN_ARGUMENT}=${token}`])
    if (surface === 'ball') diagnostic('created')
    const record = records.attach(window, { surface, token, url: pageUrls[surface], diagnostic })
    applyWorkspacePolicy(record)
    keepOnTop(window, services)
    record.page.on('will-navigate', event => event.preventDefault())
    loadPage(record)
    return record
  }

  function windowOptions(surface: PageName, bounds: Rectangle): BrowserWindowConstructorOptions {
    return {
      ...floatingOptions(platform),
      ...TRANSPARENT,
      ...bounds,
      // The menu closes when it loses the focus, so it needs to have it. The others would take it from where the user types.
      focusable: surface === 'menu',
      webPreferences: {
        ...LOCKED_DOWN_PAGE,
        sandbox: true,
        partition: LOCAL_PARTITION,
        preload: resolvePath(path.join(__dirname, '..', 'messages', 'local-page.preload.js')),
      },
    }
  }

  /** On macOS the ball follows the user to every Space, and to full-screen ones unless it is to hide there. */
  function applyWorkspacePolicy({ window, surface }: FloatingWindowRecord) {
    if (platform !== 'darwin' || surface === 'menu' || surface === 'entry' || window.isDestroyed())
      return
    const visibleOnFullScreen = services.getState().autoHideFullscreen === false
    if (isOverFullScreen.get(window) === visibleOnFullScreen) return
    // Otherwise Electron turns the client into an accessory application, which has no Dock icon.
    window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen, skipTransformProcessType: true })
    isOverFullScreen.set(window, visibleOnFullScreen)
  }
}

/** With links resolved: a message counts only when it comes from exactly this address. */
function pageUrl(name: string, folder = BALL_PAGES): string {
  const file = fs.realpathSync(path.join(folder, `${name}.html`))
  // Chromium writes a drive letter as a capital, however the client was started.
  return pathToFileURL(file.replace(/^[a-z]:/, drive => drive.toUpperCase())).href
}
