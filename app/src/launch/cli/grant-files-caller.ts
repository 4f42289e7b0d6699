/** For local programs: has the client grant files, and waits for its reply. A client that has started proves nothing. */
import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import fs from 'node:fs'
import net from 'node:net'
import { codedError } from '../../lib/coded-error'
import { withTimeLimit } from '../../lib/time-limit'
import { fieldsOf, parseJson } from '../../lib/values'
import { LAUNCH_INTENTS, OPTIONS } from '../options'
import { type GrantFilesReply, grantFilesReplyEndpoint } from './grant-files'

const MAX_REPLY_LENGTH = 8192

/** Resolves with the reply, also a refusing one; rejects with GRANT_REPLY_TIMEOUT or the system's error. */
export async function grantFilesViaDesktop(
  executable: string,
  paths: string[],
  { timeoutMs = 10_000, executableArgs = [] as string[] } = {},
): Promise<GrantFilesReply> {
  const requestId = randomUUID()
  const endpoint = grantFilesReplyEndpoint(requestId)
  const reply = Promise.withResolvers<GrantFilesReply>()
  const connections = new Set<net.Socket>()
  const server = net.createServer(socket => {
    connections.add(socket)
    readFirstLine(socket, line => {
      const value = parseJson(line)
      if (isReply(value, requestId, paths.length)) reply.resolve(value)
    })
  })
  try {
    await once(server.listen(endpoint), 'listening')
    server.on('error', reply.reject)
    if (process.platform !== 'win32') fs.chmodSync(endpoint, 0o600)
    const payload = Buffer.from(JSON.stringify({ requestId, paths })).toString('base64')
    const args = [
      ...executableArgs,
      `${OPTIONS.launchIntent}=${LAUNCH_INTENTS.grantLocalFiles}`,
      `${OPTIONS.grantFilesPayload}=${payload}`,
    ]
    // With `windowsHide`, Windows would also hide the first window of a client that this starts.
    spawn(executable, args, { stdio: 'ignore', windowsHide: false })
      .on('error', reply.reject)
      .unref()
    return await withTimeLimit(reply.promise, timeoutMs, () => {
      throw codedError('GRANT_REPLY_TIMEOUT')
    })
  } finally {
    for (const socket of connections) socket.destroy()
    server.close()
  }
}

function readFirstLine(socket: net.Socket, onLine: (line: string) => void) {
  let text = ''
  socket.on('error', () => {}) // the reply may still come on another connection
  socket.setEncoding('utf8').on('data', chunk => {
    text += chunk
    if (text.length > MAX_REPLY_LENGTH) return socket.destroy()
    if (!text.includes('\n')) return
    socket.destroy()
    onLine(text.slice(0, text.indexOf('\n')))
  })
}

function isReply(value: unknown, ownId: string, pathCount: number): value is GrantFilesReply {
  const { requestId, ok, grantedCount, error } = fieldsOf(value)
  const count = Number.isInteger(grantedCount) ? (grantedCount as number) : -1
  if (requestId !== ownId || count < 0) return false
  return ok === true ? count >= 1 && count <= pathCount : ok === false && typeof error === 'string'
}
