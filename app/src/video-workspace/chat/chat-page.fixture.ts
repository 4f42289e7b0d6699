/** For tests: a chat of the workspace in a real Chromium, whose time stands still unless the test lets it pass. */
import path from 'node:path'
import { build } from 'esbuild'
import { type Browser, chromium } from 'playwright-core'
import { afterAll, onTestFinished } from 'vitest'
import { findHeadlessChromium } from '../../../../devshell/chromium/chromium'

export const CHAT_URL = 'https://workspace.example/chat?sid=task&session=s'
const START = 3_600_000

let browser: Promise<Browser> | undefined
afterAll(async () => (await browser)?.close())

export async function openChatPage(html = '') {
  browser ??= chromium.launch({ executablePath: findHeadlessChromium(), args: ['--no-sandbox'] })
  const page = await (await browser).newPage({ viewport: { width: 800, height: 600 } })
  onTestFinished(() => page.close())
  await page.route('**/*', route =>
    route.fulfill({ contentType: 'text/html', body: `<!doctype html><meta charset=utf-8>${html}` }),
  )
  await page.clock.install({ time: 0 })
  await page.goto(CHAT_URL)
  await page.clock.pauseAt(START)
  return page
}

/** The text of a script for the page, whose exports get this name there. */
export async function bundlePageScript(file: string, globalName?: string): Promise<string> {
  const { outputFiles } = await build({
    entryPoints: [path.join(__dirname, file)],
    bundle: true,
    write: false,
    format: 'iife',
    globalName,
  })
  return outputFiles[0]!.text
}
