/** A signed-in client with a simulated microphone, and helpers for the voice tests. */
import { expect } from 'vitest'
import { SAMPLE_DEVICES } from '../sandbox/samples.ts'
import { shareClient } from './client.ts'
import { floatingWindowsOf, WORK_CHAT } from './floating-windows.ts'

export const VOICE_PAGE = /desktop_voice/
export const LOCAL_CARD = /fallback\.html$/
export const SPOKEN = '这是一段示例语音'

export async function shareVoiceClient(platform: 'darwin' | 'win32') {
  const { workspace, client } = await shareClient({
    platform,
    signedIn: true,
    devices: SAMPLE_DEVICES.slice(1),
    args: [
      '--use-fake-device-for-media-stream',
      '--use-fake-ui-for-media-stream',
      '--accept-lang=zh-TW',
    ],
  })
  const windows = floatingWindowsOf(client)
  const page = await client.devicePage()
  await page.click('#ball-context')
  const lines = (event: string) => client.output().match(new RegExp(`voice ${event} .*`, 'g')) ?? []

  /** The hidden page that waits for the next press. */
  async function warmPage() {
    const isWarm = () => {
      // A reloaded page reports its modules too, perhaps after the waiting one has done so.
      const idle = lines('modules ready').findLast(line => line.includes('phase=idle'))
      const [, id] = /request=(\S+)/.exec(idle ?? '') ?? []
      return !!id && !lines('preparing').join().includes(id)
    }
    await expect.poll(isWarm, { timeout: 30_000 }).toBe(true)
    return client.page(VOICE_PAGE)
  }

  return {
    ...windows,
    workspace,
    client,
    page,
    lines,
    warmPage,

    /** Returns once the page has recorded something. */
    async speak(press: () => Promise<unknown>) {
      const card = await warmPage()
      await press()
      await card.waitFor(`document.querySelector('#text').textContent === '${SPOKEN}'`)
      return (await windows.shown(VOICE_PAGE)).id
    },

    /** Waits until the window is gone, and with it the page that held the microphone. */
    closed: (id: number) =>
      expect
        .poll(() => client.evaluate(({ BrowserWindow }, id) => !BrowserWindow.fromId(id), id), {
          timeout: 30_000,
        })
        .toBe(true),

    async sentMessages() {
      return (await (await client.page(WORK_CHAT)).text('#chat-spoken'))!.split('\n')
    },

    lastNotice: () =>
      client.evaluate(
        ({ Notification }) =>
          ([...Notification.shown].at(-1) as { body?: string } | undefined)?.body,
      ),
  }
}
