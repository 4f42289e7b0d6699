/** The texts that run in every frame before the page's own scripts, and the way in which the layer answers them. */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import type { WebPreferences } from 'electron'
import type { Page } from '../page/page.ts'
import { nameGaps } from '../shell-object.ts'
import { createBridge, pageWorld } from './page-world.ts'
import { preloadWorld } from './preload-world.ts'
import { createWire } from './wire.ts'

export const PRELOAD_WORLD = 'preload scripts'
const LAYER_URL = 'devshell:world'
const ALL_OTHER_SCRIPTS = '^(?!devshell:)'

/**
 * Keeps the page's thread busy until the layer writes the answer: as the condition of a breakpoint
 * on the line named below. Unlike in a pause, nothing else of the page runs meanwhile. The odd
 * names are there because a function that comes as an answer sees them.
 */
const WAIT = `{ const devshellWait = devshellId => {
let devshellAnswer
while (devshellAnswer === undefined) {
devshellAnswer
}
return devshellAnswer
}`
const WAITING_LINE = 3

export function installPageScripts(order: Page['order'], preferences: WebPreferences): void {
  // Only the layer's own script pauses the page; a "debugger" in the page's means nothing.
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
    `process: ${JSON.stringify(describeProcess())}`,
    `inSubFrames: ${nodeIntegrationInSubFrames}`,
  ].join()
  addScript(`${WAIT};globalThis.devshell = (${preloadWorld})({ ${own} }) }`, PRELOAD_WORLD)
  if (preload)
    addScript(
      `devshell.run(${JSON.stringify(preload)}, function (require, module, exports, process, global) {
        ${fs.readFileSync(preload, 'utf8')}\n})`,
      PRELOAD_WORLD,
      preload,
    )

  function addScript(text: string, worldName?: string, name = LAYER_URL) {
    const source = `${text}\n//# sourceURL=${name}`
    order('Page.addScriptToEvaluateOnNewDocument', { source, worldName })
  }
}

function describeProcess() {
  const { platform, arch, versions, env, argv0 } = process
  return { type: 'renderer', platform, arch, versions: { ...versions }, env, argv: [argv0] }
}

/** Gives a waiting page the value of an expression. One answer at a time: the page asks nothing else before. */
export function createAnswering(page: Page) {
  let last: Promise<string | undefined> = Promise.resolve(undefined)

  async function replace(breakpointId: string | undefined, condition: string) {
    if (breakpointId) page.order('Debugger.removeBreakpoint', { breakpointId })
    const place = { url: LAYER_URL, lineNumber: WAITING_LINE, condition }
    return (await page.send('Debugger.setBreakpointByUrl', place)).breakpointId
  }

  return (id: string, expression: string) => {
    const condition = `devshellId === '${id}' && (devshellAnswer = ${expression}, false)`
    // It fails when the page has gone, and nobody waits any more.
    last = last.then(before => replace(before, condition)).catch(() => undefined)
  }
}
