/** A fresh installation for a test: the sample core with the archives of its runtimes, and nothing deployed. */
import fs from 'node:fs'
import path from 'node:path'
import { installSampleRuntimes } from '../sandbox/runtimes/archives.ts'
import type { ProgramOptions } from '../sandbox/runtimes/launcher.ts'
import type { Workspace } from './client.ts'
import { withSampleCore } from './core.ts'

export async function withSampleRuntimes(workspace: Workspace, programs: ProgramOptions = {}) {
  const { platform, stateFolder } = workspace
  const core = withSampleCore(workspace)
  const runtimeHome = path.join(stateFolder, 'runtime', `${platform}-${process.arch}`)
  fs.rmSync(runtimeHome, { recursive: true, force: true })
  workspace.env.SAMPLE_PACKAGE_INDEX = `http://127.0.0.1:${workspace.plainPort}`
  const folders = await installSampleRuntimes(core.resources, { platform, ...programs })
  return { ...core, ...folders, runtimeHome, managed: path.join(runtimeHome, 'managed') }
}
