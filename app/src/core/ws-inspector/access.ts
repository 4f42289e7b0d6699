/** Who may open the inspector: the cloud configuration decides, anew for every request. */
import type { InspectorPolicy } from '../../foundation/cloud-config'
import { errorMessage } from '../../lib/coded-error'

const UID_TIMEOUT_MS = 1500

export interface AccessOptions {
  loadPolicy: () => Promise<InspectorPolicy | null>
  resolveUid: (timeoutMs: number) => Promise<string>
}

export interface InspectorRequestOptions<Window> extends AccessOptions {
  openInspector: () => Window
  isPackaged: boolean
  env?: NodeJS.ProcessEnv
}

/** Null when access is denied. */
export async function requestOpenInspector<Window>(options: InspectorRequestOptions<Window>) {
  const { openInspector, isPackaged, env = process.env } = options
  // The variable counts only in an unpackaged build, and there it skips the cloud policy
  // altogether.
  const isDeveloper = !isPackaged && env.ORVODESK_WS_INSPECTOR_OPEN === '1'
  const isGranted =
    isDeveloper ||
    (await canOpenInspector(options).catch((error: unknown) => {
      console.warn(`[ws-inspector] access check failed: ${errorMessage(error)}`)
    }))
  if (isGranted) return openInspector()
  console.log('[ws-inspector] access denied by cloud allowlist')
  return null
}

/**
 * The uid is asked for only when the policy restricts access. Without a policy nobody gets in;
 * with an unrestricted one everybody does, signed in or not.
 */
async function canOpenInspector({ loadPolicy, resolveUid }: AccessOptions): Promise<boolean> {
  const policy = await loadPolicy()
  if (!policy) return false
  if (!policy.restricted) return true
  // A lookup that fails or runs out of time counts as having no uid, so a restricted policy denies
  // it.
  const uid = await resolveUid(UID_TIMEOUT_MS).catch(() => '')
  return uid !== '' && policy.allowedUids.includes(uid)
}
