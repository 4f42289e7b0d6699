/** Pictures that show what a note is about: taken from the host, kept for the cards of the list, never sent. */
import { createLimitedQueue } from '../../../lib/limited-queue'
import { PICTURES_KEY } from '../../shared/storedPictures'
import type { VideoDesign } from '../../shared/videoEdit'
import { toDesign } from './local-edit-commands'
import { isLocalTask } from './local-edits'
import { readAnnotationPoint } from './region'
import type { Session } from './session'
import {
  annotationTasks,
  isNoteOpen,
  type VideoAnnotationPoint,
  type VideoAnnotationPreview,
  type VideoTask,
  type WorkspaceState,
} from './state'
import { taskNumbers } from './task-numbers'

const IMAGE_VERSION = 1
const IMAGE_BUDGET = 3_500_000
const LONGEST_TEXT = 4_000_000
const LONGEST_IMAGE = 2_700_000
const MOST_ENTRIES = 50
const MOST_CACHED = 16
const AT_ONCE = 2
const HIGHEST_NUMBER = 100_000
const PNG = /^data:image\/png;base64,[a-z0-9+/]*={0,2}$/i
const NO_PICTURE = '画面预览暂不可用'

type Previews = Record<string, VideoAnnotationPreview>

export type Evidence = ReturnType<typeof createEvidence>

export function createEvidence(session: Session) {
  const { sessionId, requests } = session
  const key = `${PICTURES_KEY}${sessionId}`
  const images = new Map<string, Promise<string>>()
  const captures = createLimitedQueue(AT_ONCE)
  session.set({ previews: readPreviews(localStorage.getItem(key)) })

  /** Captures run one after the other. One that is no longer due when its turn comes is left out. */
  const dueImageOf = (revision: string, frame: number, isDue: () => boolean) =>
    captures.run(() => (isDue() ? imageOf(revision, frame) : undefined))

  function imageOf(revision: string, frame: number): Promise<string> {
    const designs: VideoDesign[] = session.now.queue
      .filter(isLocalTask)
      .filter(task => task.revision === revision)
      .filter(({ localEdit: { start, end } }) => start <= frame && frame < end)
      .map(task => toDesign(task))
    const name = [revision, frame, JSON.stringify(designs)].join(':')
    const known = images.get(name)
    if (known) return known
    const image = requests!
      .thumbnail({
        sessionId,
        revision,
        frame,
        purpose: 'annotation',
        ...(designs.length && { designs }),
      })
      .then(answer => answer.image)
    images.set(name, image)
    if (images.size > MOST_CACHED) images.delete(images.keys().next().value!)
    image.catch(() => images.delete(name)) // the next use asks again
    return image
  }

  /** One after the other: many notes would otherwise open as many captures at once. */
  async function restoreImages(isDue: () => boolean) {
    const { queue, state, previews } = session.now
    const revision = state!.revision
    const numbers = taskNumbers(queue, previews)
    for (const task of annotationTasks(queue)) {
      const known = previews[task.draftId]
      const isRight = known?.image && known.revision === revision && known.frame === task.frame
      if (task.revision !== revision || isRight) continue
      try {
        const image = await dueImageOf(revision, task.frame, isDue)
        if (!image || !isDue()) return
        setPreview(task.draftId, {
          revision,
          frame: task.frame,
          point: known?.point ?? centreOf(task),
          number: known?.number ?? numbers.get(task.draftId),
          image,
          imageVersion: IMAGE_VERSION,
        })
      } catch {
        if (!isDue()) return // the note stays without a picture
      }
    }
  }

  const setPreview = (draftId: string, preview: VideoAnnotationPreview) =>
    session.set({ previews: { ...session.now.previews, [draftId]: preview } })

  function store() {
    try {
      const text = storedText(session.now)
      if (text) localStorage.setItem(key, text)
      else localStorage.removeItem(key)
    } catch {
      // The pictures are made again; the notes themselves are in the list.
    }
  }

  return {
    remember(draftId: string, point: VideoAnnotationPoint, number: number) {
      const { state, frame, capture } = session.now
      if (!state) return
      const { revision } = state
      const isCaptured = capture?.revision === revision && capture.frame === frame
      const image = isCaptured ? capture.image : undefined
      const picture = image && { image, imageVersion: IMAGE_VERSION }
      setPreview(draftId, { revision, frame, point, number, ...picture })
    },

    watchEvidence() {
      session.effect(
        now => [isNoteOpen(now), now.state?.revision, now.frame, localEditsKey(now.queue)],
        () => {
          const { state, frame } = session.now
          if (!state || !isNoteOpen(session.now)) return
          const { revision } = state
          let isDue = true
          const take = (result: { image?: string; error?: string }) =>
            isDue && session.set({ capture: { revision, frame, ...result } })
          take({})
          dueImageOf(revision, frame, () => isDue).then(
            image => take({ image }),
            () => take({ error: NO_PICTURE }),
          )
          return () => {
            isDue = false
          }
        },
      )
      session.effect(
        ({ queue, state }) => [queue, state?.revision],
        () => {
          if (!session.now.state) return
          let isDue = true
          restoreImages(() => isDue && session.isOpen())
          return () => {
            isDue = false
          }
        },
      )
      // Not with every change in the list, since the pictures are large.
      session.effect(({ previews, queue }) => [previews, draftIdsOf(queue)], store)
      session.effect(
        () => [],
        () => {
          // Another view of this project may have stored notes that this one doesn't know, or overwritten its notes.
          const take = (event: StorageEvent) => {
            if (event.key !== key) return
            const { previews } = session.now
            const stored = readPreviews(event.newValue)
            // Only new notes are taken: two views with different pictures would otherwise answer each other for ever.
            if (Object.keys(stored).some(draftId => !(draftId in previews)))
              session.set({ previews: { ...stored, ...previews } })
          }
          addEventListener('storage', take)
          return () => removeEventListener('storage', take)
        },
      )
    },
  }
}

