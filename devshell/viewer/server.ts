/**
 * Serves the viewer's page on this computer. Any web page can reach a loopback port too, so a caller needs the token
 * from the address, and its host and origin must be this server's. The port may differ: a tunnel has its own.
 */
import { timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import fs from 'node:fs'
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import { stripTypeScriptTypes } from 'node:module'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { type WebSocket, WebSocketServer } from 'ws'
import type { Place } from './files.page.ts'

const HOSTS = ['127.0.0.1', 'localhost']
const HEADERS = { 'cache-control': 'no-store', 'referrer-policy': 'no-referrer' }

type Reply = (query: URLSearchParams, request: IncomingMessage) => Promise<string> | string

const replies: Record<string, Reply> = {
  '/': () => fs.readFileSync(path.join(import.meta.dirname, 'viewer.html'), 'utf8'),
  '/place': query => JSON.stringify(findPlace(query.get('folder')!, query.get('path')!)),
  /** Each file gets a folder of its own, so that it keeps its name. */
  async '/upload'(query, request) {
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'upload-'))
    const file = path.join(folder, path.basename(query.get('name') || 'file'))
    await pipeline(request, fs.createWriteStream(file))
    return file
  },
}

/** `wanted` is the page's address; port 0 takes a free one. Returns the address with its port. */
export async function serveViewer(
  wanted: URL,
  onConnect: (socket: WebSocket) => void,
): Promise<string> {
  const token = Buffer.from(wanted.searchParams.get('token')!)
  const server = http.createServer((request, response) => {
    answer(request, response).catch(error => response.writeHead(500).end(String(error)))
  })
  const verifyClient = ({ req }: { req: IncomingMessage }) => isOwn(req) && hasToken(req)
  new WebSocketServer({ server, verifyClient }).on('connection', onConnect)
  await once(server.listen(Number(wanted.port), HOSTS[0]), 'listening')
  server.unref()
  return `http://${HOSTS[0]}:${(server.address() as AddressInfo).port}/${wanted.search}`

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const { pathname, searchParams } = addressOf(request)
    const script = /^\/(\w+\.page\.ts)$/.exec(pathname)?.[1]
    if (!isOwn(request) || !(script || hasToken(request))) return response.writeHead(403).end()
    if (script) {
      const source = fs.readFileSync(path.join(import.meta.dirname, script), 'utf8')
      response.writeHead(200, { ...HEADERS, 'content-type': 'text/javascript' })
      return response.end(stripTypeScriptTypes(source))
    }
    const text = await replies[pathname]?.(searchParams, request)
    response.writeHead(text === undefined ? 404 : 200, HEADERS).end(text)
  }

  function hasToken(request: IncomingMessage): boolean {
    const given = Buffer.from(addressOf(request).searchParams.get('token') ?? '')
    return given.length === token.length && timingSafeEqual(given, token)
  }
}

const addressOf = ({ url = '' }: IncomingMessage) => new URL(url, 'http://viewer')

function isOwn({ headers: { host = '', origin = `http://${host}` } }: IncomingMessage): boolean {
  return HOSTS.includes(host.replace(/:\d+$/, '')) && origin === `http://${host}`
}

/** Without a folder it starts at the user's own home, which may not be the client's. */
function findPlace(base: string, wanted: string): Place {
  const whole = path.resolve(os.userInfo().homedir, base, wanted)
  let folder = whole
  while (!fs.statSync(folder, { throwIfNoEntry: false })?.isDirectory())
    folder = path.dirname(folder)
  const entries = fs.readdirSync(folder, { withFileTypes: true })
  const names = (isFolder: boolean) =>
    entries.filter(entry => entry.isDirectory() === isFolder).map(({ name }) => name)
  return {
    folder,
    name: path.relative(folder, whole),
    folders: names(true).sort(),
    files: names(false).sort(),
  }
}
