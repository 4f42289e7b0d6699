/**
 * Asks the user whether the preview may read a document's folder. The folder always comes from the document's own
 * path, never from the page, and nothing on disk is looked at before the user has agreed.
 */
import path from 'node:path'
import type { BrowserWindow, Dialog, MessageBoxOptions } from 'electron'
import { extensionsWhere } from '../../documents/formats'
import { publicErrorCode } from '../../lib/coded-error'
import { foreignFiles } from '../../lib/foreign-files'
import { failure, INVALID_ARGUMENT } from '../app-commands'
import { CANCELLED } from './file-commands'
import { isFilesystemRoot } from './granted-path'

const DIRECTORY_AUTH_OFFICE_EXTENSIONS = [
  ...extensionsWhere(({ secrets }) => !secrets),
  '.workbench', // the entry of a video project
]
/** The agent's own folders, which look like absolute paths but don't lie on this computer. */
const VIRTUAL_PATH = /^\/(workspace|agents|attachments)(\/|$)/
const ALLOW_BUTTON = 1

export function canRequestLocalPreviewDirectoryAccess(
  localPath: unknown,
  input: { requestDirectoryAccess?: unknown },
): boolean {
  if (input.requestDirectoryAccess !== true || !isAbsolutePath(localPath)) return false
  const extension = path.extname(localPath).toLowerCase()
  return !VIRTUAL_PATH.test(localPath) && DIRECTORY_AUTH_OFFICE_EXTENSIONS.includes(extension)
}

/** Every other reason stays in the main process: a page must not learn which files exist. */
export function localPreviewOpenFailure(error: unknown) {
  const code = publicErrorCode(error, '')
  return failure(code === 'FORBIDDEN' || code === 'NOT_READY' ? code : 'LOCAL_FILE_UNAVAILABLE')
}

interface PreviewDirectoryRequest {
  window: BrowserWindow
  localPath: unknown
  /** The percent-decoded form of the path, for when nothing has the literal name. */
  fallbackPath?: unknown
}

/** Returns the folder's real path. Recording the grant is the caller's task. */
export async function authorizeLocalPreviewDirectory(
  dialog: Pick<Dialog, 'showMessageBox'>,
  { window, localPath, fallbackPath }: PreviewDirectoryRequest,
) {
  const candidates = candidatesOf(localPath, fallbackPath)
  if (!candidates) return INVALID_ARGUMENT
  if (candidates.some(file => isFilesystemRoot(path.dirname(file)))) {
    return failure('DIRECTORY_ROOT_NOT_ALLOWED')
  }
  try {
    const { response } = await dialog.showMessageBox(window, consentQuestion(candidates))
    if (response !== ALLOW_BUTTON) return CANCELLED
  } catch {
    return failure('DIRECTORY_AUTH_PROMPT_FAILED')
  }

  const [literal, decoded] = candidates
  const file = decoded && (await isMissing(literal)) ? decoded : literal
  try {
    const folder = await realFolderOf(file)
    if (!folder) return failure('DIRECTORY_DOES_NOT_CONTAIN_FILE')
    return { succ: true as const, path: folder, ...(decoded && { localPath: file }) }
  } catch {
    return failure('DIRECTORY_UNAVAILABLE')
  }
}

type Candidates = [literal: string] | [literal: string, decoded: string]

function candidatesOf(localPath: unknown, fallbackPath: unknown): Candidates | undefined {
  if (!isAbsolutePath(localPath)) return
  if (fallbackPath === undefined) return [path.resolve(localPath)]
  if (!isAbsolutePath(fallbackPath) || fallbackPath === localPath) return
  try {
    if (decodeURIComponent(localPath) !== fallbackPath) return
  } catch {
    return // a percent sign that begins no escape
  }
  return [path.resolve(localPath), path.resolve(fallbackPath)]
}

function consentQuestion(candidates: Candidates): MessageBoxOptions {
  const [literal, decoded] = candidates
  const need = decoded
    ? `需要检查以下候选文件并访问实际文件所在文件夹：\n${literal}\n${decoded}`
    : `需要访问其所在文件夹：\n${path.dirname(literal)}`
  return {
    type: 'question',
    title: '本地文件访问授权',
    message: '允许欧沃Desk访问此文件？',
    detail: `为预览和编辑“${path.basename(literal)}”，${need}`,
    buttons: ['取消', '允许访问'],
    cancelId: 0,
    defaultId: ALLOW_BUTTON,
    noLink: true,
  }
}

/** A name that exists in any form, also as a link to nowhere, is not missing. */
export function isMissing(file: string): Promise<boolean> {
  return foreignFiles.lstat(file).then(
    () => false,
    error => ['ENOENT', 'ENOTDIR'].includes(publicErrorCode(error, '')),
  )
}

/** Undefined when links lead the file out of its folder, or the folder to a root. */
async function realFolderOf(file: string): Promise<string | undefined> {
  const { realpath, stat } = foreignFiles
  const [folder, target] = await Promise.all([realpath(path.dirname(file)), realpath(file)])
  const [folderStats, targetStats] = await Promise.all([stat(folder), stat(target)])
  if (isFilesystemRoot(folder) || !folderStats.isDirectory() || !targetStats.isFile()) return
  const relative = path.relative(folder, target)
  const isInside = relative && !path.isAbsolute(relative) && relative.split(path.sep)[0] !== '..'
  return isInside ? folder : undefined
}

function isAbsolutePath(value: unknown): value is string {
  return typeof value === 'string' && path.isAbsolute(value)
}
