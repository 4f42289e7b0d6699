/**
 * The command by which another program imports a login and learns the result: one JSON request on standard input,
 * one JSON line on standard output. It opens no window and loads none of the desktop, which it starts as its host.
 */
import { spawn } from 'node:child_process'
import type { App } from 'electron'
import { type CliDiagnostics, writeShortLine } from '../../launch/cli/cli-diagnostics'
import { OPTIONS } from '../../launch/options'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { withTimeLimit } from '../../lib/time-limit'
import { writeAllSync } from '../../lib/write-all'
import { requestViaDesktop } from './channel'
import {
  failure,
  MAX_MESSAGE_BYTES,
  parseRequest,
  parseStrictArguments,
  SESSION_ENV,
  STDIN_LIMIT_MS,
  type StrictImportResult,
  type StrictImportSession,
} from './protocol'
import { preventWindowsStdioInheritance, readWindowsStdin } from './windows-stdio'

const BAD_INPUT = [
  'INVALID_ARGUMENT',
  'INVALID_REQUEST',
  'INVALID_JSON',
  'STDIN_EMPTY',
  'PAYLOAD_TOO_LARGE',
]
const OTHER_FAILURES = [
  'STDIN_TIMEOUT',
  'STDIN_FAILED',
  'IMPORT_TIMEOUT',
  'IPC_CLOSED',
  'INVALID_RESPONSE',
  'IPC_UNAVAILABLE',
  'DESKTOP_START_FAILED',
]

export interface StrictImportCliOptions {
  app: Pick<App, 'isPackaged' | 'getAppPath'>
  diagnostics: CliDiagnostics
  /** Throws for an option that this build refuses. */
  applyDeveloperOptions: () => void
}

/** Returns the exit code: 0 if the desktop has answered, 2 for invalid input, 3 if the output fails, otherwise 4. */
export async function runStrictImportCli(
  argv: readonly string[],
  options: StrictImportCliOptions,
): Promise<number> {
  const { diagnostics } = options
  announce(diagnostics, 'received')
  let result: StrictImportResult
  let exitCode = 0
  try {
    result = await importLogin(argv, options)
  } catch (error) {
    const thrown = publicErrorCode(error, '')
    result = failure([...BAD_INPUT, ...OTHER_FAILURES].includes(thrown) ? thrown : 'INTERNAL_ERROR')
    exitCode = BAD_INPUT.includes(thrown) ? 2 : 4
    announce(diagnostics, 'failed', result.code)
  }
  diagnostics('stdout_write_start', { code: result.code })
  try {
    writeAllSync(1, `${JSON.stringify(result)}\n`, 'STDOUT_FAILED')
  } catch {
    announce(diagnostics, 'stdout_failed', 'STDOUT_FAILED')
    return 3
  }
  announce(diagnostics, 'response_written', result.code)
  return exitCode
}

async function importLogin(
  argv: readonly string[],
  { app, diagnostics, applyDeveloperOptions }: StrictImportCliOptions,
) {
  const forwarded = parseStrictArguments(argv)
  try {
    applyDeveloperOptions()
  } catch {
    throw codedError('INVALID_ARGUMENT')
  }
  diagnostics('stdin_read_start')
  const request = await readRequest()
  diagnostics.setContext({ requestId: request.requestId })
  diagnostics('stdin_read_complete')
  announce(diagnostics, 'payload_validated')
  if (process.platform === 'win32') keepStdioFromHost(diagnostics)
  const args = [
    ...(app.isPackaged ? [] : [app.getAppPath()]),
    ...forwarded,
    OPTIONS.importLoginStrictHost,
  ]
  return requestViaDesktop(request, session => launchHost(args, session), { diagnostics })
}

async function readRequest() {
  const buffer = Buffer.alloc(MAX_MESSAGE_BYTES + 1)
  const read = process.platform === 'win32' ? readWindowsStdin : readStdin
  try {
    const length = await read(buffer, STDIN_LIMIT_MS).catch(error => {
      throw codedError(
        publicErrorCode(error, '') === 'STDIN_TIMEOUT' ? 'STDIN_TIMEOUT' : 'STDIN_FAILED',
      )
    })
    return parseRequest(buffer.subarray(0, length))
  } finally {
    buffer.fill(0)
  }
}

/** Fills the buffer until the input ends or the buffer is full, and returns the number of bytes. */
function readStdin(buffer: Buffer, timeoutMs: number): Promise<number> {
  const fill = async () => {
    let length = 0
    for await (const chunk of process.stdin as AsyncIterable<Buffer>) {
      length += chunk.copy(buffer, length)
      chunk.fill(0)
      if (length === buffer.length) break
    }
    return length
  }
  return withTimeLimit(fill(), timeoutMs, () => {
    throw codedError('STDIN_TIMEOUT')
  })
}

function keepStdioFromHost(diagnostics: CliDiagnostics) {
  try {
    preventWindowsStdioInheritance()
    diagnostics('stdio_inheritance_disabled')
  } catch {
    diagnostics('stdio_inheritance_failed', { code: 'DESKTOP_START_FAILED' })
    throw codedError('DESKTOP_START_FAILED')
  }
}

function launchHost(args: string[], session: StrictImportSession) {
  const env = {
    ...process.env,
    ELECTRON_RUN_AS_NODE: undefined,
    [SESSION_ENV]: JSON.stringify(session),
  }
  // With `windowsHide`, Windows would also hide the first window that the user opens in this client.
  return spawn(process.execPath, args, { env, detached: true, stdio: 'ignore', windowsHide: false })
}

/** Writes the stages that the caller may also know to standard error. */
function announce(diagnostics: CliDiagnostics, stage: string, code?: number | string) {
  diagnostics(stage, { code })
  writeShortLine({ action: 'strict_login_import', stage, code })
}
