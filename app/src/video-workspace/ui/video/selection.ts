/** Turns what the preview reports as chosen into the page's selection, and asks the host what of it can be written. */
import { createSerialQueue } from '../../../lib/serial-queue'
import {
  parseVideoAnnotation,
  parseVideoSourceInstance,
  parseVideoTarget,
  VIDEO_MAX_FRAMES,
  type VideoElementRecord,
  type VideoWriteCapabilities,
  type VideoWriteTarget,
} from '../../shared/videoEdit'
import { parseVideoMoveBasis, parseVideoTranslation } from '../../shared/videoMoveGeometry'
import type { VideoPreviewReport } from '../../shared/videoPreviewMessages'
import { VIDEO_TYPOGRAPHY_KEYS } from '../../shared/videoTypography'
import { videoFailureMessage } from './failures'
import { isLocalTask, wordsOf } from './local-edits'
import { taskTarget } from './queue'
import { readAnnotationPoint, readBox, readRegion } from './region'
import { observedDesign, readLineHeights } from './selected-styles'
import type { Workspace } from './session'
import { NOTHING_TYPED, type Region, sceneAt } from './state'
import { whyNotText } from './text-controls'

const SOURCE_ID = /^n[a-f0-9]{24}$/
const LONGEST_FONT = 160
const OVERRIDDEN = '工程含旧设计覆盖，请先处理旧修改'

