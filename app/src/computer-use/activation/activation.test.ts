/*
 * Drives preview activation against a simulated desktop instead of a driver and an operating
 * system. `openDesktop` holds the desktop's state, and both the tool answers and the probes read
 * it, so a test changes that state or swaps a tool between `rememberTarget` and `activateTarget`.
 * Each action that touches a window is noted in `acts`, and the tests compare that record with the
 * outcome. The last test covers the parsing of command lines on its own.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { ComputerUseMcp } from '../driver/mcp-connection'
import { windowsExecutablePath } from '../probes/windows-paths'
import { createComputerUsePreviewActivation } from './activation'

const EXE = 'C:\\Program Files\\Notes\\Notes.exe'
const REF = 'a'.repeat(32)
const RESTORE_TOOLS = [
  'capture_window_restore_target',
  'restore_tray_window',
  'revoke_window_restore_target',
]

// Restores real timers even when the test that fakes them fails halfway.
afterEach(() => void vi.useRealTimers())

/** Window 7 of process 70, on a desktop that a test changes after the target was remembered. */
function openDesktop(platform: NodeJS.Platform) {
  const window = { window_id: 7, pid: 70, layer: 0, z_index: 2, is_on_screen: true }
  const desktop = {
    windows: [window, { ...window, window_id: 8, pid: 80, z_index: 1 }],
    state: { exists: true as const, pid: 70, visible: true, iconic: false },
    application: { pid: 70, running: true, active: true, bundle_id: 'notes', launch_path: EXE },
    tools: {} as Record<string, () => unknown>,
  }
  desktop.tools = {
    list_windows: () => ({ windows: desktop.windows }),
    list_apps: () => ({ apps: [desktop.application] }),
    // Bringing to front does not land while the window is minimised. Only `showWindow` clears that
    // flag, which forces the sequence bring, show, bring.
    bring_to_front: () => ({ landed_on_target: !desktop.state.iconic }),
    capture_window_restore_target: () => ({ status: 'captured', target_ref: REF, ...window }),
    revoke_window_restore_target: () => ({ status: 'revoked', target_ref: REF }),
    restore_tray_window() {
      desktop.state.visible = true
      return { status: 'restored', completion_known: true, ...window }
    },
  }
  const acts: string[] = []
  const connection = {
    closed: false,
    async request(method: string, { name }: { name: string }) {
      if (method === 'tools/list') return { tools: RESTORE_TOOLS.map(name => ({ name })) }
      // Keeps the first word of the tool's name, so `restore_tray_window` is noted as 'restore'.
      // The list tools only read and are left out.
      if (!name.startsWith('list')) acts.push(name.split('_')[0]!)
      // The tool is looked up at the time of the call, so a test can replace it after the
      // connection was made.
      return { structuredContent: await desktop.tools[name]!() }
    },
  } as ComputerUseMcp
  const activation = createComputerUsePreviewActivation({
    platform,
    getConnection: () => connection,
    getCancellationConnection: () => connection,
    getDriverPid: () => 99,
    getLease: () => 'lease',
    isAvailable: () => true,
    // Noted as 'retire', so that a test can see when a revocation was given up as failed.
    onCancellationFailure: () => acts.push('retire'),
    onDiagnostic() {
      throw new Error('a failing sink changes nothing')
    },
    probes: {
      getProcessExecutablePath: () => desktop.application.launch_path,
      getRunningApplication: () => desktop.application,
      getWindowState: () => desktop.state,
      showWindow() {
        acts.push('show')
        desktop.state.iconic = false
        return true
      },
    },
  })
  return { desktop, acts, ...activation }
}

type Desktop = ReturnType<typeof openDesktop>['desktop']

