/**
 * Keeps the last attestation across restarts, for when the service can't be reached. Every operation ends before it
 * returns, so a write for an old login can never land after its removal.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { retryWhileHeld, writeFileAtomic } from '../../lib/atomic-file'
import { errorMessage, publicErrorCode } from '../../lib/coded-error'
import { fieldsOf, textOf } from '../../lib/values'

const STORE_VERSION = 2
const VM_ID_RE = /^[0-9a-f]{32}$/

export interface Proof {
  identityHash: string
  authContextHash: string
  /** Empty when the service has refused the login. */
  vmIds: string[]
  updatedAt: number
}

/** Lies beside the device identity, whose folder no environment variable changes. */
export function defaultStoreFile(): string {
  return path.join(os.homedir(), '.orvodesk', 'identity', 'local-preview-attestation.json')
}

export function createProofFile(file: string, log: (line: string) => void) {
  return {
    read(identityHash: string): Proof | undefined {
      const { version, vmIds, ...stored } = readFields()
      const authContextHash = textOf(stored.authContextHash)
      if (version !== STORE_VERSION || stored.identityHash !== identityHash) return
      if (!/^[0-9a-f]{64}$/.test(authContextHash) || !Array.isArray(vmIds)) return
      const updatedAt = Number(stored.updatedAt ?? 0)
      return { identityHash, authContextHash, vmIds: validVmIds(vmIds), updatedAt }
    },

    write: (proof: Proof) =>
      attempt('write', () =>
        writeFileAtomic(file, JSON.stringify({ version: STORE_VERSION, ...proof })),
      ),

    remove: () => attempt('remove', () => retryWhileHeld(() => fs.rmSync(file, { force: true }))),
  }

  function readFields() {
    try {
      return fieldsOf(JSON.parse(fs.readFileSync(file, 'utf8')))
    } catch {
      return {} // without a proof the service is asked
    }
  }

  /** Only logs a failure. A file that can't be removed names its account and device, so it is of no use to others. */
  function attempt(action: string, operation: () => unknown) {
    try {
      operation()
    } catch (error) {
      log(`attestation cache ${action} failed: ${describeFailure(error)}`)
    }
  }
}

/** In lower case, ascending, each once. */
export function validVmIds(values: unknown[]): string[] {
  const ids = values.map(value => textOf(value).toLowerCase()).filter(id => VM_ID_RE.test(id))
  return [...new Set(ids)].sort()
}

export function describeFailure(error: unknown): string {
  return publicErrorCode(error, errorMessage(error)) || 'unknown'
}
