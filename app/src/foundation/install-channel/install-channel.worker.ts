/** Asks the registry for the installer's values, away from the main thread, and posts the install channel. */
import { execFile } from 'node:child_process'
import { parentPort, workerData } from 'node:worker_threads'
import {
  fallback,
  type RegistryQuery,
  resolveWindowsInstallChannel,
  WINDOWS_PRODUCT_KEY,
} from './install-channel'
import { decodeWindowsToolOutput, parseRegistryValue } from './install-channel-names'

const { registryTool, timeoutMs, cancelFlag } = workerData as RegistryQuery
const mainThread = parentPort!

if (!isCancelled()) queryProductKey()

function isCancelled(): boolean {
  return Atomics.load(cancelFlag, 0) !== 0
}

function queryProductKey() {
  const query = execFile(
    registryTool,
    // The whole key at once: the values are weighed against each other.
    ['query', WINDOWS_PRODUCT_KEY],
    { encoding: 'buffer', windowsHide: true, timeout: timeoutMs, maxBuffer: 1024 * 1024 },
    (error, output) => {
      mainThread.postMessage(error ? failure(error) : attribute(output))
      mainThread.close()
    },
  )
  // The main thread may have given up while the process was being started.
  if (isCancelled()) query.kill()
  mainThread.on('message', () => query.kill())
}

function attribute(output: Buffer) {
  const text = decodeWindowsToolOutput(output)
  return resolveWindowsInstallChannel(name => parseRegistryValue(text, name))
}

function failure({ killed }: { killed?: boolean }) {
  return fallback(killed ? 'registry_query_timeout' : 'registry_query_failed')
}