// Each row gives the platform, a name, the change made after remembering, the outcome and the
// expected acts. Where the window's process or program no longer matches, the acts are empty:
// nothing may be touched before the identity is confirmed. A hidden window is restored, and its
// used reference is then revoked and replaced by a new capture. An empty answer from
// `bring_to_front` fails on win32, but on darwin it ends well while the application is still
// listed as active.
test.each<[NodeJS.Platform, string, (desktop: Desktop) => unknown, string, string]>([
  ['win32', 'as it was', () => {}, 'done', 'bring'],
  ['win32', 'minimised', ({ state }) => (state.iconic = true), 'done', 'bring show bring'],
  ['win32', 'hidden', ({ state }) => (state.visible = false), 'done', 'restore revoke capture'],
  [
    'win32',
    'now of another process',
    ({ state }) => (state.pid = 71),
    'CUA_TARGET_UNAVAILABLE',
    '',
  ],
  [
    'win32',
    'of another program',
    ({ application }) => (application.launch_path = 'C:\\b.exe'),
    'CUA_TARGET_UNAVAILABLE',
    '',
  ],
  [
    'win32',
    'unconfirmed',
    ({ tools }) => (tools.bring_to_front = () => ({})),
    'CUA_ACTIVATION_FAILED',
    'bring',
  ],
  [
    'darwin',
    'listed for another process',
    ({ windows }) => (windows[0]!.pid = 71),
    'CUA_TARGET_UNAVAILABLE',
    '',
  ],
  [
    'darwin',
    'of another program',
    ({ application }) => (application.bundle_id = 'b'),
    'CUA_TARGET_UNAVAILABLE',
    '',
  ],
  [
    'darwin',
    'unconfirmed but in front',
    ({ tools }) => (tools.bring_to_front = () => ({})),
    'done',
    'bring',
  ],
])(
  'on %s, a click on a window that is %s',
  async (platform, _case, change, outcome, expectedActs) => {
    const { desktop, acts, rememberTarget, activateTarget } = openDesktop(platform)
    await rememberTarget('7')
    // Window 8 exists but was never remembered, so it cannot be activated.
    await expect(activateTarget('8')).rejects.toThrow('CUA_TARGET_UNAVAILABLE')
    // Drops the 'capture' noted while remembering. The array is emptied in place because the
    // connection and the probes keep adding to this same one.
    acts.length = 0
    change(desktop)
    expect(
      await activateTarget('7').then(
        () => 'done',
        error => error.message,
      ),
    ).toBe(outcome)
    expect(acts.join(' ')).toBe(expectedActs)
  },
)

test('a reference serves one restore, and a revocation that fails retires the driver', async () => {
  const { desktop, acts, clear, rememberTarget, activateTarget } = openDesktop('win32')
  await rememberTarget('7')
  desktop.state.visible = false
  // An answer without a status confirms nothing, so both the restore and the revocation count as
  // failed.
  desktop.tools.restore_tray_window = desktop.tools.revoke_window_restore_target = () => ({})
  await expect(activateTarget('7')).rejects.toThrow('CUA_TARGET_HIDDEN')
  // The second try ends the same way but adds no 'restore' to the acts, as the reference was spent
  // by the first.
  await expect(activateTarget('7')).rejects.toThrow('CUA_TARGET_HIDDEN')
  await clear()
  expect(acts).toEqual(['capture', 'restore', 'revoke', 'retire'])
})

test('a hidden window whose program could not be identified stays hidden', async () => {
  const { desktop, acts, rememberTarget, activateTarget } = openDesktop('win32')
  // Emptied before the target is remembered, so neither the probe nor the application list can
  // name the program.
  desktop.application.launch_path = ''
  await rememberTarget('7')
  desktop.state.visible = false
  await expect(activateTarget('7')).rejects.toThrow('CUA_TARGET_HIDDEN')
  expect(acts).not.toContain('restore')
})

test('a capture that is answered late is revoked', async () => {
  vi.useFakeTimers()
  const { desktop, acts, rememberTarget } = openDesktop('win32')
  // The normal answer is made beforehand and handed over late, so only its delay differs from a
  // successful capture.
  const answer = desktop.tools.capture_window_restore_target!()
  desktop.tools.capture_window_restore_target = () =>
    new Promise(resolve => setTimeout(resolve, 2001, answer))
  // Both must run together: with fake timers, awaiting `rememberTarget` first would wait for a
  // clock that nobody moves.
  await Promise.all([rememberTarget('7'), vi.advanceTimersByTimeAsync(2001)])
  expect(acts).toEqual(['capture', 'revoke'])
})

// The path ends at the first .exe, so spaces need no quotes and a later a.exe is ignored. Slashes
// and '..' are normalised and the result is lowercased, which lets two spellings compare equal.
// Text without a full path gives undefined.
test.each([
  [`"${EXE}" --open a.exe`, EXE.toLowerCase()],
  [EXE, EXE.toLowerCase()],
  ['C:/Tools/../A.EXE b.exe', 'c:\\a.exe'],
  ['shell:AppsFolder\\Notes', undefined],
  ['notes.exe', undefined],
])('the program of the command line %s is %s', (commandLine, program) => {
  expect(windowsExecutablePath(commandLine)).toBe(program)
})
