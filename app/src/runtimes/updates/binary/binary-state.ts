/** Remembers which version belongs to which installed file, so that an executable is run only after it has changed. */
import path from 'node:path'
import { fieldsOf, isRecord, textOf } from '../../../lib/values'
import { readJson } from '../../deployment/deployed-tree'
import { RESOURCE_VERSION_PATTERN } from '../../registry'
import { writeJsonAtomically } from '../atomic-files'
import type { Target } from '../components'

export const BINARY_STATE_FILE = 'binary-state.json'

export interface VerifiedBinary {
  artifact: string
  path: string
  version: string
  md5: string
  size: number
}

export function createBinaryState(updateRoot: string, { platform, arch }: Target) {
  const stateFile = path.resolve(updateRoot, BINARY_STATE_FILE)

  return {
    stateFile,

    /** Null unless the entry describes this very file. */
    versionOf(file: Omit<VerifiedBinary, 'version'>): string | null {
      // An artifact without an entry has no version that fits the pattern, so it ends as null like
      // a malformed entry.
      const entry = fieldsOf(readEntries()[file.artifact])
      const version = textOf(entry.version)
      // All four conditions are needed: a core that was replaced or moved by something else must
      // not inherit the version of the earlier file.
      const fits =
        RESOURCE_VERSION_PATTERN.test(version) &&
        entry.md5 === file.md5 &&
        entry.size === file.size &&
        path.resolve(textOf(entry.path)) === file.path
      return fits ? version : null
    },

    record({ artifact, version, md5, size, path }: VerifiedBinary, source: 'probe' | 'update') {
      // The time is set for a probe as well, so it tells when the entry was written and not
      // necessarily when an update took place.
      const entry = { version, md5, size, path, activatedAt: new Date().toISOString(), source }
      // The file is written as a whole, so the entries of other artifacts are read again and
      // carried over.
      const artifacts = { ...readEntries(), [artifact]: entry }
      writeJsonAtomically(stateFile, { schemaVersion: 1, platform, arch, artifacts })
    },
  }

  function readEntries() {
    const state = fieldsOf(readJson(stateFile))
    // A state of another schema, platform or arch reads as empty, and the next record replaces it
    // entirely.
    const isOwn = state.schemaVersion === 1 && state.platform === platform && state.arch === arch
    return isOwn && isRecord(state.artifacts) ? state.artifacts : {}
  }
}
