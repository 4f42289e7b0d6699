/** Asks an executable for its version. */
import { execFile } from 'node:child_process'
import path from 'node:path'
import { promisify } from 'node:util'
import { fieldsOf, textOf } from '../../../lib/values'
import { CORE_ARTIFACT } from '../components'
import { BinaryUpdateError } from './binary-error'

const VERSION_TIMEOUT_MS = 5000
const MAX_OUTPUT_BYTES = 256 * 1024
/**
 * The m flag lets the version stand on any line of the output. 'ovcore 1.4.0' yields '1.4.0',
 * while 'ovcore 1.04.0' and 'ovcore 1.4.0-beta' do not match.
 */
const CORE_VERSION_LINE = /^ovcore\s+((?:0|[1-9]\d*)\.(?:0|[1-9]\d*)\.(?:0|[1-9]\d*))\s*$/m

/** Resolves to what the program prints. */
export async function executeVersion(file: string, timeout = VERSION_TIMEOUT_MS): Promise<string> {
  try {
    // No shell is involved, so the path needs no quoting. A non-zero exit, the timeout and too
    // much output all reject, and end in the one error below.
    const { stdout, stderr } = await promisify(execFile)(file, ['--version'], {
      cwd: path.dirname(file),
      timeout,
      killSignal: 'SIGKILL', // the core's start waits for this, whatever signals the program ignores
      maxBuffer: MAX_OUTPUT_BYTES,
      windowsHide: true,
    })
    // The error stream counts only when nothing was written to standard output.
    return stdout || stderr
  } catch (cause) {
    const message = `failed to read version from ${path.basename(file)}`
    const detail = { stderr: textOf(fieldsOf(cause).stderr).trim() }
    throw new BinaryUpdateError('UPDATE_BINARY_VERSION_FAILED', message, { detail, cause })
  }
}

export function parseBinaryVersion(artifact: string, output: string): string {
  // For an artifact other than the core this is false, which leads to the same error as unreadable
  // output.
  const version = artifact === CORE_ARTIFACT && CORE_VERSION_LINE.exec(output)?.[1]
  if (version) return version
  const message = `${artifact} --version output is invalid`
  throw new BinaryUpdateError('UPDATE_BINARY_VERSION_INVALID', message)
}
