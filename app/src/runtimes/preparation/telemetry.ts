/** What a preparation tells the diagnostic log. None of it ever changes the preparation's course. */
import { errorMessage } from '../../lib/coded-error'
import { type Fields, fieldsOf } from '../../lib/values'
import type { LangfuseInstallEvent } from '../environment/tracing-installer'

export const RESOURCE_ACTION = 'bundled_resource_obs'
export const RUNTIME_FEATURE = 'managed-portable-runtime'
/**
 * Shared by the failure report, the error conversion and `serializeError`, so an error without a
 * code has the same one in each.
 */
export const DEFAULT_ERROR_CODE = 'RESOURCE_PREPARE_FAILED'

/**
 * Spread into `ext1` of the tracing install record, after the picked fields, so an equal name here
 * would win.
 */
export interface AppContext {
  packaged?: boolean
  buildEnv?: string
}

/** On Windows each of them is one start of 7-Zip. */
export interface ArchiveCounts {
  manifestReads: number
  extracts: number
}

/**
 * `hits` of `total` is written as a fraction, for example `3/4`.
 */
export interface StartupSummary {
  mode: 'index' | 'full'
  hits: number
  total: number
  observations: readonly object[]
}

interface TelemetryOptions {
  platform: string
  arch: string
  appContext: AppContext
  log(message: string): void
  slsLog(record: Fields): void
}

/**
 * Builds the emitters around one `send`. Resource events go through `emitSls`, which adds the
 * common fields, while the tracing install brings a complete record of its own.
 */
export function createPreparationTelemetry(options: TelemetryOptions) {
  const { platform, arch, log } = options

  // The name is used twice: `prepare_done` goes out as `attr` and as the event
  // `bundled_resource.prepare_done`. `fields` is spread last, so a caller's key would replace a
  // common one of the same name.
  function emitSls(attr: string, fields: Fields) {
    const event = `bundled_resource.${attr}`
    send({
      action: RESOURCE_ACTION,
      event,
      feature: RUNTIME_FEATURE,
      attr,
      platform,
      arch,
      ...fields,
    })
  }

  /** `reason` always says why the index did not match; the catalog's reason only goes along. */
  function emitFallback(
    artifact: string | undefined,
    reason: string | null,
    outcome: string,
    identitySource = 'none',
    catalogHit = false,
    catalogReason: string | null = null,
  ) {
    // Lets callers report unconditionally: a null or empty reason means that there was no
    // fallback.
    if (!reason) return
    // An absent artifact is written as `-` so that the line keeps its shape; the event below has
    // an empty text instead.
    log(
      `[startup] stage=resource-index artifact=${artifact || '-'} outcome=${outcome} ` +
        `fallback_reason=${reason}${catalogReason ? ` catalog_reason=${catalogReason}` : ''}`,
    )
    emitSls('resource_fallback', {
      ext: artifact ?? '',
      ext1: reason,
      ext2: identitySource,
      ext3: outcome,
      ext4: String(catalogHit),
      ext5: catalogReason ?? '',
    })
  }

  function emitStartupSummary(
    { mode, hits, total, observations }: StartupSummary,
    { manifestReads, extracts }: ArchiveCounts,
    durationMs: number,
  ) {
    log(
      `[startup] stage=resources-index mode=${mode} manifest_reads=${manifestReads} ` +
        `extracts=${extracts} index_hits=${hits}/${total} duration_ms=${durationMs}`,
    )
    // With 3 manifest reads and 2 extractions, `ext1` is `5`, `ext3` is `3` and `ext4` is `2`. The
    // observations travel as one JSON text.
    emitSls('startup_index_summary', {
      ext: mode,
      ext1: String(manifestReads + extracts),
      ext2: `${hits}/${total}`,
      ext3: String(manifestReads),
      ext4: String(extracts),
      ext5: JSON.stringify({ perResource: observations }),
      durationMs: String(durationMs),
    })
  }

  function emitLangfuseInstall(event: LangfuseInstallEvent) {
    send(formatLangfuseInstallSls(event, options.appContext))
  }

  // An exception from the listener ends here as a line in the local log. Without the catch, it
  // would reach the preparation and turn a finished run into a failed one.
  function send(record: Fields) {
    try {
      options.slsLog(record)
    } catch (error) {
      log(`sls listener failed: ${errorMessage(error)}`)
    }
  }

  return { emitSls, emitFallback, emitStartupSummary, emitLangfuseInstall }
}

