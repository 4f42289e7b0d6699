/**
 * A video project as its editor and its agent work on it: its state, and changes to it that are written whole or not at
 * all. May be called with `new`.
 */
import { type Fields, fieldsOf, isRecord, textOf } from '../../lib/values'
import {
  parseVideoDesignPatch,
  parseVideoMove,
  parseVideoPatch,
  parseVideoReplacedEdit,
  parseVideoTarget,
  parseVideoWriteTarget,
  VIDEO_DESIGN_KEYS,
  type VideoDesignPatch,
  type VideoPatch,
  type VideoScene,
  type VideoState,
  type VideoWriteCapabilities,
} from '../shared/videoEdit'
import { FILM_FILE } from './project/files'
import { type Film, parseFilm } from './project/film'
import { addSteps, type History, type HistoryStep, isLinked, stepOf } from './project/history'
import {
  type FilmFolder,
  type ProjectSnapshot,
  readLockedSnapshot,
  readSnapshot,
  rememberFilm,
} from './project/snapshot'
import { changesBetween, type ProjectState, stateOf } from './project/state'
import { tidy } from './project/unfinished-writes'
import { type ProjectWrite, writeProject } from './project/write'
import { withVideoProject } from './project-lock'
import {
  type Design,
  type Draft,
  draftOf,
  type KnownText,
  type Texts,
  textsOf,
  withScene,
} from './source/draft'
import { createSourceWorker, type SourceWorker } from './source-worker-host'

export interface VideoServiceOptions {
  /** The work folder that this session may use. */
  resolveWorkspace(id: string): Promise<string | null>
  canWrite(id: string): Promise<boolean>
  sources?: SourceWorker
}

export type VideoService = ReturnType<typeof VideoService>

export const STALE = '视频工程已变化，请刷新后重试'
const NO_ACCESS = '无法访问此视频工程，请从所在任务重新打开'
const NOT_NOW = '当前任务正在处理视频工程，请稍后再修改'
const READ_ONLY = '视频工程的历史记录已损坏，当前只能播放'
const NO_STEP = '没有可以撤销或重做的修改'
const MAX_DESIGNS = 50
const MAX_TEXT = 2000

