/** Runs the `default-opener` program, which asks macOS for a file's default application and changes it. */
import { execFile } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { promisify } from 'node:util'
import type { App } from 'electron'
import { fieldsOf } from '../../../lib/values'

const QUERY_LIMIT_MS = 10_000
const MAX_OUTPUT_BYTES = 4096

export interface DefaultOpenerResult {
  /** The system names an application for the file. */
  known: boolean
  /** That application is this client. */
  isDefault: boolean
}

export type DefaultOpener = (
  operation: 'query' | 'set',
  filePath: string,
) => Promise<DefaultOpenerResult>

export const UNKNOWN_DEFAULT: DefaultOpenerResult = { known: false, isDefault: false }

export function createDefaultOpener(app: Pick<App, 'isPackaged'>): DefaultOpener {
  return async (operation, filePath) => {
    if (process.platform !== 'darwin' || !app.isPackaged) return UNKNOWN_DEFAULT
    const helper = path.join(process.resourcesPath, 'default-opener')
    if (!fs.existsSync(helper)) return UNKNOWN_DEFAULT
    const bundle = path.resolve(process.execPath, '..', '..', '..')
    try {
      const { stdout } = await promisify(execFile)(helper, [operation, filePath, bundle], {
        timeout: operation === 'query' ? QUERY_LIMIT_MS : 0, // a change may wait for the user's consent
        maxBuffer: MAX_OUTPUT_BYTES,
      })
      const { known, isDefault } = fieldsOf(JSON.parse(stdout))
      return { known: known === true, isDefault: known === true && isDefault === true }
    } catch {
      return UNKNOWN_DEFAULT
    }
  }
}
