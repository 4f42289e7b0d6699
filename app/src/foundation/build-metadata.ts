/**
 * What the build wrote into the package data. It decides whether scripts may be replaced, before the main script is
 * loaded, so this module imports nothing that could itself be replaced.
 */

type PackagedBuildEnv = 'test' | 'prod'

interface BuildMetadata {
  readonly buildEnv: PackagedBuildEnv
  /** The build system's id in decimal digits, or '' for a build without one. */
  readonly kilnBuildId: string
}

export function resolveBuildMetadata(
  packageData: { buildEnv?: unknown; kilnBuildId?: unknown } = {},
): BuildMetadata {
  return Object.freeze({
    buildEnv: normalizePackagedBuildEnv(packageData.buildEnv),
    kilnBuildId: normalizeKilnBuildId(packageData.kilnBuildId),
  })
}

export function normalizePackagedBuildEnv(value: unknown): PackagedBuildEnv {
  return toText(value).toLowerCase() === 'test' ? 'test' : 'prod'
}

export function normalizeKilnBuildId(value: unknown): string {
  const text = toText(value)
  return /^\d+$/.test(text) ? text : ''
}

function toText(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value).trim() : ''
}
