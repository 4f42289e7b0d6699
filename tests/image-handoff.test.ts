/** An outside viewer on Windows hands images to the floating work window. */
import fs from 'node:fs'
import { expect, test } from 'vitest'
import { handoffArguments, SAMPLE_PNG, writeHandoffRequest } from '../sandbox/image-viewer.ts'
import { SAMPLE_DEVICES } from '../sandbox/samples.ts'
import { type Client, openWorkspace, quit, until } from './client.ts'
import { floatingWindowsOf, WORK_CHAT } from './floating-windows.ts'

const SHOWN = `海边.png ${SAMPLE_PNG.length}`

async function openViewer() {
  const workspace = await openWorkspace({ platform: 'win32', devices: SAMPLE_DEVICES.slice(1) })
  workspace.env.TMPDIR = workspace.home
  const write = (fields = {}) => writeHandoffRequest(workspace.home, { fields })
  return { workspace, write }
}

async function setContext(client: Client) {
  const page = await client.devicePage()
  await page.click('#ball-context')
  await page.waitFor(() => document.querySelector('#ball-state')!.textContent === '已开启')
}

async function imageInWorkWindow(client: Client) {
  await floatingWindowsOf(client).shown(WORK_CHAT)
  const chat = await client.page(WORK_CHAT)
  return until('an image', () => chat.text('#chat-image'))
}

test('a running client shows each sound image, refuses a bad one, and sweeps old folders', async () => {
  const { workspace, write } = await openViewer()
  const residue = write({ createdAt: 0 })
  const hurry = { FAILED_RECEIPT_GRACE_MS: 500, RESIDUE_SWEEP_DELAY_MS: 0 }
  const client = await workspace.start({ signedIn: true, hurry })
  await until('the sweep', () => !fs.existsSync(residue.folder))
  await setContext(client)

  const first = write()
  await workspace.launch(...handoffArguments('request', first.id))
  expect(await imageInWorkWindow(client)).toBe(SHOWN)
  await expect.poll(first.status).toBe('attachment_ready')

  const [second, bad] = [write({ fileName: 'b.png' }), write({ sha256: 'a'.repeat(64) })]
  for (const { id } of [second, first, bad])
    await workspace.launch(...handoffArguments('request', id))
  await client.written('[image-handoff] stage=failed code=HASH_MISMATCH')
  await until('the clean-up', () => !fs.existsSync(bad.folder))
  await client.written('stage=attachment_ready code=NONE', 2)
  expect(await imageInWorkWindow(client)).toBe(`b.png ${SAMPLE_PNG.length}`)
  expect([first.status(), second.status()]).toEqual(['attachment_ready', 'attachment_ready'])
  await expect.poll(() => JSON.stringify(workspace.records)).toContain('image_consumed')
})

test('a cold start answers before it has a window, and shows the image once the page has a context', async () => {
  const { workspace, write } = await openViewer()
  const request = write()
  const client = workspace.open({ signedIn: true, args: handoffArguments('request', request.id) })
  await client.written('stage=app-ready duration_ms')
  expect(request.status()).toBe('awaiting_context')
  await setContext(client)
  expect(await imageInWorkWindow(client)).toBe(SHOWN)
  await expect.poll(request.status).toBe('attachment_ready')
  expect(client.output()).not.toContain('small stage=')

  // Without a context the next image waits, until the quit.
  await (await client.devicePage()).command('ClearFloatingBallContext')
  const last = write()
  await workspace.launch(...handoffArguments('request', last.id))
  await expect.poll(last.status).toBe('awaiting_context')
  await quit(client)
  expect(last.status()).toBe('failed WINDOW_UNAVAILABLE retryable')
})

test('signed out, the user is asked to log in; a withdrawn image is dropped, and the next one opens after the login', async () => {
  const { workspace, write } = await openViewer()
  const withdrawn = write()
  const client = workspace.open({ args: handoffArguments('request', withdrawn.id) })
  const login = await client.page()
  expect(await login.run('new Promise(resolve => { window.openUrlCallback = resolve })')).toBe(
    'orvodesk://router/vude/show-window',
  )
  expect(withdrawn.status()).toBe('awaiting_login')
  await workspace.launch(...handoffArguments('cancel', withdrawn.id))
  await expect.poll(withdrawn.status).toBe('failed CANCELLED')

  const request = write()
  await workspace.launch(...handoffArguments('request', request.id))
  await expect.poll(request.status).toBe('awaiting_login')
  await login.click('form[action^="/login"] button')
  await setContext(client)
  expect(await imageInWorkWindow(client)).toBe(SHOWN)
  await expect.poll(request.status).toBe('attachment_ready')
})
