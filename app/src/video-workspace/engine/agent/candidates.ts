/**
 * Copies of a project that an agent changes. The agent works on one copy; what is checked, rendered and published is a
 * second one that it doesn't know, so that nothing can change in between.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'
import { codedError } from '../../../lib/coded-error'
import { isVideoEntryIn, PROJECT_FOLDER, STORE_FOLDER } from '../entry'
import { videoOpenError } from '../open-failure'
import { copyFiles, surveyFolder } from '../project/copies'
import { readRevision } from '../project/files'
import { framesOf } from '../project/film'
import { publishCopy } from '../project/publication'
import { type FilmFolder, type ProjectSnapshot, readFilmFolder } from '../project/snapshot'
import { limitSize, readBlob, storeFolder } from '../project/store'
import type { MissingEdit } from '../source/missing-edits'
import type { VideoRuntime } from '../VideoRuntime'
import type { VideoService } from '../VideoService'
import { type BlankScene, blankScenes, changedScenes, type DrawScene } from './blank-scenes'

export interface VideoAgentOptions {
  sessionId: string
  /** The real path of the task's work folder. */
  workspace: string
  /** The name of the `.workbench` file. */
  entryName: string
  /** Whether the agent may use the project now; a rejection means no. */
  allowed(options?: { recovering?: boolean }): Promise<boolean>
}

export interface AgentCall {
  signal?: AbortSignal
}

/** A checked copy, which lies in the folder `publishing/<id>`. */
export interface CheckedCopy {
  id: string
  film: FilmFolder
  /** What the agent should know about the copy. It may be intended. */
  warnings?: string[]
  /** The one of them that says which words of the user are the old ones again. */
  takenBack?: string
}

const DENIED = '视频编辑授权已失效，原工程和修改副本已保留'
const CANCELLED = '本轮视频修改已取消，副本已保留'
export const CHANGED = '修改副本在检查后已变化，请重新检查'
export const NO_COPY = '修改副本不存在或已失效，请重新准备。返回的 projectPath 相对于任务的工作目录'
export const BASE_CHANGED =
  '视频工程已变化，请读取当前修订（工程损坏时请重新诊断），并重新准备修改副本'
const PUBLISHED_BEFORE =
  '此副本已经发布，之后写入其中的修改没有发布。请读取当前修订，重新准备修改副本后再修改并提交'
const MISSING =
  '在副本中已失效，画面会恢复原文。除非有意删除，请恢复原来的元素层级，或按 project.json 中 instanceEdits 的内容写入源码，再重新提交或合成'
const MAYBE_MISSING =
  '可能已失效：副本中的这些文字由代码拼成，与修改时的原文不同就会恢复。请核对画面，必要时把 project.json 中 instanceEdits 的文字写入源码，再重新提交或合成'
const TAKEN_BACK =
  '的修改在副本中又变回了原文。请写回用户的文字，再重新提交或合成；如果有意恢复原文，直接再次提交即可'
/** Texts in quotes, and between elements. */
const WORDS = /"[^"\n]*"|'[^'\n]*'|`[^`]*`|>[^<>{}]+</g
const BLANK_SCENES = '的中间一帧没有任何内容。除非有意留白，请检查场景的组件或元素'
const LONGEST_NAME = 40
const MAX_FRAMES = 100
const CLIP_OR_SOUND = /\.(mp4|m4v|mov|webm|mp3|m4a|aac|wav|ogg)$/i

export type Candidates = ReturnType<typeof createCandidates>

