/** Looks at a deployed folder. Whatever cannot be read counts as absent: nothing here throws. */
import fs from 'node:fs'
import path from 'node:path'
import { archiveIdentity } from '../archives/fingerprint'
import { markerIdentity, sameIdentity } from './identity'

/** Written last: it declares the tree complete for the identity that it names. */
export const MARKER_FILE = '.archive-ready.json'
export const DEFAULT_MARKER_FILE = MARKER_FILE
export const MANIFEST_FILE = 'manifest.json'

interface ExpectedTree {
  markerFile?: string
  expectedIdentity?: unknown
  requiredFiles?: readonly string[]
}

export function deploymentIsReady(
  folder: string,
  { markerFile = MARKER_FILE, expectedIdentity, requiredFiles = [] }: ExpectedTree,
): boolean {
  const committed = markerIdentity(readJson(path.join(folder, markerFile)))
  return sameIdentity(committed, expectedIdentity) && requiredFilesExist(folder, requiredFiles)
}

export function requiredFilesExist(folder: string, requiredFiles: readonly string[]): boolean {
  return requiredFiles.every(file => hasContent(path.join(folder, file)))
}

export function requiredFilesSummary(folder: string, requiredFiles: readonly string[]) {
  const status = Object.fromEntries(
    requiredFiles.map(file => [file, hasContent(path.join(folder, file))]),
  )
  return { status, missing: requiredFiles.filter(file => !status[file]) }
}

export function readJson(file: string): unknown {
  try {
    return JSON.parse(fs.readFileSync(file, 'utf8'))
  } catch {
    return null
  }
}

/** Whether anything is there, even a link to nowhere. */
export function pathExists(target: string): boolean {
  try {
    return fs.lstatSync(target, { throwIfNoEntry: false }) !== undefined
  } catch {
    return false
  }
}

/** Security software sometimes leaves an empty file in place of the one it took. */
export function hasContent(file: string): boolean {
  return (archiveIdentity(file)?.size ?? 0) > 0
}
