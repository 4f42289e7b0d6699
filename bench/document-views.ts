/** How fast the largest text file shows, beside a bare view with a text area, and what closed views leave behind. */
import fs from 'node:fs'
import path from 'node:path'
import { showOwnDevice } from '../tests/documents.ts'
import { until } from '../tests/harness/until.ts'
import { createWorkspace } from '../tests/harness/workspace.ts'
import { writeArtifact } from '../tests/previews.ts'
import type { Bench } from './harness/bench.ts'

/**
 * Exactly 80 bytes, so the 10 MiB file below holds 131,072 whole lines and doesn't end within one.
 */
const LINE = 'The quick brown fox jumps over the lazy dog, and then does it all once more.   \n'
const BOUNDS = { x: 0, y: 0, width: 600, height: 600 }
/**
 * Reading scrollHeight forces the page to lay out the text at once, so both sides are timed up to
 * a finished layout and not just to a loaded page.
 */
const LAID_OUT = `document.querySelector('textarea').scrollHeight`

/**
 * Builds a script for the page, with the path as JSON so that the backslashes of Windows survive.
 * It subscribes before it opens the view, since an event sent during the opening would otherwise
 * be missed. The id that it returns is what close needs.
 */
const openView = (localPath: string) => `(async () => {
  const { resourceId } = await orvoDesktopLocalPreview.open(${JSON.stringify({ localPath })})
  const { promise, resolve } = Promise.withResolvers()
  const stop = orvoDesktopOfficePreview.subscribe(resolve)
  const bounds = ${JSON.stringify(BOUNDS)}
  await orvoDesktopOfficePreview.open({ resourceId, kind: 'text', mode: 'edit', surface: 'right-panel', bounds })
  await promise.finally(stop)
  return resourceId
})()`

export default async function ({ compare, report, folder }: Bench) {
  const workspace = await createWorkspace({ platform: 'win32' })
  try {
    const client = await workspace.start({ signedIn: true })
    const page = await showOwnDevice(workspace, client)
    const close = (id: string) => page.run(`orvoDesktopLocalPreview.release('${id}')`)
    // alloc repeats the line until the buffer is full.
    const text = Buffer.alloc(10 * 1024 ** 2, LINE)
    const file = writeArtifact(workspace, 'large.txt', text)
    const barePage = path.join(folder, 'bare.html')
    const style = 'width: 100%; height: 100%; font: 14px/1.6 monospace'
    // Set in one step: text in the markup would be laid out again and again while it is parsed.
    const fill = `document.querySelector('textarea').value = ${JSON.stringify(String(text))}`
    const area = `<textarea spellcheck="false" style="${style}"></textarea>`
    fs.writeFileSync(barePage, `${area}<script>${fill}</script>`)

    // With one round, compare runs both sides twice and keeps the second pair.
    await compare('a text file of 10 MiB', {
      async ours() {
        const resourceId = await page.run<string>(openView(file))
        // The page is found by its address, so the view of the round before must be closed by
        // then.
        await (await client.page(/text-editor\.html/)).run(LAID_OUT)
        // Closing is part of the measured time, as it is on the bare side.
        await close(resourceId)
      },
      bare: () =>
        client.evaluate(
          async ({ WebContentsView, mainWindow }, { barePage, bounds, script }) => {
            // A partition of its own keeps the bare view out of the client's sessions. Without the
            // persist: prefix it lives in memory.
            const view = new WebContentsView({ webPreferences: { partition: 'bare' } })
            mainWindow().contentView.addChildView(view)
            // Sized before it loads, so that the text is laid out once, at the final width.
            view.setBounds(bounds)
            await view.webContents.loadFile(barePage)
            await view.webContents.executeJavaScript(script)
            mainWindow().contentView.removeChildView(view)
            // Taking the view out of the window doesn't end its page; it has to be closed
            // explicitly.
            view.webContents.close()
          },
          { barePage, bounds: BOUNDS, script: LAID_OUT },
        ),
      rounds: 1,
      limit: { ratio: 1.5 },
    })

    // Adds up three things that a closed view could leave behind: listeners on the window, its
    // page and ipcMain, text editor pages, and child views of the window.
    const countHeld = () =>
      client.evaluate(({ ipcMain, mainWindow, webContents }) => {
        const window = mainWindow()
        const emitters: NodeJS.EventEmitter[] = [window, window.webContents, ipcMain]
        // Goes through every event name of an emitter, so a listener counts whatever it listens
        // to.
        const listeners = emitters.flatMap(one =>
          one.eventNames().flatMap(name => one.listeners(name)),
        )
        const pages = webContents
          .getAllWebContents()
          .filter(one => /text-editor/.test(one.getURL()))
        return listeners.length + pages.length + window.contentView.children.length
      })
    const small = writeArtifact(workspace, 'small.txt', LINE)
    // Taken after the comparison, so what the first views set up for good is already in the
    // baseline and doesn't count as left behind.
    const held = await countHeld()
    // One view at a time, so that the hundred never pile up by themselves.
    for (let count = 0; count < 100; count++) await close(await page.run<string>(openView(small)))
    await until('the last page to close', async () => (await countHeld()) <= held).catch(() => {}) // reported below
    const left = (await countHeld()) - held
    // With a limit of 0, a single listener or view too many is marked as over.
    report('views and listeners after 100', { ours: left, bare: 0, unit: '', limit: { value: 0 } })
  } finally {
    await workspace.remove()
  }
}
