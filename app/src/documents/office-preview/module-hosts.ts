/** The hosts of PDF and markdown views. The office runtime's modules make the views and keep their edits. */
import type { BrowserWindow, WebContents, WebContentsView } from 'electron'
import { extensionOf, formatOf } from '../formats'
import type {
  HostHooks,
  MayClose,
  OfficeViewHost,
  PdfZoom,
  Saved,
  SaveOptions,
  ViewMode,
} from './contracts'
import type { OfficeRuntime, RuntimePaths } from './manager/office-runtime'
import { confinePage, createViewSlot, OFFICE_PARTITION } from './view-slot'

type PagePaths = RuntimePaths['docs']

export interface PdfModule {
  configurePdfRuntime(settings: PagePaths & { partition: string; mode?: ViewMode }): void
  /** Without a zoom the view goes back to where the user was reading. */
  createPdfView(filePath: string, initialZoom?: PdfZoom): WebContentsView
  requestPdfClose(page: WebContents, win: BrowserWindow): Promise<MayClose>
  flushPdfSave(page: WebContents, options?: SaveOptions): Promise<Saved>
  clearPdfDirty(pageId: number): void
}

export interface MarkdownModule {
  configureMarkdownRuntime(paths: PagePaths): void
  createMarkdownView(filePath: string, options: { mode: 'tab' | 'preview' }): WebContentsView
  requestMarkdownClose(page: WebContents, win: BrowserWindow): Promise<MayClose>
  requestMarkdownSave(page: WebContents, options?: SaveOptions): Promise<Saved>
  discardMarkdownChanges(page: WebContents): Promise<void>
}

interface ModuleHostOptions {
  paths: RuntimePaths
  runtime: OfficeRuntime
  hooks: HostHooks
}

export type ModuleHostFactory = typeof createPdfPreviewHost

export function createPdfPreviewHost(
  win: BrowserWindow,
  { paths, runtime }: ModuleHostOptions,
): OfficeViewHost {
  // `main` is the module's entry, which is loaded here; only the remaining paths are passed to the
  // module as settings.
  const { main, ...pagePaths } = paths.pdf
  const settings = { ...pagePaths, partition: OFFICE_PARTITION }
  // Loading waits until a host is created, so importing this code does not need the runtime.
  // `require` returns an untyped value: the annotation is a promise that nothing checks.
  const pdf: PdfModule = require(main)
  const slot = createViewSlot(win)
  runtime.registerPreviewShellIpc?.()
  pdf.configurePdfRuntime(settings)

  return {
    mount({ filePath, mode, bounds, pdfInitialZoom }) {
      // The old view goes first, so a mount that then throws leaves the slot empty rather than
      // showing the previous document.
      slot.empty()
      if (formatOf(extensionOf(filePath))?.kind !== 'pdf') throw new Error('UNSUPPORTED_TYPE')
      // Node caches modules by path, so hosts with the same `main` share one module and its
      // configuration. The mode has to be set again right before the view is made, or it could be
      // the one that another host set last.
      pdf.configurePdfRuntime({ ...settings, mode })
      const view = pdf.createPdfView(filePath, pdfInitialZoom)
      confinePage(view.webContents)
      return slot.fill(view, bounds, true)
    },
    setBounds: slot.setBounds,
    setVisible: slot.setVisible,
    moveTo: slot.moveTo,
    // The page is looked up at each call, so the question concerns whatever is mounted at that
    // moment. With an empty slot the answer is true, and the close can go on.
    requestClose: () => askAbout(slot.page(), page => pdf.requestPdfClose(page, slot.window())),
    saveChanges: options => askAbout(slot.page(), page => pdf.flushPdfSave(page, options)),
    discardChanges() {
      // Unlike the other calls, this one hands the module the page's id and not the page.
      const page = slot.page()
      if (page) pdf.clearPdfDirty(page.id)
    },
    dispose: slot.empty,
  }
}

export function createMarkdownPreviewHost(
  win: BrowserWindow,
  { paths, runtime, hooks }: ModuleHostOptions,
): OfficeViewHost {
  const { main, ...pagePaths } = paths.markdown
  const markdown: MarkdownModule = require(main)
  const slot = createViewSlot(win)
  let isEditing = false
  // A preview counts as having no page here, so closing or saving one resolves to true without
  // reaching the module.
  const edited = () => (isEditing ? slot.page() : undefined)
  runtime.registerPreviewShellIpc?.()
  markdown.configureMarkdownRuntime(pagePaths)

  return {
    mount({ filePath, mode, bounds }) {
      slot.empty()
      // Set at every mount, since `edited` reads it later: a host that is mounted again in another
      // mode must not keep the old answer.
      isEditing = mode === 'edit'
      const view = markdown.createMarkdownView(filePath, { mode: isEditing ? 'tab' : 'preview' })
      // Only a preview gets the Escape hook; an editor is confined without one.
      confinePage(view.webContents, isEditing ? undefined : hooks.onEscape)
      return slot.fill(view, bounds, true)
    },
    setBounds: slot.setBounds,
    setVisible: slot.setVisible,
    moveTo: slot.moveTo,
    requestClose: () =>
      askAbout(edited(), page => markdown.requestMarkdownClose(page, slot.window())),
    saveChanges: options => askAbout(edited(), page => markdown.requestMarkdownSave(page, options)),
    async discardChanges() {
      // This takes the slot's page directly and not `edited()`, so a preview's page is passed to
      // the module as well.
      const page = slot.page()
      if (page) await markdown.discardMarkdownChanges(page)
    },
    dispose: slot.empty,
  }
}

/** Without a page there is nothing to save or to ask about. */
async function askAbout<Answer>(
  page: WebContents | undefined,
  ask: (page: WebContents) => Promise<Answer>,
) {
  // Being async, this gives a promise even without a page, so callers can await either case.
  return page ? ask(page) : true
}
