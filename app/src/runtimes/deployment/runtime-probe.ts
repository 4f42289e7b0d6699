/**
 * Runs a freshly deployed program with `--version`, to learn whether it starts at all. The result is
 * evidence only and never an error: security software may block the start of a sound program.
 */
import { execFile } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { promisify } from 'node:util'
import { errorMessage } from '../../lib/coded-error'
import { fieldsOf } from '../../lib/values'

const DEFAULT_PROBE_TIMEOUT_MS = 10_000
const MAX_OUTPUT_BYTES = 64 * 1024

export interface ProbeResult {
  ok: boolean
  /** The program's own version, which need not be the one in the archive's manifest. */
  version: string | null
  reason: string
}

export type RuntimeProbe = ReturnType<typeof createRuntimeProbe>

export function createRuntimeProbe({ timeoutMs = DEFAULT_PROBE_TIMEOUT_MS } = {}) {
  /** The command is a program relative to the folder, and its arguments. */
  async function probe(
    folder: string,
    command: readonly string[] | null,
    { signal }: { signal?: AbortSignal } = {},
  ): Promise<ProbeResult> {
    const [relativePath, ...args] = command ?? []
    if (!relativePath) return failed('no-probe')
    const program = path.join(folder, relativePath)
    try {
      const stats = fs.statSync(program)
      if (!stats.isFile() || stats.size === 0) return failed('missing')
    } catch (error) {
      return failed(`stat-failed:${fieldsOf(error).code ?? 'unknown'}`)
    }
    try {
      const { stdout, stderr } = await promisify(execFile)(program, args, {
        timeout: timeoutMs,
        maxBuffer: MAX_OUTPUT_BYTES,
        killSignal: 'SIGKILL',
        windowsHide: true,
        signal,
      })
      const version = extractVersion(stdout) ?? extractVersion(stderr)
      return { ok: true, version, reason: version ? 'ok' : 'unparsed' }
    } catch (error) {
      return failed(`spawn-failed:${fieldsOf(error).code ?? errorMessage(error)}`)
    }
  }

  return { probe }
}

/** The first x.y.z, as in "v22.1.0" or "git version 2.55.0.windows.1". */
export function extractVersion(text: string): string | null {
  return /(?<![\d.])\d+\.\d+\.\d+/.exec(text)?.[0] ?? null
}

function failed(reason: string): ProbeResult {
  return { ok: false, version: null, reason }
}
