import { expect, test } from 'vitest'
import { findCircles, forbiddenImportsOf } from './imports.ts'

test.each([
  ['src/notify/a.ts', "import { MIN_WIDTH } from '../window/window-state'", true],
  ['src/notify/a.ts', "import { createQuit } from '../quit/quit'", false],
  ['src/notify/a.ts', "import {\n  type Core,\n  startCore,\n} from '../core/core'", false],
  ['src/notify/a.ts', "import type { createQuit } from '../quit/quit'", true],
  ['src/notify/toast/a.ts', "import { createTray } from '../tray/tray'", true],
  ['src/notify/a.ts', "import { createSls } from '../foundation/telemetry/sls'", true],
  ['src/notify/a.ts', "const { resolvePath } = require('../../index')", false],
  ['src/notify/a.ts', "import { app } from 'electron'", false],
  ['src/notify/a.preload.ts', "import { contextBridge } from 'electron'", true],
  ['src/notify/a.preload.ts', "import { ipcRenderer } from 'electron'", false],
  ['src/lib/a.ts', "import { deployment } from '../foundation/deployment'", false],
  ['src/foundation/a.ts', "import { MIN_WIDTH } from '../window/window-state'", false],
  ['root/a.ts', "import { createQuit } from '../src/quit/quit'", true],
])('%s: %s is allowed: %s', (file, source, isAllowed) => {
  expect(forbiddenImportsOf(file, source)).toHaveLength(isAllowed ? 0 : 1)
})

test('a circle is named with all its modules, and once', () => {
  const imports = { a: ['b', 'd'], b: ['c'], c: ['b', 'd'], d: [] }
  const modules = new Map(Object.entries(imports).map(([file, imports]) => [file, { imports }]))
  expect(findCircles(modules)).toEqual(['Modules import each other: b -> c -> b'])
})
