/** How soon the drop card, once it exists, is on the screen after a drag's message. */
import { floatingWindowsOf } from '../tests/floating-windows.ts'
import { createWorkspace } from '../tests/harness/workspace.ts'
import { type Bench, median } from './harness/bench.ts'

type Events = typeof import('../devshell/platform/win32/libraries/kernel32.events.ts')
type MessageWindows =
  typeof import('../devshell/platform/win32/libraries/user32.message-windows.ts')

const ROUNDS = 7

export default async function ({ report }: Bench) {
  const workspace = await createWorkspace({ platform: 'win32', packaged: true })
  try {
    const client = await workspace.start()
    await client.written('cloud config enabled=true')
    // This launch brings up the card, and the next line waits for it, so creating the window stays
    // out of the measurement.
    await workspace.launch('--launch-intent=file-drop', '--file-drop-path=a.pdf')
    const { id } = await floatingWindowsOf(client).shown(/drop-card/)
    // The id goes in as an argument because the function runs in the client's main process, where
    // this file's variables don't exist.
    const measure = () =>
      client.evaluate(async ({ BrowserWindow, standIn }, id) => {
        const window = BrowserWindow.fromId(id)!
        const timeToShow = async (act: () => void) => {
          // A window that is already visible wouldn't report 'show' again. The clock starts after
          // the hiding, which therefore doesn't count.
          window.hide()
          const startedAt = performance.now()
          await new Promise(resolve => {
            // Listening comes before the act, as the event may fire while act is still running.
            window.once('show', () => resolve(undefined))
            act()
          })
          return performance.now() - startedAt
        }
        // The message is JSON in base64. Its stateEvent is the name that is added to the named
        // events below, before the first message goes out.
        const start = btoa(JSON.stringify({ type: 'start', stateEvent: 'drag', exts: ['pdf'] }))
        const { sendCopyData } = standIn<MessageWindows>('user32.message-windows')
        standIn<Events>('kernel32.events').namedEvents.add('drag')
        // Properties are evaluated in order, so the bare showing is over before the message is
        // sent. Both use the same window and mustn't overlap.
        return {
          bare: await timeToShow(window.showInactive),
          ours: await timeToShow(() =>
            sendCopyData('TarnOrvoDeskFileDropMessageClass', 0x200, start),
          ),
        }
      }, id)
    const times = []
    for (let round = 0; round < ROUNDS; round++) times.push(await measure())
    report('drag message to visible drop card', {
      ours: median(times.map(({ ours }) => ours)),
      bare: median(times.map(({ bare }) => bare)),
      limit: { value: 50 },
    })
  } finally {
    await workspace.remove()
  }
}
