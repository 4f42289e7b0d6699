/** The file choosers that a page opens: dialogs of its window, unless the client's debugger has taken them over. */
import type { BrowserWindow } from 'electron'
import { dialog } from '../desktop/dialog.ts'
import { makers } from '../makers.ts'
import type { Page } from './page.ts'

interface FileChoosersOptions {
  page: Page
  isTaken: () => boolean
  getWindow: () => BrowserWindow | null
}

interface Chooser {
  mode: string
  /** Missing for `showOpenFilePicker`, which fails here. */
  backendNodeId?: number
}

export function createFileChoosers({ page, isTaken, getWindow }: FileChoosersOptions) {
  let picked: { files: string[]; done(): void } | undefined

  page.handle({
    'Page.fileChooserOpened'(chooser: Chooser) {
      const window = getWindow()
      if (isTaken() || !window) return
      const given = picked
      picked = undefined
      // Not awaited: the page's other events go on while the user chooses.
      void ask(window, chooser, given?.files)
        .catch(() => {}) // the page has gone
        .then(given?.done)
    },
  })

  async function ask(window: BrowserWindow, chooser: Chooser, given?: string[]) {
    const { mode, backendNodeId } = chooser
    const files = given
      ? await makers.duringDialog(() => given)
      : await chooseIn(window, mode === 'selectMultiple')
    if (files.length) await page.send('DOM.setFileInputFiles', { backendNodeId, files })
  }

  return {
    /** Resolves when the next chooser has got these files. It is not among the dialogs that a test reads. */
    answerNext: (files: string[]) =>
      new Promise<void>(done => {
        picked = { files, done }
      }),
  }
}

async function chooseIn(window: BrowserWindow, isMultiple: boolean): Promise<string[]> {
  const properties: 'multiSelections'[] = isMultiple ? ['multiSelections'] : []
  return (await dialog.showOpenDialog(window, { properties })).filePaths
}
