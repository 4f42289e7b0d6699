/**
 * Prepares the Python environment, the Node.js prefix and the package caches that all agents share.
 * The environment is made in its final folder, as security software on Windows lets no folder with
 * new programs be renamed; its marker is written last.
 */
import fs from 'node:fs'
import path from 'node:path'
import { errorMessage } from '../../lib/coded-error'
import {
  describeSharedRuntime,
  type SharedRuntimeDescriptor,
  type SharedRuntimeLocation,
  sharedPythonIsReady,
} from './descriptor'
import type { RunCommand } from './environment-command'
import {
  failureCount,
  LANGFUSE_MARKER_TAG,
  readMarker,
  removeMarker,
  type SharedEnvMarker,
  writeMarker,
} from './environment-marker'
import { SharedRuntimeError } from './shared-runtime-error'
import type { createTracingInstaller, TracingInstallerOptions } from './tracing-installer'

/**
 * The installer's options are passed through, but each may be left out here.
 */
interface SharedRuntimeOptions extends Partial<TracingInstallerOptions> {
  skipLangfuseInstall?: boolean
}

export type SharedRuntimeManager = ReturnType<typeof createSharedRuntimeManager>

/**
 * The state lives in this closure, so two managers know nothing of each other's preparations; use
 * one per process for a runtime home.
 */
