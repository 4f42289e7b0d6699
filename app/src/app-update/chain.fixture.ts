/** A chain in a scratch folder, and the files that an update leaves in it. */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { scratchFolder } from '../lib/scratch-folder.fixture'
import type { Fields } from '../lib/values'
import { createUpdateReports } from '../runtimes/updates/protocol/update-reports'
import { type Chain, describeChains } from './chains'
import { type AppUpdatePending, writePending } from './pending'

export const md5Of = (content: string | Buffer) => createHash('md5').update(content).digest('hex')

/**
 * Takes the paths and flags from the real `describeChains`, with only the home folder redirected.
 * Platform and architecture are fixed, so installers end in .exe and both chains are enabled on
 * whatever system the tests run.
 */
export function scratchChain(kind: 'full' | 'shell' = 'full') {
  const homeDir = scratchFolder()
  const installation = {
    isPackaged: true,
    isSupportedTarget: true,
    platform: 'win32',
    arch: 'x64',
    homeDir,
  }
  const lines: string[] = []
  const counted: Fields[] = []
  const diagnosed: Fields[] = []
  // Replaces the console logger of the chain, so a test can read the lines it wrote.
  const chain: Chain = { ...describeChains(installation)[kind], log: line => void lines.push(line) }
  const reports = createUpdateReports({
    sls: { log: record => diagnosed.push(record) },
    statistic: { report: (action, fields) => counted.push({ action, ...fields }) },
  })
  // Throws while the update folder does not exist, as nothing here creates it before a first file
  // is placed. Sorting makes the list comparable.
  const files = () => fs.readdirSync(chain.updateRoot).sort()
  return { homeDir, chain, reports, lines, counted, diagnosed, files }
}

/** A downloaded installer of 1.1.0 with its record. */
export function placePending(chain: Chain, changes: Partial<AppUpdatePending> = {}) {
  const { appName, platform, arch } = chain
  // The version is read first because the file name depends on it: with 1.2.0 the installer
  // becomes Orvodesk_setup_1.2.0.exe on disk and in the record alike. Hash and size fit the 9
  // bytes written, unless `changes`, which is spread last, overrides them.
  const { targetVersion = '1.1.0' } = changes
  const installerPath = chain.installerPath(targetVersion)
  placeFile(installerPath, 'installer')
  return writePending(chain, {
    schemaVersion: 1,
    operationId: 'op-1',
    appName,
    state: 'ready',
    fromVersion: '1.0.0',
    targetVersion,
    force: false,
    platform,
    arch,
    installerPath,
    md5: md5Of('installer'),
    size: 'installer'.length,
    downloadedAt: '2030-01-01T00:00:00.000Z',
    ...changes,
  })
}

/**
 * Carries the same operation id and version as `placePending` does by default, so the two records
 * belong together unless a test changes one.
 */
export function placeResult(chain: Chain, changes: Fields = {}) {
  const result = { schemaVersion: 1, operationId: 'op-1', targetVersion: '1.1.0' }
  placeFile(chain.resultPath, { ...result, state: 'success', exitCode: 0, ...changes })
}

/**
 * A string is written as it stands, which also allows content that is not valid JSON; anything
 * else is serialised.
 */
export function placeFile(file: string, content: string | object = ''): string {
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content))
  return file
}
