/** What agents send to a tab's debugger. It goes there unchanged, unless it would reach beyond the tab or leave the web. */
import path from 'node:path'
import { codedError } from '../../lib/coded-error'
import { type Fields, textOf } from '../../lib/values'
import type { EmbeddedBrowserManager } from '../tabs/manager'
import { BLANK_URL, type Target } from '../tabs/tab'
import type { Attachments, Connection } from './attachments'

/** Chromium carries these out for the whole client, for all tabs, or for the session of the workspace's own pages. */
const BEYOND_THE_TAB = [
  /^(Browser|SystemInfo|Target|Tethering|Tracing)\./,
  /^Storage\.(clearCookies|getCookies|setCookies|runBounceTrackingMitigations)$/,
  // These sign the user out and delete what his own tabs have stored.
  /^(Network\.clearBrowserCookies|Storage\.clearDataFor(Origin|StorageKey))$/,
  /^ServiceWorker\.stopAllWorkers$/,
  /^Memory\.(setPressureNotificationsSuppressed|simulatePressureNotification)$/,
  // An empty list of features ends Chromium's main process, which is the client.
  /^Emulation\.setDisplayFeaturesOverride$/,
]

const ENDING_CHOOSER_GUARD = /^Page\.(disable|setInterceptFileChooserDialog)$/

export interface TabCommand {
  connection: Connection
  /** The protocol session. */
  sessionId: string
  target: Target
  method: string
  params: Fields
}

export function createTabCommands(manager: EmbeddedBrowserManager, attachments: Attachments) {
  return async function run(command: TabCommand): Promise<object> {
    const { target, sessionId, method, params } = command
    if (/^(Browser|Page)\.setDownloadBehavior$/.test(method)) return setDownloadBehavior(command)
    if (BEYOND_THE_TAB.some(pattern => pattern.test(method)))
      throw new Error(`'${method}' wasn't found`) // as Chromium says it
    if (method === 'Page.navigate' && !mayNavigate(target, textOf(params.url)))
      throw codedError('INVALID_URL')

    const send = () => target.webContents.debugger.sendCommand(method, params)
    // Some agents send it before every picture, and it takes the keyboard from the user.
    if (method === 'Page.bringToFront') return manager.keepKeyboard(target, send)
    attachments.noteCommand(sessionId, method, params)
    const result = manager.runCommand(command, send)
    if (ENDING_CHOOSER_GUARD.test(method)) attachments.guardFileChoosers(target)
    return result
  }

  function mayNavigate({ type }: Target, url: string): boolean {
    const ownPages = `chrome-extension://${manager.recorderCapability().extensionId}/`
    const { protocol = '', href } = URL.parse(url) ?? {}
    const isWeb = /^https?:$/.test(protocol) || href === BLANK_URL
    return isWeb || (!!type && url.startsWith(ownPages))
  }

  /** Chromium would send all downloads of the tabs' session to the agent's folder, the user's own too. */
  async function setDownloadBehavior({ connection, sessionId, target, params }: TabCommand) {
    const behavior = textOf(params.behavior)
    const downloadPath = textOf(params.downloadPath)
    const saves = behavior === 'allow' || behavior === 'allowAndName'
    if (!(saves ? path.isAbsolute(downloadPath) : ['default', 'deny'].includes(behavior)))
      throw codedError('INVALID_ARGUMENT')
    const frameId = params.eventsEnabled === true && (await mainFrameOf(target))
    const tell = (event: string, details: object) =>
      connection.send({ method: `Browser.${event}`, params: { frameId, ...details }, sessionId })
    const wanted = {
      folder: saves ? downloadPath : undefined,
      byId: behavior === 'allowAndName',
      tell: frameId ? tell : undefined,
    }
    const end = behavior === 'default' ? () => {} : manager.leaveDownloads(target, wanted)
    attachments.changeDownloads(sessionId, end)
    return {}
  }

  async function mainFrameOf(target: Target): Promise<string> {
    const command = { target, method: 'Page.getFrameTree', params: {} }
    const { frameTree } = await manager.runCommand(command, () =>
      target.webContents.debugger.sendCommand(command.method),
    )
    return frameTree.frame.id
  }
}
