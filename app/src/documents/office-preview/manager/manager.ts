/**
 * The one owner of native document views. It lays an editor over the window of the page that asked, follows that
 * page's layout, and guards the editor's draft. A page reaches only the views that its own document opened.
 */
import type { BrowserWindow, WebContents } from 'electron'
import { isSameFrame, readFrameSnapshot, topFrame } from '../../../lib/frames'
import type { MessageHandlers, Sender } from '../../../lib/message-handlers'
import { fieldsOf } from '../../../lib/values'
import type { VideoHostHooks, VideoPreviewHost } from '../../../video-workspace/contracts'
import { VIDEO_RENDERER } from '../../../video-workspace/engine/entry'
import type {
  HostHooks,
  OfficePreviewManager,
  PdfZoom,
  Saved,
  SaveOptions,
  Surface,
  ViewKind,
  ViewOwner,
} from '../contracts'
import { OFFICE_PREVIEW_RENDERER_STATUS_CHANNEL, SLIDE_SHOW_STARTED } from '../editor-channels'
import type { ModuleHostFactory } from '../module-hosts'
import { createAgentAccess } from './agent-access'
import {
  abandonView,
  closeResource,
  closeView,
  discardView,
  leaveView,
  mayHoldDraft,
  requestCloseView,
  requestCloseViews,
  saveBesideUser,
  saveLatest,
  saveView,
} from './guards'
import { layoutView, setWindowTheme } from './layout'
import {
  createRuntimeLoader,
  RUNTIME_MODULES,
  type RuntimeLayout,
  type ThemeResolver,
} from './office-runtime'
import { createOpener, type Editor } from './opening'
import { createSessionHardener } from './sessions'
import { playSlideShow } from './slide-show'
import { createStage, type OfficeFrameDefaults, type StageOptions, type View } from './stage'
import { trackUnsavedChanges } from './unsaved'
import { readVideoPreview, type VideoTaskOptions } from './video-views'
import { releaseView, statusOf } from './view-life'
import { createWindowCleanup } from './window-cleanup'

/**
 * Input from pages is matched against these two lists, so a value outside them never gets into the
 * stored defaults.
 */
const SURFACES: Surface[] = ['right-panel', 'preview-modal']
const PDF_ZOOMS: PdfZoom[] = ['page-fit', 'page-width', 'actual-size']

export interface ManagerOptions extends StageOptions, VideoTaskOptions {
  handlers: MessageHandlers
  createTextEditor: (win: BrowserWindow, hooks: HostHooks) => Editor
  createVideoEditor: (win: BrowserWindow, hooks: VideoHostHooks) => VideoPreviewHost
  runtimeLayout: RuntimeLayout
  /** The hosts that the client itself has for some kinds. All other kinds are hosted by the office runtime. */
  moduleHosts: Partial<Record<ViewKind, ModuleHostFactory>>
}

/**
 * Builds the stage first, because the views, their owners and the shared overlays live there and
 * every other part works on it. The returned methods mostly find a view by its caller and hand it
 * to a function of a neighbouring module. The functions below the return statement are hoisted, so
 * they can be passed on before they appear.
 */
