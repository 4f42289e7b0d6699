/** How soon the quick-chat window is back after its shortcut. */

import { SAMPLE_DEVICES } from '../sandbox/samples.ts'
import { floatingWindowsOf, QUICK_ANSWER } from '../tests/floating-windows.ts'
import { createWorkspace } from '../tests/harness/workspace.ts'
import { type Bench, median } from './harness/bench.ts'

const ROUNDS = 21

export default async function ({ report }: Bench) {
  for (const platform of ['win32', 'darwin'] as const) {
    const times = await measureReopening(platform)
    report(`shortcut to quick chat shown again as ${platform}`, {
      ours: median(times.map(({ ours }) => ours)),
      bare: median(times.map(({ bare }) => bare)),
      limit: { value: 50 },
    })
  }
}

async function measureReopening(platform: 'darwin' | 'win32') {
  const workspace = await createWorkspace({ platform, devices: SAMPLE_DEVICES.slice(1) })
  try {
    const client = await workspace.start({ signedIn: true })
    const { pressShortcut, shown } = floatingWindowsOf(client)
    const page = await client.devicePage()
    await page.click('#ball-context')
    await page.waitFor(() => document.querySelector('#ball-state')!.textContent === '已开启')
    await pressShortcut()
    const { id } = await shown(QUICK_ANSWER)

    return await client.evaluate(
      async ({ BrowserWindow, user }, { id, rounds }) => {
        const window = BrowserWindow.fromId(id)!
        const time = async (event: 'show' | 'hide', act: () => void) => {
          const startedAt = performance.now()
          await new Promise(resolve => {
            window.once(event as 'show', () => resolve(undefined))
            act()
          })
          return performance.now() - startedAt
        }
        const press = () => user.pressShortcut('Alt+Space')
        const times = []
        for (let round = 0; round < rounds; round++) {
          await time('hide', press)
          const bare = await time('show', window.show)
          await time('hide', window.hide)
          times.push({ bare, ours: await time('show', press) })
        }
        return times
      },
      { id, rounds: ROUNDS },
    )
  } finally {
    await workspace.remove()
  }
}
