/** What is updated online: the registry's archives, and the core's executable. */
import * as registry from '../registry'

export const CORE_ARTIFACT = 'ovcore'
export const BINARY_ARTIFACTS: readonly string[] = [CORE_ARTIFACT]

export interface Target {
  platform: string
  arch: string
}

interface BinarySpec {
  artifact: string
  kind: 'binary'
  fileName: string
}

export type ComponentSpec = registry.ResourceSpec | BinarySpec

export interface ResourceRequest {
  appName: string
  primaryArtifact: string
  binary?: true
}

/** In the order in which they are sent. */
export const RESOURCE_REQUESTS: readonly ResourceRequest[] = [
  ...registry.RESOURCE_UPDATE_REQUESTS,
  { appName: CORE_ARTIFACT, primaryArtifact: CORE_ARTIFACT, binary: true },
]

export const APP_ARTIFACTS = withCore(registry.APP_ARTIFACTS, CORE_ARTIFACT)
export const COMPONENT_ARTIFACTS = withCore(registry.COMPONENT_ARTIFACTS, CORE_ARTIFACT)
export const APP_ALLOWED_ARTIFACTS = withCore(
  registry.APP_ALLOWED_ARTIFACTS,
  new Set([CORE_ARTIFACT]),
)
export const DEFAULT_MAX_ARCHIVE_BYTES = withCore(
  registry.RESOURCE_MAX_ARCHIVE_BYTES,
  256 * 1024 * 1024,
)

/** Undefined for an artifact that the target does not have. */
export function componentSpec(artifact: string, { platform, arch }: Target) {
  const fileName = platform === 'win32' ? `${CORE_ARTIFACT}.exe` : CORE_ARTIFACT
  const specs: ComponentSpec[] = [
    ...registry.createBuiltinResources(platform),
    ...registry.createRuntimeResources(platform, arch),
    { artifact: CORE_ARTIFACT, kind: 'binary', fileName },
  ]
  return specs.find(spec => spec.artifact === artifact)
}

/** A map, because its keys are looked up with what the update service sends. */
function withCore<Value>(
  table: Readonly<Record<string, Value>>,
  core: Value,
): ReadonlyMap<unknown, Value> {
  return new Map(Object.entries({ ...table, [CORE_ARTIFACT]: core }))
}