export function createSelection(workspace: Workspace) {
  const { cells, elements, sessionId, requests } = workspace
  /** Raised by every new selection, so that a late answer about an older one is dropped. */
  let capabilityRequest = 0
  /** One question at a time: selections may come faster than the host can look into the sources. */
  const questions = createSerialQueue()

  function take(message: VideoPreviewReport<'select'>) {
    const { requestId } = message
    const { state } = workspace.now
    if (!state) return
    if (cells.locateRequest && requestId !== cells.locateRequest.id) {
      cells.locateRequest = undefined
      workspace.set({ editingTask: undefined, fieldRequest: undefined })
    }
    if (elements.annotationCursor.current) elements.annotationCursor.current.hidden = true

    const region = readRegion(message.region)
    const { directDrag, locateRequest, contentSelection } = cells
    const asked = [directDrag?.requestId, locateRequest?.id, contentSelection?.id]
    if (!region || (requestId !== undefined && !asked.includes(requestId as string))) return
    const picked = readPicked(message)
    if (!picked) return
    const { element, target, context, writeTarget } = picked
    const isContentAnswer = contentSelection !== undefined && requestId === contentSelection.id
    const isText = message.contentKind === 'text'

    const { project, revision } = state
    const renderedTranslate = parseVideoTranslation(message.renderedTranslate)
    const initial = observedDesign(context.selection, element, renderedTranslate)
    const isOnlyText = message.isOnlyText === true
    const text = writeTarget && target && { writeTarget, target, region, initial, isOnlyText }
    const sought = locateRequest?.task
    const isOlder = sought && isLocalTask(sought) && sought.revision !== revision
    if (isOlder && text && !workspace.isChangeOf(sought, text)) {
      workspace.post({ type: 'clear-selection' })
      return loseTarget()
    }

    const number = ++capabilityRequest
    const moveBasis = parseVideoMoveBasis(message.moveBasis)
    const edited = requestId === undefined && isText ? changeWithoutText() : undefined
    const located = locateRequest?.edit ? locateRequest.task : edited

    workspace.set({
      error: '',
      selectionContext: context,
      writeTarget,
      writeCapabilityError: '',
      writeCapabilities:
        element && capabilitiesOfAll(revision, state.legacyTransforms ? OVERRIDDEN : undefined),
      moveBasis,
      renderedTranslate,
      ...readFonts(message),
      ...readLineHeights(message),
      target,
      region,
      wholeRegion: readBox(message.wholeRegion) ?? region,
    })
    if (directDrag && requestId === directDrag.requestId) workspace.takeDraggedSelection(element)
    workspace.post({ type: 'parameters', project })

    const editingTask =
      located?.localEdit && located.revision !== revision && text
        ? workspace.rebindLocalEdit(located, text)
        : located
    if (text && isText && !located) workspace.adoptOlderEdit(text)
    const before = editingTask?.before ?? element?.text ?? context.selection?.text ?? ''
    workspace.set({
      selected: element?.id,
      patch: element
        ? {
            text: element.text,
            x: element.x,
            y: element.y,
            fontSize: element.fontSize,
            color: element.color,
          }
        : {},
      // Words that wait for their text have it selected by themselves, which must not close a menu under the user's hand.
      selectionVersion: workspace.now.selectionVersion + (isContentAnswer ? 0 : 1),
      annotationPoint:
        readAnnotationPoint(message.point) ??
        (locateRequest && workspace.now.previews[locateRequest.task.draftId]?.point),
      includeScreenshot: false,
      hover: undefined,
      editingTask,
      before,
      quickText: isText || element !== undefined,
      isOnlyText,
      inlineText: readInlineId(message),
      typed: NOTHING_TYPED,
      designInitial: workspace.openText()?.localEdit.initial ?? initial,
      textMode: editingTask?.kind === 'replace-text',
    })
    openNote()
    workspace.set({ fieldRequest: writeTarget && locateRequest?.field })
    cells.locateRequest = undefined

    if (editingTask?.localEdit)
      workspace.set({ contentsOpen: false, textSettings: true, inlineText: undefined })
    else if (!cells.directDrag && !isContentAnswer)
      workspace.set({
        contentsOpen: false,
        textSettings: workspace.now.textSettings && (isText || element !== undefined),
      })
    if (!isContentAnswer) workspace.set({ activeContentId: undefined })
    cells.contentSelection = undefined
    workspace.set({ queueOpen: false, playing: false })

    if (writeTarget && !element) inspect(number, writeTarget, isText, requestId)
    else if (isContentAnswer && !writeTarget) refuse(number, context.sourceId)
  }

  /** The text whose change is to be located isn't found for certain. The next text that the user clicks gets the change. */
  function loseTarget() {
    cells.locateRequest = undefined
    workspace.set({
      error: '已定位原画面，但目标已变化；原要求已保留，请重新点选目标',
    })
  }

  /** The change that the user wants to edit although its text is gone. The next text that he picks gets it. */
  function changeWithoutText() {
    const { editingTask, state } = workspace.now
    return editingTask?.localEdit && editingTask.revision !== state!.revision
      ? editingTask
      : undefined
  }

  /** Returns undefined if the message names anything that doesn't exist. */
  function readPicked({ elementId, target, ...message }: VideoPreviewReport<'select'>) {
    const { frame, state } = workspace.now
    const { project, revision } = state!
    const scene = sceneAt(project, frame)!
    const element = scene.elements.find(({ id }) => id === elementId)
    if (elementId !== undefined && !element) return
    const sourceId = SOURCE_ID.test(String(message.writeSourceId))
      ? String(message.writeSourceId)
      : undefined
    try {
      const { sessionId: _, ...annotation } = parseVideoAnnotation({
        sessionId,
        revision,
        sceneId: scene.id,
        frame,
        note: 'selection',
        ...pickPresent(message, 'sourceId', 'instance', 'media', 'selection'),
      })
      const context = pickPresent(annotation, 'sourceId', 'instance', 'media', 'selection')
      const instance = message.instance ? parseVideoSourceInstance(message.instance) : undefined
      if (instance && instance.path.at(-1)!.sourceId !== sourceId) return
      return {
        element,
        target: target === undefined ? undefined : parseVideoTarget(target),
        context,
        writeTarget: createWriteTarget(scene.id, frame, element, sourceId, instance, message),
      }
    } catch {
      return
    }
  }

  /** Opens the note field with what was typed for this place before. */
  function openNote() {
    const { editingTask, state, frame, selected, target, queue } = workspace.now
    const scene = sceneAt(state!.project, frame)!
    const place = selected ?? target?.path.join('/') ?? ''
    const key = editingTask?.draftId ?? [state!.revision, scene.id, frame, place].join(':')
    const typed = workspace.openTypedInput(key)
    const { region, selectionContext } = workspace.now
    const here = taskTarget({
      sceneId: scene.id,
      frame,
      elementId: selected,
      target,
      region,
      sourceId: selectionContext.sourceId,
    })
    const replacement = queue.find(
      task =>
        task.kind === 'replace-text' &&
        task.revision === state!.revision &&
        taskTarget(task) === here,
    )?.replacement
    workspace.set({
      note: editingTask?.replacement ?? editingTask?.note ?? typed ?? replacement ?? '',
    })
  }

  async function inspect(
    number: number,
    writeTarget: VideoWriteTarget,
    isText: boolean,
    requestId: unknown,
  ) {
    const { revision } = workspace.now.state!
    const isDue = () => workspace.isOpen() && number === capabilityRequest
    try {
      const capabilities = await questions.run(
        async () => isDue() && requests!.inspect({ sessionId, revision, ...writeTarget }),
      )
      if (!capabilities || !isDue()) return
      if (workspace.now.frame !== writeTarget.frame) return workspace.clearSelection()
      if (capabilities.revision !== workspace.now.state?.revision)
        throw new Error('视频版本已变化，请重新选择')
      workspace.set({ writeCapabilities: capabilities })
      workspace.takeDragCapabilities(requestId, capabilities)
    } catch (error) {
      const isOutdated = workspace.now.inlineText !== undefined && (await hasNewVersion())
      if (!isDue()) return
      const message = videoFailureMessage(error)
      if (isOutdated) return workspace.set({ writeCapabilities: textAlone(revision, message) })
      workspace.set(isText ? { writeCapabilityError: message } : { error: message })
      workspace.dropDirectDrag(requestId)
    }
  }

  /**
   * The film has changed on the disk, but not in the picture yet. The host then knows nothing of the texts that the user
   * sees. What he types into one is kept like any change from before a new version.
   */
  async function hasNewVersion(): Promise<boolean> {
    const newest = await requests!.open({ sessionId }).catch(() => undefined)
    return newest !== undefined && newest.revision !== workspace.now.state?.revision
  }

  /** A text from the list without a write target can't be told from others. The host knows the reason. */
  async function refuse(number: number, sourceId: string | undefined) {
    const { state, frame } = workspace.now
    const { revision, project } = state!
    const target = { sceneId: sceneAt(project, frame)!.id, frame, sourceId }
    const found = sourceId
      ? await requests!.inspect({ sessionId, revision, ...target }).catch(() => undefined)
      : undefined
    if (!workspace.isOpen() || number !== capabilityRequest) return
    const refusal = whyNotText(found?.fieldReasons, found?.reason)
    workspace.set({ writeCapabilities: capabilitiesOfAll(revision, refusal) })
  }

  return {
    take,
    loseTarget,

    /** A rectangle that the user has drawn, for a note on whatever lies in it. */
    selectDrawnRegion(region: Region) {
      workspace.set({ region, wholeRegion: region, drawing: false, draftRegion: undefined })
      openNote()
    },

    forgetCapabilityRequest() {
      capabilityRequest++
    },

    /** Asks the preview once to select what is to be selected on this frame. */
    askWhenReady(frame: number) {
      const { contentSelection: content, locateRequest: locate } = cells
      if (content?.target && content.frame === frame && !content.requested) {
        content.requested = true
        const { target, id: requestId } = content
        workspace.post({ type: 'select-target', target, frame, requestId })
      }
      if (!locate || locate.task.frame !== frame || locate.requested) return
      locate.requested = true
      const { task, id: requestId } = locate
      const { target, elementId, localEdit } = task
      const writeTarget = localEdit?.writeTarget
      const texts = localEdit && wordsOf(localEdit)
      const isOnlyText = localEdit?.isOnlyText
      const place = { frame, writeTarget, texts, isOnlyText }
      if (target) workspace.post({ type: 'select-target', target, requestId, ...place })
      else if (elementId) workspace.post({ type: 'select-element', elementId, requestId })
    },

    /** Selects the same object again after a failed inspection, which asks the host anew. */
    retryCapabilities() {
      const { target, frame } = workspace.now
      if (!target) return
      const requestId = crypto.randomUUID()
      cells.contentSelection = { id: requestId }
      workspace.set({ writeCapabilityError: '' })
      workspace.post({ type: 'select-target', target, frame, requestId })
    },
  }
}

