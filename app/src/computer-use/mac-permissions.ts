/**
 * On macOS the driver needs accessibility and screen recording. The gate only tests them; the system's prompts come
 * from a flow that the broker starts after its answer, so that no dialog holds the core's request open.
 */
import type { App, SystemPreferences } from 'electron'
import { codedError, errorMessage } from '../lib/coded-error'
import type { SdkEntries } from './driver/sdk'

const ACCESSIBILITY_POLL_MS = 500
const ACCESSIBILITY_LIMIT_MS = 120_000
/** Lets the user finish in the system settings before the next prompt. */
const RECORDING_PAUSE_MS = 2000

interface PermissionGateOptions {
  app: Pick<App, 'once' | 'off'>
  systemPreferences: Pick<SystemPreferences, 'isTrustedAccessibilityClient'>
  loadSdk: () => SdkEntries['index']
}

export function createMacPermissionGate({
  app,
  systemPreferences,
  loadSdk,
}: PermissionGateOptions) {
  const isTrusted = (prompt = false) => systemPreferences.isTrustedAccessibilityClient(prompt)
  const readStatus = async () => loadSdk().permissionStatus()
  let flow: Promise<void> | undefined

  /** Rejects with CUA_PERMISSIONS_REQUIRED, which carries `requestPermissions`. */
  return async function ensureComputerUsePermissions() {
    const status = await readStatus()
    if (status.accessibility && status.screenRecording) return
    console.info('[computer-use] permission_check', status)
    throw Object.assign(codedError('CUA_PERMISSIONS_REQUIRED'), { requestPermissions })
  }

  function requestPermissions() {
    flow ??= askUser()
      .catch(error =>
        console.error('[computer-use] permission_request_failed', errorMessage(error)),
      )
      .finally(() => {
        flow = undefined
      })
    return flow
  }

  /** Accessibility first: the SDK's combined request would raise the second prompt over the first. */
  async function askUser() {
    const before = await readStatus()
    if (before.accessibility && before.screenRecording) return
    if (!isTrusted()) {
      isTrusted(true)
      if (!(await waitForAccessibility()))
        return console.info('[computer-use] permission_wait_incomplete', {
          permission: 'accessibility',
        })
      if (!(await pauseUnlessQuitting(RECORDING_PAUSE_MS))) return
    }
    const { accessibility, screenRecording } = await readStatus()
    if (!accessibility || screenRecording) return
    await loadSdk().requestPermissions()
    console.info('[computer-use] permission_request_result', await readStatus())
  }

  async function waitForAccessibility(): Promise<boolean> {
    for (let waitedMs = 0; !isTrusted(); waitedMs += ACCESSIBILITY_POLL_MS)
      if (waitedMs >= ACCESSIBILITY_LIMIT_MS || !(await pauseUnlessQuitting(ACCESSIBILITY_POLL_MS)))
        return false
    return true
  }

  function pauseUnlessQuitting(ms: number): Promise<boolean> {
    const { promise, resolve } = Promise.withResolvers<boolean>()
    const onQuit = () => resolve(false)
    const timer = setTimeout(resolve, ms, true).unref()
    app.once('before-quit', onQuit)
    return promise.finally(() => {
      clearTimeout(timer)
      app.off('before-quit', onQuit)
    })
  }
}
