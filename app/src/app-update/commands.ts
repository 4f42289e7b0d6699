/** The commands with which pages read the update status, check for updates of any kind, and install one. They never reject. */
import { type AppCommands, failure } from '../bridge/app-commands'
import { publicErrorCode } from '../lib/coded-error'
import { hasFailed, type ResourceUpdateResult } from '../runtimes/updates/update-result'
import type { AppUpdateCoordinator } from './coordinator/coordinator'

/**
 * A component in another state is not listed as an update.
 */
const COMPONENT_UPDATES = ['downloaded', 'pending']
/**
 * The states "none" and "download-failed" are missing here, so such a check lists no update for
 * the client, though it may list errors.
 */
const APP_UPDATES = ['available', 'downloading', 'ready']

interface UpdateApi {
  /**
   * A function, called anew by each command, so the commands can be built before the coordinator
   * exists.
   */
  coordinator: () => Pick<
    AppUpdateCoordinator,
    'checkForUpdates' | 'getStatus' | 'installAppUpdateNow'
  >
  checkResourceUpdates: () => Promise<ResourceUpdateResult[]>
}

type Findings = { updates: object[]; errors: object[] }

export function appUpdateCommands(updateApi: UpdateApi): AppCommands {
  const { coordinator } = updateApi
  return {
    GetAppUpdateStatus: () => ({ succ: true, ...coordinator().getStatus() }),

    // Both checks run side by side, and each has its own catch, so one that breaks down leaves the
    // findings of the other intact. Hence `succ` is true even when both fail, and a page has to
    // look at `errors`. Components come before the client in both lists.
    async CheckUpdates() {
      const findings = await Promise.all([
        checkComponents(updateApi).catch(wholeCheckFailed('component', 'RESOURCE_UPDATE_FAILED')),
        checkApp(updateApi).catch(wholeCheckFailed('app', 'APP_UPDATE_CHECK_FAILED')),
      ])
      const updates = findings.flatMap(found => found.updates)
      return { succ: true, updates, errors: findings.flatMap(found => found.errors) }
    },

    // Having nothing to install is no failure: the answer is then `succ: true` with the state
    // "none".
    async InstallAppUpdateNow() {
      try {
        return { succ: true, ...(await coordinator().installAppUpdateNow()) }
      } catch (error) {
        return failure(publicErrorCode(error, 'APP_UPDATE_INSTALL_FAILED'))
      }
    },
  }
}

async function checkComponents({ checkResourceUpdates }: UpdateApi): Promise<Findings> {
  const { updates, errors }: Findings = { updates: [], errors: [] }
  // The two tests are independent of each other. A component that is up to date and has not failed
  // shows up in neither list.
  for (const result of await checkResourceUpdates()) {
    const { artifact, appName, state, pending, error } = result
    const component = { kind: 'component', name: artifact || appName }
    if (COMPONENT_UPDATES.includes(state))
      updates.push({ ...component, version: pending?.version, status: state })
    if (hasFailed(result))
      errors.push({ ...component, code: publicErrorCode(error, 'RESOURCE_UPDATE_FAILED') })
  }
  return { updates, errors }
}

/**
 * The manual mode matters beyond this answer: it makes the coordinator remember its pick, which a
 * later `InstallAppUpdateNow` then installs.
 */
async function checkApp({ coordinator }: UpdateApi): Promise<Findings> {
  const summary = await coordinator().checkForUpdates({ mode: 'manual' })
  const { appName, packageType, version, state: status } = summary
  const update = { kind: 'app', appName, packageType, version, status }
  return {
    updates: APP_UPDATES.includes(status) ? [update] : [],
    errors: summary.errors.map(error => ({ kind: 'app', ...error })),
  }
}

/**
 * Builds the catch handler for a check that failed as a whole. Its entry names only the kind,
 * since no single component or package can be blamed.
 */
function wholeCheckFailed(kind: string, fallback: string) {
  return (error: unknown): Findings => ({
    updates: [],
    errors: [{ kind, code: publicErrorCode(error, fallback) }],
  })
}
