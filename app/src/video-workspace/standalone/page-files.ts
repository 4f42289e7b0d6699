/** The files of the editor's page, with the rules that its browser keeps to. */
import { readFile } from 'node:fs/promises'
import type { ServerResponse } from 'node:http'
import path from 'node:path'
import { refuse } from './http-answers'

const PAGE_FILES: Record<string, [folder: string, name: string, type: string]> = {
  '/': ['standalone', 'index.html', 'text/html; charset=utf-8'],
  '/bridge.js': ['standalone', 'bridge.page.js', 'text/javascript'],
  '/workbench.js': ['dist', 'workbench.js', 'text/javascript'],
  '/workbench.css': ['dist', 'workbench.css', 'text/css'],
}

export async function sendPageFile(
  method: string,
  pathname: string,
  response: ServerResponse,
  previewOrigin: string,
) {
  if (method !== 'GET' && method !== 'HEAD') throw refuse(405, '请求方法不支持')
  if (!Object.hasOwn(PAGE_FILES, pathname)) throw refuse(404, '文件不存在')
  const [folder, name, type] = PAGE_FILES[pathname]!
  const content = await readFile(path.join(__dirname, '..', folder, name))
  response.writeHead(200, {
    'Content-Type': type,
    'Content-Length': content.length,
    'Cache-Control': 'no-store',
    'X-Content-Type-Options': 'nosniff',
    'Referrer-Policy': 'no-referrer',
    'Content-Security-Policy': contentPolicy(previewOrigin),
  })
  response.end(method === 'HEAD' ? undefined : content)
}

function contentPolicy(previewOrigin: string): string {
  return [
    "default-src 'none'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    "font-src 'self' data:",
    `frame-src ${previewOrigin}`,
    "connect-src 'self'",
    "img-src 'self' data:",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join('; ')
}
