/** The floating ball hears of the system: copied pictures, fullscreen applications, lock and sleep. */
import { Transformer } from '@napi-rs/image'
import { describe, expect, test } from 'vitest'
import { sampleContext } from '../app/src/floating-ball/settings/samples.fixture.ts'
import { closeOtherWindows, openOtherWindow } from '../devshell/platform/other-windows.ts'
import { shareClient } from './client.ts'
import { BALL, floatingWindowsOf, QUICK_ANSWER } from './floating-windows.ts'
import { devices } from './launch-content.ts'

type CoreFoundation = typeof import('../devshell/platform/darwin/libraries/corefoundation.ts')
type SkyLight = typeof import('../devshell/platform/darwin/libraries/skylight.ts')
type Sessions = typeof import('../devshell/platform/win32/libraries/wtsapi32.ts')

const PROMPT = /prompt\.html$/
const [SESSION_LOCK, SESSION_UNLOCK] = [7, 8]

describe.each(['win32', 'darwin'] as const)('as %s', async platform => {
  const { workspace, client } = await shareClient({
    platform,
    signedIn: true,
    devices,
    hurry: {
      PROMPT_TTL_MS: 60_000,
      PASTEBOARD_POLL_MS: 50,
      'fullscreen-poller:POLL_INTERVAL_MS': 50,
    },
  })
  const { click, hidden, shown, windowOf } = floatingWindowsOf(client)
  const page = await client.devicePage()
  await page.click('#ball-context')

  const stateIs = (state: object) =>
    expect.poll(() => page.command('GetFloatingBallSettings')).toMatchObject({ state })
  const power = (event: string) =>
    client.evaluate(({ powerMonitor }, event) => void powerMonitor.emit(event), event)

  function copyPicture(width: number) {
    const png = Transformer.fromRgbaPixels(Buffer.alloc(width * 30 * 4, 200), width, 30).pngSync()
    return client.evaluate(
      ({ clipboard, ClipboardItem }, bytes) => {
        const picture = new Blob([new Uint8Array(bytes)])
        return clipboard.write([new ClipboardItem({ 'image/png': picture })])
      },
      [...png],
    )
  }

  test("a copied picture brings the prompt, and the prompt's action delivers that picture", async () => {
    await stateIs({ clipboardStatus: 'LISTENING' })
    await copyPicture(40)
    await shown(PROMPT)
    await client.evaluate(({ clipboard }) => clipboard.writeText('a word'))
    await hidden(PROMPT)

    await copyPicture(50)
    await shown(PROMPT)
    await (await client.page(PROMPT)).waitFor(
      "document.querySelector('#preview').naturalWidth === 50",
    )
    await click(PROMPT, '[data-intent=translate]')
    const chat = await client.page(QUICK_ANSWER)
    await expect.poll(() => chat.text('#chat-image')).toBe('50x30')
    expect(await chat.text('#chat-context')).toBe('translate translate_image_content')
    await hidden(PROMPT)
  })

  test('a fullscreen application hides the ball and the prompt, unless the user has turned that off', async () => {
    await page.command('SetFloatingBallSettings', { autoHideFullscreen: true })
    await copyPicture(60)
    await shown(PROMPT)
    const bounds = await client.evaluate(({ screen }) => screen.getPrimaryDisplay().bounds)
    openOtherWindow({ bounds }, workspace.machine)
    await hidden(BALL)
    await hidden(PROMPT)
    await page.command('SetFloatingBallSettings', { autoHideFullscreen: false })
    await shown(BALL)
    await page.command('SetFloatingBallSettings', { autoHideFullscreen: true })
    await hidden(BALL)
    closeOtherWindows(workspace.machine)
    await shown(BALL)
  })

  test.runIf(platform === 'darwin')(
    'so does a fullscreen Space, and the probe keeps nothing but its three keys',
    async () => {
      const spaces = (ids: number[]) =>
        client.evaluate(({ standIn }, ids) => {
          const { fullscreenSpaces } = standIn<SkyLight>('skylight')
          fullscreenSpaces.clear()
          for (const id of ids) fullscreenSpaces.add(id)
        }, ids)
      await spaces([await client.evaluate(({ screen }) => screen.getPrimaryDisplay().id)])
      await hidden(BALL)
      await spaces([])
      await shown(BALL)
      expect(
        await client.evaluate(({ standIn }) =>
          standIn<CoreFoundation>('corefoundation').countRetained(),
        ),
      ).toBe(7) // the probe's three dictionary keys; voice input's three, and its HID manager
    },
  )

  test('lock and sleep pause the clipboard, each until its own end, and hide the ball only on macOS', async () => {
    const lock = (isLocked: boolean) =>
      platform === 'darwin'
        ? power(isLocked ? 'lock-screen' : 'unlock-screen')
        : client.evaluate(
            ({ standIn }, code) => standIn<Sessions>('wtsapi32').changeSession(code),
            isLocked ? SESSION_LOCK : SESSION_UNLOCK,
          )
    const paused = { clipboardStatus: platform === 'darwin' ? 'PAUSED' : 'PAUSED_SESSION' }
    await lock(true)
    await stateIs(paused)
    await power('suspend')
    await power('resume')
    await copyPicture(70)
    await stateIs(paused)
    expect(await windowOf(BALL)).toMatchObject({ isVisible: platform === 'win32' })

    await lock(false)
    await stateIs({ clipboardStatus: 'LISTENING' })
    await shown(BALL)
    expect(await windowOf(PROMPT)).toMatchObject({ isVisible: false })
    await copyPicture(80)
    await shown(PROMPT)
  })

  test("another account takes the last one's prompt away, and is listened for", async () => {
    await page.command('SetFloatingBallContext', sampleContext({ userId: 'bob' }))
    await stateIs({ clipboardStatus: 'LISTENING' })
    expect((await windowOf(PROMPT))?.isVisible).toBeFalsy()
  })
})
