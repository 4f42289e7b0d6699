/** The markdown module's main-process script. */
import type { MarkdownModule } from '../../app/src/documents/office-preview/module-hosts'
import { passBytes } from '../host/backend'
import { createDocumentView, documentOf } from '../host/entry'
import type { ModulePaths } from '../host/views'

let paths: ModulePaths

export const {
  configureMarkdownRuntime,
  createMarkdownView,
  requestMarkdownClose,
  requestMarkdownSave,
  discardMarkdownChanges,
} = {
  configureMarkdownRuntime(next) {
    paths = next
  },
  createMarkdownView: (filePath, { mode }) =>
    createDocumentView({ paths, filePath, editable: mode === 'tab', openBackend: passBytes }),
  requestMarkdownClose: async (page, win) => documentOf(page.id)?.requestClose(win) ?? true,
  requestMarkdownSave: async (page, options) => documentOf(page.id)?.saveChanges(options) ?? false,
  discardMarkdownChanges: async page => documentOf(page.id)?.discardChanges(),
} satisfies MarkdownModule
