/**
 * Turns a path that a page names into a regular file that it may preview, or refuses it with a code. Every path is
 * tested twice: as written, before the disk is touched for it, and again with its links resolved.
 */
import type { Stats } from 'node:fs'
import path from 'node:path'
import { isFilesystemRoot } from '../../bridge/files/granted-path'
import { homeOf, resolveOrvodeskStateDir } from '../../foundation/core/core-paths'
import { foreignFiles } from '../../lib/foreign-files'
import { listArtifactRoots } from './artifact-roots'
import {
  classifyLocalPreviewPath,
  isAbsolutePathForPlatform,
  isPathInside,
  normalizeLocalPreviewPath,
  refusePath,
  type VirtualPath,
  validateSegments,
} from './path-forms'

/** Holds local paths, so it never goes to a page. */
export interface LocalPreviewPathResolution {
  kind: 'project' | 'attachment' | 'granted-file' | 'artifact'
  normalizedVirtualPath: string
  /** From the admitting root to the file, and to the project or folder that the file belongs to. */
  workspaceRelativePath: string
  policyRootRelativePath: string
  /** The real paths of those two roots. */
  workspaceRealPath: string
  policyRootRealPath: string
  /** The file before its links are resolved. */
  candidatePath: string
  realPath: string
  stat: Stats
}

type Resolving = Promise<LocalPreviewPathResolution>

export interface PathPolicyOptions {
  /** The folders that the user has granted. */
  trustedDirectoryRoots?: readonly string[]
  /** The user has granted this very file. Never set by a page. */
  allowExactAbsolutePath?: boolean
  /** Called at most once, when the written path is admitted and before the file is touched. */
  withFileAccess?: (candidatePath: string, read: () => Resolving) => Resolving
  env?: NodeJS.ProcessEnv
}

export async function resolveLocalPreviewPath(
  value: string,
  options: PathPolicyOptions = {},
): Resolving {
  const { env = process.env, trustedDirectoryRoots = [] } = options
  const admit = options.withFileAccess ?? ((_candidate, read) => read())
  const stateFolder = resolveOrvodeskStateDir({ env })
  const workspace = path.join(stateFolder, 'workspace')

  const form = classifyLocalPreviewPath(value) ?? refusePath('INVALID_LOCAL_PATH')
  if (form === 'virtual')
    return resolveVirtual(normalizeLocalPreviewPath(value) ?? refusePath('LOCAL_PATH_NOT_ALLOWED'))
  if (!isAbsolutePathForPlatform(value)) refusePath('LOCAL_PATH_PLATFORM_MISMATCH')

  const candidate = path.resolve(value)
  if (options.allowExactAbsolutePath) return admit(candidate, () => readGrantedFile(candidate))
  const mapped =
    isPathInside(workspace, candidate) &&
    normalizeLocalPreviewPath(`/workspace/${segmentsFrom(workspace, candidate).join('/')}`)
  if (mapped) return resolveVirtual(mapped)

  const places = { homeFolder: homeOf(env), stateFolder, trustedDirectoryRoots }
  const allRoots = await listArtifactRoots(candidate, places)
  const roots = allRoots.filter(root => isPathInside(root, candidate))
  // Refused untouched, so that the time of the answer tells nothing about files elsewhere.
  if (!roots.length) refusePath('LOCAL_PATH_NOT_ALLOWED')
  return admit(candidate, () => readArtifact(candidate, roots))

  async function resolveVirtual(virtual: VirtualPath): Resolving {
    const root = await foreignFiles
      .realpath(workspace)
      .catch(() => refusePath('WORKSPACE_UNAVAILABLE'))
    const file = path.join(root, virtual.workspaceRelativePath)
    if (!isPathInside(root, file)) refusePath('INVALID_LOCAL_PATH')
    return admit(file, () => readWorkspaceFile(file, root, virtual))
  }
}

async function readWorkspaceFile(
  candidatePath: string,
  workspaceRealPath: string,
  virtual: VirtualPath,
): Resolving {
  const [realPath, policyRootRealPath] = await Promise.all([
    foreignFiles.realpath(candidatePath),
    foreignFiles.realpath(path.join(workspaceRealPath, virtual.policyRootRelativePath)),
  ]).catch(notFound)
  const stat = await foreignFiles.stat(realPath).catch(notFound)
  if (!isPathInside(workspaceRealPath, realPath) || !isPathInside(policyRootRealPath, realPath))
    refusePath('LOCAL_PATH_ESCAPE')
  if (!stat.isFile()) refusePath('LOCAL_FILE_UNAVAILABLE')
  return { ...virtual, workspaceRealPath, policyRootRealPath, candidatePath, realPath, stat }
}

async function readGrantedFile(candidatePath: string): Resolving {
  const realPath = await foreignFiles.realpath(candidatePath).catch(notFound)
  const [name, folder] = [path.basename(candidatePath), path.dirname(realPath)]
  return {
    kind: 'granted-file',
    normalizedVirtualPath: `/granted-file/${name}`,
    workspaceRelativePath: name,
    policyRootRelativePath: '',
    workspaceRealPath: folder,
    policyRootRealPath: folder,
    candidatePath,
    realPath,
    stat: await statRegularFile(realPath),
  }
}

async function readArtifact(candidatePath: string, roots: string[]): Resolving {
  const { root, realRoot, realPath } = await findAdmittingRoot(candidatePath, roots)
  const stat = await statRegularFile(realPath)
  const segments = segmentsFrom(root, candidatePath)
  validateSegments(segments)
  return {
    kind: 'artifact',
    normalizedVirtualPath: `/artifact/${segments.join('/')}`,
    workspaceRelativePath: segments.join('/'),
    policyRootRelativePath: segments.slice(0, -1).join('/'),
    workspaceRealPath: realRoot,
    policyRootRealPath: path.dirname(realPath),
    candidatePath,
    realPath,
    stat,
  }
}

async function findAdmittingRoot(candidate: string, roots: string[]) {
  let realPath: string | undefined
  for (const root of roots) {
    const realRoot = await foreignFiles.realpath(root).catch(() => '') // a root need not exist
    if (!realRoot || isFilesystemRoot(realRoot)) continue
    realPath ??= await foreignFiles.realpath(candidate).catch(notFound)
    if (isPathInside(realRoot, realPath)) return { root, realRoot, realPath }
  }
  return refusePath(realPath ? 'LOCAL_PATH_ESCAPE' : 'LOCAL_PATH_NOT_ALLOWED')
}

async function statRegularFile(realPath: string): Promise<Stats> {
  const stat = await foreignFiles.stat(realPath).catch(notFound)
  return stat.isFile() ? stat : refusePath('LOCAL_FILE_UNAVAILABLE')
}

function segmentsFrom(root: string, file: string): string[] {
  return path.relative(root, file).split(path.sep)
}

/** A missing file and a refused permission look the same. */
function notFound(): never {
  return refusePath('LOCAL_FILE_NOT_FOUND')
}
