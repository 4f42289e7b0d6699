/**
 * Grants the core one lease on the desktop at a time, and forwards its tool calls to the driver while it lasts. After a
 * normal end the driver stays for the next lease; a cancel, an expiry, a pause or any transport failure stops it at once.
 */
import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { codedError } from '../lib/coded-error'
import { type Fields, fieldsOf, isRecord, textOf } from '../lib/values'
import { type Activation, createComputerUsePreviewActivation } from './activation/activation'
import type { ActivationOptions } from './activation/context'
import { createDriverRun, type DriverRun } from './driver/driver-run'
import { type ComputerUseMcp, createComputerUseMcp } from './driver/mcp-connection'
import { createNativeHost, type DriverHost } from './driver/sdk'

const LEASE_MS = 90_000
/** It would let an agent write a file anywhere. */
const HIDDEN_ARGUMENT = 'screenshot_out_file'

/** What the live preview gets of the broker. */
export interface PreviewSources extends Pick<Activation, 'activateTarget' | 'rememberTarget'> {
  /** Another one for each start of the driver. */
  getWindowTargetPath: () => string
  getConnection: () => Promise<ComputerUseMcp>
  getLease: () => string | undefined
  isAvailable: () => boolean
}

interface BrokerOptions {
  stateDir: string
  binaryPath: string
  isPaused: () => boolean
  /** Whether somebody is signed in and can see the screen. Asked at each begin. */
  isAttended: () => Promise<boolean>
  ensurePermissions?: () => Promise<void>
  previewFactory: (sources: PreviewSources) => { start(): unknown; stop(): Promise<unknown> }
  onDiagnostic: ActivationOptions['onDiagnostic']
  hostFactory?: (driverPath: string, socketPath: string | undefined) => DriverHost
  mcpFactory?: typeof createComputerUseMcp
  leaseMs?: number
  platform?: NodeJS.Platform
}

