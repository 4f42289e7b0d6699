/** One chain's installs: starts one, asks the user, and settles at the next start how the last one went. */
import type { App, Dialog } from 'electron'
import { publicErrorCode } from '../../lib/coded-error'
import { type Fields, textOf } from '../../lib/values'
import { compareVersions } from '../../lib/versions'
import type { UpdateReports } from '../../runtimes/updates/protocol/update-reports'
import type { Chain } from '../chains'
import type { AppUpdateRemote } from '../package/offer'
import type { AppUpdateService } from '../package/service'
import { type AppUpdatePending, discardPending, getPending, restoreReady } from '../pending'
import { fieldsOfUpdate, reportStatistic } from '../statistics'
import { AppUpdateError } from '../update-error'
import { createCleanup, helperFiles } from './cleanup'
import { retireResourceUpdates } from './component-retirement'
import { HELPER_PROGRAM, handOver, resolveRunner, wasHandedOver } from './hand-over'
import { isSuccess, matchingResult } from './helper-watch'

const INSTALL = 'app_update_install'
const RETRY = 'app_update_retry'

interface ControllerOptions {
  app: Pick<App, 'getVersion'>
  chain: Chain
  dialog: Pick<Dialog, 'showMessageBox'>
  reports: UpdateReports
  service: AppUpdateService
  resourceUpdateRoot: string
  /**
   * `askFirst` lets the user save his documents, and is false when he doesn't want to quit. Once he has agreed, either
   * `request` or `withdraw` is called.
   */
  quit: {
    askFirst: () => Promise<boolean>
    withdraw: () => void
    /** The user can still cancel it, if he has typed on since he agreed. */
    request: (wishes: { onCancelled: () => void }) => void
  }
  helperSourcePath?: string
}

type Installing = { state: 'installing'; helperPid: number; pending: AppUpdatePending }
type Deferred = { state: 'deferred'; pending: AppUpdatePending }

export type Reconciliation =
  | { state: 'disabled' | 'none' }
  | { state: 'completed'; version: string }
  | { state: 'failed'; code: string; result: Fields }
  | Installing

export type AppUpdateController = ReturnType<typeof createAppUpdateController>

