/** What a test's function finds in the running client, besides Electron's module and devshell's tools. */
import type {
  BrowserWindow,
  WebContentsDidStartNavigationEventParams as NavigationStart,
  WebFrameMain,
} from 'electron'
import type { DrivenElectron } from '../../devshell/control.ts'

export type MainProcess = DrivenElectron & ReturnType<typeof clientTools>

/** Goes over as text, like the test's function. */
export function clientTools(electron: DrivenElectron, devshellFolder: string) {
  const { createRequire } = process.getBuiltinModule('node:module')
  const require = createRequire(`${electron.app.getAppPath()}/index.js`)

  function findMainWindow(): BrowserWindow | undefined {
    const { MIN_WIDTH, MIN_HEIGHT } = require('./src/window/window-state')
    const isMain = (window: BrowserWindow) =>
      `${window.getMinimumSize()}` === `${MIN_WIDTH},${MIN_HEIGHT}`
    return electron.BrowserWindow.getAllWindows().find(isMain)
  }

  /** Throws while there is none. */
  function mainWindow(): BrowserWindow {
    const window = findMainWindow()
    if (!window) throw new Error('There is no main window')
    return window
  }

  return {
    mainWindow,

    /**
     * Loads a page in the main window. If the client replaces it meanwhile, as it does for a document, loads it again.
     * A page that redirects itself counts as shown.
     */
    async showInMainWindow(url: string): Promise<void> {
      const aborted = -3
      const { once } = process.getBuiltinModule('node:events')
      const page = mainWindow().webContents
      let isLedByPage = false
      const watch = ({ isMainFrame, isSameDocument, initiator }: NavigationStart) => {
        if (isMainFrame && !isSameDocument) isLedByPage = !!initiator
      }
      page.on('did-start-navigation', watch)
      try {
        for (;;) {
          const error = await page.loadURL(url).catch(error => error)
          if (!error) return
          if (error.errno !== aborted) throw error
          if (page.isLoading()) await once(page as never, 'did-stop-loading')
          if (isLedByPage) return
        }
      } finally {
        page.off('did-start-navigation', watch)
      }
    },

    /** The first frame of any window or view whose address matches; without a pattern, the main window's top frame. */
    findFrame(address?: RegExp): WebFrameMain | undefined {
      if (!address) return findMainWindow()?.webContents.mainFrame
      return electron.webContents
        .getAllWebContents()
        .flatMap(({ mainFrame }) => mainFrame.framesInSubtree)
        .find(({ url }) => address.test(url))
    },

    /** A module of the built client, such as "src/lib/values". */
    load: <Module>(file: string): Module => require(`./${file}`),

    /** The stand-in of a native library as the client has it, such as "user32.windows". */
    standIn: <Module>(name: string): Module =>
      require(`${devshellFolder}/platform/${process.platform}/libraries/${name}.ts`),
  }
}
