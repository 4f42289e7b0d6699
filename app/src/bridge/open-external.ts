/** Hands the web and mail addresses of trusted pages to the system. Links of the client's own scheme are the pages' business. */
import type { Shell } from 'electron'
import type { Sls } from '../foundation/telemetry/sls'
import { errorMessage } from '../lib/coded-error'
import type { Outcome } from './channels'

const EXTERNAL_SCHEMES = ['http:', 'https:', 'mailto:']
const MAX_REPORTED_LENGTH = 500

interface ExternalOpenerOptions {
  shell: Pick<Shell, 'openExternal'>
  sls: Pick<Sls, 'log'>
}

export function createExternalOpener({ shell, sls }: ExternalOpenerOptions) {
  /** Doesn't wait for the system, which may take as long as the browser needs to start. */
  return function openExternal(address: string): Outcome {
    const url = URL.parse(address)
    if (!url || !EXTERNAL_SCHEMES.includes(url.protocol)) return { succ: false }
    try {
      shell.openExternal(address).catch(error => report(url, 'promise_rejection', error))
      return { succ: true }
    } catch (error) {
      report(url, 'sync_throw', error)
      return { succ: false }
    }
  }

  function report(url: URL, stage: string, error: unknown) {
    const message = errorMessage(error)
    console.error(
      `[external-url] open failed url=${url} ${(error as Error | null)?.stack ?? message}`,
    )
    sls.log({
      action: 'open_external',
      attr: 'fail',
      ext: message.slice(0, MAX_REPORTED_LENGTH),
      ext1: stage,
      ext2: url.protocol,
      ext3: url.hostname,
    })
  }
}
