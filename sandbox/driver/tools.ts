/** The sample driver's tools, over the other windows of the played desktop. */
import { randomBytes } from 'node:crypto'
import {
  changeOtherWindow,
  closeOtherWindows,
  findOtherWindow,
  openOtherWindow,
  readOtherWindows,
  typeIntoOtherWindow,
} from '../../devshell/platform/other-windows.ts'

/**
 * One shape for all tools; each reads just the fields it needs.
 */
type Arguments = { pid: number; window_id: number; target_ref: string; text: string }

/**
 * Filled by capture, read by restore and emptied by revoke. It lives in the daemon's memory, so a
 * reference does not outlast the process.
 */
const references = new Map<string, { pid: number; window_id: number }>()

const TOOLS: Record<string, (args: Arguments) => object> = {
  // The place in the list serves as `z_index`: the first window has 0, the second 1.
  list_windows: () => ({
    windows: readOtherWindows().map(({ id, pid, state }, z_index) => ({
      window_id: id,
      pid,
      z_index,
      layer: 0,
      is_on_screen: state === 'normal',
      minimized: state === 'minimized',
    })),
  }),

  list_apps: () => ({
    apps: readOtherWindows().map(window => ({
      pid: window.pid,
      running: true,
      launch_path: window.executable,
    })),
  }),

  // Only a window in the normal state can be activated. A minimized or unknown one is left alone,
  // and both flags are false.
  bring_to_front({ window_id }) {
    const activated = findOtherWindow(window_id)?.state === 'normal'
    if (activated) changeOtherWindow(window_id, {})
    return { activated, landed_on_target: activated }
  },

  capture_window_restore_target({ pid, window_id }) {
    const target_ref = randomBytes(16).toString('hex')
    references.set(target_ref, { pid, window_id })
    return { status: 'captured', target_ref, pid, window_id }
  },

  // Restoring does not use the reference up: it works again until it is revoked. For an unknown
  // one the status is `refused`, and the spread of undefined adds neither `pid` nor `window_id`.
  restore_tray_window({ target_ref }) {
    const window = references.get(target_ref)
    if (window) changeOtherWindow(window.window_id, { state: 'normal' })
    return { status: window ? 'restored' : 'refused', completion_known: true, ...window }
  },

  revoke_window_restore_target({ target_ref }) {
    references.delete(target_ref)
    return { status: 'revoked', target_ref }
  },

  // Answers with the names of the arguments, not their values, so a caller can see which ones
  // arrived.
  type_text(args) {
    typeIntoOtherWindow(args.window_id, args.text)
    return { received: Object.keys(args) }
  },
}

/**
 * Undefined for a name that is not in the table, which the daemon turns into its "Unknown tool"
 * error.
 */
export const callTool = (name: string, args: Arguments) => TOOLS[name]?.(args)

export function listTools() {
  const inputSchema = {
    type: 'object',
    properties: { screenshot_out_file: { type: 'string' } },
    required: ['screenshot_out_file'],
  }
  return Object.keys(TOOLS).map(name => ({ name, inputSchema }))
}

/** They belong to the client's process, which is sure to be running. */
export function openSampleWindows() {
  // The daemon's parent is the client. If the first window already belongs to it, the windows stay
  // as they are, so a restarted daemon does not reset their state. Windows of another process are
  // closed and replaced.
  if (readOtherWindows()[0]?.pid === process.ppid) return
  const executable =
    process.env.DEVSHELL_PLATFORM === 'darwin' ? '/Applications/Notes.app' : 'C:\\Notes\\notes.exe'
  closeOtherWindows()
  for (const id of [101, 102]) openOtherWindow({ id, pid: process.ppid, executable })
}
