/** The `cloudArtifactEdit` object, which only the page of a cloud device gets. */
import { isExactCloudArtifactHost } from '../../../bridge/workspace-pages'
import { ask, subscribe } from '../../../lib/messages.preload'
import { type Fields, fieldsOf, textOf } from '../../../lib/values'
import {
  ARTIFACT_CANCEL,
  ARTIFACT_CHECK,
  ARTIFACT_OPEN,
  ARTIFACT_STATUS,
  ARTIFACT_SYNC,
  ARTIFACT_USE_CLOUD,
  GATEWAY_CALL,
  GATEWAY_CALL_RESULT,
} from './channels'

type RpcHandler = (method: string, params: Fields) => unknown

export function createCloudArtifactEditApi() {
  if (!isExactCloudArtifactHost(location.href)) return undefined
  let removeHandler = () => {}
  return {
    apiVersion: 2,
    open: (input: Fields) => ask(ARTIFACT_OPEN, input),
    cancel: (input: Fields) => ask(ARTIFACT_CANCEL, input),
    status: (input: Fields) => ask(ARTIFACT_STATUS, input),
    check: (input: Fields) => ask(ARTIFACT_CHECK, input),
    useCloud: (input: Fields) => ask(ARTIFACT_USE_CLOUD, input),
    sync: (input: Fields) => ask(ARTIFACT_SYNC, input),

    /** A frame has one handler at a time. The returned function removes this one, never a later one. */
    setRpcHandler(handler: RpcHandler) {
      if (typeof handler !== 'function') return () => {}
      removeHandler()
      removeHandler = subscribe(GATEWAY_CALL, ({ id, method, params }) => {
        Promise.resolve()
          .then(() => handler(method, params))
          .then(payload => ask(GATEWAY_CALL_RESULT, { id, payload }))
          .catch(error => ask(GATEWAY_CALL_RESULT, { id, error: { code: codeOf(error) } }))
          .catch(() => {}) // the call then ends at its time limit
      })
      return removeHandler
    },
  }
}

function codeOf(error: unknown): string {
  const { message, code } = fieldsOf(error)
  return textOf(message) || textOf(code) || 'GATEWAY_REQUEST_FAILED'
}