export function createComputerUseBroker(options: BrokerOptions) {
  const {
    binaryPath,
    isPaused,
    hostFactory = createNativeHost,
    mcpFactory = createComputerUseMcp,
    leaseMs = LEASE_MS,
    platform = process.platform,
  } = options
  let paths = choosePaths()
  let driver: DriverRun | undefined
  /** Once the core knows the driver's socket, only the driver's end closes it. */
  let lease: { id: string; timer: NodeJS.Timeout; isSocketKnown?: true } | undefined
  let starting: Promise<void> | undefined
  let ending: Promise<unknown> | undefined
  let stopping: Promise<void> | undefined
  let isForwarding = false
  let isDisposed = false

  const getLease = () => lease?.id
  const isAvailable = () => !isDisposed && !isPaused() && !stopping && !!lease
  const retire = () => void invalidate().catch(() => {}) // nobody is there to hear of a failed teardown
  const removeWindowTarget = () =>
    fs.promises.rm(paths.windowTargetPath, { force: true }).catch(() => {})
  const activation = createComputerUsePreviewActivation({
    platform,
    getLease,
    isAvailable,
    getConnection: () => driver?.activation(),
    getCancellationConnection: () => driver?.cancellation(),
    getDriverPid: () => driver?.pid(),
    onCancellationFailure: retire,
    onDiagnostic: options.onDiagnostic,
  })
  const { activateTarget, rememberTarget } = activation
  const preview = options.previewFactory({
    getWindowTargetPath: () => paths.windowTargetPath,
    activateTarget,
    rememberTarget,
    getLease,
    isAvailable,
    getConnection: getObservationConnection,
  })

  return {
    invalidate,

    /** Serves one request of the core. Rejects with an error whose message is the code. */
    async dispatch(input: unknown): Promise<unknown> {
      const request = fieldsOf(input)
      const { operation } = request
      if (isDisposed) throw codedError('CUA_DESKTOP_UNAVAILABLE')
      if (operation === 'begin') return begin()
      if (!lease || request.lease !== lease.id) throw codedError('CUA_LEASE_EXPIRED')
      if (operation === 'cli') return describeCli()
      if (operation === 'renew') lease.timer.refresh()
      else if (operation === 'cancel') await invalidate()
      else if (isForwarding) throw codedError('CUA_DESKTOP_BUSY')
      else if (operation === 'end') await end()
      else return forward(request)
      return {}
    },

    async dispose() {
      isDisposed = true
      await invalidate().finally(() => starting?.catch(() => {}))
    },
  }

  async function begin() {
    let isAttended: boolean
    do {
      // The end of the last lease would otherwise take this lease's preview away.
      await ending
      isAttended = await options.isAttended()
    } while (ending)
    if (isDisposed) throw codedError('CUA_DESKTOP_UNAVAILABLE')
    if (isPaused() || !isAttended) throw codedError('CUA_USER_TAKEOVER')
    if (lease || stopping || starting) throw codedError('CUA_DESKTOP_BUSY')
    if (driver?.main()?.closed) {
      await invalidate()
      throw codedError('CUA_DRIVER_UNAVAILABLE')
    }
    const id = randomBytes(24).toString('hex')
    void activation.clear()
    lease = { id, timer: setTimeout(retire, leaseMs) }
    starting = ready(id).finally(() => {
      starting = undefined
    })
    await starting
    if (lease?.id !== id) throw codedError('CUA_CANCELLED')
    Promise.resolve(preview.start()).catch(() => {}) // the lease goes on without a preview
    return { lease: id }
  }

  async function ready(leaseId: string) {
    const checkWanted = () => {
      if (!isAvailable() || lease?.id !== leaseId) throw codedError('CUA_CANCELLED')
    }
    try {
      await removeWindowTarget()
      if (!driver) await fs.promises.access(binaryPath)
      await options.ensurePermissions?.() // the user may have taken them back since the last lease
      checkWanted()
      if (driver) return
      paths = choosePaths()
      const run = createDriverRun({
        host: hostFactory(binaryPath, paths.socketPath),
        mcpFactory,
        platform,
        checkWanted,
        onExit: () => driver === run && retire(),
      })
      driver = run
      await run.start()
    } catch (error) {
      const isHeld = lease?.id === leaseId
      await invalidate().catch(() => {}) // the start's own failure says more
      throw isHeld ? error : codedError('CUA_CANCELLED')
    }
  }

  /** Lets the core run the driver's own command line against this private driver. */
  function describeCli() {
    const socket = driver?.socketPath()
    if (!socket || !lease) throw codedError('CUA_DRIVER_UNAVAILABLE')
    lease.isSocketKnown = true
    return { binary: binaryPath, socket }
  }

  async function end() {
    if (lease?.isSocketKnown) return invalidate()
    const cleared = dropLease()
    const finished = cleared.then(async () => {
      driver?.closePreviewConnections()
      await preview.stop()
      await removeWindowTarget()
    })
    ending = Promise.allSettled([finished]).then(() => {
      ending = undefined
    })
    await finished
  }

  async function forward(request: Fields) {
    const [method, params] = toDriverRequest(request)
    const run = driver
    isForwarding = true
    try {
      const result = await run?.main()?.request(method, params)
      return method === 'tools/list' ? withoutHiddenArgument(result) : result
    } catch (error) {
      // The answer waits for the teardown, or the core's next "begin" would find the desktop busy. A teardown that
      // fails must not hide that the tool may have acted.
      if (!fieldsOf(error).rpcError)
        await (driver === run ? invalidate() : stopping)?.catch(() => {})
      throw error
    } finally {
      isForwarding = false
    }
  }

  /** Every way of stopping the driver leads through here. */
  function invalidate(): Promise<void> {
    stopping ??= tearDown().finally(async () => {
      await removeWindowTarget()
      stopping = undefined
    })
    return stopping
  }

  /** The driver ends first: until then the agent can still act, whatever else takes its time. */
  async function tearDown() {
    const run = driver
    driver = undefined
    const cleared = dropLease()
    run?.closePreviewConnections()
    run?.closeConnections()
    const stopped = run?.stop()
    await Promise.allSettled([stopped, cleared, preview.stop()])
    await stopped
  }

  /** Resolves when the lease's restore references are revoked. */
  function dropLease() {
    const cleared = activation.clear()
    clearTimeout(lease?.timer)
    lease = undefined
    return cleared
  }

  async function getObservationConnection() {
    const connection = isAvailable() && driver?.observation()
    if (!connection) throw codedError('CUA_CANCELLED')
    return connection
  }

  /** New names for each driver: whoever has learnt an earlier one's reaches nobody with them. */
  function choosePaths() {
    const identity = `orvo-cu-${randomBytes(8).toString('hex')}`
    return computerUsePaths(platform, options.stateDir, identity)
  }
}

/** The driver derives the window-target file from its socket by the same rule. */
export function computerUsePaths(
  platform: NodeJS.Platform,
  stateDir: string,
  identity: string,
  temporary = os.tmpdir(),
) {
  if (platform === 'win32')
    return {
      socketPath: `\\\\.\\pipe\\${identity}`,
      windowTargetPath: path.join(temporary, `${identity}.window-target`),
    }
  if (platform !== 'darwin')
    return { windowTargetPath: path.join(stateDir, 'runtime', 'computer-use-window-target') }
  const socketPath = path.join(temporary, `${identity}.sock`)
  return { socketPath, windowTargetPath: `${socketPath}.window-target` }
}

function toDriverRequest({ operation, cursor, name, arguments: given }: Fields): [string, object] {
  if (operation === 'list') return ['tools/list', cursor ? { cursor } : {}]
  if (operation !== 'call' || !/^[a-z][a-z\d_]*$/.test(textOf(name)))
    throw codedError('CUA_TOOL_NOT_ALLOWED')
  const { [HIDDEN_ARGUMENT]: _hidden, ...allowed } = fieldsOf(given)
  return ['tools/call', { name, arguments: !given || isRecord(given) ? allowed : given }]
}

function withoutHiddenArgument(listing: unknown) {
  const { tools } = fieldsOf(listing)
  for (const tool of Array.isArray(tools) ? tools : []) {
    const schema = fieldsOf(fieldsOf(tool).inputSchema)
    const properties = fieldsOf(schema.properties)
    if (!(HIDDEN_ARGUMENT in properties)) continue
    delete properties[HIDDEN_ARGUMENT]
    if (Array.isArray(schema.required))
      schema.required = schema.required.filter(name => name !== HIDDEN_ARGUMENT)
  }
  return listing
}
