/** One installation of the built client, with its own sample service, home and ports. */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { appDataFolder } from '../../devshell/app/app-paths.ts'
import { startClient } from '../../devshell/driver.ts'
import { removeHome } from '../../devshell/fixture.ts'
import { openMachine, type PlayedPlatform } from '../../devshell/platform/machine.ts'
import { installPackage } from '../../devshell/platform/package.ts'
import type { Windows } from '../../devshell/wine/windows.ts'
import type { Behaviour } from '../../sandbox/routes.ts'
import { signedInEnvironment } from '../../sandbox/sample-login.ts'
import { startSandboxService } from '../../sandbox/service.ts'
import { BUILD_FOLDER } from '../../scripts/build-folder.ts'
import { type Constants, locateConstants } from './constants.ts'
import { reservePort } from './ports.ts'
import { type Client, equipClient } from './running-client.ts'

const APPLICATION = path.join(BUILD_FOLDER, 'index.js')
const OUTPUT_SHOWN = 6000

export interface WorkspaceOptions extends Partial<Behaviour> {
  platform: PlayedPlatform
  /** The client runs from an installation, as users have it. */
  packaged?: boolean
  /** The Windows in which the client runs as a real Windows process. */
  windows?: Windows
}

export interface StartOptions {
  args?: string[]
  env?: NodeJS.ProcessEnv
  /** The sample user's cookies are there from the start. */
  signedIn?: boolean
  /** Constants of the client that have these values from the start. */
  hurry?: Constants
}

export type Workspace = Awaited<ReturnType<typeof createWorkspace>>

export async function createWorkspace({
  platform,
  packaged = false,
  windows,
  ...behaviour
}: WorkspaceOptions) {
  const service = await startSandboxService(behaviour)
  const home = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'orvodesk-')))
  const userData = path.join(appDataFolder(platform, home), 'Orvodesk')
  const installation = packaged
    ? installPackage(path.join(home, 'Applications'), { platform, script: APPLICATION, windows })
    : undefined
  const machine = openMachine(path.join(home, '.devshell'))
  const ports = { core: await reservePort(), editor: await reservePort(), cdp: await reservePort() }
  const clients: Client[] = []

  /** The environment of every start. A test may add to it. */
  const env: NodeJS.ProcessEnv = {
    ORVODESK_CREDENTIAL_KEY: '5a'.repeat(32),
    ORVODESK_CORE_ADDR: `127.0.0.1:${ports.core}`,
    ORVO_EDITOR_SERVICE_PORT: String(ports.editor),
    ORVO_EMBEDDED_BROWSER_CDP_PORT: String(ports.cdp),
    DEVSHELL_MACHINE: machine.folder,
    DEVSHELL_PACKAGED: installation?.executable,
  }
  const args = [
    `--host-resolver-rules=${service.hostRules}`,
    `--ignore-certificate-errors-spki-list=${service.fingerprint}`,
  ]

  /** Starts the installation, for the first time or again. */
  function open(options: StartOptions = {}): Client {
    const driven = startClient(APPLICATION, {
      home,
      platform,
      windows,
      args: [...args, ...(options.args ?? [])],
      env: {
        ...env,
        ...(options.signedIn && signedInEnvironment()),
        ...(options.hurry && {
          DEVSHELL_CONSTANTS: JSON.stringify(locateConstants(options.hurry)),
        }),
        ...options.env,
      },
    })
    clients.push(equipClient(driven, home, packaged))
    return clients.at(-1)!
  }

  return {
    ...service,
    platform,
    home,
    userData,
    stateFolder: path.join(home, '.orvodesk'),
    installation,
    machine,
    ports,
    env,
    args,
    open,

    /** As `open`, and waits for the main window. */
    async start(options?: StartOptions): Promise<Client> {
      const client = open(options)
      const late = setTimeout(client.stop, 110_000) // Vitest's time limits don't apply at the top of a file
      await client.written('stage=window-ready').finally(() => clearTimeout(late))
      return client
    },

    /** A start that is expected to end by itself, such as a command or a second launch. */
    async launch(...args: string[]) {
      const client = open({ args })
      return { code: await client.ended, output: client.output() }
    },

    showOutput() {
      for (const client of clients)
        console.log(client.output().slice(-OUTPUT_SHOWN / clients.length))
    },

    async remove() {
      await Promise.all(clients.map(client => client.stop()))
      await service.close()
      await removeHome(home)
    },
  }
}
