/** For tests and measurements of the office editors in the running client. */
import fs from 'node:fs'
import path from 'node:path'
import { expect } from 'vitest'
import { showOwnDevice } from './documents.ts'
import type { Page } from './harness/pages.ts'
import type { Client } from './harness/running-client.ts'
import { until } from './harness/until.ts'
import type { Workspace } from './harness/workspace.ts'
import { writeArtifact } from './previews.ts'

const EDITOR = /modules\/\w+\/renderer\/index\.html/

type Modifier = 'control' | 'meta' | 'shift' | 'alt'
type OpenOptions = { mode?: 'edit' | 'preview'; surface?: string; theme?: 'light' | 'dark' }

export type Office = Awaited<ReturnType<typeof showOffice>>
export type OfficeDocument = Awaited<ReturnType<Office['open']>>

/** The own device's page, which opens one document at a time on its right half. */
export async function showOffice(workspace: Workspace, client: Client) {
  const page = await showOwnDevice(workspace, client)
  // biome-ignore lint/suspicious/noExplicitAny: each operation has an answer of its own
  const call = (operation: string, input: unknown): Promise<any> =>
    page.run(`orvoDesktopOfficePreview.${operation}(${JSON.stringify(input)})`)
  let count = 0

  /** Gives each file its own name. */
  const write = (name: string, content: string | Uint8Array) =>
    writeArtifact(workspace, `${++count}-${name}`, Buffer.from(content))

  return {
    page,
    call,
    write,
    close,
    tryOpen,

    /** Closes the open document without saving it, opens this one, and waits until it shows. */
    async open(file: string, options?: OpenOptions) {
      const { viewId, resourceId, error } = await tryOpen(file, options)
      if (error) throw new Error(`${path.basename(file)} did not open: ${error}`)
      const editor = await client.page(EDITOR)
      await editor.run('orvoOfficeEditor.whenDrawn()') // a moment earlier, a click meets no cell
      return {
        viewId,
        resourceId,
        file,
        editor,
        read: () => fs.readFileSync(file),
        save: async (): Promise<boolean> => (await call('save', viewId)).succ,
        /** Read from the editor's buttons, so that typing isn't interrupted. */
        isDirty: async () =>
          (await client.page(EDITOR)).run<boolean>(`!document.querySelector('.qa-btn').disabled`),
        ...userOf(client),
      }
    },
  }

  /** `error` is the code of the view's status. */
  async function tryOpen(file: string, options: OpenOptions = {}) {
    await close()
    const ids = await page.run<{ viewId: string; resourceId: string }>(
      `sample.documents.open(${JSON.stringify(file)}, ${JSON.stringify(options)})`,
    )
    const state = await page.waitFor<string>(
      `document.querySelector('#documents-state').textContent.match(/^(已打开|打开失败).*/)?.[0]`,
    )
    return { ...ids, error: state.split(' ')[1] }
  }

  async function close() {
    await page.run('sample.documents.discard()')
    await client.evaluate(async ({ findFrame }, address) => {
      while (findFrame(address)) await new Promise(resolve => setTimeout(resolve, 10))
    }, EDITOR)
  }
}

const NAME_BOX = '[data-u-comp=defined-name] input'

/** Selects cells of a sheet by their name, and waits for the keyboard to be in the grid. */
export async function selectCells(
  { editor, click, type, press }: ReturnType<typeof userOf> & { editor: Page },
  a1: string,
) {
  // The grid takes the keyboard once it has been drawn, also from a field that was clicked before.
  await until('the name box', async () => {
    const isThere = `document.activeElement.matches('${NAME_BOX}')`
    if (await editor.run(`${isThere} && (document.activeElement.select(), true)`)) return true
    await click(NAME_BOX)
  })
  await type(a1)
  await press('Enter')
  await expect.poll(() => editor.run('orvoOfficeReadSelection()?.a1')).toBe(a1)
  await editor.waitFor('document.activeElement.isContentEditable')
}

/** What the user does in the open editor with keyboard and mouse, and what he sees. */
export function userOf(client: Client) {
  const input = (action: { text?: string; keyCode?: string; modifiers?: Modifier[] }) =>
    client.evaluate(
      async ({ webContents }, { address, text, keyCode = '', modifiers }) => {
        const page = webContents.getAllWebContents().find(one => address.test(one.getURL()))!
        page.focus()
        if (text) return page.insertText(text)
        page.sendInputEvent({ type: 'keyDown', keyCode, modifiers })
        page.sendInputEvent({ type: 'keyUp', keyCode, modifiers })
      },
      { address: EDITOR, ...action },
    )
  return {
    type: (text: string) => input({ text }),
    /** Returns before the page has handled the key. */
    press: (keyCode: string, modifiers?: Modifier[]) => input({ keyCode, modifiers }),

    /**
     * Types with an input method, which shows each of `steps` in the text and then replaces it by `text`. With `over` it
     * first selects these letters of the document itself.
     */
    compose: (steps: string[], text: string, over?: [from: number, to: number]) =>
      client.evaluate(
        async ({ webContents }, { address, steps, text, over }) => {
          const page = webContents.getAllWebContents().find(one => address.test(one.getURL()))!
          page.focus()
          page.debugger.attach()
          const key = { type: 'rawKeyDown', key: 'Process', windowsVirtualKeyCode: 229 }
          if (steps.length) await page.debugger.sendCommand('Input.dispatchKeyEvent', key)
          for (const [index, text] of steps.entries()) {
            const caret = { selectionStart: text.length, selectionEnd: text.length }
            const place = !index && over && { replacementStart: over[0], replacementEnd: over[1] }
            await page.debugger.sendCommand('Input.imeSetComposition', { text, ...caret, ...place })
          }
          await page.debugger.sendCommand('Input.insertText', { text })
          page.debugger.detach()
        },
        { address: EDITOR, steps, text, over },
      ),

    /** An editing command that no key event names, as from the menu or by a key of macOS. */
    command: (name: string) =>
      client.evaluate(
        async ({ webContents }, { address, name }) => {
          const page = webContents.getAllWebContents().find(one => address.test(one.getURL()))!
          page.focus()
          page.debugger.attach()
          const key = { type: 'rawKeyDown', key: 'F13', commands: [name] }
          await page.debugger.sendCommand('Input.dispatchKeyEvent', key)
          page.debugger.detach()
        },
        { address: EDITOR, name },
      ),

    /** Once the page begins to load again, he clicks what he still sees there, and types at once. */
    typeDuringReload: (selector: string, text: string) =>
      client.evaluate(
        async ({ findFrame, user, webContents }, { address, selector, text }) => {
          const page = webContents.getAllWebContents().find(one => address.test(one.getURL()))!
          const place = await user.find(findFrame(address)!, selector)
          await new Promise<void>(resolve => page.once('did-start-loading', () => resolve()))
          await user.click(place)
          for (const letter of text) {
            await user.type(letter)
            await new Promise(resolve => setTimeout(resolve, 60))
          }
        },
        { address: EDITOR, selector, text },
      ),

    hover: (selector: string) =>
      client.evaluate(
        async ({ findFrame, user }, { address, selector }) =>
          user.moveTo(await user.find(findFrame(address)!, selector)),
        { address: EDITOR, selector },
      ),

    click: (selector: string, times = 1) =>
      client.evaluate(
        async ({ findFrame, user }, { address, selector, times }) => {
          const place = await user.find(findFrame(address)!, selector)
          for (let clickCount = 1; clickCount <= times; clickCount++)
            await user.click(place, { clickCount })
        },
        { address: EDITOR, selector, times },
      ),
  }
}
