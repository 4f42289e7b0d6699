/**
 * Hands a film that doesn't open to the task's agent: the user's click becomes a request and a draft in the chat, which
 * the user sends; the agent repairs a copy. The name of a project grants nothing, so account, folder and path are proved
 * at every step.
 */
import { randomUUID } from 'node:crypto'
import { realpath } from 'node:fs/promises'
import path from 'node:path'
import type { App } from 'electron'
import { EditorToolError } from '../../editor-service/tool'
import { readFrameSnapshot, runInFrame } from '../../lib/frames'
import { pageScript } from '../../lib/page-script'
import { type Fields, textOf } from '../../lib/values'
import type { appendToFrame, ChatFrame } from '../chat/draft-delivery'
import { PROJECT_FOLDER, videoPath } from '../engine/entry'
import {
  type AgentContext,
  type GetAuthorizationScope,
  type ReadPreview,
  TASK_ID,
} from './edit-service'
import { createRepairDrafts, isFor, isOwner, type RepairProject, refusal } from './repair-drafts'
import type { VideoRepairRequests } from './repair-requests'
import type { CreateRepairEngine, RepairEngine } from './task-engine'

const ANNOUNCE_MS = 5000
/**
 * Runs in the chat's page, not in this process, and gets the revision and the project as its
 * argument.
 */
const ANNOUNCEMENT = path.join(__dirname, 'repair-announcement.page.js')

export interface RepairServiceOptions {
  app: Pick<App, 'getVersion'>
  createEngine: CreateRepairEngine
  getAuthorizationScope: GetAuthorizationScope
  /** Stays the same when the account logs in again. */
  getAccountKey: () => Promise<string>
  /** Whether the task's page may read the file. */
  checkPath: (filePath: string) => Promise<boolean>
  isTaskWorkspace: (taskId: string, workspace: string) => Promise<boolean>
  requests: VideoRepairRequests
  deliver: typeof appendToFrame
  readPreview: ReadPreview
}

/**
 * One project as opened by one task under one login. The object itself is the grant: once the map
 * holds another under the same name, `authorize` refuses this one.
 */
interface Binding extends RepairProject {
  entryName: string
  /**
   * The authorization at the time of binding. Empty means that there was none, and such a binding
   * is not authorized.
   */
  scope: string
  /**
   * A promise, so that calls made while the engine is being built share it.
   */
  engine?: Promise<RepairEngine>
  /** The chat that last acted on the project. */
  ownerFrame?: ChatFrame
  /**
   * Keeps a repeated commit of the same revision from reopening the project in the page again.
   */
  notifiedRevision?: string
  /**
   * The running `request` or `fill`, shared by further clicks until it settles.
   */
  pageFlight?: Promise<unknown>
}

/** The chat's frame that asks. */
export type PageOwner = ChatFrame

export type VideoRepairService = ReturnType<typeof createVideoRepairService>

/**
 * `bind` names a project, `page` serves the chat and `invoke` the agent; all three go through
 * `authorize`. The drafts ask for their diagnosis through `invoke` as well, so the page's click
 * and the agent's calls use one engine per binding.
 */
