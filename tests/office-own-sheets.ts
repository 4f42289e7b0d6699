/**
 * To open a workbook takes longer than most tests do in it. So the tests of a group share one, with a sheet for each of
 * them. After a failure the next one opens it anew.
 */
import { expect, onTestFailed, test } from 'vitest'
import type { Workbook } from '../office-runtime/sheets/model.ts'
import { workbookOf } from '../office-runtime/sheets/workbooks.fixture.ts'
import type { OfficeDocument } from './office.ts'

interface SheetDocument extends OfficeDocument {
  /** The file as it is now. */
  saved(): Promise<Workbook>
}

/**
 * Returns how to define a test, which gets a document that shows and saves its own sheet. No test outside the group may run
 * between them: the client has one document open at a time. `styles` are inside `styleSheet`.
 */
export function shareWorkbook<Doc extends SheetDocument>(
  open: (name: string, content: Uint8Array) => Promise<Doc>,
  styles = '',
) {
  const sheets: Record<string, string> = {}
  let book: Doc | undefined

  return (name: string, sheet: string, run: (doc: Doc) => Promise<unknown>) => {
    const sheetName = `S${Object.keys(sheets).length + 1}`
    sheets[sheetName] = sheet
    test(name, async () => {
      onTestFailed(() => {
        book = undefined
      })
      book ??= await open('sheets.xlsx', await workbookOf({ sheet: sheets, styles }))
      const { saved } = book
      await showSheet(book, sheetName)
      await run({
        ...book,
        async saved() {
          const workbook = await saved()
          return { ...workbook, sheets: workbook.sheets.filter(one => one.name === sheetName) }
        },
      })
    })
  }
}

/** What earlier tests have changed is saved first, so that it doesn't count here. Neither do their notices. */
async function showSheet({ click, editor, save }: OfficeDocument, name: string) {
  expect(await save()).toBe(true)
  await editor.run(`{
    document.querySelector('.notice')?.remove()
    window.noticed = undefined
    const tabs = [...document.querySelectorAll('[data-u-comp=slide-tab-item]')]
    for (const tab of tabs) tab.toggleAttribute('data-next', tab.textContent.trim() === '${name}')
    document.querySelector('[data-next]').scrollIntoView()
  }`)
  await click('[data-next]')
  await expect.poll(() => editor.run('orvoOfficeReadSelection()?.sheetName')).toBe(name)
}
