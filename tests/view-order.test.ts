/** Which views lie above which in the main window, whatever the order in which they were opened. */
import { expect, test } from 'vitest'
import { findBroker } from '../sandbox/core/desktop-task.ts'
import { installSampleDriver } from '../sandbox/driver/install.ts'
import { shareClient } from './client.ts'
import { withSampleCore } from './core.ts'
import { openText, showOwnDevice } from './documents.ts'
import { writeArtifact } from './previews.ts'

/**
 * Stacks views in the main window one step at a time and checks their order after each step. A
 * shared win32 client starts signed in with the sample driver installed; a tool call then brings
 * up the preview, and documents and the page's overlay follow. Each expectation builds on the
 * views left by the step before.
 */
const { workspace, client } = await shareClient({
  platform: 'win32',
  signedIn: true,
  prepare: workspace => void installSampleDriver(withSampleCore(workspace).resources, 'win32'),
})

/** The views, from the lowest to the topmost. */
const views = () =>
  client.evaluate(({ mainWindow }) =>
    (mainWindow().contentView.children as Electron.WebContentsView[])
      .filter(view => view.getVisible())
      .map(({ webContents }) => ({
        page: /[\w-]+(?=\.html)/.exec(webContents.getURL())?.[0],
        isFocused: webContents.isFocused(),
      })),
  )
/**
 * Drops the focus flags, so that toEqual can compare bare page names, lowest first.
 */
const order = async () => (await views()).map(({ page }) => page)

test("a document opens below the live preview, and both lie below the page's dialog", async () => {
  const page = await showOwnDevice(workspace, client)
  const open = (name: string) => openText(client, writeArtifact(workspace, name, 'text'))
  const { ask } = findBroker(workspace.stateFolder)
  const { result: lease } = await ask('begin')
  const args = { window_id: 101, text: 'Hello' }
  expect(await ask('call', { ...lease, name: 'type_text', arguments: args })).toHaveProperty(
    'result',
  )
  await expect.poll(order).toEqual(['computer-use-window-preview'])

  await open('first.txt')
  await expect.poll(order).toEqual(['text-editor', 'computer-use-window-preview'])
  await page.click('#overlay-show')
  // Opened while the overlay is up, this document must slip in under both the preview and the
  // overlay and leave the focus alone. toMatchObject checks the focus of the overlay only, but
  // still requires exactly four views.
  await open('second.txt')
  await expect
    .poll(views)
    .toMatchObject([
      { page: 'text-editor' },
      { page: 'text-editor' },
      { page: 'computer-use-window-preview' },
      { page: 'desktop-overlay', isFocused: true },
    ])
})
