/** Where pip may get the tracing SDK from, and what is reported of a source that failed. */
import fs from 'node:fs'
import { deployment } from '../../foundation/deployment'
import { errorMessage } from '../../lib/coded-error'
import { fieldsOf } from '../../lib/values'
import { LANGFUSE_WHEELHOUSE_DIRNAME } from '../deployment/resource-deployment'
import type { SharedRuntimeDescriptor } from './descriptor'
import { LANGFUSE_REQUIREMENT } from './environment-marker'
import { type CommandOutput, SharedRuntimeError } from './shared-runtime-error'

/** The time limit for one source. */
export const LANGFUSE_INSTALL_TIMEOUT_MS = 120_000
/**
 * Read once, when the module loads. The order is the order in which the indexes are tried.
 */
export const PIP_INDEX_URLS: readonly string[] = deployment().pipIndexUrls
export const PIP_INDEX_URL = PIP_INDEX_URLS[0]

/**
 * The end of the output is kept, as pip writes its final error last.
 */
const OUTPUT_TAIL_LENGTH = 500
/** Phrases in pip's output that tell a slow or unreachable network from a problem of dependency resolution. */
const SYMPTOM_PHRASES = {
  readTimeouts: 'ReadTimeoutError',
  connectionTimeouts: 'Connection timed out',
  resumeAttempts: 'Attempting to resume incomplete download',
  retryWarnings: 'WARNING: Retrying',
  resolutionBacktracks: 'looking at multiple versions',
}

export interface LangfuseSource {
  kind: 'wheelhouse' | 'index'
  /**
   * For logs and events only; pip gets its source from args.
   */
  label: string
  /** For pip. */
  args: string[]
}

/** The installation's own wheels first: they need no network. */
export function planSources(descriptor: SharedRuntimeDescriptor): LangfuseSource[] {
  const { langfuseWheelhouseDir: wheels, pipCacheDir } = descriptor
  // Each index is a source of its own, so each has its own time limit and its own failure report.
  const indexes = PIP_INDEX_URLS.map(url =>
    sourceOf('index', url, ['--index-url', url, '--cache-dir', pipCacheDir]),
  )
  if (!wheels || !holdsWheels(wheels)) return indexes
  const label = `wheelhouse:${LANGFUSE_WHEELHOUSE_DIRNAME}`
  // With --no-index pip stays off the network, so the SDK's dependencies must be in the folder
  // too. If one is missing, this source fails and the first index follows.
  return [sourceOf('wheelhouse', label, ['--no-index', '--find-links', wheels]), ...indexes]
}

export type LangfuseSourceFailure = ReturnType<typeof describeFailure>

export function describeFailure(
  error: unknown,
  {
    source,
    position,
    durationMs,
  }: { source: LangfuseSource; position: number; durationMs: number },
) {
  const { code, cause } = fieldsOf(error)
  // The cause describes how the process ended: an exit code or a system error code, a signal, and
  // whether it was killed.
  const ending = fieldsOf(cause)
  // An error without captured output counts as empty output, which gives zero for each symptom.
  const output = (error instanceof SharedRuntimeError && error.detail) || { stdout: '', stderr: '' }
  // Without the killed flag, a SIGTERM counts as a timeout only once the full 120 seconds have
  // passed; one after 5 seconds came from elsewhere.
  const isTerminatedLate = ending.signal === 'SIGTERM' && durationMs >= LANGFUSE_INSTALL_TIMEOUT_MS
  return {
    indexUrl: source.label,
    sourceKind: source.kind,
    indexUrlIndex: position,
    durationMs,
    errorCode: code ?? ending.code ?? '',
    causeCode: ending.code ?? '',
    causeSignal: ending.signal ?? '',
    killedByTimeout: ending.killed === true || isTerminatedLate,
    exitCode: typeof ending.code === 'number' ? ending.code : null,
    errorMessage: errorMessage(error),
    networkSymptoms: countSymptoms(output),
    stdoutTail: output.stdout.slice(-OUTPUT_TAIL_LENGTH),
    stderrTail: output.stderr.slice(-OUTPUT_TAIL_LENGTH),
  }
}

/**
 * Splitting at a phrase that occurs 40 times gives 41 pieces, hence the minus one. The line break
 * keeps a phrase from forming across the two outputs.
 */
export function countSymptoms({ stdout, stderr }: CommandOutput): Record<string, number> {
  const output = `${stdout}\n${stderr}`
  const phrases = Object.entries(SYMPTOM_PHRASES)
  return Object.fromEntries(phrases.map(([name, text]) => [name, output.split(text).length - 1]))
}

function sourceOf(kind: LangfuseSource['kind'], label: string, options: string[]): LangfuseSource {
  // Nobody can answer a prompt in the background, so pip must fail instead of asking.
  const quietly = ['--disable-pip-version-check', '--no-input']
  return { kind, label, args: ['install', ...quietly, ...options, LANGFUSE_REQUIREMENT] }
}

function holdsWheels(folder: string): boolean {
  try {
    // Only the folder itself is searched, and any wheel will do: whether the SDK is among them
    // shows when pip runs.
    return fs.readdirSync(folder).some(name => name.endsWith('.whl'))
  } catch {
    return false // an installation need not ship any
  }
}