/** Only a selection by the user can begin an edit. */
function readInlineId({ inline, inlineId, requestId }: VideoPreviewReport<'select'>) {
  if (inline !== true || requestId !== undefined) return
  return typeof inlineId === 'string' ? inlineId : crypto.randomUUID()
}

function createWriteTarget(
  sceneId: string,
  frame: number,
  element: VideoElementRecord | undefined,
  sourceId: string | undefined,
  instance: VideoWriteTarget['instance'],
  { localFrame, localDurationFrames }: Record<string, unknown>,
): VideoWriteTarget | undefined {
  if (!element && !sourceId) return
  const isWhole = (value: unknown, least: number) =>
    Number.isInteger(value) && Number(value) >= least && Number(value) <= VIDEO_MAX_FRAMES
  return {
    sceneId,
    frame,
    ...(element ? { elementId: element.id } : { sourceId, ...(instance && { instance }) }),
    ...(isWhole(localFrame, -VIDEO_MAX_FRAMES) && { localFrame: localFrame as number }),
    ...(isWhole(localDurationFrames, 1) && { localDurationFrames: localDurationFrames as number }),
  }
}

/** Says that all properties can be changed, or with `refusal` why none can. */
function capabilitiesOfAll(revision: string, refusal?: string): VideoWriteCapabilities {
  const isAllowed = refusal === undefined
  return {
    revision,
    typography: Object.fromEntries(
      VIDEO_TYPOGRAPHY_KEYS.map(key => [key, isAllowed]),
    ) as VideoWriteCapabilities['typography'],
    fields: {
      text: isAllowed,
      fontSize: isAllowed,
      color: isAllowed,
      opacity: isAllowed,
      move: isAllowed,
    },
    ...(!isAllowed && { reason: refusal }),
  }
}

function textAlone(revision: string, refusal: string): VideoWriteCapabilities {
  const nothing = capabilitiesOfAll(revision, refusal)
  return { ...nothing, fields: { ...nothing.fields, text: true } }
}

function readFonts({ unavailableFont, fontAvailability }: VideoPreviewReport<'select'>) {
  const known = Object.entries(fontAvailability ?? {}).filter(
    ([family, isAvailable]) => family.length <= LONGEST_FONT && typeof isAvailable === 'boolean',
  )
  return {
    unavailableFont:
      typeof unavailableFont === 'string' ? unavailableFont.slice(0, LONGEST_FONT) : undefined,
    fontAvailability: Object.fromEntries(known) as Record<string, boolean>,
  }
}

function pickPresent<T extends object, K extends string>(value: T, ...keys: K[]) {
  const from = value as Record<string, unknown>
  const present = keys.filter(key => from[key] !== undefined)
  return Object.fromEntries(present.map(key => [key, from[key]])) as Pick<T, K & keyof T>
}
