/** How soon a warm voice card is on the screen once the key counts as held. */
import { SAMPLE_DEVICES } from '../sandbox/samples.ts'
import { floatingWindowsOf } from '../tests/floating-windows.ts'
import { until } from '../tests/harness/until.ts'
import { createWorkspace } from '../tests/harness/workspace.ts'
import { type Bench, median } from './harness/bench.ts'

type IoKit = typeof import('../devshell/platform/darwin/libraries/iokit.ts')

const ROUNDS = 5

/** Fn on macOS is held from the moment it goes down, so no threshold is part of the figure. */
export default async function ({ report }: Bench) {
  const workspace = await createWorkspace({ platform: 'darwin', devices: SAMPLE_DEVICES.slice(1) })
  try {
    const args = ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream']
    const client = await workspace.start({ signedIn: true, args })
    await (await client.devicePage()).click('#ball-context')
    const { windowOf } = floatingWindowsOf(client)
    const times = []
    for (let round = 1; round <= ROUNDS; round++) {
      await client.written('voice modules ready', round)
      const { id } = await until(
        'a warm window',
        async () => (await windowOf(/desktop_voice/)) ?? undefined,
      )
      times.push(
        await client.evaluate(async ({ BrowserWindow, standIn, user }, id) => {
          const window = BrowserWindow.fromId(id)!
          const timeToShow = async (act: () => void) => {
            const startedAt = performance.now()
            await new Promise(resolve => {
              window.once('show', () => resolve(undefined))
              act()
            })
            return performance.now() - startedAt
          }
          const bare = await timeToShow(window.showInactive)
          window.hide()
          const ours = await timeToShow(() => standIn<IoKit>('iokit').setKey('Fn', true))
          user.pressShortcut('Escape')
          standIn<IoKit>('iokit').setKey('Fn', false)
          return { ours, bare }
        }, id),
      )
    }
    report('held key to warm voice card', {
      ours: median(times.map(({ ours }) => ours)),
      bare: median(times.map(({ bare }) => bare)),
      limit: { value: 50 },
    })
  } finally {
    await workspace.remove()
  }
}
