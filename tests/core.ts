/** The sample core for a test's installation. Without it the client finds none, and starts none. */
import path from 'node:path'
import { type Behaviour, readBehaviour, setBehaviour } from '../sandbox/core/behaviour.ts'
import { installSampleCore } from '../sandbox/core/install.ts'
import { startService, stopService } from '../sandbox/core/service.ts'
import { placeDeployedRuntimes } from '../sandbox/runtimes/deployed.ts'
import type { Workspace } from './client.ts'

const HEALTH_LIMIT_MS = 10_000

/** Call it before the client starts. A child core ends with its client; a service needs `stopService`. */
export function withSampleCore(workspace: Workspace, behaviour: Behaviour = {}) {
  const { installation, home, platform, ports, stateFolder } = workspace
  const resources = installation?.resources ?? path.join(home, 'resources')
  workspace.env.DEVSHELL_RESOURCES = resources
  setBehaviour(stateFolder, behaviour)
  if (platform === 'win32') placeDeployedRuntimes(stateFolder) // Windows starts no core without them

  return {
    resources,
    executable: installSampleCore(resources, { platform }),
    behaviour: () => readBehaviour(stateFolder),
    behave: (next: Behaviour) => setBehaviour(stateFolder, next),
    stopService: () => void stopService(stateFolder),
    startService: () => void startService(stateFolder, ports.core, { HOME: home }),

    /** What the core on the port reports about itself, or undefined if none answers. */
    async health(): Promise<{ pid: number; runMode: string; version: string } | undefined> {
      const answer = fetch(`http://127.0.0.1:${ports.core}/desktop/health`, {
        signal: AbortSignal.timeout(HEALTH_LIMIT_MS),
      })
      return answer.then(response => response.json() as never).catch(() => undefined)
    },
  }
}