export function createSharedRuntimeManager({
  platform = process.platform,
  arch = process.arch,
  now = Date.now,
  runCommand = runOnDemand,
  log = message => console.log(`[shared-runtime] ${message}`),
  observeLangfuseInstall,
  skipLangfuseInstall = false,
}: SharedRuntimeOptions = {}) {
  /** Loaded for the first install: most starts have the tracing SDK. */
  let installer: Promise<ReturnType<typeof createTracingInstaller>> | undefined
  // Kept here as well as in the installer, so that a quit also prevents the installer from being
  // loaded.
  let isDisposed = false
  const running = new Map<string, Promise<SharedRuntimeDescriptor>>()

  /** Never waits for the tracing SDK. A second call for the same runtime home joins the first. */
  async function ensureReady(location: SharedRuntimeLocation): Promise<SharedRuntimeDescriptor> {
    // An invalid version throws here, before any folder is made.
    const descriptor = describeSharedRuntime({ ...location, platform })
    const key = platform === 'win32' ? location.runtimeHome.toLowerCase() : location.runtimeHome
    // There must be no await between this lookup and the set below, or two callers could both
    // start a preparation. The entry goes once the work has ended, also on failure, so a later
    // call tries afresh.
    const preparation = running.get(key) ?? prepare(descriptor).finally(() => running.delete(key))
    running.set(key, preparation)
    return preparation
  }

  async function prepare(descriptor: SharedRuntimeDescriptor) {
    const { nodePrefixDir, nodeGlobalBinDir, pipCacheDir, npmCacheDir } = descriptor
    for (const folder of [nodePrefixDir, nodeGlobalBinDir, pipCacheDir, npmCacheDir]) {
      fs.mkdirSync(folder, { recursive: true })
    }
    // Read before the preparation rewrites it: the installer needs the earlier failures and the
    // earlier tag.
    const marker = readMarker(descriptor)
    const reason = await preparePython(descriptor, marker)
    // Not awaited, so the caller gets the descriptor while pip may still be running.
    if (reason && !skipLangfuseInstall) installLangfuse(descriptor, reason, marker)
    return descriptor
  }

  /** Returns why the tracing SDK is to be installed, if it is. */
  async function preparePython(descriptor: SharedRuntimeDescriptor, marker: SharedEnvMarker) {
    // The programs are checked before the marker, since a marker says nothing once they are gone.
    if (!sharedPythonIsReady(descriptor)) {
      await create(descriptor, marker)
      return 'create-venv'
    }
    if (!isMadeFor(marker, descriptor)) {
      await upgrade(descriptor, marker)
      return 'upgrade-venv'
    }
    if (marker.langfuse === LANGFUSE_MARKER_TAG) return null
    // Null was written by a commit or a failed install; any other value, or none, gives
    // missing-marker.
    return marker.langfuse === null ? 'retry-after-fail' : 'missing-marker'
  }

  async function create(descriptor: SharedRuntimeDescriptor, old: SharedEnvMarker) {
    try {
      fs.mkdirSync(path.dirname(descriptor.sharedPythonDir), { recursive: true })
      // Removed before the work starts: if the process dies halfway, the next start finds no
      // marker and does not take the folder for finished.
      removeMarker(descriptor)
      log(`creating shared Python environment abi=${descriptor.pythonAbi}`)
      await runVenv(descriptor, [], 'creation')
      commit(descriptor, old, null) // a new environment has no packages
    } catch (cause) {
      try {
        removeMarker(descriptor)
      } catch {
        // The failure of the creation says more.
      }
      // An incomplete result keeps its own code, SHARED_PYTHON_INVALID; other errors are wrapped.
      if (cause instanceof SharedRuntimeError) throw cause
      const message = `failed to create shared Python environment: ${errorMessage(cause)}`
      throw new SharedRuntimeError('SHARED_PYTHON_PREPARE_FAILED', message, { cause })
    }
  }

  // The old marker stays until the commit. If the upgrade fails, its versions still don't match,
  // and the next start upgrades again.
  async function upgrade(descriptor: SharedRuntimeDescriptor, old: SharedEnvMarker) {
    const versions = `from=${old.pythonVersion || 'unknown'} to=${descriptor.pythonVersion}`
    log(`upgrading shared Python environment abi=${descriptor.pythonAbi} ${versions}`)
    await runVenv(descriptor, ['--upgrade'], 'upgrade')
    // An upgrade leaves the installed packages in place, so a current tag still holds. Any other
    // tag becomes null.
    commit(descriptor, old, old.langfuse === LANGFUSE_MARKER_TAG ? LANGFUSE_MARKER_TAG : null)
  }

  async function runVenv(descriptor: SharedRuntimeDescriptor, options: string[], step: string) {
    const { managedPythonBinary, sharedPythonDir, runtimeHome: cwd } = descriptor
    await runCommand(managedPythonBinary, ['-m', 'venv', ...options, sharedPythonDir], { cwd })
    // A command that ends without an error is not enough; the programs must be there too.
    if (sharedPythonIsReady(descriptor)) return
    const message = `shared Python environment is incomplete after ${step}: ${sharedPythonDir}`
    throw new SharedRuntimeError('SHARED_PYTHON_INVALID', message)
  }

  // Failures are carried over, so a new or upgraded environment does not cut a back-off short. An
  // undefined date is left out of the JSON.
  function commit(descriptor: SharedRuntimeDescriptor, old: SharedEnvMarker, tag: string | null) {
    writeMarker(descriptor, {
      langfuse: tag,
      langfuseAttempts: failureCount(old),
      langfuseLastFailedAt: old.langfuseLastFailedAt || undefined,
      preparedAt: new Date(now()).toISOString(),
    })
  }

  // Returns at once. A failure to load the installer or to schedule the job is only logged, as the
  // environment is usable without the SDK.
  function installLangfuse(...job: [SharedRuntimeDescriptor, string, SharedEnvMarker]) {
    if (isDisposed) return
    installer ??= import('./tracing-installer.js').then(module =>
      module.createTracingInstaller({
        platform,
        arch,
        now,
        runCommand,
        log,
        observeLangfuseInstall,
      }),
    )
    installer
      .then(({ scheduleLangfuseInstall }) => void scheduleLangfuseInstall(...job))
      .catch(error => log(`WARN langfuse install not scheduled: ${errorMessage(error)}`))
  }

  return {
    ensureReady,
    // Resolves at once if no install was ever asked for, without loading the installer.
    whenLangfuseSettled: async () => (await installer)?.whenLangfuseSettled(),

    async disposeLangfuse() {
      // Set before the first await, so no new job gets in while the installer is still loading. A
      // job handed over earlier is scheduled first, and its running pip is then waited for.
      isDisposed = true
      await (await installer)?.disposeLangfuse()
    },
  }
}

/** Most starts run no command, and don't load the code for it. */
const runOnDemand: RunCommand = async (...command) => {
  const { runEnvironmentCommand } = await import('./environment-command.js')
  return runEnvironmentCommand(...command)
}

/**
 * An empty marker fails the first comparison. A patch release is enough for a mismatch: 3.13.1 on
 * disk against 3.13.2 wanted leads to an upgrade.
 */
function isMadeFor(marker: SharedEnvMarker, { pythonVersion, pythonAbi }: SharedRuntimeDescriptor) {
  return (
    marker.schemaVersion === 1 &&
    marker.pythonVersion === pythonVersion &&
    marker.pythonAbi === pythonAbi
  )
}
