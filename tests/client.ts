/** The built client, opened on the sample workspace, with a home of its own that goes when the test ends. */
import path from 'node:path'
import { onTestFinished } from 'vitest'
import { type Client, startClient } from '../devshell/driver.ts'
import { createHome } from '../devshell/fixture.ts'
import { startSandboxService } from '../sandbox/service.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'

const APPLICATION = path.join(BUILD_FOLDER, 'index.js')

export type Workspace = Awaited<ReturnType<typeof openWorkspace>>

/** The sample service, and clients that find it; each `open` is one start of the same installation. */
export async function openWorkspace(behaviour?: Parameters<typeof startSandboxService>[0]) {
  const service = await startSandboxService(behaviour)
  onTestFinished(service.close)
  const home = createHome()
  const userData = path.join(home, 'user-data')

  return {
    ...service,
    home,
    userData,
    stateFolder: path.join(home, '.orvodesk'),

    open({ args = [], env = {} }: { args?: string[]; env?: NodeJS.ProcessEnv } = {}): Client {
      const client = startClient(APPLICATION, {
        home,
        args: [
          `--host-resolver-rules=${service.hostRules}`,
          `--ignore-certificate-errors-spki-list=${service.fingerprint}`,
          `--orvodesk-user-data-dir=${userData}`,
          ...args,
        ],
        env: { ORVODESK_CREDENTIAL_KEY: '5a'.repeat(32), ...env },
      })
      onTestFinished(client.stop)
      return client
    },
  }
}

/** From now on the client's waits of these lengths are over after a moment. */
export function hurry(client: Client, ...lengthsMs: number[]): Promise<void> {
  return client.evaluate((_shell, lengthsMs) => {
    const wait = setTimeout
    const hurried = (run: () => void, ms: number, ...values: []) =>
      wait(run, lengthsMs.includes(ms) ? 100 : ms, ...values)
    globalThis.setTimeout = hurried as typeof setTimeout
  }, lengthsMs)
}

/** As a user's quit; returns how the client ended. */
export async function quit(client: Client): Promise<number | string> {
  await client.evaluate(({ app }) => app.quit())
  return client.ended
}