export function VideoService(options: VideoServiceOptions) {
  const { sources = createSourceWorker() } = options
  /** Operations call `service.exclusive`, so that a host can put a function with a lock of its own in its place. */
  const service = {
    options,

    /** Runs the operation while nothing else works on the project. An operation must not call this again. */
    async exclusive<Result>(
      id: string,
      operation: () => Result | Promise<Result>,
    ): Promise<Result> {
      return withVideoProject(await workspaceOf(id), operation)
    },

    async snapshot(id: string): Promise<ProjectSnapshot> {
      const workspace = await workspaceOf(id)
      return (
        (await readSnapshot(workspace)) ??
        (await service.exclusive(id, () => readLockedSnapshot(workspace)))
      )
    },

    workspaceOf,

    async open(id: string): Promise<VideoState> {
      return describe(await service.snapshot(id))
    },

    /** Removes what writes have left whose process died. */
    async tidy(id: string) {
      const workspace = await workspaceOf(id)
      await service.exclusive(id, () => tidy(workspace))
    },

    /**
     * With `since`, an earlier revision, the input is a whole design: the answer tells whether the project has it, and of a
     * single instance also whether the picture shows it.
     */
    async inspect(id: string, revision: unknown, input: unknown): Promise<VideoWriteCapabilities> {
      const target = parseVideoWriteTarget(input)
      const snapshot = await service.snapshot(id)
      if (snapshot.revision !== revision) throw new Error(STALE)
      const isAsked = fieldsOf(input).since !== undefined && target.instance !== undefined
      return {
        revision: snapshot.revision,
        ...(await sources.ask(snapshot, 'inspect', target, knownOf(input))),
        ...(await traceOf(snapshot, input)),
        ...(isAsked && { isShown: await sources.ask(snapshot, 'isShown', target) }),
      }
    },

    /** Reads the sources ahead, so that the first selection is answered as fast as the others. */
    async prepareEditing(id: string) {
      await sources.ask(await service.snapshot(id), 'read')
    },

    locateSource: (snapshot: ProjectSnapshot, sourceId: string) =>
      sources.ask(snapshot, 'locate', sourceId),

    /** Returns the changes of which only the picture can tell whether it shows them. */
    maybeMissingIn: (film: FilmFolder) => sources.ask(film, 'maybeMissing'),

    /** Returns the names of the files that the film's code uses. */
    assetsOf: (film: FilmFolder) => sources.ask(film, 'assets'),

    /** Changes an element of the project file. */
    async edit(
      id: string,
      revision: unknown,
      elementId: unknown,
      patch: unknown,
    ): Promise<VideoState> {
      const parsed = parseVideoPatch(patch)
      return changeFilm(id, revision, draft => withElement(draft, elementId, parsed))
    },

    /**
     * Writes the designs as one step of the history. With `recordSteps` they are successive states of one text, and
     * each becomes a step; each is given as its whole difference from the source.
     */
    async applyDesigns(id: string, revision: unknown, designs: unknown, recordSteps?: unknown) {
      const isSteps = recordSteps === true
      const parsed = parseDesigns(designs, isSteps)
      return change(id, revision, snapshot => sources.ask(snapshot, 'design', parsed, isSteps))
    },

    async move(id: string, revision: unknown, move: unknown) {
      const { dx, dy, renderedTranslate: from = { x: 0, y: 0 }, ...target } = parseVideoMove(move)
      const pixels = (value: number) => `${Number(value.toFixed(2))}px`
      const translate = `${pixels(from.x + dx)} ${pixels(from.y + dy)}`
      return service.applyDesigns(id, revision, [{ ...target, patch: { translate } }])
    },

    /** Removes the design overrides of the older form. */
    async discardLegacy(id: string, revision: unknown) {
      return changeFilm(id, revision, draft =>
        draft.film.scenes.reduce((result, scene) => {
          const { transforms, ...kept } = scene
          return transforms ? withScene(result, kept as VideoScene) : result
        }, draft),
      )
    },

    async history(id: string, revision: unknown, direction: unknown) {
      if (direction !== 'undo' && direction !== 'redo') throw new Error('视频历史操作无效')
      return write(id, revision, async ({ revision, history }) => {
        const step = stepOf(history, revision, direction)
        if (!step) throw new Error(NO_STEP)
        return { files: step.files, texts: {}, passed: new Set(), history: step.history }
      })
    },

    /** Ends the process that reads the sources. */
    dispose: sources.dispose,
  }
  return service

  /**
   * Whether the project has the design. Elements keep their names only while nobody but the editor changes it. After that, only
   * words tell a text.
   */
  async function traceOf(
    snapshot: ProjectSnapshot,
    input: unknown,
  ): Promise<Pick<VideoWriteCapabilities, 'isWritten' | 'isTakenBack'>> {
    const { history, revision } = snapshot
    const { since, patch, words, sceneId } = fieldsOf(input)
    if (history !== undefined && isLinked(history, revision, since)) {
      const [texts] = await sources.ask(snapshot, 'design', parseDesigns([input], false), false)
      return { isWritten: !changesBetween(snapshot, stateOf(snapshot, texts!)).length }
    }
    if (since === undefined || Object.keys(fieldsOf(patch)).join() !== 'text') return {}
    const [scene, now, before] = [sceneId, fieldsOf(patch).text, words].map(textOf)
    return { isTakenBack: await sources.ask(snapshot, 'isTakenBack', scene!, now!, before!) }
  }

  async function workspaceOf(id: string): Promise<string> {
    const workspace = await options.resolveWorkspace(id)
    if (!workspace) throw new Error(NO_ACCESS)
    return workspace
  }

  function changeFilm(id: string, revision: unknown, make: (draft: Draft) => Draft) {
    return change(id, revision, async snapshot => {
      const draft = draftOf(snapshot)
      return [textsOf(draft, make(draft))]
    })
  }

  /** Writes the last state to the project, and each state as a step of the history. */
  function change(
    id: string,
    revision: unknown,
    make: (snapshot: ProjectSnapshot) => Promise<Texts[]>,
  ) {
    return write(id, revision, async snapshot => {
      const states = (await make(snapshot)).map(texts => stateOf(snapshot, texts))
      const last = states.at(-1)!
      const steps = stepsBetween(snapshot, states)
      if (!steps.length) return
      return {
        files: changesBetween(snapshot, last),
        texts: last.texts,
        passed: new Set(states.slice(0, -1).flatMap(({ texts }) => Object.values(texts))),
        history: addSteps(snapshot.history, steps),
      }
    })
  }

  /** All writes go through here. Whether they are allowed is asked before the preparation and again after it. */
  function write(
    id: string,
    revision: unknown,
    prepare: (
      snapshot: ProjectSnapshot & { history: History },
    ) => Promise<ProjectWrite | undefined>,
  ): Promise<VideoState> {
    return service.exclusive(id, async () => {
      const workspace = await workspaceOf(id)
      await checkWritable()
      const snapshot = await readLockedSnapshot(workspace)
      const { history } = snapshot
      if (snapshot.revision !== revision) throw new Error(STALE)
      if (!history) throw new Error(READ_ONLY)
      const prepared = await prepare({ ...snapshot, history })
      if (!prepared) return describe(snapshot)
      let film: Film = snapshot
      const isWritten = await writeProject(workspace, snapshot, prepared, async contents => {
        film = filmOf(snapshot, contents.get(FILM_FILE)?.toString()) // throws if the new project file is invalid
        await checkWritable()
      })
      if (!isWritten) throw new Error(STALE)
      const { history: now } = prepared
      rememberFilm(now.revision, film)
      return describe({ ...snapshot, ...film, revision: now.revision, history: now })
    })

    async function checkWritable() {
      if ((await options.canWrite(id)) !== true) throw new Error(NOT_NOW)
    }
  }
}