/** The defaults keep the same keys in every record: JSON leaves out what is absent. */
export function formatLangfuseInstallSls(event: LangfuseInstallEvent, appContext: AppContext) {
  // A name that the event lacks still gets a key, with the value undefined, which disappears in
  // JSON.
  const pick = (...names: string[]) => Object.fromEntries(names.map(name => [name, event[name]]))
  // Only null and undefined give way to the default; a reported 0, false or empty text stays. The
  // keys come from the defaults, so other fields of the event are not copied.
  const withDefaults = (defaults: Fields) =>
    Object.fromEntries(
      Object.entries(defaults).map(([name, value]) => [name, event[name] ?? value]),
    )
  // Failure details are filled in only for `fail`; with another `attr`, `ext3` is an empty text
  // rather than an object.
  return {
    action: 'shared_runtime_obs',
    event: 'shared_runtime.langfuse.install',
    feature: 'langfuse-observability',
    attr: event.attr,
    durationMs: String(event.durationMs ?? 0),
    ext: pick(
      'requirement',
      'indexUrl',
      'reason',
      'pythonVersion',
      'pythonAbi',
      'nodeVersion',
      'mode',
    ),
    ext1: { ...pick('platform', 'arch', 'osType', 'osRelease', 'osVersion'), ...appContext },
    ext2: {
      ...pick('runtimeHomeHash', 'sharedPythonReady', 'sharedPipReady', 'pipCacheExists'),
      ...pick('markerLangfuse', 'timeoutMs'),
      ...withDefaults(BACKOFF_DEFAULTS),
    },
    ext3: event.attr === 'fail' ? withDefaults(FAILURE_DEFAULTS) : '',
    ext4: withDefaults(SOURCE_DEFAULTS),
  }
}

const BACKOFF_DEFAULTS = {
  attempt: 0,
  priorFailures: 0,
  backoffMs: 0,
  backoffWaitedMs: 0,
  backoffRemainingMs: 0,
  nextBackoffMs: 0,
}

const FAILURE_DEFAULTS = {
  errorCode: '',
  errorName: '',
  errorMessage: '',
  causeCode: '',
  causeSignal: '',
  killedByTimeout: false,
  exitCode: '',
  stdoutTail: '',
  stderrTail: '',
}

/**
 * The empty object and list are handed out by reference, so a consumer that changed them in a
 * record would change the default for later records.
 */
const SOURCE_DEFAULTS = {
  sourceKind: '',
  wheelhouseAvailable: false,
  indexUrlIndex: -1,
  indexUrlFallbackUsed: false,
  indexUrlCandidates: 0,
  triedAllSources: false,
  sourceDurationMs: 0,
  networkSymptoms: {},
  sourceFailures: [],
}

/** One line of JSON for the local log; never throws. */
export function serializeError(error: unknown): string {
  const { name, code, cause } = fieldsOf(error)
  // Kept apart from the details because it must still be writable when they are not.
  const head = {
    name: name || 'Error',
    code: code || DEFAULT_ERROR_CODE,
    message: errorMessage(error),
  }
  // Follows the cause one level down and leaves out its stack; a cause of the cause is not
  // written.
  const whole = {
    ...head,
    ...presentFields(error, ['syscall', 'path', 'dest', 'detail', 'stack']),
    cause: cause && presentFields(cause, ['name', 'code', 'message', 'syscall', 'path', 'dest']),
  }
  try {
    // JSON has no bigint and `stringify` would throw on one, so `5n` is written as the text `5`.
    return JSON.stringify(whole, (_key, value) => (typeof value === 'bigint' ? `${value}` : value))
  } catch (failure) {
    // Reached when a detail cannot be written, for example one that refers to itself. The line
    // then has the head and the reason for the loss.
    return JSON.stringify({ ...head, serializationError: errorMessage(failure) })
  }
}

/**
 * Reads the fields by name because `message` and `stack` of an Error are not enumerable and plain
 * serialization would skip them. Null turns into undefined, so JSON leaves out the key.
 */
function presentFields(error: unknown, names: string[]): Fields {
  return Object.fromEntries(names.map(name => [name, fieldsOf(error)[name] ?? undefined]))
}
