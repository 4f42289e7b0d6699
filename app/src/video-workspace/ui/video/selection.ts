/**
 * What is selected. It is made whole from what the preview reports as chosen, or from a place for a note. Of an object,
 * the host is asked what can be written.
 */
import { createSerialQueue } from '../../../lib/serial-queue'
import {
  parseVideoAnnotation,
  parseVideoSourceInstance,
  parseVideoTarget,
  VIDEO_MAX_FRAMES,
  type VideoDesignPatch,
  type VideoElementRecord,
  type VideoWriteCapabilities,
  type VideoWriteTarget,
} from '../../shared/videoEdit'
import { parseVideoMoveBasis, parseVideoTranslation } from '../../shared/videoMoveGeometry'
import type { VideoPreviewReport } from '../../shared/videoPreviewMessages'
import { VIDEO_TYPOGRAPHY_KEYS } from '../../shared/videoTypography'
import type { DirectDrags } from './direct-drag'
import { videoFailureMessage } from './failures'
import type { LocalEditCommands } from './local-edit-commands'
import { type Queue, taskTarget } from './queue'
import { readAnnotationPoint, readBox, readRegion } from './region'
import { observedDesign, readLineHeights } from './selected-styles'
import type { Session } from './session'
import { type Region, type Selection, sceneAt, whyNotText } from './state'

const SOURCE_ID = /^n[a-f0-9]{24}$/
const LONGEST_FONT = 160
const TARGET_CHANGED = '已定位原画面，但目标已变化；原要求已保留，请重新点选目标'
const SCENE_GONE = '原画面所在的场景已不在视频中；原要求已保留，可点选其他文字，或撤销此项修改'
const OVERRIDDEN = '工程含旧设计覆盖，请先处理旧修改'

/** What a note can be about. */
type Place = Pick<Selection, 'region' | 'point' | 'element' | 'target' | 'context'>

export type SelectionOperations = ReturnType<typeof createSelection>

