/** An agent operates another program's window through the broker, while the user watches. */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, describe, expect, test } from 'vitest'
import { changeOtherWindow, readOtherWindows } from '../devshell/platform/other-windows.ts'
import { findBroker } from '../sandbox/core/desktop-task.ts'
import { installSampleDriver } from '../sandbox/driver/install.ts'
import { quit, shareClient } from './client.ts'
import { withSampleCore } from './core.ts'

const PREVIEW_PAGE = /computer-use-window-preview/

describe.each(['win32', 'darwin'] as const)('as %s', async platform => {
  const { workspace, client } = await shareClient({
    platform,
    signedIn: true,
    prepare: workspace => void installSampleDriver(withSampleCore(workspace).resources, platform),
  })
  const { machine } = workspace
  const { ask, post, token } = findBroker(workspace.stateFolder)
  let lease = {}

  const begin = async () => {
    const answer = await ask('begin')
    lease = answer.result ?? lease
    return answer.error
  }
  const call = (name: string, args: object) => ask('call', { ...lease, name, arguments: args })
  const driverProcesses = () =>
    machine.calls('desktop-driver').filter(([, pid]) => fs.existsSync(`/proc/${pid}`))
  const frontWindow = () => readOtherWindows(machine).at(-1)
  const views = () =>
    client.evaluate(({ mainWindow }) =>
      mainWindow().contentView.children.map(view => ({
        ...view.getBounds(),
        isVisible: view.getVisible(),
      })),
    )
  const clickPreview = () =>
    client.evaluate(
      async ({ findFrame, user }, page) =>
        user.click(await user.find(findFrame(page)!, '#preview')),
      PREVIEW_PAGE,
    )
  const togglePause = () =>
    client.evaluate(({ Tray }) => {
      const [tray] = Tray.all
      tray!.emit('right-click')
      const items = (tray!.menu ?? tray!.shownMenu)!.items as unknown as {
        label?: string
        click(): void
      }[]
      items.find(({ label }) => label?.includes('电脑操作'))!.click()
    })

  async function watch(windowId: number) {
    const typed = await call('type_text', { window_id: windowId, text: 'Hello from the agent' })
    expect(typed).not.toHaveProperty('error')
    const page = await client.page(PREVIEW_PAGE)
    await page.waitFor(() => !document.querySelector<HTMLElement>('#video')!.hidden)
  }

  afterEach(() => ask('cancel', lease).catch(() => {}))

  test('strangers and bad requests get nothing, and start no driver', async () => {
    const authorization = `Bearer ${token}`
    for (const headers of [
      { authorization: `${authorization}0` },
      { authorization, origin: 'https://a.test' },
    ] as HeadersInit[])
      expect((await post({ headers, body: '{"operation":"begin"}' })).status).toBe(403)
    expect(await (await post({ body: ' '.repeat(1_048_577) })).json()).toEqual({
      error: 'CUA_REQUEST_TOO_LARGE',
    })
    expect(await (await post({ body: '{' })).json()).toEqual({ error: 'CUA_DRIVER_UNAVAILABLE' })
    expect(await ask('list', { lease: 'guessed' })).toEqual({ error: 'CUA_LEASE_EXPIRED' })
    expect(machine.calls('desktop-driver')).toEqual([])
  })

  test('one task at a time uses the tools, and the driver stays for the next', async () => {
    expect((await Promise.all([begin(), begin()])).sort()).toEqual(['CUA_DESKTOP_BUSY', undefined])
    expect(JSON.stringify(await ask('list', lease))).toMatch(
      /^(?!.*screenshot_out_file).*type_text/,
    )
    const typed = await call('type_text', { text: '', screenshot_out_file: '/etc/hosts' })
    expect(typed.result.structuredContent.received).toEqual(['text'])
    expect(await call('unknown', {})).toMatchObject({
      error: 'CUA_RPC_ERROR',
      rpcError: { code: -32602 },
    })
    expect(await call('Bad name', {})).toEqual({ error: 'CUA_TOOL_NOT_ALLOWED' })

    // The next task begins before the end of this one was answered, and still gets its own preview.
    const ended = ask('end', lease)
    await expect.poll(begin, { interval: 1 }).toBeUndefined()
    await ended
    await watch(101)
    await ask('end', lease)
    expect(await views()).toEqual([])
    expect(machine.calls('desktop-driver').filter(([command]) => command === 'serve')).toHaveLength(
      1,
    )
  })

  test('the preview follows the target, is dragged, and brings the window forward', async () => {
    await begin()
    await watch(101)
    const [before] = await views()
    const top = platform === 'win32' ? 56 : 16 // below the window's buttons
    expect(before).toMatchObject({ y: top, width: 310, height: 200, isVisible: true })
    await client.evaluate(async ({ findFrame, user }) => {
      const { x, y } = await user.find(findFrame(/computer-use-window-preview/)!, '#preview')
      await user.press({ x, y })
      await user.moveTo({ x: x - 60, y: y + 40 })
      await user.release()
    })
    await expect.poll(views).toMatchObject([{ x: before!.x - 60, y: top + 40 }])
    expect(frontWindow()?.id).toBe(102)
    await clickPreview()
    await expect.poll(frontWindow).toMatchObject({ id: 101 })

    for (const state of platform === 'win32' ? (['minimized', 'hidden'] as const) : []) {
      changeOtherWindow(101, { state }, machine)
      await expect
        .poll(() => clickPreview().then(frontWindow), { interval: 300 })
        .toMatchObject({ id: 101, state: 'normal' })
    }

    await watch(102)
    await client.written('"code":"target_bound","windowId":"102"')
    changeOtherWindow(102, { startedAt: 2 }, machine)
    changeOtherWindow(101, { startedAt: 2 }, machine)
    await expect.poll(views).toMatchObject([{ isVisible: false }])
    await client.evaluate(({ findFrame, webContents }) =>
      webContents.fromFrame(findFrame(/computer-use-window-preview/)!)!.forcefullyCrashRenderer(),
    )
    await expect.poll(views).toEqual([])
    expect(await ask('renew', lease)).toEqual({ result: {} })
  })

  test.each(['die', 'rubbish'])(
    'a driver that does "%s" ends the lease and leaves no process',
    async how => {
      await begin()
      expect(await call('misbehave', { how })).toEqual({ error: 'CUA_OUTCOME_UNKNOWN' })
      expect(await ask('renew', lease)).toEqual({ error: 'CUA_LEASE_EXPIRED' })
      await expect.poll(driverProcesses).toEqual([])
    },
  )

  test("the user's pause stops a hanging call, and refuses work until it is lifted", async () => {
    await begin()
    const hanging = call('misbehave', { how: 'hang' })
    await expect.poll(() => ask('list', lease)).toEqual({ error: 'CUA_DESKTOP_BUSY' })
    await togglePause()
    expect(await hanging).toEqual({ error: 'CUA_OUTCOME_UNKNOWN' })
    expect(await begin()).toBe('CUA_USER_TAKEOVER')
    await expect.poll(driverProcesses).toEqual([])
    await togglePause()
    expect(await begin()).toBeUndefined()
  })

  test.runIf(platform === 'darwin')(
    'a missing permission refuses the task, and then asks the user',
    async () => {
      machine.write('permissions', { accessibility: true, screenRecording: false })
      expect(await begin()).toBe('CUA_PERMISSIONS_REQUIRED')
      await expect.poll(() => machine.calls('permission-prompt')).toEqual([['screen recording']])
      machine.write('permissions', { accessibility: true, screenRecording: true })
      expect(await begin()).toBeUndefined()
    },
  )

  test("a quit in the middle of the sample page's task leaves no driver and no descriptor", async () => {
    await client.written('stage=core-lifecycle duration_ms')
    await (await client.devicePage()).click('#computer-use-run')
    await expect.poll(() => readOtherWindows(machine).map(({ text }) => text)).toContain('Hello')
    expect(await quit(client)).toBe(0)
    await expect.poll(driverProcesses).toEqual([])
    expect(fs.existsSync(path.join(workspace.stateFolder, 'runtime', 'computer-use.json'))).toBe(
      false,
    )
  })
})
