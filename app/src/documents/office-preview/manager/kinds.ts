/** The kinds of document, and what differs between their editors. */
import path from 'node:path'
import { isVideoEntry } from '../../../video-workspace/engine/entry'
import { type DocumentKind, extensionsWhere } from '../../formats'
import type { ViewKind } from '../contracts'
import { OFFICE_AUTO_SAVE_STORAGE_KEYS } from '../editor-channels'

const ofKind = (kind: DocumentKind) => extensionsWhere(format => format.kind === kind)

/** A markdown file also opens as plain text. */
const OFFICE_EXTENSIONS: Record<ViewKind, string[]> = {
  docx: ofKind('docx'),
  xlsx: ofKind('xlsx'),
  pptx: ofKind('pptx'),
  markdown: ofKind('markdown'),
  pdf: ofKind('pdf'),
  text: [...ofKind('text'), ...ofKind('markdown')],
  video: ['.workbench'],
}

const PREVIEW_READY_SELECTORS = {
  docx: '.doc-page, .pv-page',
  pptx: '.stage-wrap canvas, .reading-slide canvas, .sorter-item canvas',
  markdown: '.doc-editor',
  pdf: 'html[data-pdf-ready="true"]',
}

const shows = (kind: keyof typeof PREVIEW_READY_SELECTORS) =>
  `!!document.querySelector('${PREVIEW_READY_SELECTORS[kind]}')`

/** Each is true in the editor's page once the document really shows; a film that can't be opened gives "failed". */
export const READY_SCRIPTS: Record<ViewKind, string> = {
  docx: shows('docx'),
  xlsx: 'window.desktopApi?.isOfficePreviewReady?.()',
  pptx: shows('pptx'),
  markdown: `${shows('markdown')} && document.querySelector('.app-main')?.style.display !== 'none'`,
  pdf: shows('pdf'),
  text: `document.documentElement.dataset.textReady === 'true'`,
  video: `(() => {
    const shown = document.querySelector('.video-workspace')?.dataset ?? {}
    return shown.videoOpenError === 'true' ? 'failed' : /^[0-9a-f]{64}$/.test(shown.videoPreviewRevision)
  })()`,
}

/** The script is true in an editor whose switch is on: stored as "1", or as JSON with `on`. */
export function buildOfficeAutoSaveQueryScript(kind: ViewKind): string {
  const key = OFFICE_AUTO_SAVE_STORAGE_KEYS[kind]
  if (!key) return 'false'
  return `(() => {
    const stored = localStorage.getItem('${key}')
    try { return stored === '1' || JSON.parse(stored).on === true } catch { return false }
  })()`
}

/** Pages ask for a film's editor as for a text file's. */
export function resolveKind(kind: unknown, filePath: string): unknown {
  return kind === 'text' && isVideoEntry(filePath) ? 'video' : kind
}

export function isKindOf(kind: unknown, filePath: string): kind is ViewKind {
  const extension = path.extname(filePath).toLowerCase()
  return Object.entries(OFFICE_EXTENSIONS).some(
    ([name, extensions]) => name === kind && extensions.includes(extension),
  )
}
