/** Serves a grant launch: checks every file, grants all of them or none, and replies to the program that asked. */
import fs from 'node:fs'
import net from 'node:net'
import { promisify } from 'node:util'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { foreignFiles } from '../../lib/foreign-files'
import { type GrantFilesIntent, isGrantablePath, isGrantRequestId } from './grant-files-intent'

const REPLY_LIMIT_MS = 2000
const SYSTEM_FAILURES: Record<string, string> = {
  ENOENT: 'FILE_NOT_FOUND',
  EACCES: 'FILE_NOT_READABLE',
  EPERM: 'FILE_NOT_READABLE',
}

export interface GrantFilesReply {
  requestId: string | null
  ok: boolean
  grantedCount: number
  error?: string
  failedIndex?: number
}

interface GrantOptions {
  getStore: () => { grantMany(paths: string[]): boolean }
}

/** Returns whether the files were granted, once the reply is sent or given up. */
export async function handleGrantFilesIntent(
  intent: GrantFilesIntent,
  options: GrantOptions,
): Promise<boolean> {
  const reply = await grantLocalFiles(intent, options)
  const outcome = reply.ok ? 'granted' : 'rejected'
  console.log(
    `[local-file-grants] cli outcome=${outcome} count=${reply.grantedCount} code=${reply.error ?? 'OK'}`,
  )
  if (!(await sendGrantFilesReply(reply))) console.log('[local-file-grants] cli reply unavailable')
  return reply.ok
}

export async function grantLocalFiles(
  intent: GrantFilesIntent | undefined,
  { getStore }: GrantOptions,
): Promise<GrantFilesReply> {
  const refusal = { requestId: intent?.requestId ?? null, ok: false, grantedCount: 0 }
  if (!intent?.ok) return { ...refusal, error: intent?.error ?? 'INVALID_ARGUMENT' }
  for (const [failedIndex, file] of intent.paths.entries()) {
    const error = await whyNotGrantable(file)
    if (error) return { ...refusal, error, failedIndex }
  }
  try {
    if (getStore().grantMany(intent.paths))
      return { ...refusal, ok: true, grantedCount: intent.paths.length }
  } catch {
    // The reply below tells the caller.
  }
  return { ...refusal, error: 'GRANT_PERSIST_FAILED' }
}

/** Not in the temporary folder: on macOS its path is too long for a socket, and the caller may see another one. */
export function grantFilesReplyEndpoint(requestId: string, platform = process.platform): string {
  if (!isGrantRequestId(requestId)) throw codedError('INVALID_REQUEST_ID')
  const name = `orvodesk-file-grants-${requestId}`
  return platform === 'win32' ? `\\\\.\\pipe\\${name}` : `/tmp/${name}.sock`
}

/** Returns whether the line was written. */
export async function sendGrantFilesReply(
  reply: GrantFilesReply,
  { timeoutMs = REPLY_LIMIT_MS } = {},
): Promise<boolean> {
  if (!isGrantRequestId(reply.requestId)) return false
  const { promise, resolve } = Promise.withResolvers<boolean>()
  const fail = () => resolve(false)
  // When the process was held up, as by its own start, timers run before it hears that the connection is there.
  const timer = setTimeout(() => setImmediate(fail), timeoutMs)
  const socket = net.connect(grantFilesReplyEndpoint(reply.requestId), () => {
    socket.end(`${JSON.stringify(reply)}\n`, (error?: unknown) => resolve(!error))
  })
  socket.on('error', fail).on('close', fail)
  return promise.finally(() => {
    clearTimeout(timer)
    socket.destroy()
  })
}

async function whyNotGrantable(file: string): Promise<string | undefined> {
  if (!isGrantablePath(file, process.platform)) return 'INVALID_FILE_PATH'
  try {
    if (!(await foreignFiles.lstat(file)).isFile()) return 'NOT_REGULAR_FILE'
    // The native `realpath` also rewrites mapped drives and short names, which would then look like links.
    if (!isSamePath(await promisify(fs.realpath)(file), file)) return 'SYMLINK_NOT_ALLOWED'
    await fs.promises.access(file, fs.constants.R_OK)
  } catch (error) {
    return SYSTEM_FAILURES[publicErrorCode(error, '')] ?? 'FILE_UNAVAILABLE'
  }
}

function isSamePath(one: string, other: string): boolean {
  return process.platform === 'win32' ? one.toLowerCase() === other.toLowerCase() : one === other
}
