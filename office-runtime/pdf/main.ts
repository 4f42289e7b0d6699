/** The PDF module's main-process script. */
import type { PdfModule } from '../../app/src/documents/office-preview/module-hosts'
import { passBytes } from '../host/backend'
import { createDocumentView, documentOf } from '../host/entry'

/**
 * Unset until `configurePdfRuntime` is called, which has to happen before the first view is
 * created. A later call replaces the object for new views.
 */
let settings: Parameters<PdfModule['configurePdfRuntime']>[0]

export const { configurePdfRuntime, createPdfView, requestPdfClose, flushPdfSave, clearPdfDirty } =
  {
    configurePdfRuntime(next) {
      settings = next
    },
    createPdfView: (filePath, zoom) =>
      createDocumentView({
        paths: settings,
        partition: settings.partition,
        query: zoom && { zoom },
        filePath,
        editable: settings.mode === 'edit',
        openBackend: passBytes,
      }),
    // For a page without a document, closing answers true, saving answers false and discarding
    // does nothing.
    requestPdfClose: async (page, win) => documentOf(page.id)?.requestClose(win) ?? true,
    flushPdfSave: async (page, options) => documentOf(page.id)?.saveChanges(options) ?? false,
    clearPdfDirty: pageId => documentOf(pageId)?.discardChanges(),
  } satisfies PdfModule
