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

    /** pdf.js marks every choice whose text is a part of the chosen one's, and leaves a value that is no choice blank. */
    correctChoice(list: HTMLSelectElement, { id, fieldValue }: Annotation) {
      const typed = annotationStorage.getRawValue(id) as { value?: unknown } | undefined
      if (typeof typed?.value === 'string') list.value = typed.value
      const [first] = list.options
      if (first?.hidden) first.textContent = [fieldValue].flat().join()
    },

    /** The fields whose value differs from the file as it was opened. */
    changes: (): FieldChange[] =>
      opened.flatMap(field => {
        const typed = annotationStorage.getRawValue(field.id) as { value?: unknown } | undefined
        const value = typed?.value === undefined ? field.value : comparable(typed.value)
        return value === field.value ? [] : [{ ...field, value }]
      }),
  }
}

/**
 * pdf.js writes neither passwords, nor some values of XFA forms, nor fields that are no objects of their own, nor radio
 * buttons without an appearance, nor all that a reset changes.
 */
export const isUnwritable = (one: Annotation) =>
  !!one.password ||
  !!one.hasFixedCopy ||
  !!one.resetForm ||
  (!!one.radioButton && !one.buttonValue) ||
  (one.subtype === 'Widget' && !/^\d+R/.test(one.id))

export function storedValue(field: Annotation): string {
  const { checkBox, radioButton, fieldValue, exportValue, buttonValue } = field
  if (!checkBox && !radioButton) return comparable(fieldValue)
  return comparable(!!fieldValue && fieldValue === (checkBox ? exportValue : buttonValue))
}

const comparable = (value: unknown) => JSON.stringify([value].flat().filter(Boolean))