export function createOfficePreviewManager(options: ManagerOptions): OfficePreviewManager {
  const { handlers, log } = options
  const stage = createStage(options)
  const { owned, overlays, selection } = stage
  const runtime = createRuntimeLoader({ layout: options.runtimeLayout, resolveTheme, log })
  const unsaved = trackUnsavedChanges(stage, handlers)
  const { ensureWindowCleanup, dispose: stopCleanup } = createWindowCleanup(stage)
  const hardenPreviewSession = createSessionHardener(stage)
  // A message counts for the view whose own page sent it, so an editor can't report on behalf of
  // another.
  const sendingView = (sender: Sender) => stage.viewOfPage(sender.contents) ?? null
  const stopHearing = [
    handlers.listen(OFFICE_PREVIEW_RENDERER_STATUS_CHANNEL, sendingView, (message, view) =>
      view.readiness?.hear(message),
    ),
    handlers.listen(SLIDE_SHOW_STARTED, sendingView, (_, view) => {
      // Here the editor has begun the show by itself. The flag tells this apart from play, which
      // asks the editor to begin one.
      playSlideShow(stage, view, { isOpen: true })
    }),
  ]

  /** Finds a view for the page around its owner's frame, which may place the view and its tooltip. */
  const inPage = (viewId: string, page: WebContents) => {
    // Only the web contents are compared, not the frame, since the caller here is the page around
    // the owner's frame. A view of another window's page is not found.
    const view = stage.mounted.get(viewId)
    return view?.owner.contents === page ? view : undefined
  }
  /**
   * One document can be open in several editors, such as markdown and its source. One that still loads, waits for a
   * password or has failed holds nothing of the user's, and counts only when there is no other.
   */
  function editorsOf(resourceId: string, owner: Sender) {
    // Views opened for reading are left out, as there is nothing in them to save.
    const isMeant = (view: View) => view.resourceId === resourceId && view.mode === 'edit'
    const editors = stage.viewsOf(owner).filter(isMeant)
    const usable = editors.filter(mayHoldDraft)
    return usable.length ? usable : editors
  }

  /** Goes on after a view that can't be saved, so that the others keep their drafts. */
  async function saveAll(
    views: View[],
    { background, besideUser }: SaveOptions = {},
  ): Promise<Saved> {
    const answers: Saved[] = []
    for (const view of views) {
      // A view that is being left may be gone afterwards, so its life is checked only after the
      // wait. Views that have gone are skipped and don't count as failures.
      await view.leaving
      if (view.life === 'gone') continue
      const saving = besideUser ? saveBesideUser(stage, view) : saveLatest(stage, view, background)
      answers.push(await saving)
    }
    // One false makes the whole false. Otherwise the result is true only if every answer is
    // exactly true: [true, 'typedOn'] gives 'typedOn', and [true, false] gives false. With no
    // answers at all it is true.
    return answers.every(Boolean) && (answers.every(answer => answer === true) || 'typedOn')
  }

  return {
    ...createAgentAccess(stage, runtime),
    open: createOpener(stage, {
      ...options,
      createEditor,
      ensureWindowCleanup,
      hardenPreviewSession,
    }),
    canEdit: runtime.canEdit,
    readVideoPreview: query => readVideoPreview(stage, query),
    configure,

    status(viewId, owner) {
      const view = owned(viewId, owner)
      // An owner whose frame has been detached gets no status, even though its view may still be
      // there.
      if (!view || !isAttached(view.owner)) return { succ: false }
      // The field is added only while the editor waits for input. Spreading a falsy value adds
      // nothing, so otherwise it is absent rather than false.
      const waiting = view.awaitingInput && { awaitingInput: true as const }
      return { succ: true, status: { ...statusOf(view), ...waiting } }
    },

    // The view only serves to prove the caller's right and to name the window. The theme then goes
    // to all views of that window.
    setTheme: (viewId, owner, theme) =>
      withView(owned(viewId, owner), view => setWindowTheme(stage, view.win, theme)),
    layout: (viewId, owner, layout) =>
      withView(owned(viewId, owner), view => layoutView(stage, view, layout)),
    layoutFromWindow: (viewId, page, layout) =>
      withView(inPage(viewId, page), view => layoutView(stage, view, layout)),
    play: (viewId, owner) => withView(owned(viewId, owner), view => playSlideShow(stage, view)),

    showTooltip: (viewId, owner, tooltip) =>
      withView(owned(viewId, owner), view => overlays.renderTooltip(view, tooltip)),
    showTooltipFromWindow: (viewId, page, tooltip) =>
      withView(inPage(viewId, page), view => overlays.renderTooltip(view, tooltip)),
    setModal(owner, input) {
      // A modal concerns just the views in the right panel, so those in a preview modal are not
      // passed on.
      const inPanel = stage.viewsOf(owner).filter(view => view.surface === 'right-panel')
      return overlays.setModal(inPanel, input)
    },

    configureSelection: (viewId, owner, input) =>
      withView(owned(viewId, owner), ({ win }) =>
        selection.configure(viewId, input, stage.themeForWindow(win)),
      ),
    completeSelection: (viewId, owner, input) =>
      withView(owned(viewId, owner), () => selection.complete(viewId, input)),

    // Any answer other than true, such as 'typedOn', becomes false: the caller may take true to
    // mean that the latest draft is saved.
    save: async (viewId, owner) =>
      (await withView(owned(viewId, owner), view => saveView(stage, view))) === true,
    requestClose: async (viewId, owner) =>
      !!(await withView(owned(viewId, owner), view => requestCloseView(stage, view))),
    // Being async, this gives a promise even when the view is not the caller's and withView
    // returns a bare false.
    releaseForTaskSwitch: async (viewId, owner) =>
      withView(owned(viewId, owner), view => leaveView(stage, view)),
    discard: async (viewId, owner) =>
      withView(owned(viewId, owner), view => discardView(stage, view)),

    /** After a task switch has released the view, the page's tab is still there, and closes by the resource's id. */
    close(viewId, owner) {
      const view = owned(viewId, owner)
      if (view) closeView(stage, view)
      return !!view || closeResource(stage, viewId, owner, 'close')
    },

    closeRequest(requestId, owner) {
      // The matches are gathered before the first is closed, so closing can't disturb the search.
      // No match gives false.
      const views = stage.viewsOf(owner).filter(view => view.requestId === requestId)
      for (const view of views) closeView(stage, view)
      return views.length > 0
    },

    closeResource: (...input) => closeResource(stage, ...input),
    async saveResource(resourceId, owner, options) {
      const editors = editorsOf(resourceId, owner)
      // The check for editors is needed because saveAll answers true for an empty list, which
      // would report a save of a document that isn't open.
      return editors.length > 0 && saveAll(editors, options)
    },
    async resourceHasUnsavedChanges(resourceId, owner) {
      // All editors are asked at the same time. One true decides, then one null makes the answer
      // unknown, and false needs every editor to be clean: [null, true] gives true, [false, null]
      // gives null. Without editors the answer is false.
      const editors = editorsOf(resourceId, owner)
      const answers = await Promise.all(editors.map(unsaved.recordHasUnsavedChanges))
      return answers.includes(true) || (answers.includes(null) ? null : false)
    },
    editorHasUnsavedChanges: viewId => unsaved.recordHasUnsavedChanges(stage.mounted.get(viewId)),

    saveResources(resourceIds, options) {
      // With a list, the named resources are saved whatever was agreed about them. Without one,
      // all are saved except those whose changes the user has agreed to discard. An empty list is
      // still a list: it selects nothing, and the result is true.
      const isMeant = ({ resourceId, mayClose }: View) =>
        resourceIds ? resourceIds.includes(resourceId) : mayClose !== 'discard'
      const views = stage.views().filter(view => view.saveReady && isMeant(view))
      // A save that runs already may be waiting for the user.
      const busy = views.filter(view => view.pendingSave)
      // The views are saved one after another, so a busy one at the front would hold up all the
      // others. Putting those last gets every other draft saved first.
      return saveAll([...views.filter(view => !view.pendingSave), ...busy], options)
    },

    requestCloseResources: isAsked =>
      requestCloseViews(
        stage,
        stage.views().filter(view => isAsked(view.resourceId)),
      ),

    // A view stands in the way only if it is asked about, may hold a draft and has no agreement to
    // close. With no such view the answer is true.
    mayResourcesClose: isAsked =>
      stage
        .views()
        .every(view => view.mayClose || !mayHoldDraft(view) || !isAsked(view.resourceId)),
    // Agreements last until they are taken back here. Afterwards views with drafts block closing
    // again, and those marked 'discard' are once more included when everything is saved.
    forgetAgreements() {
      for (const view of stage.views()) view.mayClose = false
    },
    mayHoldDrafts: () => stage.views().some(mayHoldDraft),
    async holdsDraft(filePath) {
      // The views of all owners are searched, by the path of the file and not by resource id,
      // since the question is about the file itself.
      const editors = stage.views().filter(view => view.saveReady && view.sourcePath === filePath)
      // A kept view counts as holding a draft without being asked. The async wrapper turns an
      // error thrown by the question into a rejection, so it is treated below like any failed
      // answer.
      const answers = editors.map(
        async view => view.life === 'kept' || unsaved.recordHasUnsavedChanges(view),
      )
      const settled = await Promise.allSettled(answers)
      // Only a definite false clears an editor. An unknown answer (null) or a failed question
      // counts as a draft, so that the caller doesn't overwrite work it could not learn about.
      return settled.some(answer => answer.status === 'rejected' || answer.value !== false)
    },

    dispose(change) {
      // Without a change nothing is preserved, so everything goes. With one, the resources that it
      // wants to preserve keep both their views and their resumable PDFs.
      const goes = ({ resourceId }: { resourceId: string }) => !change?.preserveResource(resourceId)
      for (const { resumablePdfs } of stage.previewDefaults) {
        for (const [key, pdf] of resumablePdfs) if (goes(pdf)) resumablePdfs.delete(key)
      }
      for (const view of stage.views().filter(goes)) {
        // The first change to reach a view stays in force: a later one doesn't replace its way of
        // asking whether the account is back.
        view.isAccountBack ??= change?.isAccountBack
        // A change abandons the view through the guards, which look after its draft, while a full
        // disposal releases it at once.
        if (change) abandonView(stage, view)
        else releaseView(stage, view)
      }
      if (change) return // the page lives on
      // This part runs only on full disposal, after the views have been released. It can't be
      // undone: the manager no longer hears its editors.
      stage.previewDefaults.clear()
      stopCleanup()
      for (const stop of stopHearing) stop()
      unsaved.stop()
    },
  }

  function configure(owner: ViewOwner, input: unknown): boolean {
    const surface = SURFACES.find(name => name === fieldsOf(input).surface)
    const zoom = PDF_ZOOMS.find(name => name === fieldsOf(input).pdfInitialZoom)
    // Both values must be known, and the owner must still be there. The check comes before
    // anything is stored, so a refused call leaves the earlier defaults as they were.
    if (!surface || !zoom || owner.win.isDestroyed() || !isAttached(owner)) return false
    ensureWindowCleanup(owner.win)
    const fresh: OfficeFrameDefaults = { owner, surfaces: {}, resumablePdfs: new Map() }
    // An owner that is already known keeps its entry. Setting the zoom of one surface therefore
    // leaves that of the other, and the resumable PDFs, untouched.
    const defaults = stage.defaultsOf(owner) ?? fresh
    defaults.surfaces[surface] = zoom
    stage.previewDefaults.add(defaults)
    return true
  }

  // Plain text and video come first because they don't need the office runtime, and so open even
  // where it can't be loaded.
  function createEditor(kind: ViewKind, win: BrowserWindow, hooks: HostHooks): Editor {
    if (kind === 'text') return options.createTextEditor(win, hooks)
    if (kind === 'video') {
      return { host: options.createVideoEditor(win, hooks), rendererFile: VIDEO_RENDERER }
    }
    const { paths } = runtime
    // This throws if the runtime is unavailable. It comes before the choice of host, so kinds with
    // a host of their own depend on the runtime too: they are handed the loaded one.
    const loaded = runtime.loadRuntime()
    const host =
      options.moduleHosts[kind]?.(win, { paths, runtime: loaded, hooks }) ??
      loaded.createOfficePreviewHost(win, paths, hooks)
    return { host, rendererFile: paths[RUNTIME_MODULES[kind]].renderer }
  }

  // A request from a page that is no view, or from a frame inside one, gets the light theme. Only
  // the top frame of a view learns the theme of its window.
  function resolveTheme({ sender, senderFrame }: Parameters<ThemeResolver>[0]) {
    const view = stage.viewOfPage(sender)
    const isTop = isSameFrame(readFrameSnapshot(senderFrame), topFrame(sender))
    return view && isTop ? stage.themeForWindow(view.win) : 'light'
  }
}

/** An operation on a view that is not the caller's does nothing and returns false. */
function withView<Result>(view: View | undefined, operation: (view: View) => Result) {
  return view ? operation(view) : false
}

function isAttached({ frame }: Sender): boolean {
  // A frame that gives no snapshot yields undefined here, which is not false, so it counts as
  // detached.
  return readFrameSnapshot(frame)?.detached === false
}
