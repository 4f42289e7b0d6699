/** Builds the programs in `native/` into the application's resources, each where its compiler is there. */
import { execFileSync, spawnSync } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import application from '../app/package.json' with { type: 'json' }
import {
  NATIVE_BINARY_FILENAMES,
  NATIVE_CONTRACT,
  NATIVE_MANIFEST_FILENAME,
  refreshNativeArtifactHashes,
  stageNativeArtifacts,
} from './native-artifact.ts'

const SOURCES = path.join(import.meta.dirname, '..', 'native')
const COMPILERS = { x64: 'x86_64-w64-mingw32-gcc', arm64: 'aarch64-w64-mingw32-gcc' }
const HOOK_SOURCES = ['watch.c', 'config.c', 'report.c']
const HOOK_LIBRARIES = ['crypt32', 'ole32', 'shcore', 'shell32', 'shlwapi', 'uuid'].map(
  name => `-l${name}`,
)

export function buildNativePrograms(resources: string) {
  fs.mkdirSync(resources, { recursive: true })
  if (process.platform === 'darwin')
    execFileSync('sh', [path.join(SOURCES, 'default-opener', 'build.sh'), resources])
  for (const arch of ['x64', 'arm64'] as const)
    if (spawnSync(COMPILERS[arch], ['--version']).status === 0)
      buildFileDropPrograms(resources, arch)
}

/** Tests have no Explorer to ask, and give a selection of their own. Returns the programs' folder. */
export function buildFileDropPrograms(
  resources: string,
  arch: keyof typeof COMPILERS,
  selectionSource = 'selection.c',
): string {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'file-drop-'))
  const compile = (output: string, args: string[]) =>
    execFileSync(
      COMPILERS[arch],
      ['-Os', '-s', '-Wall', '-I.', '-o', path.join(folder, output), ...args],
      {
        cwd: path.join(SOURCES, 'file-drop'),
      },
    )
  try {
    const [injector, hook] = NATIVE_BINARY_FILENAMES
    compile(injector, ['-mwindows', 'injector.c'])
    compile(hook, ['-shared', ...HOOK_SOURCES, selectionSource, ...HOOK_LIBRARIES])
    const files = { [injector]: {}, [hook]: {} }
    const manifest = { ...NATIVE_CONTRACT, arch, source: { revision: application.version }, files }
    fs.writeFileSync(path.join(folder, NATIVE_MANIFEST_FILENAME), JSON.stringify(manifest))
    refreshNativeArtifactHashes(folder, arch)
    return stageNativeArtifacts(resources, arch, folder)
  } finally {
    fs.rmSync(folder, { recursive: true, force: true })
  }
}