export function createVideoRepairService(options: RepairServiceOptions) {
  const { getAuthorizationScope, getAccountKey, requests, readPreview } = options
  const bindings = new Map<string, Binding>()
  const drafts = createRepairDrafts({
    ...{ requests, getAccountKey },
    clientVersion: () => options.app.getVersion(),
    deliver: options.deliver,
    diagnose: ({ sessionId, projectRef }) => invoke('diagnose', { sessionId, projectRef }),
  })
  let isDisposed = false

  // Answers false for any failure, including a folder that is gone. It is asked again after slow
  // steps, because a yes holds only for the moment.
  async function authorize(binding: Binding): Promise<boolean> {
    const { projectRef, sessionId, workspace, entryName, entryPath, scope, origin } = binding
    const isBound = () => !isDisposed && bindings.get(projectRef) === binding
    // Looks at the binding after the awaited scope, so one revoked in the meantime doesn't pass.
    const isInScope = async () => (await getAuthorizationScope(origin)) === scope && isBound()
    try {
      // The scope is compared first and last, since the login may change during the checks of the
      // disk in between. The workspace must still resolve to itself: a folder replaced by a link
      // fails here.
      return (
        isBound() &&
        scope !== '' &&
        (await isInScope()) &&
        (await realpath(workspace)) === workspace &&
        (await videoPath(workspace, `${PROJECT_FOLDER}/${entryName}`)) === entryPath &&
        (await options.checkPath(entryPath)) &&
        (await options.isTaskWorkspace(sessionId, workspace)) &&
        (await isInScope())
      )
    } catch {
      return false
    }
  }

  async function demand(binding: Binding) {
    if (!(await authorize(binding))) throw refusal()
  }

  /** A project keeps its `projectRef` when the account's authorization changes. The engine of the old binding ends. */
  function add(binding: Binding): Binding {
    const replaced = bindings.get(binding.projectRef)
    // The new binding takes the name before the old engine is released, so that engine's `allowed`
    // already says no.
    bindings.set(binding.projectRef, binding)
    if (replaced) release(replaced)
    return binding
  }

  async function openEngine(binding: Binding) {
    // Starting from a resolved promise turns an error thrown by `createEngine` into a rejection,
    // handled like any other failed build.
    binding.engine ??= Promise.resolve().then(() => {
      const { sessionId, workspace, entryName } = binding
      // The engine gets the check itself, not its present answer, and can ask before each of its
      // own steps.
      const allowed = () => authorize(binding)
      return options.createEngine({ sessionId, workspace, entryName, allowed })
    })
    const building = binding.engine
    // A failed build is forgotten so that the next call tries anew; the comparison spares an
    // engine that has taken its place.
    building.catch(() => {
      if (binding.engine === building) binding.engine = undefined
    })
    const { repair } = await building
    // Building takes time, so the rights are proved again before the engine is handed out.
    await demand(binding)
    return repair
  }

  // Takes the name and the task from untrusted input: both must fit a binding, and the binding
  // must be authorized, before an engine is built or used.
  async function invoke(action: string, input: Fields, { signal }: AgentContext = {}) {
    const binding = bindings.get(textOf(input.projectRef))
    if (!binding || binding.sessionId !== input.sessionId) throw refusal()
    await demand(binding)
    // Comes before `openEngine`, so a cancelled call doesn't start a build.
    if (signal?.aborted)
      throw new EditorToolError('OPEN_CANCELLED', '本次修复已取消，原件与副本仍保留')
    const repair = await openEngine(binding)
    const editingId = textOf(input.editingId)
    switch (action) {
      case 'diagnose':
        return repair.diagnose({ signal })
      case 'prepare':
        return repair.prepare(textOf(input.baseFingerprint), { signal })
      case 'validate':
        return repair.validate(editingId)
      case 'cancel':
        return repair.cancel(editingId)
      case 'commit':
        return tellOfPublication(
          binding,
          await repair.commit(editingId, input.review, { signal }),
          true,
        )
      case 'status':
        return tellOfPublication(binding, await repair.status(editingId), false)
    }
    throw new EditorToolError('INVALID_ARGUMENT', '视频修复操作无效')
  }

  // Results without a published revision pass through unchanged. `commit` also tells the page;
  // `status` only looks at the preview.
  async function tellOfPublication(
    binding: Binding,
    result: { published: boolean; publishedRevision?: string },
    isNew: boolean,
  ) {
    const { published, publishedRevision: revision } = result
    if (!published || !revision) return result
    if (isNew && revision !== binding.notifiedRevision) {
      // Set before the announcement runs and not undone if that fails, so each binding announces a
      // revision once in a row.
      binding.notifiedRevision = revision
      announce(binding, revision).catch(() => {}) // the user can open the project by hand
    }
    const { sessionId, workspace } = binding
    // The repair is published by now, so an unreadable preview yields two false flags instead of
    // an error.
    const preview = await readPreview({ sessionId, workspace, revision }).catch(() => undefined)
    return {
      ...result,
      editorOpen: preview?.editorOpen === true,
      previewReady: preview?.previewReady === true,
    }
  }

  /** The chat's page opens the repaired project again by itself. */
  async function announce(binding: Binding, revision: string) {
    // Not awaited by the commit, so the rights may have ended before this runs.
    if (!(await authorize(binding))) return
    const frame = readFrameSnapshot(binding.ownerFrame?.frame)
    // The frame may show another chat since it last asked. The script compares the address once
    // more inside the page, as it may still move on before the script runs.
    if (!frame || frame.detached || !isOwner(binding, frame.url)) return
    const { sessionId, projectRef, origin } = binding
    const detail = { sessionId, projectRef, revision, origin }
    await runInFrame(frame, pageScript(ANNOUNCEMENT, detail), { deadlineMs: ANNOUNCE_MS })
  }

  async function revokeAll() {
    // The list is taken first and the map emptied before any engine is released: rights end at
    // once, while disposal may take longer.
    const revoked = [...bindings.values()]
    bindings.clear()
    await Promise.all(revoked.map(release))
  }

  return {
    /** Names a project that the task's page has tried to open; null when it may not be repaired from there. */
    async bind({
      sessionId,
      filePath,
      origin,
    }: {
      sessionId: string
      filePath: string
      origin: string
    }): Promise<{ projectRef: string } | null> {
      const folder = path.dirname(filePath)
      const isEntry =
        path.isAbsolute(filePath) &&
        path.extname(filePath).toLowerCase() === '.workbench' &&
        path.basename(folder) === PROJECT_FOLDER
      // Wants an absolute path to a `.workbench` file directly inside the project folder, so
      // `/task/<project folder>/film.workbench` gives `/task` as the workspace.
      if (isDisposed || !TASK_ID.test(sessionId) || !isEntry) return null
      const workspace = await realpath(path.dirname(folder))
      const entryName = path.basename(filePath)
      const entryPath = await videoPath(workspace, `${PROJECT_FOLDER}/${entryName}`)
      const scope = (await getAuthorizationScope(origin)) ?? ''
      const next = { sessionId, workspace, entryPath, entryName, scope, origin }
      // A binding from an earlier login doesn't count, even for the same file.
      const findKnown = () =>
        [...bindings.values()].find(binding => isFor(binding, next) && binding.scope === scope)
      const known = findKnown()
      if (known) return (await authorize(known)) ? { projectRef: known.projectRef } : null
      // A saved request lends its name to the project, so the chat's earlier references stay valid
      // after a restart or a new login.
      const saved = await requests.list(await getAccountKey())
      const projectRef = saved.find(request => isFor(request, next))?.projectRef ?? randomUUID()
      const binding = findKnown() ?? add({ ...next, projectRef }) // another opening may have been faster
      if (await authorize(binding)) return { projectRef: binding.projectRef }
      // Leaves the entry alone if a newer binding has taken the name while this one was being
      // checked.
      if (bindings.get(binding.projectRef) === binding) bindings.delete(binding.projectRef)
      return null
    },

    invoke,

    /** For the chat's page, which may only ask, fill in and copy. */
    async page(input: Fields, owner: PageOwner): Promise<unknown> {
      const binding = bindings.get(textOf(input.projectRef))
      if (!binding || !isOwner(binding, owner.url)) throw refusal()
      await demand(binding)
      const action = textOf(input.action)
      // Set only after the chat has been proved; the announcement of a repair goes to this frame.
      binding.ownerFrame = owner
      const isAllowed = () => authorize(binding)
      const work = () => drafts.answer(binding, action, input.diagnostic, owner, isAllowed)
      if (action !== 'request' && action !== 'fill') return work()
      // Clicks that come while one is running get its result, whichever of the two actions they
      // asked for, so that one draft is delivered. `pending` and `copy` don't wait for it.
      binding.pageFlight ??= work().finally(() => {
        binding.pageFlight = undefined
      })
      return binding.pageFlight
    },

    revokeAll,

    dispose() {
      // Set first, so that a `bind` still under way can't get its new binding authorized.
      isDisposed = true
      return revokeAll()
    },
  }
}

/**
 * Waits for an engine that is still being built and then disposes of it; a binding that never
 * needed one has nothing to release.
 */
async function release({ engine }: Binding) {
  await engine?.then(built => built.dispose()).catch(() => {}) // nobody is left to tell
}
