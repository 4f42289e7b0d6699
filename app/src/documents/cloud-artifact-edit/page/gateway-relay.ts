/** Has a page call the cloud gateway for the client, which holds no connection of its own to it. */
import { randomUUID } from 'node:crypto'
import { type CloudArtifactOwner, isSameOwner, isUnchanged } from '../../../bridge/frame-owner'
import { codedError } from '../../../lib/coded-error'
import { sendToFrame } from '../../../lib/frames'
import type { Sender } from '../../../lib/message-handlers'
import type { Unchecked } from '../../../lib/messages'
import { type Fields, fieldsOf, textOf } from '../../../lib/values'
import { GATEWAY_CALL, type GatewayCallResult } from './channels'

const GATEWAY_CALL_LIMIT_MS = 120_000
/** A commit includes the gateway's own upload, and a question about its operation may wait for the same job. */
export const GATEWAY_JOB_LIMIT_MS = 600_000
/** How soon a call ends whose page has gone. */
const PAGE_CHECK_MS = 1000
const JOB_METHODS = ['artifact.edit.uploadCommit', 'artifact.edit.operation']

export function createGatewayRelay() {
  const pending = new Map<unknown, { owner: Sender } & PromiseWithResolvers<unknown>>()

  return {
    async cloudRpc(owner: CloudArtifactOwner, method: string, params: Fields): Promise<unknown> {
      if (!(await owner.assertCurrent())) throw codedError('FORBIDDEN')
      const payload = await call(owner, method, params)
      if (!(await owner.assertCurrent())) throw codedError('FORBIDDEN')
      return payload
    },

    /** A result counts once, and only from the frame that was asked. */
    takeResult({ id, payload, error }: Unchecked<GatewayCallResult>, sender: Sender): boolean {
      const waiting = pending.get(id)
      if (!waiting || !isSameOwner(waiting.owner, sender)) return false
      pending.delete(id)
      if (error)
        waiting.reject(codedError(textOf(fieldsOf(error).code) || 'GATEWAY_REQUEST_FAILED'))
      else waiting.resolve(payload)
      return true
    },
  }

  function call(owner: Sender, method: string, params: Fields): Promise<unknown> {
    const id = randomUUID()
    const result = Promise.withResolvers<unknown>()
    const limitMs = JOB_METHODS.includes(method) ? GATEWAY_JOB_LIMIT_MS : GATEWAY_CALL_LIMIT_MS
    const timer = setTimeout(() => result.reject(codedError('GATEWAY_TIMEOUT')), limitMs).unref()
    const refuse = () => result.reject(codedError('FORBIDDEN'))
    // The next page's uploads would wait for an answer that nobody can give any more.
    const pageCheck = setInterval(() => isUnchanged(owner) || refuse(), PAGE_CHECK_MS).unref()
    pending.set(id, { owner, ...result })
    if (!sendToFrame(owner, GATEWAY_CALL, { id, method, params })) refuse()
    return result.promise.finally(() => {
      clearTimeout(timer)
      clearInterval(pageCheck)
      pending.delete(id)
    })
  }
}
