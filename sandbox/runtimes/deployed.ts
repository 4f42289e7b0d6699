/** The sample runtimes as an earlier start leaves them, for a Windows client whose subject is not its first start. */
import fs from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { BUILD_FOLDER } from '../../scripts/build-folder.ts'
import { SAMPLE_VERSIONS } from './archives.ts'
import { makeLauncher } from './launcher.ts'

type Registry = typeof import('../../app/src/runtimes/registry.ts')

/** There are no archives and no optional Git, and the tracing SDK counts as installed. */
export function placeDeployedRuntimes(stateFolder: string) {
  const home = path.join(stateFolder, 'runtime', `win32-${process.arch}`)
  const registry: Registry = createRequire(import.meta.url)(`${BUILD_FOLDER}/src/runtimes/registry`)
  for (const spec of registry.createRuntimeResources('win32').filter(spec => !spec.optional)) {
    const { artifact, requiredFiles } = spec
    const identity = { artifact, version: SAMPLE_VERSIONS[artifact] ?? '1.0.0', revision: 1 }
    const folder = `managed/${registry.resourceDirName(spec)}`
    for (const file of requiredFiles) write(`${folder}/${file}`)
    write(`${folder}/manifest.json`, { schemaVersion: 1, ...identity })
    write(`${folder}/.archive-ready.json`, { ...identity, source: 'bundled' })
  }

  const pythonVersion = SAMPLE_VERSIONS.python!
  const pythonAbi = pythonVersion.split('.', 2).join('.')
  const environment = `shared/python/${pythonAbi}`
  for (const program of ['python', 'pip']) write(`${environment}/Scripts/${program}.exe`)
  const marker = { schemaVersion: 1, pythonVersion, pythonAbi, langfuse: 'langfuse>=4.0,<5' }
  write(`${environment}/.orvodesk-shared-env.json`, marker)
  const [nodeMajor] = SAMPLE_VERSIONS.node!.split('.')
  fs.mkdirSync(path.join(home, 'shared', 'node', nodeMajor!), { recursive: true })

  /** A program, unless a record is given. */
  function write(name: string, record?: object) {
    const file = path.join(home, name)
    fs.mkdirSync(path.dirname(file), { recursive: true })
    fs.writeFileSync(file, record ? JSON.stringify(record) : makeLauncher(), { mode: 0o755 })
  }
}
