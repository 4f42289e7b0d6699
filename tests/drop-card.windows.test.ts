/** The real injector, with real mouse events, reports to the client's real message window. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { hasWindowsCompiler, shareWindows } from '../devshell/wine/fixture.ts'
import { buildFileDropPrograms } from '../scripts/native.ts'
import { validateNativeArtifactDirectory } from '../scripts/native-artifact.ts'

const windows = await shareWindows()

/** Replaces Explorer: the x position of the press chooses one of two selections. */
const selectionOf = (...lists: string[][]) => `#include "hook.h"
#include <stdlib.h>
DragVerdict findDraggedFiles(POINT pressed, WCHAR **paths) {
  static const WCHAR lists[2][1024] = { ${lists.map(files => files.map(file => `L${JSON.stringify(file)} L"\\0"`).join(' '))} };
  *paths = memcpy(malloc(sizeof lists[0]), lists[pressed.x > 150], sizeof lists[0]);
  return DRAG_FOUND;
}`

// It presses the mouse button, which must not happen on a developer's own desktop.
test.runIf(hasWindowsCompiler && windows.isWine)(
  'a wanted drag is reported from start to end, another is not',
  async () => {
    const [report, program] = ['Report.PDF', 'setup.exe'].map(name => {
      fs.writeFileSync(path.join(windows.folder, name), 'four')
      return windows.path(path.join(windows.folder, name))
    })
    const source = path.join(windows.folder, 'selection.c')
    fs.writeFileSync(source, selectionOf([report!, program!], [report!, report!]))
    const folder = buildFileDropPrograms(windows.folder, 'x64', source)

    const seen = await windows.run(async ({ load, require }, folder) => {
      const inWatch = (name: string) => `src/intake/file-drop/drag-watch/${name}`
      const { createNativeConfig } = load<
        typeof import('../app/src/intake/file-drop/drag-watch/native-config.ts')
      >(inWatch('native-config'))
      const { startFileDropInjector } = load<
        typeof import('../app/src/intake/file-drop/drag-watch/injector.ts')
      >(inWatch('injector'))
      const { createWindowsFileDropMessageWindow } = load<
        typeof import('../app/src/intake/file-drop/drag-watch/windows-message-window.ts')
      >(inWatch('windows-message-window'))
      const user32 = require('koffi').load('user32.dll')
      const peek = user32.func('int PeekMessageW(void *, intptr_t, int, int, int)')
      const mouse = user32.func('void mouse_event(int, int, int, int, intptr_t)')
      const moveTo = user32.func('int SetCursorPos(int, int)')
      const pump = async (isDone: () => unknown, limitMs: number) => {
        for (const end = Date.now() + limitMs; !isDone() && Date.now() < end; ) {
          peek(Buffer.alloc(64), 0, 0, 0, 1)
          await new Promise(resolve => setTimeout(resolve, 10))
        }
      }
      const drags: { stateEvent: string; isActive: boolean }[] = []
      const window = createWindowsFileDropMessageWindow({
        onDrag: drag =>
          drags.push({ ...drag, isActive: window.isDragSessionActive(drag.stateEvent) }),
        log() {},
      })
      await createNativeConfig({
        nativeRoot: require('node:path').dirname(folder),
        resolveConfig: async () =>
          ({ enabled: true, allowedExtensions: ['docx', 'pdf'], quickIssues: [] }) as never,
        schedule() {},
        isQuitting: () => false,
      }).refreshFileDropConfig()
      const stop = startFileDropInjector(`${folder}\\OrvoFileDropInjector.exe`, () => {})

      // Repeated until the injector is running.
      for (let round = 0; round < 60 && drags.length === 0; round++)
        for (const x of [100, 200]) {
          moveTo(x, 100)
          mouse(2, 0, 0, 0, 0)
          moveTo(x, 160)
          await pump(() => drags.length, 400)
          mouse(4, 0, 0, 0, 0)
        }
      await pump(() => drags.length === 2, 30_000)
      stop()
      window.dispose()
      return drags
    }, windows.path(folder))

    const cursor = { x: 200, y: 160, coordinateSpace: 'physical' }
    expect(seen).toMatchObject([
      { type: 'start', exts: ['pdf'], fileCount: 2, totalBytes: 8, cursor, isActive: true },
      { type: 'end', stateEvent: seen[0]?.stateEvent, isActive: false },
    ])
  },
)

test.runIf(hasWindowsCompiler)(
  'the shipped injector ends with its parent, and a changed file fails the check',
  async () => {
    const folder = buildFileDropPrograms(path.join(windows.folder, 'shipped'), 'x64')
    const ends = await windows.run(async ({ require }, folder) => {
      const { spawn } = require('node:child_process')
      const { once } = require('node:events')
      const parent = spawn(process.execPath, ['-e', 'setTimeout(() => {}, 2000)'])
      const args = ['--watch', `--parent-pid=${parent.pid}`]
      const [code] = await once(spawn(`${folder}\\OrvoFileDropInjector.exe`, args), 'exit')
      return code
    }, windows.path(folder))
    expect(ends).toBe(0)

    fs.appendFileSync(path.join(folder, 'OrvoFileDropHook.dll'), '!')
    expect(() => validateNativeArtifactDirectory(folder, 'x64')).toThrow('SHA-256 不匹配')
    expect(() => validateNativeArtifactDirectory(folder, 'arm64')).toThrow('契约不匹配')
  },
)
