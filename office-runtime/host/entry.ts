/** The runtime's entry script: what the client calls, and what the scripts of the PDF and markdown modules build on. */
import { app, type BrowserWindow, type WebContents } from 'electron'
import type {
  HostHooks,
  OfficeViewHost,
  ViewKind,
} from '../../app/src/documents/office-preview/contracts'
import type { RuntimePaths } from '../../app/src/documents/office-preview/manager/office-runtime'
import { createViewSlot } from '../../app/src/documents/office-preview/view-slot'
import { openSheets } from '../sheets/backend'
import { openSlides } from '../slides/backend'
import { passBytes } from './backend'
import { createDocumentView, documentOf, type ViewOptions } from './views'

export { createDocumentView, documentOf, registerPreviewShellIpc } from './views'

/**
 * `mount` picks the editor for a kind, builds a view with it and puts it into the window's one
 * slot. The later calls find the document again through the page that the slot then holds.
 */
export function createOfficePreviewHost(
  win: BrowserWindow,
  { docs, sheets, slides }: RuntimePaths,
  { onEscape }: HostHooks,
): OfficeViewHost {
  const region = app.getLocaleCountryCode()
  const editors: Partial<Record<ViewKind, Pick<ViewOptions, 'paths' | 'openBackend' | 'query'>>> = {
    docx: { paths: docs, openBackend: passBytes },
    xlsx: {
      paths: sheets,
      openBackend: source => openSheets(source, sheets.sidecar, { region }),
      query: { region },
    },
    pptx: { paths: slides, openBackend: openSlides },
  }
  const slot = createViewSlot(win)
  // Looked up on each call, since the slot's page changes with each mount. No page has the id -1,
  // so an empty slot yields no document.
  const document = () => documentOf(slot.page()?.id ?? -1)

  return {
    mount({ kind, mode, filePath, bounds }) {
      const editor = editors[kind]
      // The table is partial. A kind without an entry fails here, before a view is created.
      if (!editor) throw new Error('UNSUPPORTED_TYPE')
      // An editable document ignores `onEscape`, so it can be passed in either mode.
      const view = createDocumentView({ ...editor, filePath, editable: mode === 'edit', onEscape })
      return slot.fill(view, bounds)
    },
    setBounds: slot.setBounds,
    setVisible: slot.setVisible,
    moveTo: slot.moveTo,
    // Without a document nothing can be lost, so closing is allowed, whereas `saveChanges` answers
    // false.
    requestClose: async () => document()?.requestClose(slot.window()) ?? true,
    saveChanges: async options => document()?.saveChanges(options) ?? false,
    discardChanges: () => document()?.discardChanges(),
    dispose: slot.empty,
  }
}

/**
 * Undefined also while the page reloads.
 */
export const orvoSlidesAgent = (page: WebContents) => documentOf(page.id)?.agent()
