/** A Windows installation with real archives, and the deployment's services on top of it. */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import { vi } from 'vitest'
import { buildZip, type ZipMember } from '../../lib/zip.fixture'
import { catalogIdentityOf } from '../archives/catalog'
import { buildCatalog, writeCatalog } from '../archives/catalog-builder'
import { readArchiveJson, runArchiveExtract } from '../archives/extractor'
import { scratchFolder } from '../archives/folder.fixture'
import { createRuntimeResources, resourceProgressRanges } from '../registry'
import { createArchiveDeployer } from './archive-deployer'
import type { PendingRecord } from './candidates'
import { createFastStartup } from './fast-startup'
import { createResourceDeployer } from './resource-deployer'
import { createRuntimeProbe } from './runtime-probe'

/**
 * The specs, the catalog, the deployer and the startup all get this one target, so the services
 * are told win32 and x64 whatever the host is.
 */
const TARGET = { platform: 'win32', arch: 'x64' }
const SPECS = createRuntimeResources(TARGET.platform, TARGET.arch)

/**
 * The assertion hides an unknown name: it gives undefined, which then fails at the first property
 * that is read from it.
 */
export const specOf = (artifact: string) => SPECS.find(spec => spec.artifact === artifact)!

export function createInstallation() {
  const scratch = scratchFolder()
  const { at } = scratch
  // Holds one record per artifact, so a second download replaces the first. discardPending really
  // deletes from it, and the next deployment sees the download gone.
  const pendings = new Map<string, PendingRecord>()
  // The same mocks go to the deployer and the startup and back to the test, so their call lists
  // mix what both services did.
  const spies = {
    log: vi.fn(),
    emitSls: vi.fn(),
    emitFallback: vi.fn(),
    emitProgress: vi.fn(),
    finalizePending: vi.fn(),
    backfillPendingIdentity: vi.fn(),
    discardPending: vi.fn(async (artifact: string) => pendings.delete(artifact)),
    readArchiveManifest: vi.fn(readArchiveJson),
    getPending: (artifact: string) => pendings.get(artifact),
  }
  const catalogIdentityFor = async (artifact: string, archivePath: string) =>
    catalogIdentityOf(artifact, archivePath, TARGET)
  const deployer = createResourceDeployer({
    catalogIdentityFor,
    ...TARGET,
    ...spies,
    archiveDeployer: createArchiveDeployer({ log: spies.log }),
    runtimeProbe: createRuntimeProbe(),
    extract: runArchiveExtract,
    progressRanges: resourceProgressRanges(SPECS),
  })
  const startup = createFastStartup({
    ...TARGET,
    ...spies,
    stateDir: at('state'),
    runtimeResources: [specOf('node'), specOf('git')],
    catalogIdentityFor,
    attachSharedRuntime: async () => 'shared',
    buildPreparedRecord: (_binaries, deployments) => deployments,
  })

  // Fills every required file except the manifest with the version string, so reading a deployed
  // node.exe tells which archive it came from. The names in `more` are taken as given, without the
  // archive root in front, which lets a test add a member outside it.
  function writeArchive(
    file: string,
    artifact: string,
    version: string,
    revision = 1,
    more: ZipMember[] = [],
  ) {
    const { archiveRoot, requiredFiles } = specOf(artifact)
    const manifest = JSON.stringify({ schemaVersion: 1, artifact, version, revision })
    const members: ZipMember[] = requiredFiles.map(name => ({
      name: `${archiveRoot}/${name}`,
      content: name === 'manifest.json' ? manifest : version,
      method: 0,
    }))
    return scratch.write(file, buildZip([...members, ...more]))
  }

  return {
    ...scratch,
    ...spies,
    ...startup,
    writeArchive,
    binaries: { corePath: at('bundle/ovcore.exe'), runtimeDir: at('managed') },
    eventsOf: (attr: string) =>
      spies.emitSls.mock.calls.flatMap(([name, fields]) => (name === attr ? [fields] : [])),

    ship: (artifact: string, version: string, revision?: number) =>
      writeArchive(`bundle/${specOf(artifact).archive}`, artifact, version, revision),

    // The archive must have been shipped before, as its real size is read here. The version is not
    // checked against the archive, so a catalog can claim 3.0.0 for a file whose manifest says
    // 1.0.0.
    catalog(version: string, name = 'node.zip') {
      const identity = { artifact: 'node', version, revision: 1 }
      const files = [{ name, size: fs.statSync(at('bundle', name)).size }]
      const entries = { node: { identity, files } }
      writeCatalog(at('bundle'), buildCatalog({ ...TARGET, generator: 'test', entries }))
    },

    download(
      artifact: string,
      version: string,
      changes?: Partial<PendingRecord>,
      more?: ZipMember[],
    ) {
      const archivePath = writeArchive(`pending/${artifact}.zip`, artifact, version, 1, more)
      const bytes = fs.readFileSync(archivePath)
      const md5 = createHash('md5').update(bytes).digest('hex')
      const identity = { artifact, version, revision: 1 }
      const record = { artifact, version, archivePath, md5, size: bytes.length, identity }
      // The changes come last and alter only the record, never the archive on disk. An explicit
      // `identity: undefined` therefore takes the computed identity away.
      pendings.set(artifact, { ...record, ...changes })
      return { forget: () => pendings.delete(artifact) }
    },

    // The last two arguments change places on the way: deployResource takes the signal before the
    // indexed record.
    deploy: (artifact = 'node', indexedRecord?: unknown, signal?: AbortSignal) =>
      deployer.deployResource(at('bundle'), at('managed'), specOf(artifact), signal, indexedRecord),
  }
}

export type Installation = ReturnType<typeof createInstallation>
