/** A page in a real Chromium that shows the kit as the editor page does. Keys and pointer are real too. */
import { build } from 'esbuild'
import { type Browser, type BrowserContextOptions, chromium } from 'playwright-core'
import { afterAll, onTestFinished } from 'vitest'
import { findHeadlessChromium } from '../../../../../devshell/chromium/chromium.ts'

/**
 * Holds the promise and not the browser, so that calls made during the launch share it. If no page
 * was opened, there is nothing to close.
 */
let browser: Promise<Browser> | undefined
afterAll(async () => (await browser)?.close())

/** Shows one component of a module, whose path counts from this folder, in a window of 800 by 600. */
export async function openKitPage(module: string, scene: string, options?: BrowserContextOptions) {
  browser ??= chromium.launch({ executablePath: findHeadlessChromium(), args: ['--no-sandbox'] })
  const { script, styles } = await bundleOnce(module)
  // The caller's options come last and may replace the viewport.
  const page = await (await browser).newPage({
    viewport: { width: 800, height: 600 },
    ...options,
  })
  // Registered before the page is filled, so it is closed even if a later step fails. This ties
  // the function to a running test.
  onTestFinished(() => page.close())
  // The order matters: the script looks up `root` as soon as it runs, and the styles are in place
  // before anything is rendered.
  await page.setContent('<!doctype html><html lang="zh-CN"><body><div id="root"></div>')
  await page.addStyleTag({ content: styles })
  await page.addScriptTag({ content: script })
  // The function runs inside the page and can't see variables from here, so the scene's name is
  // handed over as an argument.
  await page.evaluate(name => (globalThis as unknown as Show).show(name), scene)
  return page
}

/**
 * Describes the global function that the bundled script defines.
 */
interface Show {
  show(scene: string): void
}

const bundles = new Map<string, ReturnType<typeof bundle>>()

function bundleOnce(module: string) {
  const bundled = bundles.get(module) ?? bundle(module)
  // Stores the promise before the build is done, so that two calls for the same module build it
  // once.
  bundles.set(module, bundled)
  return bundled
}

/**
 * Builds the page from an entry that exists only as text. `resolveDir` makes its relative imports,
 * the module's path among them, count from this folder.
 */
async function bundle(module: string) {
  const page = `
    import { StyledEngineProvider, ThemeProvider } from '@mui/material/styles'
    import { createElement } from 'react'
    import { flushSync } from 'react-dom'
    import { createRoot } from 'react-dom/client'
    import { createLdsMuiTheme } from '../design-system/theme'
    import * as scenes from '${module}'
    import '../styles/tokens.css'
    import '../styles/reference.css'
    import '../styles/index.css'
    const root = createRoot(document.getElementById('root'))
    // At once: a Tab pressed in a page that is still empty takes the focus out of it.
    globalThis.show = name => flushSync(() => root.render(
      createElement(StyledEngineProvider, { injectFirst: true },
        createElement(ThemeProvider, { theme: createLdsMuiTheme('light') },
          createElement(scenes[name])))))`
  const { outputFiles } = await build({
    stdin: { contents: page, resolveDir: __dirname, loader: 'tsx' },
    outdir: __dirname,
    write: false,
    bundle: true,
    jsx: 'automatic',
    define: { 'process.env.NODE_ENV': '"production"' },
    logLevel: 'error',
  })
  // The entry imports style sheets, so the build yields a `.css` file beside the `.js` one.
  const read = (kind: string) => outputFiles.find(file => file.path.endsWith(kind))!.text
  return { script: read('.js'), styles: read('.css') }
}
