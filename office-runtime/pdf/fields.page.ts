/** The form fields on the pages that were shown. pdf.js makes their inputs and keeps what is typed. */
import type { PDFDocumentProxy } from 'pdfjs-dist'
import type { Annotation } from './document.page'

export interface FieldChange {
  page: number
  id: string
  value: string
}

export function createFields({ annotationStorage }: PDFDocumentProxy) {
  const opened: FieldChange[] = []

  return {
    addPage(page: number, annotations: Annotation[]) {
      for (const one of annotations) {
        if (one.subtype === 'Widget') opened.push({ page, id: one.id, value: storedValue(one) })
      }
    },

    /** Against the file as it was opened. */
    changes: (): FieldChange[] =>
      opened.flatMap(field => {
        const typed = annotationStorage.getRawValue(field.id) as { value?: unknown } | undefined
        const value = typed?.value === undefined ? field.value : comparable(typed.value)
        return value === field.value ? [] : [{ ...field, value }]
      }),
  }
}

/** pdf.js writes neither passwords, nor fields that are no objects of their own, nor all that a reset changes. */
export const isUnwritable = ({ id, subtype, password, resetForm }: Annotation) =>
  !!password || !!resetForm || (subtype === 'Widget' && !/^\d+R/.test(id))

export function storedValue(field: Annotation): string {
  const { checkBox, radioButton, fieldValue, exportValue, buttonValue } = field
  if (!checkBox && !radioButton) return comparable(fieldValue)
  return comparable(!!fieldValue && fieldValue === (checkBox ? exportValue : buttonValue))
}

const comparable = (value: unknown) => JSON.stringify([value].flat().filter(Boolean))
