/**
 * The client's half of every frame in a main window. It runs before the frame's own scripts and out of their reach,
 * and decides what the frame is offered; the main process checks each message again by its sender.
 */
import { contextBridge, ipcRenderer } from 'electron'
import {
  APP_COMMAND,
  type AppCommand,
  CHILD_PAGE_ALIVE,
  NETERROR_LOG,
  NETERROR_RETRY,
  OWN_PAGE,
  RECOVERY_RECONNECT,
  RECOVERY_RESTART,
} from '../bridge/channels'
import { isAllowedHost } from '../bridge/trusted-hosts'
import { type NeterrorPage, PAGE_LOG_EVENT, type RecoveryPage } from '../offline-page/page-objects'
import { isChildAliveMessage } from '../startup/recovery/heartbeat-page'
import { installZoomHud } from './zoom/zoom-indicator.page'
import { ZOOM_CHANGED } from './zoom/zoom-messages'

if (location.protocol === 'file:') serveOwnPage()
if (isAllowedHost(location.hostname)) serveTrustedFrame()

function serveOwnPage() {
  const page = ipcRenderer.sendSync(OWN_PAGE.name, location.href)
  if (page === 'neterror') serveNeterrorPage()
  if (page === 'recovery') serveRecoveryPage()
}

function serveNeterrorPage() {
  const neterrorPage: NeterrorPage = {
    retry: url => ipcRenderer.invoke(NETERROR_RETRY.name, { url }),
  }
  contextBridge.exposeInMainWorld('neterrorPage', neterrorPage)
  addEventListener(PAGE_LOG_EVENT, event => {
    ipcRenderer.send(NETERROR_LOG.name, (event as CustomEvent).detail)
  })
}

function serveRecoveryPage() {
  const recoveryPage: RecoveryPage = {
    reconnect: url => ipcRenderer.invoke(RECOVERY_RECONNECT.name, { url }),
    restart: () => ipcRenderer.invoke(RECOVERY_RESTART.name),
  }
  contextBridge.exposeInMainWorld('recoveryPage', recoveryPage)
}

function serveTrustedFrame() {
  offerCommands()
  if (window !== window.top) return
  addEventListener('message', relayFromChildFrame)
  installZoomHud({
    sendAppCommand(eventName, p1) {
      const command: AppCommand = { eventName, p1 }
      return ipcRenderer.invoke(APP_COMMAND.name, command)
    },
    onZoomChanged: listener =>
      ipcRenderer.on(ZOOM_CHANGED.name, (_event, state) => listener(state)),
  })
}

/** The page's own `external` object gives way to the client's. Pages may replace this one too, as in any browser. */
function offerCommands() {
  contextBridge.exposeInMainWorld('orvoDesktopBridge', { external: { AppCmd } })
  contextBridge.executeInMainWorld({
    func: () => {
      const page = window as never as { external: object; orvoDesktopBridge: { external: object } }
      page.external = { ...page.orvoDesktopBridge.external }
    },
  })
}

type CommandCallback = (status: 0 | -1, answer: string) => void

/** Older pages give a session and a module first, which nobody reads any more. */
function AppCmd(
  _session: unknown,
  _module: unknown,
  eventName: string,
  p1?: string,
  p2?: string,
  callback?: CommandCallback,
) {
  const command: AppCommand = { eventName, p1, p2 }
  ipcRenderer
    .invoke(APP_COMMAND.name, command)
    .then(answer => {
      // What it returns may be a promise, whose failure is no failure of the command.
      callback?.(0, typeof answer === 'string' ? answer : JSON.stringify(answer ?? ''))
    })
    .catch(() => callback?.(-1, ''))
    .catch(() => {}) // the page's own fault
}

/** The main process hears a child frame of another origin only through the page that holds it. */
function relayFromChildFrame({ source, data, origin }: MessageEvent) {
  const children = [...document.querySelectorAll('iframe')]
  if (!children.some(child => child.contentWindow === source)) return
  if (isChildAliveMessage(location.href, data?.action)) {
    ipcRenderer.send(CHILD_PAGE_ALIVE.name, { origin })
  }
}
