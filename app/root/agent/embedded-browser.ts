/** The embedded browser: its tabs, their login, the agents' endpoint and the recorder. Each loads when first needed. */
import { BrowserWindow, dialog, session, WebContentsView, webContents } from 'electron'
import { createCallerChecks, type FrameOwner } from '../../src/bridge/frame-owner'
import { EMBEDDED_BROWSER_PARTITION } from '../../src/embedded-browser/channels'
import { answerBrowserRequests } from '../../src/embedded-browser/requests'
import { resolveOrvodeskStateDir } from '../../src/foundation/core/core-paths'
import { errorMessage } from '../../src/lib/coded-error'
import { lazy } from '../../src/lib/lazy'
import type { Fields } from '../../src/lib/values'
import type { NotificationPresenter } from '../../src/notify/notification-presenter'
import { makeView } from '../../src/window/view-layers'
import type { Needs } from '../bootstrap'
import type { LoginCookies } from './login-cookies'

type ManagerModule = typeof import('../../src/embedded-browser/tabs/manager')
type MirrorModule = typeof import('../../src/embedded-browser/cookie-mirror')
type RecorderModule = typeof import('../../src/embedded-browser/recorder-loader')
type EndpointModule = typeof import('../../src/embedded-browser/endpoint/server')

interface Neighbours {
  getPresenter: () => NotificationPresenter
  loginCookies: Pick<LoginCookies, 'onBridgeStart'>
}

export type EmbeddedBrowser = ReturnType<typeof wireEmbeddedBrowser>

const log = (line: string) => console.log(`[embedded-browser] ${line}`)
const tabSession = () => session.fromPartition(EMBEDDED_BROWSER_PARTITION)

export function wireEmbeddedBrowser(
  client: Needs<'handlers' | 'mainWindow' | 'releases' | 'resolvePath'>,
  { getPresenter, loginCookies }: Neighbours,
) {
  const { handlers, mainWindow, releases, resolvePath } = client
  const overlayFactory = lazy(() => {
    const module: typeof import('../documents/document-overlays') = require('../documents/document-overlays')
    return module.makeModalOverlayFactory({ handlers, resolvePath })
  })
  const mirror = lazy(() => {
    const module: MirrorModule = require('../../src/embedded-browser/cookie-mirror')
    const made = module.createEmbeddedBrowserAuthCookieSync({
      sourceCookies: session.defaultSession.cookies,
      targetCookies: tabSession().cookies,
      log,
    })
    releases.add('embedded browser', made.dispose)
    return made
  })
  const manager = lazy(() => {
    const module: ManagerModule = require('../../src/embedded-browser/tabs/manager')
    return module.createEmbeddedBrowserManager({
      createView: options => makeView(WebContentsView, options),
      createNotificationOverlay: (win, onAction) => overlayFactory()(win, onAction),
      syncAuthCookies: () => mirror().sync(),
      getActiveWindow: () => BrowserWindow.getFocusedWindow(),
      dialog,
      presenter: getPresenter(),
      log,
    })
  })
  const recorder = lazy(() => {
    const module: RecorderModule = require('../../src/embedded-browser/recorder-loader')
    return module.createEmbeddedBrowserRecorderExtension({
      stateDir: resolveOrvodeskStateDir(),
      extensions: tabSession().extensions,
      getAllWebContents: () => webContents.getAllWebContents(),
      manager: manager(),
      log,
    })
  })
  releases.add('embedded browser', () => {
    recorder.ifMade()?.stop()
    manager.ifMade()?.dispose()
  })

  const checks = createCallerChecks({ windows: BrowserWindow, getMainWindow: mainWindow.current })
  answerBrowserRequests(handlers, checks, manager)
  loginCookies.onBridgeStart(() => mirror().start())

  return {
    clearSessions: () => manager.ifMade()?.clearSessions(),
    startRecorder: () => recorder().start(),
    setNotification: (owner: FrameOwner, input: Fields) => manager().setNotification(owner, input),

    /** Can wait until the first window opens: agents have no session before a page has loaded. */
    startEndpoint() {
      const module: EndpointModule = require('../../src/embedded-browser/endpoint/server')
      const endpoint = module.createEmbeddedBrowserCdpServer({ manager: manager(), log })
      endpoint.start().catch(error => log(`CDP endpoint unavailable: ${errorMessage(error)}`))
      releases.add('devtools endpoint', endpoint.close)
    },
  }
}
