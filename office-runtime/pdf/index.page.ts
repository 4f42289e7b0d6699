/** The PDF editor's page. */
import { PermissionFlag } from 'pdfjs-dist'
import { lockNotice } from '../page/lock-notice.page'
import { editable, translate } from '../page/setting.page'
import { startEditor } from '../page/shell.page'
import { separator } from '../page/toolbar.page'
import { startParser } from './document.page'
import { startEditing } from './editing.page'
import { viewControls } from './view-controls.page'
import { createViewer, showDocument } from './viewer.page'
import { checkWholeFile } from './whole-file'
import 'pdfjs-dist/web/pdf_viewer.css'
import './pdf.css'

const LABELS = translate({
  en: { signed: 'This file is digitally signed. A note would break the signature.' },
  zh: { signed: '此文件带有数字签名，添加批注会使签名失效。' },
})
const UNCHANGING = { isDirty: () => false, takeDraft: () => undefined, editControls: [] }

// The worker starts while the file is on its way.
const openPdf = startParser()

startEditor<Uint8Array>('pdf', async ({ content, main, fileKey, refresh }) => {
  // Readers count offsets from the header, but pdf.js writes them counted from the first byte that it is given.
  const preamble = content.slice(0, checkWholeFile(content))
  const pdf = await openPdf(preamble.length ? content.slice(preamble.length) : content)
  const permissions = await pdf.getPermissions()
  const allows = (flag: number) => editable && (!permissions || permissions.has(flag))
  const permitsNotes = allows(PermissionFlag.MODIFY_ANNOTATIONS)
  const allowsFields = permitsNotes || allows(PermissionFlag.FILL_INTERACTIVE_FORMS)
  // pdf.js throws for a damaged form, which can still be read.
  const isSigned = permitsNotes && !!(await pdf.getSignatures().catch(() => null))
  // Fields stay open: many files are signed so that others fill them in.
  const allowsNotes = permitsNotes && !isSigned

  const viewer = createViewer(main, allowsFields)
  const editing =
    allowsFields && startEditing({ viewer, pdf, preamble, openPdf, allowsNotes, refresh })
  await showDocument(viewer, pdf, fileKey)
  document.documentElement.dataset.pdfReady = 'true'
  const focusText = () => viewer.container.focus({ preventScroll: true })
  focusText()

  const { place, search } = viewControls(viewer, refresh)
  if (!editable)
    return { ...UNCHANGING, focusText, viewControls: [...place, separator(), ...search] }
  // In a narrow view the first row has no room for all of them beside the save status.
  const { editControls, ...saveable } = editing || UNCHANGING
  const tools = isSigned ? [lockNotice(LABELS.signed)] : editControls
  return { ...saveable, focusText, viewControls: search, editControls: [...place, ...tools] }
})
