/** The messages of a cloud device's page about its editing copies, and the gateway calls that it makes for the client. */
import { push, request } from '../../../lib/messages'
import type { Fields } from '../../../lib/values'

export const ARTIFACT_OPEN = request<Fields, object>('cloud-artifact-edit:open')
export const ARTIFACT_CANCEL = request<Fields, boolean>('cloud-artifact-edit:cancel')
export const ARTIFACT_STATUS = request<Fields, object>('cloud-artifact-edit:status')
export const ARTIFACT_CHECK = request<Fields, object>('cloud-artifact-edit:check')
export const ARTIFACT_USE_CLOUD = request<Fields, object>('cloud-artifact-edit:use-cloud')
export const ARTIFACT_SYNC = request<Fields, object>('cloud-artifact-edit:sync')

export interface GatewayCallResult {
  id: string
  payload?: unknown
  error?: { code: string }
}

export const GATEWAY_CALL = push<{ id: string; method: string; params: Fields }>(
  'cloud-artifact-edit:rpc-request',
)
export const GATEWAY_CALL_RESULT = request<GatewayCallResult, boolean>(
  'cloud-artifact-edit:rpc-result',
)
