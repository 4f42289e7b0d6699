/** The elevation prompt. The user accepts it, unless the machine's 'elevation' says `{ declines: true }`. */
import { spawn } from 'node:child_process'
import { openMachine } from '../../machine.ts'

const ACCESS_DENIED = 5
const STARTED = 42

/** Returns without waiting for the program, which finds `DEVSHELL_ELEVATED` set. */
export function ShellExecuteW(
  _owner: unknown,
  verb: string,
  file: string,
  parameters: string,
  cwd: string,
) {
  if (verb !== 'runas') throw new Error(`not available in devshell: ShellExecuteW ${verb}`)
  if (openMachine().read('elevation', { declines: false }).declines) return ACCESS_DENIED
  const env = { ...process.env, DEVSHELL_ELEVATED: '1' }
  spawn(file, parameters.split(' '), { cwd, env, stdio: 'ignore' }).unref()
  return STARTED
}
