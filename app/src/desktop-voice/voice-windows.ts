/** Makes and guards the two windows of a request: the voice window, and the card that stands in while that loads. */
import type { BrowserWindow, BrowserWindowConstructorOptions } from 'electron'
import { isAllowedUrl } from '../bridge/trusted-hosts'
import { fieldsOf } from '../lib/values'
import { FALLBACK_ARGUMENT, REQUEST_ARGUMENT } from './channels'
import { armDeadline, cancel, destroy, fail, LOAD_ABORTED } from './outcomes'
import { isChat, isLocalCard, setVoiceLevel } from './presentation'
import { createVoiceRequest, type VoiceRequest, voiceBounds } from './request'
import { isLive, type Voice, type VoiceRecord } from './voice'

/** Undefined when no trusted address of the workspace is known. */
export function createWindow(voice: Voice, userId: string, warming: boolean) {
  const entryUrl = voice.getEntryUrl()
  if (!entryUrl && !warming) voice.onUnavailable('WINDOW_FAILED')
  if (!entryUrl || !isAllowedUrl(entryUrl)) return

  const request = createVoiceRequest(userId, voice.electron.screen.getPrimaryDisplay())
  if (warming) request.phase = 'idle'
  const win = createCard(voice, request, {
    focusable: false,
    thickFrame: true, // Windows can resize only such a window, which a chat needs later
    webPreferences: { nodeIntegrationInSubFrames: true, backgroundThrottling: false },
  })
  const record: VoiceRecord = {
    ...request,
    win,
    url: voicePageUrl(entryUrl),
    entryUrl,
    contentsId: win.webContents.id,
    startedAt: performance.now(),
  }
  win.setIgnoreMouseEvents(true)
  voice.returnKeyboardOf(win)
  voice.records.set(record.contentsId, record)
  if (warming) voice.idle = record
  guard(voice, record)
  armDeadline(voice, record, 'START_TIMEOUT')
  loadVoicePage(voice, record)
  return record
}

export function loadVoicePage(voice: Voice, record: VoiceRecord) {
  record.win.loadURL(record.url).catch(error => {
    const { errno, code } = fieldsOf(error)
    if (!isLive(voice, record) || record.fallback || errno === LOAD_ABORTED) return
    voice.log(`voice navigation rejected code=${code || 'UNKNOWN'}`)
    fail(voice, record, 'WINDOW_FAILED')
  })
}

export function showPreparing(voice: Voice, record: VoiceRecord) {
  const card = createCard(voice, record, { thickFrame: false })
  const { id } = card.webContents
  const isCurrent = () => isLive(voice, record) && record.preparingWindow === card
  voice.preparingWindows.set(id, record)
  record.preparingWindow = card

  card.on('closed', () => {
    voice.preparingWindows.delete(id)
    if (record.preparingWindow === card) record.preparingWindow = undefined
  })
  insteadOfClosing(voice, card, () => cancel(voice, record))
  cancelOnEscape(voice, card, record)
  card.webContents.on('will-navigate', event => event.preventDefault())
  card.once('ready-to-show', () => {
    if (!isCurrent()) return
    setVoiceLevel(voice, card, true)
    card.showInactive()
    card.moveTop()
  })
  card
    .loadURL(voice.fallbackUrl)
    .catch(() => isCurrent() && voice.log('voice preparing page failed'))
}

function createCard(
  voice: Voice,
  { display, requestId }: VoiceRequest,
  options: BrowserWindowConstructorOptions,
): BrowserWindow {
  const window = new voice.electron.BrowserWindow({
    ...voiceBounds(display),
    show: false,
    frame: false,
    transparent: true,
    backgroundColor: '#00000000',
    hasShadow: false,
    roundedCorners: false,
    alwaysOnTop: true,
    skipTaskbar: true,
    resizable: false,
    fullscreenable: false,
    maximizable: false,
    minimizable: false,
    ...(voice.platform === 'darwin' && { type: 'panel', acceptFirstMouse: true }),
    ...options,
    webPreferences: {
      preload: voice.preloadPath,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      ...options.webPreferences,
    },
  })
  voice.givePageArguments(window, [
    `${REQUEST_ARGUMENT}=${requestId}`,
    `${FALLBACK_ARGUMENT}=${voice.fallbackUrl}`,
  ])
  window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }))
  return window
}

function guard(voice: Voice, record: VoiceRecord) {
  const { win } = record
  const page = win.webContents
  const refuseForeignTarget = (event: { url: string; preventDefault(): void }) => {
    if (!isAllowedUrl(event.url) && !isLocalCard(voice, record, event.url)) event.preventDefault()
  }
  page.on('will-navigate', refuseForeignTarget).on('will-redirect', refuseForeignTarget)
  page.on('will-attach-webview', event => event.preventDefault())
  page.on('render-process-gone', (_event, { reason }) => {
    voice.log(`voice renderer gone reason=${reason}`)
    fail(voice, record, 'WINDOW_FAILED')
  })
  page.on('did-fail-load', (_event, code, description, _url, isMainFrame) => {
    if (!isMainFrame || code === LOAD_ABORTED) return
    voice.log(`voice load failed code=${code} description=${description}`)
    fail(voice, record, 'WINDOW_FAILED')
  })
  win.on('closed', () => destroy(voice, record))
  // A submitted chat lives on behind its hidden window, with its draft and its answer.
  insteadOfClosing(voice, win, () => (record.submitted ? win.hide() : cancel(voice, record)))
  cancelOnEscape(voice, win, record)
}

/** The workspace's page doesn't know that Escape closes its card. In a chat the key is the page's own. */
function cancelOnEscape(voice: Voice, { webContents }: BrowserWindow, record: VoiceRecord) {
  webContents.on('before-input-event', (_event, { type, key, isComposing }) => {
    const closes = type === 'keyDown' && key === 'Escape' && !isComposing
    // A window must not be destroyed inside its own input event.
    if (closes && !isChat(record)) setImmediate(cancel, voice, record)
  })
}

/** A window that refused to close during the quit would cancel that. */
function insteadOfClosing(voice: Voice, window: BrowserWindow, act: () => void) {
  window.on('close', event => {
    if (voice.isQuitAllowed()) return
    event.preventDefault()
    act()
  })
}

function voicePageUrl(entryUrl: string): string {
  const url = new URL(entryUrl)
  url.searchParams.set('orvodesk_surface', 'desktop_voice')
  url.searchParams.delete('sid')
  url.searchParams.delete('session')
  return url.href
}
