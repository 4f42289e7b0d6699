/** What the core's supervision and its service ask of Windows itself. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { SHARED_ASSETS } from '../app/src/core/service/runtime-stager.ts'
import { hasWindowsCompiler, shareWindows } from '../devshell/wine/fixture.ts'

type Wrapper = typeof import('../app/src/core/service/wrapper-script.ts')
type Stager = typeof import('../app/src/core/service/runtime-stager.ts')
type Elevation = typeof import('../app/src/core/service/elevation.ts')
type StartTime = typeof import('../app/src/core/supervisor/process-start-time.ts')

const windows = await shareWindows()

test('the service script has switched to UTF-8 before cmd.exe reads a Chinese folder name', async () => {
  const folder = path.join(windows.folder, '张三 100%')
  const script = path.join(windows.folder, 'ovcore-daemon.cmd')
  const showValue = `"${windows.path(windows.node)}" -p "encodeURI(process.env.PIP_CACHE_DIR)"`
  fs.writeFileSync(script, `@echo off\r\nchcp\r\n${showValue}\r\n`)

  const shown = await windows.run(
    ({ load, require }, { script, pipCacheDir }) => {
      const wrapper = load<Wrapper>('src/core/service/wrapper-script')
      wrapper.injectPortableRuntimeIntoWindowsServiceWrapper(script, {
        pipCacheDir,
        portableDir: pipCacheDir,
      })
      const { execFileSync } = require('node:child_process')
      return String(execFileSync(process.env.ComSpec, ['/c', script], { windowsHide: true }))
    },
    { script: windows.path(script), pipCacheDir: windows.path(folder) },
    { env: { LC_ALL: 'zh_CN.UTF-8' } },
  )
  const [codePage, value = ''] = shown.trim().split(/\r?\n/)
  expect(codePage).toContain('65001')
  // Wine's cmd.exe keeps to the system's code page, here 936: it shows only that the bytes arrive whole.
  const reader = new TextDecoder(windows.isWine ? 'gbk' : 'utf-8')
  expect(decodeURI(value)).toBe(reader.decode(Buffer.from(windows.path(folder))))
})

test.skipIf(!hasWindowsCompiler)(
  "an update replaces the service's copy although its programs take a while to end",
  async () => {
    const bundle = path.join(windows.folder, 'bundle')
    const coreDir = path.join(bundle, 'win32-x64')
    fs.mkdirSync(coreDir, { recursive: true })
    for (const name of SHARED_ASSETS) fs.writeFileSync(path.join(bundle, name), name)
    windows.compile(path.join(coreDir, 'vcruntime140.dll'), 'int library;')
    const lingers = `#include <windows.h>
      int main() { LoadLibraryA("vcruntime140.dll"); puts(""); fflush(stdout); Sleep(2000); }`
    for (const name of ['ovcore.exe', 'crashpad_handler.exe', 'orvo-crash-uploader.exe'])
      windows.compile(path.join(coreDir, name), `#include <stdio.h>\n${lingers}`)

    const isCurrent = await windows.run(
      async ({ load, require }, [corePath, runtimeRoot]) => {
        const { once } = require('node:events')
        const { createCoreRuntimeStager } = load<Stager>('src/core/service/runtime-stager')
        const stager = createCoreRuntimeStager({ runtimeRoot: runtimeRoot! })
        const source = { corePath: corePath! }
        const staged = await stager.stage(source)
        require('node:fs').copyFileSync(staged.corePath, staged.corePath.replace('ovcore', 'pelqo'))
        for (const program of [staged.corePath, staged.corePath.replace('ovcore', 'pelqo')])
          await once(require('node:child_process').spawn(program).stdout, 'data')
        await stager.stage(source)
        return stager.isCurrent(source)
      },
      [path.join(coreDir, 'ovcore.exe'), path.join(windows.folder, 'stable')].map(windows.path),
    )
    expect(isCurrent).toBe(true)
  },
)

test('a process is told from a later one with its pid by its start time', async () => {
  const [own, again, child, gone] = await windows.run(async ({ load, require }) => {
    const { readProcessStartTime } = load<StartTime>('src/core/supervisor/process-start-time')
    const child = require('node:child_process').spawn(process.execPath, ['-e', ''])
    const pids = [process.pid, process.pid, child.pid, 999_996]
    return Promise.all(pids.map(pid => readProcessStartTime(pid, 'win32')))
  })
  expect([own, child]).toEqual([again, expect.any(String)])
  expect([own === child, gone]).toEqual([false, null])
})

// A real Windows would ask the user.
test.runIf(windows.isWine)('an elevated command gets its arguments (needs Wine)', async () => {
  const proof = path.join(windows.folder, 'was elevated')
  const result = await windows.run(({ load }, proof) => {
    const code = 'require("fs").writeFileSync(process.argv[1], "")'
    const { runElevatedWindows } = load<Elevation>('src/core/service/elevation')
    return runElevatedWindows(process.execPath, ['-e', code, proof])
  }, windows.path(proof))
  expect(result).toEqual({ ok: true, code: 0, elevated: true })
  await expect.poll(() => fs.existsSync(proof)).toBe(true)
})
