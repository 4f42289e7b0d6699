/**
 * A window that its application has hidden can be shown again only through the driver, by a reference that was captured
 * while it was there. A reference serves one restore, and is revoked as soon as nobody needs it.
 */
import { quietly } from '../../lib/quietly'
import { withTimeLimit } from '../../lib/time-limit'
import { fieldsOf, textOf } from '../../lib/values'
import { callTool, type ToolResult } from '../driver/driver-tools'
import type { ComputerUseMcp } from '../driver/mcp-connection'
import type { ActivationContext, ActivationOptions } from './context'

/**
 * A connection must offer all three, as a reference that can't be revoked must not be captured.
 */
const RESTORE_TOOLS = [
  'capture_window_restore_target',
  'restore_tray_window',
  'revoke_window_restore_target',
]
/**
 * Bounds the listing for a driver that keeps returning a cursor.
 */
const MAX_TOOL_PAGES = 16
const CAPTURE_LIMIT_MS = 2000
const REVOKE_LIMIT_MS = 1000

export interface RestoreReference {
  ref: string
  cancellationConnection: ComputerUseMcp
  /**
   * Set before the restore is sent and never reset. It bars a second restore and makes an
   * unconfirmed revocation call onCancellationFailure.
   */
  attempted?: true
  /**
   * Shared by all who revoke this reference. Once it is set, restoreFromTray refuses the
   * reference, even if the answer is still due.
   */
  revoking?: Promise<void>
}

export function createRestoreReferences({
  onCancellationFailure,
  onDiagnostic,
}: ActivationOptions) {
  // Holds each reference from its capture until its revocation has an outcome, so revokeAll also
  // reaches one whose restore is under way.
  const live = new Set<RestoreReference>()
  // The answer is kept for as long as the connection exists, a no after a failure or timeout
  // included.
  const capabilities = new WeakMap<ComputerUseMcp, Promise<boolean>>()

  return {
    revoke,
    revokeAll: () => Promise.all([...live].map(revoke)),

    async capture(context: ActivationContext, pid: number): Promise<RestoreReference | undefined> {
      const { connection, cancellationConnection } = context
      if (
        !(await canRestore(connection)) ||
        !cancellationConnection ||
        cancellationConnection.closed
      )
        return
      // The lease or window may have changed while the tools were listed. This throws to the
      // caller, unlike the missing abilities above, which give undefined.
      context.check()
      const window = { pid, window_id: Number(context.windowId) }
      let isLate = false
      // Also runs for an answer that comes after the time limit. The driver holds a reference by
      // then, so it is revoked and not just dropped.
      const adopt = ({ isError, content }: ToolResult) => {
        const reference = { ref: textOf(content.target_ref), cancellationConnection }
        if (!/^[\da-f]{32}$/i.test(reference.ref)) return
        // Comes before the checks, so that a refused reference is tracked as well until its
        // revocation is through.
        live.add(reference)
        const isAsked =
          content.status === 'captured' &&
          content.pid === pid &&
          content.window_id === window.window_id
        if (!isLate && !isError && isAsked && holds(context)) return reference
        void revoke(reference)
      }
      const captured = callTool(connection, 'capture_window_restore_target', window).then(
        adopt,
        () => undefined,
      )
      return withTimeLimit(captured, CAPTURE_LIMIT_MS, () => {
        isLate = true
        return undefined
      })
    },
  }

  /** Runs at once, even while a restore is waiting in the queue. Never rejects. */
  function revoke(reference: RestoreReference): Promise<void> {
    // A second call gets the same promise, so one reference is revoked by one request. It leaves
    // `live` even when the outcome is unknown, and isn't tried again.
    reference.revoking ??= isRevoked(reference).then(isDone => {
      live.delete(reference)
      if (isDone) return
      quietly(() => onDiagnostic({ phase: 'tray-revoke', code: 'CUA_OUTCOME_UNKNOWN' }))
      // Only a restore that was tried can still show the window.
      if (reference.attempted) onCancellationFailure()
    })
    return reference.revoking
  }

  function canRestore(connection: ComputerUseMcp): Promise<boolean> {
    if (!capabilities.has(connection))
      capabilities.set(connection, inTime(offersRestoreTools(connection), CAPTURE_LIMIT_MS))
    return capabilities.get(connection)!
  }
}

export type RestoreReferences = ReturnType<typeof createRestoreReferences>

/**
 * Turns the throw of check into a boolean, for the timer and the late answers, where nobody would
 * catch it.
 */
export function holds(context: ActivationContext): boolean {
  try {
    context.check()
    return true
  } catch {
    return false
  }
}

/**
 * The answer must repeat the reference. Anything else, including an error or silence, counts as
 * not revoked.
 */
function isRevoked({ ref, cancellationConnection }: RestoreReference): Promise<boolean> {
  const answer = callTool(cancellationConnection, 'revoke_window_restore_target', {
    target_ref: ref,
  })
  return inTime(
    answer.then(
      ({ isError, content }) =>
        !isError && content.status === 'revoked' && content.target_ref === ref,
    ),
    REVOKE_LIMIT_MS,
  )
}

async function offersRestoreTools(connection: ComputerUseMcp): Promise<boolean> {
  const missing = new Set<unknown>(RESTORE_TOOLS)
  let cursor: unknown
  for (let page = 0; page < MAX_TOOL_PAGES; page++) {
    const { tools, nextCursor } = fieldsOf(
      await connection.request('tools/list', cursor ? { cursor } : {}),
    )
    for (const tool of Array.isArray(tools) ? tools : []) missing.delete(fieldsOf(tool).name)
    // Only the last page decides. A listing that still has a cursor after 16 pages counts as a no,
    // whatever was found.
    if (!nextCursor) return missing.size === 0
    cursor = nextCursor
  }
  return false
}

/** A failure and a late answer both count as no. */
function inTime(question: Promise<boolean>, limitMs: number): Promise<boolean> {
  return withTimeLimit(
    question.catch(() => false),
    limitMs,
    () => false,
  )
}
