/** Opens a file for a page. For a document outside the admitted folders it asks the user once, and opens again. */
import path from 'node:path'
import type { Dialog } from 'electron'
import { failure } from '../../bridge/app-commands'
import type { LocalFileGrantStore } from '../../bridge/files/grant-store'
import {
  authorizeLocalPreviewDirectory,
  canRequestLocalPreviewDirectoryAccess,
  isMissing,
  localPreviewOpenFailure,
} from '../../bridge/files/preview-access'
import { type AttestedOwner, isSameOwner } from '../../bridge/frame-owner'
import { VIEW_STATUS } from '../../documents/office-preview/channels'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { readFrameSnapshot, sendToFrame } from '../../lib/frames'
import type { Sender } from '../../lib/message-handlers'
import type { Unchecked } from '../../lib/messages'
import type { VideoRepairService } from '../../video-workspace/agent/repair-service'
import { isVideoEntry } from '../../video-workspace/engine/entry'
import { withProjectOf } from '../../video-workspace/video-opens'
import type { LocalPreviewService } from '../preview-service'
import { percentDecoded } from '../preview-urls'
import {
  PREVIEW_API_VERSION,
  PREVIEW_CHANGED,
  type PreviewOpenReply,
  type PreviewOpenRequest,
} from './channels'

interface PreviewOpenerOptions {
  service: Pick<LocalPreviewService, 'getOwnedEntry' | 'open' | 'release'>
  grants: Pick<LocalFileGrantStore, 'has' | 'listDirectories' | 'grantDirectory'>
  authenticate: (sender: Sender) => Promise<AttestedOwner | null>
  dialog: Pick<Dialog, 'showMessageBox'>
  bindVideoRepair: VideoRepairService['bind']
}

interface OpenRequest extends Unchecked<PreviewOpenRequest> {
  localPath: string
  /** Only for a film, whose opening can be cancelled. */
  isCurrent?: () => boolean
  /** Set once the film's file is admitted, whether it then opens or not. */
  videoRepair?: PreviewOpenReply['videoRepair']
}

type Consent = ReturnType<typeof authorizeLocalPreviewDirectory>

