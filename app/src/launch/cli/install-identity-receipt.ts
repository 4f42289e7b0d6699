/** Creates the device identity during the installer's prewarm, and leaves the result in a file for the installer. */
import fs from 'node:fs'
import path from 'node:path'
import { removeLeftover } from '../../lib/atomic-file'
import { OPTIONS } from '../options'
import { EXIT_FAILED } from './device-identity-init'
import { isPrewarmMode } from './prewarm-intent'

const RESULT_OPTION = `${OPTIONS.installIdentityResult}=`

export interface InstallIdentityOptions {
  /** The identity step; returns its exit code. */
  initialize: () => number
  /** Must not throw. */
  log: (line: string) => void
  argv?: readonly string[]
  platform?: NodeJS.Platform
}

/** Never throws. A prewarm that is asked for no receipt leaves the identity alone. */
export function prepareInstallIdentity({
  initialize,
  log,
  argv = process.argv,
  platform = process.platform,
}: InstallIdentityOptions): void {
  const option = argv.find(argument => argument.startsWith(RESULT_OPTION))
  const receiptPath = option?.slice(RESULT_OPTION.length) ?? ''
  if (platform !== 'win32' || !isPrewarmMode(argv) || !path.isAbsolute(receiptPath)) return

  removeLeftover(receiptPath) // an earlier run's success must not pass for this one's
  const startedAt = performance.now()
  const code = codeOf(initialize)
  const result = [`code=${code}`, `elapsed_ms=${Math.round(performance.now() - startedAt)}`]
  const isWritten = publish(receiptPath, ['[identity]', 'schema=1', ...result])
  log(`[install-identity-prewarm] ${result.join(' ')} receipt=${isWritten ? 'written' : 'failed'}`)
}

function codeOf(initialize: () => number): number {
  try {
    return initialize()
  } catch {
    return EXIT_FAILED
  }
}

function publish(receiptPath: string, lines: string[]): boolean {
  const pendingPath = `${receiptPath}.pending`
  try {
    fs.writeFileSync(pendingPath, lines.map(line => `${line}\r\n`).join(''), { flag: 'wx' })
    fs.renameSync(pendingPath, receiptPath)
    return true
  } catch {
    return false
  } finally {
    removeLeftover(pendingPath)
  }
}