export function createAppUpdateController(options: ControllerOptions) {
  const { app, chain, dialog, reports, service, helperSourcePath = HELPER_PROGRAM } = options
  const { appName, packageType, enabled, productLabel, log } = chain
  const cleanup = createCleanup(chain)

  return {
    appName,
    packageType,
    reconcileStartup,
    installNow,
    getPendingUpdate,

    checkForUpdate: async () => (enabled ? service.check(app.getVersion()) : null),
    downloadUpdate: (remote: AppUpdateRemote) => service.downloadOrReuse(remote, app.getVersion()),

    getReadyUpdate(): AppUpdatePending | null {
      const pending = getPendingUpdate()
      return pending?.state === 'ready' && compareWithRunning(pending) > 0 ? pending : null
    },

    discardReadyUpdate(operationId: string) {
      const pending = getPending(chain)
      if (pending?.state === 'ready' && pending.operationId === operationId) discardPending(chain)
    },
  }

  function getPendingUpdate() {
    return enabled ? getPending(chain) : null
  }

  /** Rejects only when obsolete component updates could not be put out of the core's way. */
  async function reconcileStartup(): Promise<Reconciliation> {
    if (!enabled) return { state: 'disabled' }
    const pending = getPending(chain)
    if (!pending) cleanup.cleanupOrphanedCompletedResult(app.getVersion())
    if (!pending) return { state: 'none' }

    const order = compareWithRunning(pending)
    const result = matchingResult(chain, pending)
    // A helper that was killed after its work has left no result, but this version runs.
    const isInstalled = result ? isSuccess(result) : wasHandedOver(chain, pending)
    if (order === 0 && isInstalled) return confirmInstall(pending, result ?? {})
    if (order >= 0 && result) return settleFailure(pending, result)
    if (order > 0) return { state: 'none' }
    // The user has installed this version or a newer one by hand: a retry would put an older one over it.
    discardPending(chain)
    log(`discarded outdated install ${describeAttempt(pending)}`)
    return { state: 'none' }
  }

  async function confirmInstall(
    pending: AppUpdatePending,
    result: Fields,
  ): Promise<Reconciliation> {
    const { operationId } = pending
    const version = app.getVersion()
    try {
      if (chain.retireResourcePendingOnSuccess)
        await retireResourceUpdates(options.resourceUpdateRoot, pending, result, log)
    } catch (error) {
      const error_code = publicErrorCode(error, 'APP_UPDATE_RESOURCE_PENDING_RETIRE_FAILED')
      report(INSTALL, 'fail', pending, { current_version: version, error_code })
      throw error
    }
    cleanup.cleanupCompletedUpdate(pending)
    log(`install confirmed version=${version} operationId=${operationId}`)
    reports.slsUpdate(INSTALL, 'ok', { ext1: version, extObj: { operationId } })
    report(INSTALL, 'ok', pending, { current_version: version })
    return { state: 'completed', version }
  }

  /** The result stays, so every start offers the retry until one is made or a newer installer arrives. */
  async function settleFailure(pending: AppUpdatePending, result: Fields): Promise<Reconciliation> {
    const { operationId, targetVersion } = pending
    const restored = restoreReady(chain, operationId) ?? pending
    void cleanup.cleanupWithRetry(helperFiles(pending))
    const current = app.getVersion()
    const exitCode = typeof result.exitCode === 'number' ? result.exitCode : ''
    const code = isSuccess(result)
      ? 'APP_UPDATE_INSTALL_VERSION_MISMATCH'
      : textOf(result.code) || 'APP_UPDATE_INSTALL_FAILED'
    log(`install not confirmed ${describeAttempt(pending)} code=${code} exitCode=${exitCode}`)
    const extObj = { operationId, exitCode, current }
    reports.slsUpdate(INSTALL, 'fail', { ext1: targetVersion, ext3: code, extObj })
    report(INSTALL, 'fail', pending, { current_version: current, error_code: code })

    const detail = exitCode === '' ? code : `${code}（安装器退出码 ${exitCode}）`
    return (await showFailureAndMaybeRetry(restored, detail)) ?? { state: 'failed', code, result }
  }

  /** A retry that cannot start never stops the old version, which still runs. */
  async function showFailureAndMaybeRetry(pending: AppUpdatePending, detail: string) {
    const { response } = await dialog.showMessageBox({
      type: 'error',
      title: `${productLabel} 更新失败`,
      message: `${productLabel} 未能完成更新`,
      detail,
      buttons: ['立即重试', '稍后'],
      defaultId: 0,
      cancelId: 1,
      noLink: true,
    })
    report(RETRY, response === 0 ? 'confirm' : 'defer', pending)
    try {
      const outcome = response === 0 && (await installNow(pending))
      if (outcome && outcome.state === 'installing') return outcome
    } catch (error) {
      const code = publicErrorCode(error, 'APP_UPDATE_INSTALL_RETRY_FAILED')
      report(RETRY, 'fail', pending, { error_code: code })
      log(`install retry failed operationId=${pending.operationId} code=${code}`)
    }
  }

  /**
   * On success the client is quitting. The helper waits a minute at most for its end, so the user is asked about his
   * drafts before the helper starts. `onCancelled` is called if he then cancels the quit after all.
   */
  async function installNow(
    chosen: AppUpdatePending,
    onCancelled?: () => void,
  ): Promise<Installing | Deferred> {
    let pending = chosen
    const failed = (result: string, error: unknown) => {
      const error_code = publicErrorCode(error, 'APP_UPDATE_PENDING_INVALID')
      report(INSTALL, result, pending, { error_code })
      return error
    }
    const validate = async () => {
      try {
        await service.validatePending(pending)
        if (pending.state !== 'ready')
          throw new AppUpdateError('APP_UPDATE_PENDING_INVALID', 'app update pending is not ready')
      } catch (error) {
        throw failed('validate_fail', error)
      }
    }
    report(INSTALL, 'start', pending)
    await validate()
    const runner = resolveRunner(chain)
    if (!runner) {
      const message = 'bundled node.exe is unavailable'
      throw failed('runtime_fail', new AppUpdateError('APP_UPDATE_NODE_MISSING', message))
    }

    if (!(await options.quit.askFirst())) {
      report(INSTALL, 'defer', pending)
      return { state: 'deferred', pending }
    }
    try {
      // A newer installer may have taken its place while the user was asked.
      pending = getPending(chain) ?? chosen
      if (pending.operationId !== chosen.operationId) await validate()
      const { helperPid, undo } = await handOver({
        ...{ chain, cleanup, pending, runner, helperSourcePath },
      }).catch(error => {
        throw error instanceof AppUpdateError ? failed('helper_fail', error) : error
      })
      log(`install helper started pid=${helperPid} operationId=${pending.operationId}`)
      report(INSTALL, 'helper_started', pending)
      options.quit.request({
        async onCancelled() {
          await undo()
          report(INSTALL, 'defer', pending)
          onCancelled?.()
        },
      })
      return { state: 'installing', helperPid, pending }
    } catch (error) {
      options.quit.withdraw()
      throw error
    }
  }

  function compareWithRunning({ targetVersion }: AppUpdatePending) {
    return compareVersions(targetVersion, app.getVersion())
  }

  function describeAttempt({ operationId, targetVersion }: AppUpdatePending) {
    return `operationId=${operationId} target=${targetVersion} current=${app.getVersion()}`
  }

  function report(action: string, result: string, pending: AppUpdatePending, extra?: Fields) {
    const fields = { ...fieldsOfUpdate(pending), ...extra }
    reportStatistic(reports, chain, action, result, fields)
  }
}