export function createPreviewOpener(options: PreviewOpenerOptions) {
  const { service, grants, authenticate, dialog, bindVideoRepair } = options
  /** The questions that open requests hold, answered already or not. */
  const pendingAuthorizations = new Map<string, { consent: Consent; requestCount: number }>()

  return async (input: OpenRequest, owner: AttestedOwner): Promise<PreviewOpenReply> => {
    const request = { ...input }
    const alternative = decodedAlternative(request)
    const reply = await open(request, owner, request.localPath, alternative)
    const { videoRepair } = request
    return {
      ...reply,
      ...(alternative && { directoryAccessFallbackHandled: true as const }),
      ...(videoRepair && { videoRepair }),
    }
  }

  async function open(
    request: OpenRequest,
    owner: AttestedOwner,
    target: string,
    alternative?: string,
  ): Promise<PreviewOpenReply> {
    try {
      return await openForOwner(request, owner, target)
    } catch (error) {
      const code = publicErrorCode(error, '')
      // "Not found" also stands for a refused permission or a dangling link, and those never yield to another file.
      if (alternative && code === 'LOCAL_FILE_NOT_FOUND' && (await isMissing(target)))
        return open(request, owner, alternative)
      const mayAsk =
        code === 'LOCAL_PATH_NOT_ALLOWED' && canRequestLocalPreviewDirectoryAccess(target, request)
      return mayAsk
        ? askAndOpen(request, owner, target, alternative)
        : localPreviewOpenFailure(error)
    }
  }

  async function askAndOpen(
    request: OpenRequest,
    first: AttestedOwner,
    target: string,
    alternative?: string,
  ) {
    assertCurrent(request)
    tellAuthorizing(request, first, true)
    const { consent, release } = shareQuestion(first, target, alternative)
    try {
      const answer = await consent
      assertCurrent(request)
      if (!answer.succ) return 'error' in answer ? answer : failure('DIRECTORY_AUTH_CANCELLED')
      const file = path.resolve(answer.localPath ?? target)
      const isAskedFor = [target, alternative].some(each => each && path.resolve(each) === file)
      const owner = isAskedFor && (await attestAgain(first))
      if (!owner) return failure('FORBIDDEN')
      assertCurrent(request)

      // Paths are admitted as written, so a folder that is reached through a link needs both of its names.
      for (const folder of [answer.path, path.dirname(file)]) {
        const isGranted = grants.listDirectories().includes(folder) || grants.grantDirectory(folder)
        if (!isGranted) return failure('DIRECTORY_GRANT_FAILED')
      }
      return await openForOwner(request, owner, file).catch(localPreviewOpenFailure)
    } finally {
      release()
      tellAuthorizing(request, first, false)
    }
  }

  /** What the user allowed one page under one login never goes to another. */
  async function attestAgain(first: AttestedOwner): Promise<AttestedOwner | undefined> {
    const frame = readFrameSnapshot(first.frame)
    const second = frame && (await authenticate({ ...frame, contents: first.contents }))
    if (!second || !isSameOwner(first, second)) return
    const fields = ['ownerOrigin', 'localDeviceId', 'authorizationGeneration'] as const
    return fields.every(name => first[name] === second[name]) ? second : undefined
  }

  /** The files of one folder share a question, unless a decoded path could lead to another folder. */
  function shareQuestion({ win }: AttestedOwner, localPath: string, fallbackPath?: string) {
    const folder = path.dirname(path.resolve(localPath))
    const folderKey = process.platform === 'win32' ? folder.toLowerCase() : folder
    const key = fallbackPath ? [folderKey, localPath, fallbackPath].join('\0') : folderKey
    const entry = pendingAuthorizations.get(key) ?? {
      consent: authorizeLocalPreviewDirectory(dialog, { window: win, localPath, fallbackPath }),
      requestCount: 0,
    }
    pendingAuthorizations.set(key, entry)
    entry.requestCount++
    const release = () => --entry.requestCount === 0 && pendingAuthorizations.delete(key)
    return { consent: entry.consent, release }
  }

  async function openForOwner(
    request: OpenRequest,
    owner: AttestedOwner,
    localPath: string,
  ): Promise<PreviewOpenReply> {
    assertCurrent(request)
    const preview = await service.open({
      localPath,
      allowExactGrantedPath: grants.has(localPath),
      trustedDirectoryRoots: grants.listDirectories(),
      owner,
      withFileAccess: (file, read) =>
        withProjectOf(file, async () => {
          assertCurrent(request)
          if (request.isCurrent) request.videoRepair = await bindForRepair(file, owner)
          assertCurrent(request)
          return read()
        }),
      // The service calls this only while the frame shows the document and the address that asked.
      notify(change) {
        if (!sendToFrame(owner, PREVIEW_CHANGED, change))
          throw new Error('local preview owner frame is no longer active')
      },
    })
    try {
      const isVideo = await opensVideo(request, owner, preview.resourceId)
      const video = isVideo && { nativeVideoEntry: true as const }
      return { succ: true, apiVersion: PREVIEW_API_VERSION, ...preview, ...video }
    } catch (error) {
      service.release(preview.resourceId, owner)
      throw error
    }
  }

  /** Lets the task's agent repair the film. Without a binding the film opens all the same. */
  async function bindForRepair(filePath: string, { frame, ownerOrigin }: AttestedOwner) {
    const page = URL.parse(readFrameSnapshot(frame)?.url ?? '')
    const sessionId = page?.searchParams.get('sid') ?? ''
    const project = { sessionId, filePath, origin: ownerOrigin }
    return (await bindVideoRepair(project).catch(() => null)) ?? undefined
  }

  async function opensVideo(request: OpenRequest, owner: AttestedOwner, resourceId: string) {
    assertCurrent(request)
    const filePath = service.getOwnedEntry(resourceId, owner)?.filePath
    return withProjectOf(filePath, () => {
      assertCurrent(request)
      return !!filePath && isVideoEntry(filePath)
    })
  }
}

export type PreviewOpener = ReturnType<typeof createPreviewOpener>

function assertCurrent({ isCurrent }: OpenRequest) {
  if (isCurrent?.() === false) throw codedError('OPEN_CANCELLED')
}

/** Tells the page that the user is being asked, so that it doesn't count this time as part of the opening. */
function tellAuthorizing(
  { requestId, isCurrent }: OpenRequest,
  owner: Sender,
  awaitingInput: boolean,
) {
  if (!isCurrent?.()) return
  sendToFrame(owner, VIEW_STATUS, {
    requestId: requestId as string,
    state: 'authorizing',
    awaitingInput,
  })
}

/** The page may offer a second path, but only the decoding of the first, and only where the user may be asked. */
function decodedAlternative(request: OpenRequest): string | undefined {
  const decoded = percentDecoded(request.localPath)
  if (decoded === request.localPath || decoded !== request.directoryAccessFallbackPath) return
  const mayAsk = (file: unknown) => canRequestLocalPreviewDirectoryAccess(file, request)
  return mayAsk(request.localPath) && mayAsk(decoded) ? decoded : undefined
}
