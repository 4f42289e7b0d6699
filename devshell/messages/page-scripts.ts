/** The scripts that run in every frame before the page's own, and how the main process replies to a blocked page. */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import type { WebPreferences } from 'electron'
import type { Page } from '../page/page.ts'
import { nameGaps } from '../shell-object.ts'
import { nodeModulesSource } from './node-calls.ts'
import { createBridge, pageWorld } from './page-world.ts'
import { preloadWorld } from './preload-world.ts'
import { createWire } from './wire.ts'

export const PRELOAD_WORLD = 'preload scripts'
const SCRIPT_URL = 'devshell:world'
const ALL_OTHER_SCRIPTS = '^(?!devshell:)'

/**
 * Spins until the main process writes the reply, which it does through the condition of a breakpoint on
 * `WAITING_LINE`. A debugger pause would let other tasks of the page run; this does not. The names carry a prefix
 * because a function that arrives as a reply has them in scope.
 *
 * The breakpoint of an earlier reply is still there, and Chromium reports each look at its condition as a new script:
 * thousands in a second, which a busy main process would drown in. So the looks become rarer the longer the wait is.
 */
const WAIT = `{ const devshellWait = devshellId => {
let devshellAnswer, devshellPause = 3000
while (devshellAnswer === undefined) {
devshellAnswer
for (let devshellStep = devshellPause *= 1.1; devshellStep > 0; devshellStep--);
}
return devshellAnswer
}`
const WAITING_LINE = 3
/** Follows from the place, so it is the same in every page. Some versions of Chromium leave out `br:`. */
let breakpointId = `br:1:${WAITING_LINE}:0:${SCRIPT_URL}`

export function installPageScripts(order: Page['order'], preferences: WebPreferences): void {
  // Only devshell's own script may pause the page: a `debugger` statement of the page is ignored.
  order('Debugger.setBlackboxPatterns', { patterns: [ALL_OTHER_SCRIPTS], skipAnonymous: true })

  const greeting = randomUUID()
  const shared = `createBridge: ${createBridge}, greeting: '${greeting}', waitFor: devshellWait`
  addScript(`${WAIT};(${pageWorld})({ ${shared} }) }`)

  order('Runtime.addBinding', { name: 'devshellTell', executionContextName: PRELOAD_WORLD })
  const { preload, nodeIntegrationInSubFrames = false } = preferences
  const own = [
    shared,
    `createWire: ${createWire}`,
    `nameGaps: ${nameGaps}`,
    `process: ${JSON.stringify(describeProcess(preferences))}`,
    `createNode: ${preload && !isSandboxed(preferences) ? nodeModulesSource() : undefined}`,
    `inSubFrames: ${nodeIntegrationInSubFrames}`,
  ].join()
  addScript(`${WAIT};globalThis.devshell = (${preloadWorld})({ ${own} }) }`, PRELOAD_WORLD)
  if (preload)
    addScript(
      `devshell.run(${JSON.stringify(preload)}, function (require, module, exports, process, Buffer, global) {
        ${fs.readFileSync(preload, 'utf8')}\n})`,
      PRELOAD_WORLD,
      preload,
    )

  function addScript(text: string, worldName?: string, name = SCRIPT_URL) {
    const source = `${text}\n//# sourceURL=${name}`
    order('Page.addScriptToEvaluateOnNewDocument', { source, worldName })
  }
}

export function isSandboxed({ sandbox = true }: WebPreferences): boolean {
  return sandbox
}

function describeProcess(preferences: WebPreferences) {
  const { platform, arch, versions, env, argv0 } = process
  return {
    type: 'renderer',
    platform,
    arch,
    versions: { ...versions },
    env,
    // In Electron `additionalArguments` belong to the process, and that may have been made for another window.
    argv: [argv0],
    sandboxed: isSandboxed(preferences),
    workingFolder: process.cwd(),
  }
}

/** Hands a blocked page the value of an expression. One breakpoint is enough: a blocked page asks nothing else. */
export function createAnswering(page: Page) {
  return ({ isGone }: { isGone: boolean }, id: string, expression: string) => {
    // Nobody waits any more, while the next document may not have read its own answer yet.
    if (isGone) return
    const condition = `devshellId === '${id}' && (devshellAnswer = ${expression}, false)`
    // Chromium also keeps one that was being set when the page crashed, and would refuse the next.
    page.order('Debugger.removeBreakpoint', { breakpointId })
    // Never awaited: Chromium does not reply when the page's process is replaced meanwhile, and the next page may ask.
    page
      .send('Debugger.setBreakpointByUrl', { url: SCRIPT_URL, lineNumber: WAITING_LINE, condition })
      .then(set => {
        breakpointId = set.breakpointId
      })
      .catch(() => {}) // the page has gone, and nobody waits
  }
}