const localEditsKey = (queue: VideoTask[]) =>
  JSON.stringify(
    queue.filter(isLocalTask).map(({ draftId, localEdit }) => [draftId, localEdit.patch]),
  )

const draftIdsOf = (queue: VideoTask[]) => queue.map(({ draftId }) => draftId).join()

function centreOf({ region }: VideoTask): VideoAnnotationPoint {
  if (!region) return { x: 0.5, y: 0.5 }
  return { x: region.x + region.width / 2, y: region.y + region.height / 2 }
}

/** Pictures within the budget; what doesn't fit, or would not be read again, is stored without its picture. */
export function storedText({ previews, queue }: Pick<WorkspaceState, 'previews' | 'queue'>) {
  const queued = new Set(queue.map(({ draftId }) => draftId))
  let left = IMAGE_BUDGET
  const entries = Object.entries(previews)
    .filter(([draftId]) => queued.has(draftId))
    .map(([draftId, { image, ...rest }]) => {
      const isKept = image && image.length <= Math.min(left, LONGEST_IMAGE)
      if (!isKept) return [draftId, rest]
      left -= image.length
      return [draftId, { ...rest, image }]
    })
  return entries.length ? JSON.stringify(Object.fromEntries(entries)) : undefined
}

export function readPreviews(text: string | null): Previews {
  if (!text || text.length > LONGEST_TEXT) return {}
  try {
    const value: unknown = JSON.parse(text)
    if (typeof value !== 'object' || value === null || Array.isArray(value)) return {}
    return Object.fromEntries(
      Object.entries(value)
        .slice(0, MOST_ENTRIES)
        .flatMap(([draftId, entry]) => {
          const preview = readPreview(entry)
          return preview ? [[draftId, preview]] : []
        }),
    )
  } catch {
    return {}
  }
}

function readPreview(value: unknown): VideoAnnotationPreview | undefined {
  const { revision, frame, image, imageVersion, number, point } = (value ?? {}) as Record<
    string,
    unknown
  >
  const place = readAnnotationPoint(point)
  const isPicture = typeof image === 'string' && image.length <= LONGEST_IMAGE && PNG.test(image)
  if (typeof revision !== 'string' || !isWhole(frame, 0, Number.MAX_SAFE_INTEGER) || !place) return
  if (image !== undefined && !isPicture) return
  if (number !== undefined && !isWhole(number, 1, HIGHEST_NUMBER)) return
  return {
    revision,
    frame: frame as number,
    point: place,
    ...(number !== undefined && { number: number as number }),
    ...(isPicture && imageVersion === IMAGE_VERSION && { image, imageVersion: IMAGE_VERSION }),
  }
}

const isWhole = (value: unknown, least: number, most: number) =>
  Number.isInteger(value) && Number(value) >= least && Number(value) <= most