export function readOnlyReasonOf({ history }: ProjectSnapshot): string | undefined {
  return history ? undefined : READ_ONLY
}

function describe(snapshot: ProjectSnapshot): VideoState {
  const { revision, project, history } = snapshot
  const legacyTransforms = project.scenes.reduce(
    (sum, { transforms = [] }) => sum + transforms.length,
    0,
  )
  const readOnlyReason = readOnlyReasonOf(snapshot)
  return {
    revision,
    project,
    canUndo: !!history && stepOf(history, revision, 'undo') !== undefined,
    canRedo: !!history && stepOf(history, revision, 'redo') !== undefined,
    ...(legacyTransforms && { legacyTransforms }),
    ...(readOnlyReason && { readOnlyReason }),
  }
}

function stepsBetween(snapshot: ProjectSnapshot, states: ProjectState[]): HistoryStep[] {
  let before: ProjectSnapshot | ProjectState = snapshot
  return states.flatMap(after => {
    const step = {
      before: before.revision,
      after: after.revision,
      files: changesBetween(before, after),
    }
    before = after
    return step.files.length ? [step] : []
  })
}

/** The film that a new `project.json` describes. */
function filmOf({ project, text, modules, hashes }: ProjectSnapshot, changed = text): Film {
  if (changed === text) return { project, text, modules }
  return parseFilm(changed, JSON.stringify({ format: 'lattice', scenes: modules }), hashes)
}

const isEmpty = (patch: object) => Object.keys(patch).length === 0

export function parseDesigns(value: unknown, mayBeEmpty: boolean): Design[] {
  if (!Array.isArray(value) || !value.length || value.length > MAX_DESIGNS)
    throw new Error('视频设计修改无效')
  return value.map(entry => {
    const { target, patch, replaces, isOnlyText } = fieldsOf(entry)
    const isUntouched = (mayBeEmpty || replaces) && isRecord(patch) && isEmpty(patch)
    return {
      ...parseVideoWriteTarget(entry),
      target: parseVideoTarget(target),
      patch: isUntouched ? {} : { ...parseVideoDesignPatch(patch) },
      ...(isOnlyText === false && { isOnlyText }),
      ...knownOf(entry),
    }
  })
}

function knownOf(text: unknown): KnownText {
  const { original, replaces } = fieldsOf(text)
  return {
    ...(replaces !== undefined && { replaces: parseVideoReplacedEdit(replaces) }),
    ...(isRecord(original) && { original: originalOf(original) }),
  }
}

/** Observed values may lie outside what can be written. */
function originalOf(values: Fields): VideoDesignPatch {
  const known = Object.entries(values).filter(
    ([key, value]) =>
      VIDEO_DESIGN_KEYS.includes(key) &&
      (Number.isFinite(value) || (typeof value === 'string' && value.length <= MAX_TEXT)),
  )
  return Object.fromEntries(known)
}

function withElement(draft: Draft, elementId: unknown, patch: VideoPatch): Draft {
  const scenes = draft.film.scenes.filter(({ elements }) =>
    elements?.some(({ id }) => id === elementId),
  )
  const [scene] = scenes
  if (!scene || scenes.length > 1) throw new Error('无法确定要修改的视频元素，请重新选择')
  const elements = scene.elements.map(element =>
    element.id === elementId ? { ...element, ...patch } : element,
  )
  return withScene(draft, { ...scene, elements })
}
