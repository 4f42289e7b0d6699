/**
 * Serves compiled films in place of the client's own scheme: each below a path of its own, on an origin that the editor
 * doesn't share.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { VideoRuntime } from '../engine/VideoRuntime'
import { createHttpServer, refuse } from './http-answers'

/** The address of a preview may carry all changes of a frame. */
const MAX_HEADER_BYTES = 4 * 1024 * 1024
const PREVIEW_PATH = /^\/preview\/([a-f0-9-]{36})\/(.*)$/
/** How the compiled preview says where the project's public files lie. */
const PUBLIC_BASE = 'window.lattice_assets = "/public"'

export function createPreviewServer(runtime: Pick<ReturnType<typeof VideoRuntime>, 'resource'>) {
  return createHttpServer(answerPreview, { maxHeaderSize: MAX_HEADER_BYTES })

  async function answerPreview(request: IncomingMessage, response: ServerResponse, url: URL) {
    const { method, headers } = request
    if (method !== 'GET' && method !== 'HEAD') throw refuse(405, '请求方法不支持')
    const [, id, rest = ''] = PREVIEW_PATH.exec(url.pathname) ?? []
    if (!id) throw refuse(404, '预览资源不存在')
    const address = `orvo-video://${id}/${rest}`
    const answer = await runtime.resource(address, headers.range ?? null)
    // The film's address differs from the editor's only in its port. Without this header Chromium runs both in one
    // process, and a film whose script never ends would freeze the editor.
    const fields = {
      ...Object.fromEntries(answer.headers),
      'origin-agent-cluster': '?1',
      // Also stops what no content policy covers: peer-to-peer connections, and look-ups of names.
      'connection-allowlist': '(response-origin)',
    }
    if (answer.ok && rest === 'preview.js') {
      const script = Buffer.from(moveAssets(await answer.text(), id))
      response.writeHead(answer.status, { ...fields, 'content-length': script.length })
      return void response.end(method === 'HEAD' ? undefined : script)
    }
    response.writeHead(answer.status, fields)
    if (method === 'HEAD' || !answer.body) {
      await answer.body?.cancel()
      return void response.end()
    }
    await pipeline(Readable.fromWeb(answer.body as never), response)
  }
}

/** The address on this server under which a browser gets the preview. */
export function previewAddress(origin: string, url: string): string {
  const { host, pathname, search } = new URL(url)
  return `${origin}/preview/${host}${pathname}${search}`
}

/** Here the film's public files lie below the path of its preview. */
function moveAssets(script: string, id: string): string {
  if (!script.includes(PUBLIC_BASE)) throw new Error('预览资源入口不匹配')
  const base = PUBLIC_BASE.replace('"/public"', JSON.stringify(`/preview/${id}/public`))
  return script.replace(PUBLIC_BASE, () => base)
}
