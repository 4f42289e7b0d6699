/**
 * Serves compiled films in place of the client's own scheme: each below a path of its own, on an origin that the editor
 * doesn't share.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { VideoRuntime } from '../engine/VideoRuntime'
import { createHttpServer, refuse } from './http-answers'

/** A preview is asked for with the changes of a frame in its address. */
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
    // Only the port tells the film's address from the editor's. Without this header Chromium runs both in one process, and
    // a film whose script never ends would freeze the editor.
    const fields = {
      ...Object.fromEntries(answer.headers),
      'origin-agent-cluster': '?1',
      // Also for what no content policy covers: peer-to-peer connections, and names that are only looked up.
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

/** The engine's address of a preview, on this server's origin. */
export function previewAddress(origin: string, url: string): string {
  const { host, pathname, search } = new URL(url)
  return `${origin}/preview/${host}${pathname}${search}`
}

/** The public files lie below the preview's own path here. */
function moveAssets(script: string, id: string): string {
  if (!script.includes(PUBLIC_BASE)) throw new Error('预览资源入口不匹配')
  const base = PUBLIC_BASE.replace('"/public"', JSON.stringify(`/preview/${id}/public`))
  return script.replace(PUBLIC_BASE, () => base)
}
