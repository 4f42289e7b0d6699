/** The steps by which a project can be taken back and forward again, also after a restart. */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { isRecord } from '../../../lib/values'
import { STORE_FOLDER } from '../entry'
import { parseForeignJson } from './foreign-json'
import { filesIn, isSha256, isUuid, remove, writeWhole } from './store'

/** A file's content before and after, as the names of blobs. */
export interface FileChange {
  path: string
  before: string
  after: string
}

export interface HistoryStep {
  /** Revisions of the project. */
  before: string
  after: string
  files: FileChange[]
}

export interface History {
  version: 1
  /** The id of the write that has stored this history. That is a write's last step: it tells that the write is done. */
  writtenBy: string
  /** The project's revision at the cursor. When the project has another one, somebody else has changed it. */
  revision: string
  /** How many of the steps are done and not undone. */
  cursor: number
  steps: HistoryStep[]
}

const MAX_STEPS = 100
/** Small, as the history is parsed in the client's main process. */
const MAX_BYTES = 2 ** 21
const UNNAMED_FOR_MS = 60_000

export const historyFile = (workspace: string) => path.join(workspace, STORE_FOLDER, 'history.json')

export const emptyHistory = (revision = ''): History => ({
  version: 1,
  writtenBy: randomUUID(),
  revision,
  cursor: 0,
  steps: [],
})

/** Undefined when it is damaged. */
export async function readHistory(workspace: string): Promise<History | undefined> {
  const file = historyFile(workspace)
  const status = fs.lstatSync(file, { throwIfNoEntry: false })
  if (!status) return emptyHistory()
  if (!status.isFile() || status.size > MAX_BYTES) return
  const value = parseForeignJson(await fs.promises.readFile(file, 'utf8'))
  return isHistory(value) ? value : undefined
}

/** The caller must have begun a journal. */
export async function writeHistory(workspace: string, history: History) {
  await writeWhole(workspace, historyFile(workspace), JSON.stringify(history))
}

/** Writes the same history again: readers see by the file's status that something was written meanwhile. */
export async function touchHistory(workspace: string) {
  const file = historyFile(workspace)
  const isThere = fs.lstatSync(file, { throwIfNoEntry: false })?.isFile()
  if (isThere) await writeWhole(workspace, file, await fs.promises.readFile(file))
  else await writeHistory(workspace, emptyHistory())
}

/** Adds steps. They take the place of those that were undone. */
export function addSteps(history: History, steps: HistoryStep[]): History {
  const first = steps[0]
  if (!first) return history
  const past = history.revision === first.before ? history.steps.slice(0, history.cursor) : []
  const all = [...past, ...steps].slice(-MAX_STEPS)
  return { ...emptyHistory(steps.at(-1)!.after), cursor: all.length, steps: all }
}

/** The step that undo or redo would take, and the history after it. */
export function stepOf(history: History, revision: string, direction: 'undo' | 'redo') {
  const isUndo = direction === 'undo'
  const step = history.steps[isUndo ? history.cursor - 1 : history.cursor]
  if (history.revision !== revision || !step) return
  const [before, after] = isUndo ? [step.after, step.before] : [step.before, step.after]
  const files = isUndo
    ? step.files.map(file => ({ path: file.path, before: file.after, after: file.before }))
    : step.files
  return {
    before,
    after,
    files,
    history: {
      ...history,
      writtenBy: randomUUID(),
      revision: after,
      cursor: history.cursor + (isUndo ? -1 : 1),
    },
  }
}

/** Whether the history's steps alone lead from the one revision to the other. */
export const isLinked = (history: History, revision: string, other: unknown) =>
  history.revision === revision &&
  history.steps.some(({ before, after }) => before === other || after === other)

/** Removes the contents that no step needs. New ones stay, as a write may be about to name them. */
export async function sweepBlobs(workspace: string, { steps }: History) {
  const needed = new Set(
    steps.flatMap(({ files }) => files.flatMap(({ before, after }) => [before, after])),
  )
  for (const file of filesIn(workspace, 'blobs')) {
    if (needed.has(path.basename(file))) continue
    const stats = await fs.promises.lstat(file).catch(() => undefined) // another process tidies too
    if (stats && Date.now() - stats.mtimeMs > UNNAMED_FOR_MS) await remove(file)
  }
}

function isHistory(value: unknown): value is History {
  if (!isRecord(value) || value.version !== 1 || !isUuid(value.writtenBy)) return false
  const { revision, cursor, steps } = value
  return (
    (revision === '' || isSha256(revision)) &&
    Array.isArray(steps) &&
    steps.length <= MAX_STEPS &&
    steps.every(isStep) &&
    steps.every((step, index) => index === 0 || steps[index - 1]!.after === step.before) &&
    Number.isInteger(cursor) &&
    Number(cursor) >= 0 &&
    Number(cursor) <= steps.length &&
    (!steps.length ||
      revision === (cursor ? steps[Number(cursor) - 1] : steps[0])?.[cursor ? 'after' : 'before'])
  )
}

function isStep(value: unknown): value is HistoryStep {
  return (
    isRecord(value) &&
    isSha256(value.before) &&
    isSha256(value.after) &&
    Array.isArray(value.files) &&
    value.files.every(isFileChange)
  )
}

export function isFileChange(value: unknown): value is FileChange {
  return (
    isRecord(value) &&
    typeof value.path === 'string' &&
    isSha256(value.before) &&
    isSha256(value.after)
  )
}
