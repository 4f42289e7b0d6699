/**
 * Registers the bundle's share extensions with macOS anew at each start. The user's choice to enable or disable one
 * survives that; an extension on which the user never decided is enabled.
 */
import fs from 'node:fs'
import path from 'node:path'
import { publicErrorCode } from '../../../lib/coded-error'
import { type MacBundleOptions, refreshLaunchServices, runMacTool } from './launch-services'

const ELECTIONS: Record<string, string> = {
  '+': 'enabled',
  '-': 'disabled',
  '!': 'debug',
  '=': 'superseded',
  '?': 'unknown',
}
const USER_CHOICES: Record<string, string> = { enabled: 'use', disabled: 'ignore' }
const RECORD_HEADER =
  /^\s*([+\-!=?])?\s*(?:F\s+)?(com\.velk\.orvodesk\.desktop\.share(?:\.[a-z]+)?)(?:\(([^)]*)\)|\s|$)/

interface ShareExtension {
  bundleId: string
  bundleName: string
}

interface ExtensionOptions extends MacBundleOptions {
  /** The version that a record must carry. */
  version: string
}

interface Registration {
  status: string
  election?: string
}

/** Never rejects. The first extension that failed gives the combined status. */
export async function ensureShareExtensionsRegistered(
  extensions: readonly ShareExtension[],
  options: ExtensionOptions,
) {
  const launchServices = await refreshLaunchServices(options)
  const entries: Registration[] = []
  for (const extension of extensions)
    entries.push(
      await ensureShareExtensionRegistered(extension, options).catch(() => ({ status: 'failed' })),
    )
  const failed = entries.find(
    ({ status }) => status !== 'registered' && status !== 'already-registered',
  )
  const status = entries.some(entry => entry.status === 'registered')
    ? 'registered'
    : 'already-registered'
  const election = entries.every(entry => entry.election === 'enabled') ? 'enabled' : 'unknown'
  return { ...(failed ?? { status, election }), entries, launchServices }
}

async function ensureShareExtensionRegistered(
  { bundleId, bundleName }: ShareExtension,
  { execPath = process.execPath, run = runMacTool, version }: ExtensionOptions,
): Promise<Registration> {
  const contents = path.dirname(path.dirname(execPath))
  if (path.basename(contents) !== 'Contents') return { status: 'skipped' }
  const extension = path.join(contents, 'PlugIns', bundleName)
  if (!(await isBundled(extension))) return { status: 'not-bundled' }
  const query = async () =>
    readExtensionState(
      await run('pluginkit', ['-m', '-A', '-D', '-vv', '-i', bundleId]),
      extension,
      bundleId,
      version,
    )
  const elect = (choice: string) => run('pluginkit', ['-e', choice, '-i', bundleId]).then(query)

  const before = await query()
  // An upgrade in place keeps the path, so the old record has to go before the new bundle is added.
  if (before) await run('pluginkit', ['-r', extension])
  await run('pluginkit', ['-a', extension])
  let record = await query()
  const choice = before && USER_CHOICES[before.election]
  if (record && choice && record.election !== before.election) record = await elect(choice)
  if (record?.version !== version || (choice && record.election !== before.election))
    return { status: 'verification-failed' }

  let { election } = record
  // The extension is registered even when enabling it fails.
  if (election === 'default')
    election = await elect('use').then(
      elected => elected?.election ?? 'unknown',
      () => election,
    )
  return { status: before ? 'already-registered' : 'registered', election }
}

/** The record at this path with the expected version, else the last one there. */
function readExtensionState(
  registry: string,
  extension: string,
  bundleId: string,
  expectedVersion: string,
) {
  const records: { election: string; version: string | null }[] = []
  let header: RegExpExecArray | null = null
  for (const line of registry.split('\n')) {
    header = RECORD_HEADER.exec(line) ?? header
    const [, mark = '', id, version = null] = header ?? []
    const file = /^\s*Path = (.*)$/.exec(line)?.[1]
    if (id === bundleId && file && path.resolve(file) === path.resolve(extension))
      records.push({ election: ELECTIONS[mark] ?? 'default', version })
  }
  return records.find(({ version }) => version === expectedVersion) ?? records.at(-1)
}

async function isBundled(extension: string): Promise<boolean> {
  try {
    return (await fs.promises.stat(extension)).isDirectory()
  } catch (error) {
    if (publicErrorCode(error, '') === 'ENOENT') return false
    throw error
  }
}
