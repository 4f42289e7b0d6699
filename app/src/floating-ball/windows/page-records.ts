/** One record for each floating window: who its page is, how its load goes, and whether it has failed. */
import type { BrowserWindow, WebContents } from 'electron'
import { steadyNow } from '../../lib/clock'
import { sendToFrame, topFrame } from '../../lib/frames'
import type { PushChannel } from '../../lib/messages'
import { quietly } from '../../lib/quietly'
import { fieldsOf, textOf } from '../../lib/values'
import { watchNavigations } from '../../window/navigation-watcher'
import type { Log, PageRecord, WindowCallbacks } from '../contracts'
import type { Surface } from '../records'

/** Chromium's code for a load that another navigation took over. */
const ABORTED = -3

export type Diagnostic = (stage: string, fields?: string) => void

export interface FloatingWindowRecord extends PageRecord {
  window: BrowserWindow
  page: WebContents
  diagnostic: Diagnostic
  /** The page has failed or is spoilt. The window is replaced when it is next needed. */
  requiresReload: boolean
  /** The revision of the pet's settings that the page was last told of. */
  petSettingsRevision?: number
  reportUnavailable(stage: string, error: unknown): void
}

interface Attachment {
  surface: Surface
  token: string
  url: string
  diagnostic?: Diagnostic
  /** The window has closed, or its page's process has ended. */
  onPageGone?(): unknown
  onFailed?(): unknown
}

export interface BallVisibility {
  suppressed: boolean
  /** Whether the ball is meant to be shown. */
  requested: boolean
}

export type PageRecords = ReturnType<typeof createPageRecords>

export function createPageRecords(
  { log, onWindowUnavailable, onCancelImageHandoffs }: WindowCallbacks,
  visibility: Readonly<BallVisibility>,
) {
  const records = new Map<WebContents, FloatingWindowRecord>()
  let windowCount = 0

  return {
    windowDiagnostic,
    of: (page: WebContents) => records.get(page),
    all: () => [...records.values()],

    attach(window: BrowserWindow, attachment: Attachment): FloatingWindowRecord {
      const { surface, token, url, diagnostic = windowDiagnostic(surface) } = attachment
      const record: FloatingWindowRecord = {
        surface,
        token,
        url,
        window,
        page: window.webContents,
        diagnostic,
        requiresReload: false,
        imageHandoff: null,
        documentGeneration: 0,
        voiceRequestId: null,
        onCancelImageHandoffs,
        reportUnavailable(stage, error) {
          const isGone = window.isDestroyed() || records.get(record.page) !== record
          diagnostic(stage, `outcome=${isGone ? 'cancelled' : 'failed'} ${describeFailure(error)}`)
          if (isGone) return
          record.requiresReload = true
          attachment.onFailed?.()
          onWindowUnavailable('UNAVAILABLE')
        },
      }
      records.set(record.page, record)
      traceFirstStages(record)
      watchPage(record, attachment)
      return record
    },
  }

  function windowDiagnostic(surface: Surface, sink: Log = log): Diagnostic {
    const prefix = `window_id=${++windowCount} surface=${surface}`
    const startedAt = steadyNow()
    return (stage, fields) =>
      quietly(() =>
        sink(
          `${prefix} stage=${stage} duration_ms=${steadyNow() - startedAt}${fields ? ` ${fields}` : ''}`,
        ),
      )
  }

  function traceFirstStages({ window, page, diagnostic }: FloatingWindowRecord) {
    const stopWatching = watchNavigations(page, {
      loaded() {
        stopWatching()
        diagnostic('did-finish-load', 'outcome=success')
      },
    })
    window.once('ready-to-show', () =>
      diagnostic(
        'ready-to-show',
        `suppressed=${visibility.suppressed} requested=${visibility.requested}`,
      ),
    )
    window.once('show', () => diagnostic('first-show', `suppressed=${visibility.suppressed}`))
  }

  function watchPage(
    { window, page, diagnostic, reportUnavailable }: FloatingWindowRecord,
    { onPageGone }: Attachment,
  ) {
    page.setWindowOpenHandler(() => ({ action: 'deny' }))
    page.on('will-attach-webview', event => event.preventDefault())
    page.on('preload-error', (_event, _path, error) => reportUnavailable('preload-error', error))
    page.on('render-process-gone', (_event, details) => {
      onPageGone?.()
      reportUnavailable('render-process-gone', details)
    })
    window.once('closed', () => {
      diagnostic('closed')
      onPageGone?.()
      records.delete(page)
    })
  }
}

export function loadPage(record: FloatingWindowRecord) {
  record.diagnostic('load-start')
  record.window.loadURL(record.url).catch(error => {
    // A page that redirects itself has not failed, and a failure that is known has been reported.
    if (error?.errno !== ABORTED && !record.requiresReload)
      record.reportUnavailable('load-url', error)
  })
}

/** A page that is still loading misses the message, and asks for the state once it starts. */
export function pushToPage<Payload>(
  { page }: FloatingWindowRecord,
  channel: PushChannel<Payload>,
  payload: Payload,
) {
  sendToFrame(topFrame(page), channel, payload)
}

/** Codes only: an error's text can hold an address, a path or a token. */
function describeFailure(error: unknown): string {
  const { errno, code, reason, exitCode } = fieldsOf(error)
  const namedCode = /^[A-Z0-9_-]{1,64}$/.test(textOf(code)) ? code : 'UNAVAILABLE'
  const fields = [`code=${Number.isInteger(errno) ? errno : namedCode}`]
  if (/^[a-z-]{1,40}$/.test(textOf(reason))) fields.push(`reason=${reason}`)
  if (Number.isInteger(exitCode)) fields.push(`exit_code=${exitCode}`)
  return fields.join(' ')
}
