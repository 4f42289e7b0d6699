/** The process that the strict import command starts. It becomes the desktop client, or hands its session to the running one. */
import {
  type CliDiagnostics,
  logTimingLine,
  writeDiagnosticLine,
} from '../../launch/cli/cli-diagnostics'
import { consumeHostSession } from './protocol'

/** Undefined without a valid session. The timing lines are held back until the log file is open. */
export function startStrictHost(
  makeDiagnostics: (write: (line: string) => void) => CliDiagnostics,
) {
  let held: string[] | undefined = []
  const diagnostics = makeDiagnostics(line => (held ? held.push(line) : logTimingLine(line)))
  try {
    const session = consumeHostSession(process.argv, process.env)
    diagnostics.setContext({ sessionId: session.id })
    diagnostics('host_session_consumed')
    return { session, diagnostics, onLoggingReady }
  } catch {
    diagnostics('host_session_failed', { code: 'INVALID_SESSION' })
    diagnostics('exit_requested', { code: 2 })
    writeHeldLines()
  }

  function onLoggingReady() {
    held?.forEach(logTimingLine)
    held = undefined
    diagnostics('desktop_logging_ready')
  }

  function writeHeldLines() {
    try {
      writeDiagnosticLine(held?.join('') ?? '')
    } catch {
      // The command learns this from the exit code.
    }
  }
}

export type StrictHost = NonNullable<ReturnType<typeof startStrictHost>>
