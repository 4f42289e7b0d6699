/** Finds the request folders that earlier runs have left, and works out how long each may stay. */
import fs from 'node:fs/promises'
import path from 'node:path'
import { type Fields, fieldsOf, parseJson } from '../../../lib/values'
import {
  ATTACHMENT_READY_RETENTION_MS,
  CRASH_RESIDUE_TTL_MS,
  FAILED_RECEIPT_GRACE_MS,
  HANDOFF_VERSION,
  isTerminalStage,
  type TerminalStage,
} from '../constants'
import {
  type HandoffPlace,
  locateRequest,
  MANIFEST_FILE,
  RECEIPT_FILE,
  realPathWithin,
  realRootOf,
  UUID_RE,
} from './request-folder'
import { CLOCK_SKEW_MS, isManifestOf } from './validation'

export function cleanupDelayOf(stage: TerminalStage): number {
  return stage === 'failed' ? FAILED_RECEIPT_GRACE_MS : ATTACHMENT_READY_RETENTION_MS
}

/** Creates the root when it is missing. */
export async function listRequestIds(place: HandoffPlace): Promise<string[]> {
  await fs.mkdir(place.root, { recursive: true, mode: 0o700 })
  return (await fs.readdir(await realRootOf(place))).filter(name => UUID_RE.test(name))
}

/** Throws for anything but a request's own folder. No file in it can put the deadline off for ever. */
export async function deadlineOf(place: HandoffPlace, requestId: string, now: number) {
  const folder = await locateRequest(place, requestId)
  const manifest = await readOwnJson(folder, MANIFEST_FILE)
  const isPast = (time: unknown): time is number =>
    Number.isFinite(time) && (time as number) <= now + CLOCK_SKEW_MS
  if (!isManifestOf(manifest, requestId) || !isPast(manifest.createdAt))
    return Math.min((await fs.stat(folder)).mtimeMs, now) + CRASH_RESIDUE_TTL_MS

  const receipt = await readOwnJson(folder, RECEIPT_FILE)
  const { stage, createdAt } = receipt
  const isOwn = receipt.version === HANDOFF_VERSION && receipt.requestId === requestId
  if (isOwn && isTerminalStage(stage) && isPast(createdAt) && createdAt >= manifest.createdAt)
    return createdAt + cleanupDelayOf(stage)
  return manifest.createdAt + CRASH_RESIDUE_TTL_MS
}

async function readOwnJson(folder: string, name: string): Promise<Fields> {
  try {
    const file = path.join(folder, name)
    if (!(await fs.lstat(file)).isFile()) return {}
    return fieldsOf(parseJson(await fs.readFile(await realPathWithin(folder, file), 'utf8')))
  } catch {
    return {} // counts as absent
  }
}
