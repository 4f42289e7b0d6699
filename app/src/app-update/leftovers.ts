/** What interrupted updates have left. All of it is known by its name, so that nothing else is ever removed. */
import { execFile } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { promisify } from 'node:util'
import { errorMessage } from '../lib/coded-error'
import { macTool } from '../lib/system-tools'
import { compareVersions } from '../lib/versions'
import { RESOURCE_VERSION_PATTERN } from '../runtimes/registry'
import type { Chain } from './chains'

/** An installer, or the beginning of one with its side record. */
const INSTALLER = /^(\w+)_([\d.]+)\.(exe|zip)(\.partial(\.meta)?)?$/
const HELPER_FILE = /^(node|install-helper|install-request|install-heartbeat)-.+\.(exe|cjs|json)$/
const SET_ASIDE = /^(pending|install-result)\.json\.completed-/

/** The files in the chain's folder that belong to updates up to that version, and to the helpers of all. */
export function leftoversUpTo(version: string, { updateRoot, installerPrefix }: Chain): string[] {
  const isOldInstaller = (name: string) => {
    const [, prefix, packaged = ''] = INSTALLER.exec(name) ?? []
    const isOurs = prefix === installerPrefix && RESOURCE_VERSION_PATTERN.test(packaged)
    return isOurs && compareVersions(packaged, version) <= 0
  }
  return fs
    .readdirSync(updateRoot)
    .filter(name => isOldInstaller(name) || HELPER_FILE.test(name) || SET_ASIDE.test(name))
    .map(name => path.join(updateRoot, name))
}

/** The application that was replaced, and what its successor was unpacked into. Both lie beside the bundle. */
export async function removeReplacedBundles({ appBundle, log }: Pick<Chain, 'appBundle' | 'log'>) {
  if (!appBundle) return
  const { dir, base } = path.parse(appBundle)
  const isBackup = (name: string) =>
    name.startsWith(`${base}.backup-`) && /^\d+-\d+$/.test(name.slice(`${base}.backup-`.length))
  try {
    const left = (await fs.promises.readdir(dir)).filter(
      name => name.startsWith('.install-staging-') || isBackup(name),
    )
    // Deleted by the system's own program: in Electron, Node.js takes app.asar for a folder and can't remove it.
    const paths = left.map(name => path.join(dir, name))
    if (left.length > 0) await promisify(execFile)(macTool('rm'), ['-rf', '--', ...paths])
  } catch (error) {
    log(`replaced application left: ${errorMessage(error)}`)
  }
}
