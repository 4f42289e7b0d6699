/**
 * A chain's pending record: which installer lies verified in its folder, and whether the install helper has it. A start that
 * finds a record loads this file before it shows anything, so it imports little.
 */
import fs from 'node:fs'
import path from 'node:path'
import { writeFileAtomic } from '../lib/atomic-file'
import { codedError } from '../lib/coded-error'
import { isFile } from '../lib/file-kind'
import { type Fields, fieldsOf, textOf } from '../lib/values'
import { RESOURCE_VERSION_PATTERN } from '../runtimes/registry-rows'
import type { Chain } from './chains'

export const MD5_PATTERN = /^[0-9a-f]{32}$/

interface HelperRecord {
  pid: number
  startedAt: string
  /** The copy of Node.js that runs the helper; on macOS the application's own executable does. */
  nodePath: string | null
  scriptPath: string
  requestPath: string
  heartbeatPath: string
}

export interface AppUpdatePending {
  schemaVersion: 1
  operationId: string
  appName: string
  state: 'ready' | 'installing'
  fromVersion: string
  targetVersion: string
  force: boolean
  platform: string
  arch: string
  installerPath: string
  md5: string
  size: number
  downloadedAt: string
  helper?: HelperRecord | null
}

/**
 * Null for a ready update whose installer is gone. An interrupted install is returned even then: it must be recovered.
 */
export function getPending(chain: Chain): AppUpdatePending | null {
  const pending = readPending(chain)
  return pending?.state === 'ready' && !isFile(pending.installerPath) ? null : pending
}

export function markInstalling(chain: Chain, operationId: string, helper: HelperRecord) {
  const pending = getPending(chain)
  if (pending?.state !== 'ready' || pending.operationId !== operationId)
    throw codedError('APP_UPDATE_PENDING_INVALID', 'pending is not ready for install')
  return writePending(chain, { ...pending, state: 'installing', helper })
}

/** Null when the record is another operation's, or cannot be written: that must not keep the client from running. */
export function restoreReady(chain: Chain, operationId: string): AppUpdatePending | null {
  const pending = readPending(chain)
  if (!pending || pending.operationId !== operationId) return null
  const { helper: _, ...rest } = pending
  try {
    return writePending(chain, { ...rest, state: 'ready' })
  } catch (error) {
    chain.log(`pending could not be restored operationId=${operationId}: ${error}`)
    return null
  }
}

/** Deletes the chain's whole folder. What Windows still holds there is discarded at a later start. */
export function discardPending(chain: Chain) {
  try {
    fs.rmSync(chain.updateRoot, { recursive: true, force: true })
  } catch (error) {
    chain.log(`pending could not be discarded: ${error}`)
  }
}

export function writePending(chain: Chain, pending: AppUpdatePending): AppUpdatePending {
  writeFileAtomic(chain.pendingPath, JSON.stringify(pending, null, 2))
  return pending
}

/** The installer's path must be the chain's own, so that a record can never point outside the folder. */
export function pendingIsShaped(chain: Chain, value: unknown): value is AppUpdatePending {
  const record = fieldsOf(value)
  const version = textOf(record.targetVersion)
  return (
    record.schemaVersion === 1 &&
    (['appName', 'platform', 'arch'] as const).every(name => record[name] === chain[name]) &&
    (record.state === 'ready' || record.state === 'installing') &&
    RESOURCE_VERSION_PATTERN.test(version) &&
    MD5_PATTERN.test(textOf(record.md5)) &&
    isSize(record.size) &&
    path.resolve(textOf(record.installerPath)) === chain.installerPath(version)
  )
}

function isSize(value: unknown): boolean {
  const size = /^\d+$/.test(textOf(value)) ? Number(value) : value
  return Number.isSafeInteger(size) && Number(size) > 0
}

function readPending(chain: Chain): AppUpdatePending | null {
  const record = readRecord(chain.pendingPath)
  return pendingIsShaped(chain, record) ? { ...record, size: Number(record.size) } : null
}

/** A file that is missing, unreadable or no JSON object has no fields. */
export function readRecord(file: string): Fields {
  try {
    return fieldsOf(JSON.parse(fs.readFileSync(file, 'utf8')))
  } catch {
    return {}
  }
}
