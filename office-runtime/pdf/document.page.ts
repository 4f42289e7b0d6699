/** Opens PDFs with pdf.js. It gets no engine for a document's scripts, so none can run. */
/// <reference path="./generated.d.ts" />
import workerText from 'pdf:worker-text'
import { getDocument, type PDFDocumentProxy, PDFWorker } from 'pdfjs-dist'
import { errorMessage } from '../../app/src/lib/coded-error'
import { fieldsOf } from '../../app/src/lib/values'
import { unreadable } from '../package/failure'

/** What the editor reads of an annotation. */
export interface Annotation {
  id: string
  subtype: string
  rect: number[]
  titleObj?: { str: string }
  contentsObj?: { str: string }
  popupRef?: string
  fieldValue?: string | string[] | null
  checkBox?: boolean
  exportValue?: string
  radioButton?: boolean
  buttonValue?: string | null
  password?: boolean
  hasFixedCopy?: boolean
  resetForm?: object
}

export type OpenPdf = (bytes: Uint8Array) => Promise<PDFDocumentProxy>

/** The bytes that it is given move to the worker. */
export function startParser(): OpenPdf {
  // Chromium may refuse a worker from a file URL, and pdf.js would then parse in the page. A blob always starts.
  const port = new Worker(URL.createObjectURL(new Blob([workerText], { type: 'text/javascript' })))
  const worker = PDFWorker.create({ port })
  const folder = (name: string) => new URL(`${name}/`, location.href).href

  return data =>
    getDocument({
      data,
      worker,
      cMapUrl: folder('cmaps'),
      standardFontDataUrl: folder('standard_fonts'),
      wasmUrl: folder('wasm'),
    }).promise.catch(error => {
      const isLocked = fieldsOf(error).name === 'PasswordException'
      throw unreadable(isLocked ? 'encrypted' : 'corrupted', errorMessage(error))
    })
}

export async function annotationsOf(pdf: PDFDocumentProxy, page: number): Promise<Annotation[]> {
  return (await pdf.getPage(page)).getAnnotations()
}
