/** The file that commits a shared Python environment, and remembers how the tracing SDK's install went. */
import fs from 'node:fs'
import path from 'node:path'
import { fieldsOf } from '../../lib/values'
import { readJson } from '../deployment/deployed-tree'
import type { SharedRuntimeDescriptor } from './descriptor'

export const SHARED_ENV_MARKER = '.orvodesk-shared-env.json'
export const LANGFUSE_REQUIREMENT = 'langfuse>=4.0,<5'
export const LANGFUSE_MARKER_TAG = LANGFUSE_REQUIREMENT

/** As read from disk, so nothing is known of the types. */
export interface SharedEnvMarker {
  schemaVersion?: unknown
  pythonVersion?: unknown
  pythonAbi?: unknown
  /** The tag once the SDK is installed, else null. */
  langfuse?: unknown
  /** Failed installs in a row. */
  langfuseAttempts?: unknown
  langfuseLastFailedAt?: unknown
  preparedAt?: unknown
}

/** Empty when there is none that can be read. */
export function readMarker(descriptor: SharedRuntimeDescriptor): SharedEnvMarker {
  return fieldsOf(readJson(markerPath(descriptor)))
}

/** Written in place: a torn marker only costs an upgrade of the environment. */
export function writeMarker(descriptor: SharedRuntimeDescriptor, fields: SharedEnvMarker): void {
  const { pythonVersion, pythonAbi } = descriptor
  const marker = { ...fields, schemaVersion: 1, pythonVersion, pythonAbi }
  fs.writeFileSync(markerPath(descriptor), `${JSON.stringify(marker, null, 2)}\n`)
}

export function removeMarker(descriptor: SharedRuntimeDescriptor): void {
  fs.rmSync(markerPath(descriptor), { force: true })
}

export function failureCount({ langfuseAttempts }: SharedEnvMarker): number {
  const count = Math.floor(Number(langfuseAttempts))
  return Number.isFinite(count) && count > 0 ? count : 0
}

function markerPath({ sharedPythonDir }: SharedRuntimeDescriptor): string {
  return path.join(sharedPythonDir, SHARED_ENV_MARKER)
}
