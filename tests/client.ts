/** Opens the built client on the sample workspace. Its own home and ports are removed when the test ends. */
import { afterAll, afterEach, onTestFinished } from 'vitest'
import { type Constants, locateConstants } from './harness/constants.ts'
import type { Client } from './harness/running-client.ts'
import {
  createWorkspace,
  type StartOptions,
  type Workspace,
  type WorkspaceOptions,
} from './harness/workspace.ts'

export type { Page } from './harness/pages.ts'
export { reservePort } from './harness/ports.ts'
export { until } from './harness/until.ts'
export type { Client, Workspace }

/** The sample service and one installation, for the running test. */
export async function openWorkspace(options: WorkspaceOptions): Promise<Workspace> {
  const workspace = await createWorkspace(options)
  onTestFinished(async ({ task }) => {
    if (task.result?.state === 'fail') workspace.showOutput()
    await workspace.remove()
  })
  return workspace
}

/** One running client for all tests of a file: `const { client } = await shareClient(...)` at its top. */
export async function shareClient({
  args,
  env,
  signedIn,
  hurry,
  prepare,
  ...options
}: WorkspaceOptions & StartOptions & { prepare?: (workspace: Workspace) => unknown }) {
  const workspace = await createWorkspace(options)
  try {
    await prepare?.(workspace)
    const client = await workspace.start({ args, env, signedIn, hurry })
    afterEach(({ task }) => {
      if (task.result?.state === 'fail') workspace.showOutput()
    })
    afterAll(workspace.remove)
    return { workspace, client }
  } catch (error) {
    workspace.showOutput()
    await workspace.remove()
    throw error
  }
}

/**
 * Gives exported constants of the running client these values until the test ends. It has an effect where the code reads
 * the constant when a wait begins; one that was copied at the start needs the start's own `hurry`.
 */
export async function hurry(client: Client, constants: Constants): Promise<void> {
  const swap = (changes: ReturnType<typeof locateConstants>) =>
    client.evaluate((_electron, changes) => {
      const { createRequire } = process.getBuiltinModule('node:module')
      const { resolve } = process.getBuiltinModule('node:path')
      return changes.map(({ file, name, value }) => {
        const exported = createRequire(resolve(file))(resolve(file))
        if (!(name in exported)) throw new Error(`${name} is not exported`)
        const before = { file, name, value: exported[name] }
        exported[name] = value
        return before
      })
    }, changes)
  const before = await swap(locateConstants(constants))
  onTestFinished(async () => {
    await swap(before).catch(() => {}) // the client has ended
  })
}

/** Quits as a user does, and returns how the client has ended. */
export async function quit(client: Pick<Client, 'evaluate' | 'ended'>): Promise<number | string> {
  await client.evaluate(({ app }) => app.quit())
  return client.ended
}
