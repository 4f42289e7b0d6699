/** The driver's SDK, an outside library that lies beside the driver. Nothing of it is loaded before the first lease. */
import { createRequire } from 'node:module'
import path from 'node:path'
import { APPLICATION_ID, readPackageData } from '../../foundation/application'
import { validateComputerUseArtifact } from './artifact'
import type { McpLaunchConfig } from './mcp-connection'

export interface DriverConnectionInfo {
  pid: number
  mcp: McpLaunchConfig
  /** Names this start of the driver. */
  generation: unknown
  socketPath?: string
}

export interface DriverHost {
  start(): Promise<DriverConnectionInfo>
  connection(): DriverConnectionInfo | undefined
  stop(): Promise<void>
  waitForExit(generation: unknown): Promise<unknown>
  /** Frees the SDK's native object. */
  release?(): void
}

export interface MacPermissionStatus {
  accessibility: boolean
  screenRecording: boolean
}

export interface SdkEntries {
  index: {
    permissionStatus(): MacPermissionStatus | Promise<MacPermissionStatus>
    /** Asks the system for whichever of the two is missing. */
    requestPermissions(): unknown
  }
  embedded: {
    PermissionMode: { standard: unknown }
    createHost(options: object): DriverHost
  }
}

/** The SDK finds its native library beside its own files, so it lies outside the application's archive. */
export function loadComputerUseSdk<Entry extends keyof SdkEntries>(
  driverPath: string,
  entry: Entry,
): SdkEntries[Entry] {
  return createRequire(driverPath)(`./sdk/${entry}.cjs`)
}

export function createNativeHost(driverPath: string, socketPath: string | undefined): DriverHost {
  const target = `${process.platform}-${process.arch}`
  validateComputerUseArtifact(
    path.dirname(driverPath),
    target,
    String(readPackageData().computerUseDriverVersion),
    { verifyHash: false },
  )
  const { createHost, PermissionMode } = loadComputerUseSdk(driverPath, 'embedded')
  return createHost({
    binaryPath: driverPath,
    hostBundleId: APPLICATION_ID,
    ...(socketPath && { socketPath }),
    permissionMode: PermissionMode.standard,
    approveCapabilityManifest: false,
    approveRunPolicy: false,
    bypassApprovals: false,
    inheritStderr: true,
    startupTimeoutMs: 20_000,
    shutdownTimeoutMs: 5000,
    environment: [{ name: 'DESKTOP_DRIVER_TELEMETRY', value: 'false' }],
  })
}
