/** While pages are debugged locally, a device's API requests go to a test gateway that knows only the work site's host. */
import type https from 'node:https'
import { deployment } from '../../foundation/deployment'
import { errorMessage } from '../../lib/coded-error'
import { isUploadRequest } from '../classification'
import {
  type Forwarder,
  type InterceptedRequest,
  isBodyless,
  isReadOnly,
  type Log,
  readWhole,
  withoutHeaders,
} from '../forwarder'
import { nodeCookieHeader, readCookies, storeCookies } from './cookies'
import { NOT_COPIED } from './faithful'
import { exchange, type NodeAnswer } from './node-client'
import { filterResponseHeaders } from './response-headers'
import { createDiskUploadForwarder, type UploadSession } from './upload'

const LOCAL_VM_API_IP = deployment().localVmApiIp
const IDLE = { ms: 30_000, error: () => new Error('local VM API timeout') }

interface LocalVmApiOptions {
  log: Log
  allowDevCertificate: (host: string) => boolean
  targetIp?: string
}

export function createLocalVmApiForwarder(
  session: UploadSession,
  { log, allowDevCertificate, targetIp = LOCAL_VM_API_IP }: LocalVmApiOptions,
): Forwarder {
  const upload = createDiskUploadForwarder(session, { requestOptions: toGateway })

  return async request => {
    if (request.method === 'POST' && isUploadRequest(request.url)) return upload(request)
    try {
      return await forward(request)
    } catch (error) {
      throw request.signal?.aborted ? new Error('local VM API aborted') : error
    }
  }

  async function forward(request: InterceptedRequest) {
    const { method, signal } = request
    const cookies = await readCookies(session, request).catch(error => {
      log(`local VM API cookie read failed: ${errorMessage(error)}`)
      return []
    })
    const body = isReadOnly(method) ? undefined : await readWhole(request.body)
    const headers = {
      ...withoutHeaders(request.headers, NOT_COPIED),
      ...nodeCookieHeader(cookies),
      ...(body && { 'content-length': body.length }),
    }
    const url = new URL(request.url)
    const options = { method, headers, signal, ...toGateway(url) }
    return exchange({ url, options, body: body?.length ? [body] : [], idle: IDLE }, answer =>
      answerPage(request, answer),
    )
  }

  async function answerPage(request: InterceptedRequest, { status, headers, body }: NodeAnswer) {
    await storeCookies(session, request, headers)
    const hasBody = request.method !== 'HEAD' && !isBodyless(status)
    return { status, headers: filterResponseHeaders(headers), body: hasBody ? body : null }
  }

  function toGateway({ pathname, search }: URL): https.RequestOptions {
    const { workHost } = deployment()
    return {
      hostname: workHost,
      servername: workHost,
      path: pathname.replace(/^\/orvo(?=\/)/, '') + search,
      rejectUnauthorized: !allowDevCertificate(workHost),
      lookup: (_host, { all }, found) =>
        all ? found(null, [{ address: targetIp, family: 4 }]) : found(null, targetIp, 4),
    }
  }
}