export function createCandidates(
  service: VideoService,
  runtime: VideoRuntime,
  { sessionId, workspace, entryName, allowed }: VideoAgentOptions,
) {
  const project = path.join(workspace, PROJECT_FOLDER)
  const pathOf = async (editingId: string) =>
    path.join(await storeFolder(workspace, 'edits'), editingId)

  return {
    authorize,

    /** Rejects if the film's code names a file that isn't there. A copy is given by its id. */
    async demandFiles(of: FilmFolder | string) {
      const film = typeof of === 'string' ? await readFilmFolder(await pathOf(of)) : of
      const missing = film ? await missingFiles(film).catch(() => []) : []
      if (missing.length) throw fileMissing(missing)
    },

    /** Copies the project at this revision. */
    async copyRevision(revision: string, signal?: AbortSignal) {
      await authorize(signal)
      const film = await service.snapshot(sessionId)
      if (film.revision !== revision) throw codedError('BASE_CHANGED', BASE_CHANGED)
      const copy = await makeCopy(film.hashes.keys())
      const isWhole = (await readRevision(copy.folder)).revision === revision
      if (!isWhole) throw codedError('BASE_CHANGED', BASE_CHANGED)
      return copy
    },

    /** Copies whatever can be copied of a project that may be damaged. */
    async copyDamaged(fingerprint: string, signal?: AbortSignal) {
      await authorize(signal)
      const before = await surveyFolder(project)
      if (before.fingerprint !== fingerprint) throw codedError('BASE_CHANGED', BASE_CHANGED)
      const copy = await makeCopy(before.files)
      const after = await surveyFolder(project)
      if (after.fingerprint !== fingerprint) throw codedError('BASE_CHANGED', BASE_CHANGED)
      return copy
    },

    revisionOf: async (editingId: string) => (await readCopy(editingId)).revision,

    /**
     * Copies the agent's copy as it is now, and checks that it opens, compiles and draws these frames. Faults that
     * `base`, the film from which the agent's copy was made, already has are accepted.
     */
    async check(
      editingId: string,
      frames: number[],
      { signal, base }: AgentCall & { base?: FilmFolder } = {},
    ): Promise<CheckedCopy> {
      await authorize(signal)
      const id = randomUUID()
      const folder = path.join(await storeFolder(workspace, 'publishing'), id)
      try {
        // Links and too many files are refused before anything is copied.
        const { hashes } = await readCopy(editingId)
        await copyFiles(await pathOf(editingId), folder, hashes.keys())
        const film = await readFilmFolder(folder)
        if (!film) throw videoOpenError('PROJECT_CHANGING')
        if (!isVideoEntryIn(folder, entryName))
          throw videoOpenError('PROJECT_FILE_INVALID', new Error(`no valid ${entryName}`))
        const total = framesOf(film.project.scenes)
        if (base) {
          assertFramesExist(frames, Math.max(total, framesOf(base.project.scenes)))
          await assertNothingLost(film, base)
        }
        // The agent may have shortened the film.
        const shown = new Set(frames.map(frame => Math.min(frame, total - 1)))
        const missing = await runtime.compile(film)
        // The blank scenes are searched while the requested frames are drawn, since the agent waits for both.
        const draw: DrawScene = request => runtime.drawFrame(film, request)
        const changed = base
          ? await changedScenes(film, base, module => runtime.filesOf(film, module))
          : new Set<string>()
        const blank = blankScenes(film, changed, draw)
        for (const frame of shown) {
          signal?.throwIfAborted()
          await runtime.drawFrame(film, { frame })
        }
        const takenBack = base && (await wordsTakenBack(film, base))
        const others = base ? await warningsOf(film, base, missing, await blank) : []
        const warnings = takenBack ? [takenBack, ...others] : others
        return { id, film, takenBack, ...(warnings.length && { warnings }) }
      } catch (error) {
        await fs.promises.rm(folder, { recursive: true, force: true })
        throw signal?.aborted ? new Error(CANCELLED) : error
      }
    },

    /** Puts the checked copy in the project's place, unless that or the agent's copy has changed. Returns the revision. */
    async publish(
      editingId: string,
      { id, film }: CheckedCopy,
      isBase: () => Promise<boolean>,
      signal?: AbortSignal,
    ): Promise<string> {
      const isCurrent = async () => (await readCopy(editingId)).revision === film.revision
      await service.exclusive(sessionId, async () => {
        // A publication that failed has removed what was checked.
        if (!(await isCurrent()) || !fs.existsSync(film.folder))
          throw codedError('CANDIDATE_CHANGED', CHANGED)
        await authorize(signal)
        const mayRollBack = () => isAllowed({ recovering: true })
        const isPublished = await publishCopy(workspace, id, isBase, mayRollBack)
        if (!isPublished) throw codedError('BASE_CHANGED', BASE_CHANGED)
      })
      // The agent's copy is no longer needed, unless the agent is still writing to it. If removing it fails, the
      // publication is still a success.
      await isCurrent()
        .then(async is => is && removeCopy(editingId, film.revision))
        .catch(() => {})
      return film.revision
    },

    /** For a repeated publication: rejects if the agent has written something since, as that would not be published. */
    async demandNothingNew(editingId: string, published: string) {
      if (!fs.existsSync(await pathOf(editingId))) return
      const isSame = await readCopy(editingId).then(
        ({ revision }) => revision === published,
        () => false,
      )
      if (!isSame) throw codedError('CANDIDATE_PUBLISHED', PUBLISHED_BEFORE)
    },

    isRevision: (revision: string) => async () =>
      (await readRevision(project)).revision === revision,

    async discard(copy: CheckedCopy | undefined) {
      if (!copy) return
      const folder = path.join(await storeFolder(workspace, 'publishing'), copy.id)
      await fs.promises.rm(folder, { recursive: true, force: true })
    },
  }

  /** Warns of missing changes and blank scenes, but only of those that `base` doesn't have already. */
  async function warningsOf(
    film: FilmFolder,
    base: FilmFolder,
    missing: string[],
    blank: BlankScene[],
  ): Promise<string[]> {
    const before = missing.length
      ? await runtime.compile(base).catch(() => [...missing]) // a film that doesn't compile has shown no texts
      : []
    const isNew = (text: string) => {
      const known = before.indexOf(text)
      if (known >= 0) before.splice(known, 1)
      return known < 0
    }
    const texts = list(missing.filter(isNew))
    const maybe = (await newlyInDoubt(film, base)).filter(text => !missing.includes(text))
    const empty = list(blank.filter(({ error }) => !error).map(({ name }) => name))
    const failed = blank.filter(({ error }) => error)
    return [
      ...(texts ? [`用户对${texts}的直接修改${MISSING}`] : []),
      ...(maybe.length ? [`用户对${list(maybe)}的直接修改${MAYBE_MISSING}`] : []),
      ...(empty ? [`场景${empty}${BLANK_SCENES}`] : []),
      ...failed.map(({ name, error }) => `场景${list([name])}的中间一帧无法绘制：${error}`),
    ]
  }

  /**
   * Names the words that the user has replaced since the agent's last version, and that the copy has again: an agent may write a
   * whole file as it remembers it. All steps of the history are the user's.
   */
  async function wordsTakenBack(film: FilmFolder, base: FilmFolder): Promise<string | undefined> {
    const { history } = base as Partial<ProjectSnapshot>
    const steps = history?.steps.slice(0, history.cursor) ?? []
    const files = steps.flatMap(step => step.files).filter(file => film.hashes.has(file.path))
    const first = new Map(files.reverse().map(file => [file.path, file.before]))
    const fits = limitSize()
    const found = Array.from(first, async ([name, before]) => {
      const files = await Promise.all([
        readBlob(workspace, before, fits),
        ...[base, film].map(({ folder }) => fs.promises.readFile(path.join(folder, name))),
      ])
      const [old, own, now] = files.map(countWords) as [WordCounts, WordCounts, WordCounts]
      const texts = [...now.keys()]
      const isKept = (word: string) => texts.some(text => text.includes(word))
      const isLost = [...own.keys()].some(word => !old.has(word) && !isKept(word))
      // Another text may have the same words still, so they are counted.
      const isBack = ([word, count]: [string, number]) =>
        Math.min(count, now.get(word) ?? 0) > (own.get(word) ?? 0)
      return isLost ? [...old].filter(isBack).map(([word]) => word) : []
    })
    const words = (await Promise.all(found).catch(() => [])).flat()
    return words.length ? `用户对${list(words)}${TAKEN_BACK}` : undefined
  }

  /** Changed texts that the agent has the source put together now, so that their changes may not fit any more. */
  async function newlyInDoubt(film: FilmFolder, base: FilmFolder): Promise<string[]> {
    const isChanged = film.project.scenes.some(({ instanceEdits }) => instanceEdits?.length)
    if (!isChanged) return []
    const keyOf = ({ sceneId, instance }: MissingEdit) => JSON.stringify([sceneId, instance])
    try {
      const before = new Set((await service.maybeMissingIn(base)).map(keyOf))
      const now = await service.maybeMissingIn(film)
      return now.filter(edit => !before.has(keyOf(edit))).map(({ text }) => text)
    } catch {
      return [] // sources that take too long to read say nothing
    }
  }

  async function authorize(signal?: AbortSignal) {
    if (signal?.aborted) throw new Error(CANCELLED)
    if (!(await isAllowed())) throw new Error(DENIED)
    if (signal?.aborted) throw new Error(CANCELLED)
  }

  function isAllowed(options?: { recovering: boolean }): Promise<boolean> {
    return allowed(options).then(
      answer => answer === true,
      () => false,
    )
  }

  /** Rejects if the film uses a missing or wrong file that `base` doesn't: it could be previewed, but not rendered. */
  async function assertNothingLost(film: FilmFolder, base: FilmFolder) {
    // If reading the sources takes too long, the film is accepted without this check.
    const before = await missingFiles(base).catch(() => undefined)
    if (!before) return
    const used = await service.assetsOf(film).catch(() => [])
    const lost = used.filter(name => !film.hashes.has(name) && !before.includes(name))
    if (lost.length) throw fileMissing(lost)
    for (const name of used) {
      const isNew = film.hashes.get(name) !== base.hashes.get(name)
      if (isNew && CLIP_OR_SOUND.test(name) && (await isText(path.join(film.folder, name))))
        throw new Error(`视频使用的文件不是视频或声音：${name}`)
    }
  }

  /** What the film's code names and the project lacks. */
  async function missingFiles(film: FilmFolder): Promise<string[]> {
    return (await service.assetsOf(film)).filter(name => !film.hashes.has(name))
  }

  async function readCopy(editingId: string) {
    const folder = await pathOf(editingId)
    if (!fs.existsSync(folder)) throw codedError('CANDIDATE_MISSING', NO_COPY)
    return readRevision(folder)
  }

  /**
   * Removes the copy as a whole or not at all, since a half-removed one would look changed by the agent. So it is first
   * moved to where the agent writes nothing, and moved back if the agent has written to it until then.
   */
  async function removeCopy(editingId: string, published: string) {
    const folder = await pathOf(editingId)
    const removed = path.join(await storeFolder(workspace, 'publishing'), randomUUID())
    await fs.promises.rename(folder, removed)
    const isSame = await readRevision(removed, folder).then(
      ({ revision }) => revision === published,
      () => false,
    )
    if (isSame) await fs.promises.rm(removed, { recursive: true })
    else await fs.promises.rename(removed, folder)
  }

  async function makeCopy(names: Iterable<string>) {
    const editingId = randomUUID()
    const folder = path.join(await storeFolder(workspace, 'edits'), editingId)
    try {
      await copyFiles(project, folder, names)
    } catch (error) {
      await fs.promises.rm(folder, { recursive: true, force: true })
      throw error
    }
    return { editingId, folder, projectPath: `${STORE_FOLDER}/edits/${editingId}` }
  }
}

