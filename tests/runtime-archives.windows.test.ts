/** The sample runtimes on a real Windows: its paths, its 7-Zip and programs that it starts. */
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { hasWindowsCompiler, shareWindows } from '../devshell/wine/fixture.ts'
import { installSampleRuntimes, writeSampleArchive } from '../sandbox/runtimes/archives.ts'

type Extractor = typeof import('../app/src/runtimes/archives/extractor.ts')
type Probe = typeof import('../app/src/runtimes/deployment/runtime-probe.ts')
type Manager = typeof import('../app/src/runtimes/preparation/resource-manager.ts')
type Registry = typeof import('../app/src/runtimes/registry.ts')

const windows = await shareWindows()

test.skipIf(!hasWindowsCompiler)('7z and ZIP runtimes are deployed, and start', async () => {
  const target = { platform: 'win32', arch: 'x64', windowsNode: windows.path(windows.node) }
  const { platformDir } = await installSampleRuntimes(
    path.join(windows.folder, '安装 目录'),
    target,
  )
  const managed = path.join(windows.folder, '用户 目录')

  const results = await windows.run(
    async ({ load }, [platformDir, managed]) => {
      const { readArchiveJson, runArchiveExtract } = load<Extractor>(
        'src/runtimes/archives/extractor',
      )
      const { probe } = load<Probe>('src/runtimes/deployment/runtime-probe').createRuntimeProbe({
        timeoutMs: 60_000,
      })
      const results = []
      for (const spec of load<Registry>('src/runtimes/registry').RUNTIME_RESOURCES.slice(1, 3)) {
        const archivePath = `${platformDir}\\${spec.archiveCandidates[0]}`
        const destination = `${managed}\\${spec.archiveRoot}`
        const manifest = await readArchiveJson({ archivePath, memberPath: spec.manifestPath })
        await runArchiveExtract({ archivePath, destination, stripRoot: spec.archiveRoot })
        results.push([manifest, (await probe(destination, spec.versionProbe)).reason])
      }
      return results
    },
    [windows.path(platformDir), windows.path(managed)],
  )
  expect(results).toMatchObject([
    [{ artifact: 'codex' }, 'ok'],
    [{ artifact: 'python' }, 'ok'],
  ])

  const environment = path.join(managed, 'shared')
  await windows.exec(path.join(managed, 'python', 'python.exe'), ['-m', 'venv', environment])
  expect(fs.readdirSync(path.join(environment, 'Scripts'))).toEqual(['pip.exe', 'python.exe'])
})

test.skipIf(!hasWindowsCompiler)(
  'a newer runtime waits until no program of the present one runs',
  async () => {
    const target = { platform: 'win32', arch: 'x64', windowsNode: windows.path(windows.node) }
    const resources = path.join(windows.folder, 'in use')
    const { platformDir } = await installSampleRuntimes(resources, target)
    const managed = path.join(resources, 'managed')
    const prepare = () =>
      windows.run(
        async ({ load }, [corePath, runtimeDir, stateDir]) => {
          const { createBundledResourceManager } = load<Manager>(
            'src/runtimes/preparation/resource-manager',
          )
          const options = { stateDir, skipLangfuseInstall: true, slsLog() {} }
          const { ensureReady } = createBundledResourceManager(options)
          return ensureReady({ corePath: corePath!, runtimeDir }).then(
            ({ runtimeId }) => runtimeId!.split(',')[0],
            error => error.code,
          )
        },
        [path.join(platformDir, 'ovcore.exe'), managed, resources].map(windows.path),
      )
    expect(await prepare()).toBe('node@22.0.0')

    const archive = path.join(platformDir, 'node.7z')
    // The catalog still vouches for an archive of the old size.
    const files = { 'NEWS.md': '新版本\n' }
    await writeSampleArchive(archive, 'node', { ...target, version: '24.0.0', files })
    const program = path.join(managed, 'node', 'node.exe')
    const server = windows.spawn(program, ['-e', 'console.log(1); setInterval(() => {}, 1000)'])
    await once(server.stdout!, 'data')
    expect(await prepare()).toBe('node@22.0.0')
    server.kill()
    await once(server, 'exit')
    fs.chmodSync(program, 0o555) // a file that is only read-only isn't in use
    expect(await prepare()).toBe('node@24.0.0')
  },
)
