/** One start of the built client, with what tests need beyond devshell's driver. */
import fs from 'node:fs'
import path from 'node:path'
import deployment from '../../app/deployment.json' with { type: 'json' }
import type { Client as DrivenClient } from '../../devshell/driver.ts'
import { clientTools } from './main-process.ts'
import { createPage, type Evaluate, type Page } from './pages.ts'
import { until } from './until.ts'

const DEVSHELL = path.join(import.meta.dirname, '..', '..', 'devshell')
const DEVICE_PAGE = new RegExp(`^https://\\w+\\.${deployment.workHost.replaceAll('.', '\\.')}/`)

export type Client = ReturnType<typeof equipClient>

export function equipClient(driven: DrivenClient, home: string, isPackaged: boolean) {
  const loggedBefore = readLog(home).length
  const log = () => readLog(home).slice(loggedBefore)
  // A packaged client prints nothing.
  const output = isPackaged ? () => driven.output() + log() : driven.output

  const evaluate: Evaluate = (run, argument) => {
    const tools = `{ ...electron, ...(${clientTools})(electron, ${JSON.stringify(DEVSHELL)}) }`
    const code = `(electron, argument) => (${run})(${tools}, argument)`
    return driven.evaluate(code, argument)
  }

  async function page(address?: RegExp): Promise<Page> {
    const found = createPage(evaluate, driven.ended, address)
    await found.waitFor(() => location.href !== 'about:blank' && document.readyState === 'complete')
    return found
  }

  /** Waits until the client has written the text, that many times. */
  async function written(text: string, times = 1) {
    if (times === 1 && !isPackaged) return driven.written(text)
    await until(`"${text}" in the log`, () => output().split(text).length > times, driven.ended)
  }

  /** Waits for the end of the start: when the core comes up after the page, the client may reload that seconds later. */
  async function settled() {
    await written('stage=core-lifecycle duration_ms')
    if (output().includes('standalone race detected')) await written('no reload follows')
  }

  return {
    ...driven,
    evaluate,
    output,
    /** What any process of this installation has put into the log files since this start. */
    log,
    written,

    /** The main window's page, or the frame of any window whose address matches, once it has loaded. */
    page,
    settled,

    /** Shows an address in the main window. */
    async show(url: string): Promise<Page> {
      await settled()
      await evaluate(({ showInMainWindow }, url) => showInMainWindow(url), url)
      return createPage(evaluate, driven.ended)
    },

    /** Shows an address in the launcher page's frame. */
    async showInFrame(url: string): Promise<Page> {
      await settled()
      await (await page()).run(
        url =>
          new Promise(resolve => {
            Object.assign(document.querySelector('iframe')!, {
              src: url,
              onload: () => resolve(true),
            })
          }),
        url,
      )
      return page(RegExp(new URL(url).host))
    },

    /** The page of the sample workspace's device, which signed-in users see. */
    devicePage: () => page(DEVICE_PAGE),
  }
}

function readLog(home: string): string {
  const folder = path.join(home, '.orvodesk', 'logs')
  return fs
    .globSync('*/*/*/*.log', { cwd: folder })
    .sort()
    .map(file => fs.readFileSync(path.join(folder, file), 'utf8'))
    .join('')
}