export function createSelection(
  session: Session,
  { draftIdOf, findRecord }: Queue,
  { initialOf, letRefusedWait, openText, takeOver, takeOverWaiting }: LocalEditCommands,
  { takeDraggedSelection, takeDragCapabilities, dropDirectDrag }: DirectDrags,
) {
  const { cells, elements, sessionId, requests } = session
  /** One question at a time: selections may come faster than the host can look into the sources. */
  const questions = createSerialQueue()

  function take(message: VideoPreviewReport<'select'>) {
    const { requestId } = message
    const { state, sought, previews, selectionVersion, textSettings } = session.now
    if (!state) return
    if (elements.annotationCursor.current) elements.annotationCursor.current.hidden = true

    const region = readRegion(message.region)
    const isClick = requestId === undefined
    const found = !isClick && sought?.id === requestId ? sought : undefined
    const { directDrag } = cells
    const drag = !isClick && directDrag?.requestId === requestId ? directDrag : undefined
    if (!region || !(isClick || found || drag)) return
    const picked = readPicked(message)
    if (!picked) return
    const { element, target, context, writeTarget } = picked
    const isText = message.contentKind === 'text'

    const { project, revision } = state
    const renderedTranslate = parseVideoTranslation(message.renderedTranslate)
    const isOnlyText = message.isOnlyText === true
    const text =
      writeTarget && target
        ? {
            ...{ writeTarget, target, region, context, isOnlyText },
            initial: observedDesign(
              context.selection,
              element,
              renderedTranslate,
              message.hasOtherFill === true,
            ),
            draftId: draftIdOf(revision, writeTarget),
          }
        : undefined
    const task = found?.task
    session.set({ error: '' })
    const waiting = isClick && isText && sought?.id === undefined ? sought?.task : undefined
    if (waiting && text) takeOver(waiting, text)
    if (text && isText && !waiting) takeOverWaiting(text)
    const isEdited = found?.isEdit && task

    const isListed = found !== undefined && !task
    const point = readAnnotationPoint(message.point) ?? (task && previews[task.draftId]?.point)
    const place = { region, point, element, target, context }
    const picture = {
      ...place,
      ...openNote(place),
      wholeRegion: readBox(message.wholeRegion) ?? region,
      isText: isText || element !== undefined,
      isOnlyText,
      moveBasis: parseVideoMoveBasis(message.moveBasis),
      renderedTranslate,
      ...readFonts(message),
      ...readLineHeights(message),
      entryId: found?.entryId,
    }
    session.set({
      selection:
        text && picture.isText
          ? {
              ...picture,
              ...text,
              initial: initialOf(text),
              inlineText: isEdited ? undefined : readInlineId(message),
              fieldRequest: found?.field,
            }
          : picture,
      sought: undefined,
      hover: undefined,
      // A new number closes open menus, as they belong to the last selection. Not when the editor itself has selected a text
      // of the list, to put words there that the user typed earlier: he may be using a menu meanwhile.
      selectionVersion: selectionVersion + (isListed ? 0 : 1),
      queueOpen: false,
      playing: false,
    })
    if (drag) takeDraggedSelection(drag)
    session.post({ type: 'parameters', project })

    if (isEdited) session.set({ contentsOpen: false, textSettings: true })
    else if (!cells.directDrag && !isListed)
      session.set({
        contentsOpen: false,
        textSettings: textSettings && picture.isText,
      })

    const refusal = state.legacyTransforms ? OVERRIDDEN : undefined
    if (element)
      session.changeSelection({ writeCapabilities: capabilitiesOfAll(revision, refusal) })
    else if (writeTarget) inspect(context, writeTarget, text?.initial, isText, requestId)
    else if (isListed) refuse(context)
  }

  /** The next text that the user clicks gets the change that he wants to go on with, if that waits. */
  function loseTarget() {
    const { sought, state } = session.now
    const { task, isEdit } = sought!
    const isWaiting = isEdit && findRecord(task!.draftId)?.revision !== state!.revision
    const isSceneThere = state!.project.scenes.some(({ id }) => id === task!.sceneId)
    session.set({
      sought: isWaiting ? { ...sought!, id: undefined, question: undefined } : undefined,
      error: isSceneThere ? TARGET_CHANGED : SCENE_GONE,
    })
  }

  /** Returns undefined if the message names anything that doesn't exist. */
  function readPicked({ elementId, target, ...message }: VideoPreviewReport<'select'>) {
    const { frame, state } = session.now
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

  /** Returns a new note, with the other wording that the list has for this text. */
  function openNote({ region, element, target, context }: Place) {
    const { state, frame, queue } = session.now
    const { revision, project } = state!
    const { id: sceneId } = sceneAt(project, frame)!
    const elementId = element?.id
    const sourceId = context?.sourceId
    const here = taskTarget({ sceneId, frame, elementId, target, region, sourceId })
    const replacement = queue.find(
      task =>
        task.kind === 'replace-text' && task.revision === revision && taskTarget(task) === here,
    )?.replacement
    return { note: replacement ?? '' }
  }

  async function inspect(
    context: object,
    writeTarget: VideoWriteTarget,
    original: VideoDesignPatch | undefined,
    isText: boolean,
    requestId: unknown,
  ) {
    const { revision } = session.now.state!
    const isDue = () => isSelected(context)
    try {
      const capabilities = await questions.run(
        async () =>
          isDue() &&
          requests!.inspect({
            ...{ sessionId, revision, ...writeTarget, original },
            replaces: openText()?.localEdit.replaces,
          }),
      )
      if (!capabilities || !isDue()) return
      if (session.now.frame !== writeTarget.frame) return session.clearSelection()
      if (capabilities.revision !== session.now.state?.revision)
        throw new Error('视频版本已变化，请重新选择')
      if (letRefusedWait(capabilities)) session.set({ notice: whyNotText(capabilities) })
      session.changeSelection({ writeCapabilities: capabilities })
      takeDragCapabilities(requestId, capabilities)
    } catch (error) {
      const isOutdated = session.now.selection?.inlineText !== undefined && (await hasNewVersion())
      if (!isDue()) return
      const message = videoFailureMessage(error)
      if (isOutdated)
        return session.changeSelection({ writeCapabilities: textAlone(revision, message) })
      if (isText) session.changeSelection({ writeCapabilityError: message })
      else session.set({ error: message })
      dropDirectDrag(requestId)
    }
  }

  /** Whether this is still the selection: each has a context of its own. */
  const isSelected = (context: object) =>
    session.isOpen() && session.now.selection?.context === context

  /**
   * The film has changed on the disk, but not in the picture yet. The host then knows nothing of the texts that the user
   * sees. What he types into one is kept like any change from before a new version.
   */
  async function hasNewVersion(): Promise<boolean> {
    const newest = await requests!.open({ sessionId }).catch(() => undefined)
    return newest !== undefined && newest.revision !== session.now.state?.revision
  }

  /** A text from the list without a write target can't be told from others. The host knows the reason. */
  async function refuse(context: { sourceId?: string }) {
    const { state, frame } = session.now
    const { revision, project } = state!
    const { sourceId } = context
    const target = { sceneId: sceneAt(project, frame)!.id, frame, sourceId }
    const found = sourceId
      ? await requests!.inspect({ sessionId, revision, ...target }).catch(() => undefined)
      : undefined
    if (!isSelected(context)) return
    session.changeSelection({ writeCapabilities: capabilitiesOfAll(revision, whyNotText(found)) })
  }

  return {
    takeSelection: take,
    loseTarget,

    /** A rectangle that the user has drawn, for a note on whatever lies in it. */
    selectDrawnRegion(region: Region) {
      const includeScreenshot = session.now.selectionMode === 'screenshot'
      session.set({
        selection: { region, wholeRegion: region, includeScreenshot, ...openNote({ region }) },
        draftRegion: undefined,
      })
    },

    /** Asks the preview once to select what is to be selected on this frame. */
    askWhenReady(frame: number) {
      const { sought } = session.now
      if (!sought?.question || sought.frame !== frame) return
      const { task, question } = sought
      // Where a waiting change belongs is for the user to say.
      if (task && findRecord(task.draftId)?.revision !== session.now.state!.revision)
        return loseTarget()
      session.post(question)
      session.set({ sought: { ...sought, question: undefined } })
    },

    /** Selects the same object again after a failed inspection, which asks the host anew. */
    retryCapabilities() {
      const { selection, frame } = session.now
      if (!selection?.target) return
      const { target, entryId } = selection
      const id = crypto.randomUUID()
      session.set({ sought: { id, frame, entryId } })
      session.changeSelection({ writeCapabilityError: undefined })
      session.post({ type: 'select-target', target, frame, requestId: id })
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