const list = (names: string[]) => names.map(name => `“${name.slice(0, LONGEST_NAME)}”`).join('、')

type WordCounts = Map<string, number>

function countWords(code: Buffer): WordCounts {
  const counts: WordCounts = new Map()
  for (const match of String(code).match(WORDS) ?? []) {
    const word = match.slice(1, -1).trim()
    if (word) counts.set(word, (counts.get(word) ?? 0) + 1)
  }
  return counts
}

/** Such as the page "404 Not Found" that a download has stored under a clip's name. An empty file counts as one too. */
async function isText(file: string): Promise<boolean> {
  const start = await buffer(fs.createReadStream(file, { end: 4095 }))
  return start.every(byte => byte > 7)
}

const fileMissing = (names: string[]) =>
  codedError('ASSET_MISSING', `视频使用的文件不存在：${names.join('、')}`)

export function parseFrames(value: unknown): number[] {
  const isValid =
    Array.isArray(value) &&
    value.length > 0 &&
    value.length <= MAX_FRAMES &&
    value.every(frame => Number.isInteger(frame) && frame >= 0)
  if (!isValid) throw codedError('INVALID_ARGUMENT', '检查帧无效，请提供 1 至 100 个帧号')
  return value
}

export function assertFramesExist(frames: number[], total: number) {
  const missing = frames.filter(frame => frame >= total)
  if (missing.length)
    throw codedError('INVALID_ARGUMENT', `检查帧 ${missing.join('、')} 不存在，视频共 ${total} 帧`)
}

export interface Review {
  sha256?: string
  summary: string
  frames: number[]
}

/** What the agent has seen of the film that it wants to publish. */
export function parseReview(value: unknown): Review {
  const { sha256, summary, frames } = (value ?? {}) as Partial<Review>
  const isText = typeof summary === 'string' && summary.trim() !== '' && summary.length <= 4000
  if (!isText) throw codedError('INVALID_ARGUMENT', '检查结论无效')
  return { sha256, summary, frames: parseFrames(frames) }
}
