/** The index of every text that a film shows, and how its entries and the editor's selection find each other. */
import { groupBy } from './groupBy'
import {
  parseVideoContents,
  parseVideoSourceInstance,
  type VideoContentTarget,
  type VideoDomTarget,
  type VideoProject,
  type VideoScene,
  type VideoSourceInstance,
  videoSourceInstanceKey,
} from './videoEdit'

export interface VideoTextEntry extends VideoContentTarget {
  id: string
  sceneId: string
  /** A frame at which the text is visible. */
  frame: number
  instance?: VideoSourceInstance
}

const MAX_ENTRIES = 10_000

/** Limits the different texts of one object, so that it can't fill the index. */
const MAX_TEXTS_OF_ONE = 2000

/** More than MOST_NUMBERS texts that differ only in numbers, each shown for fewer frames, are a counter. */
const READABLE_FRAMES = 10
const MOST_NUMBERS = 5

/** The scan pauses after this time: long enough for several frames, short enough to notice a cancellation soon. */
const BATCH_MS = 30

const UPDATE_MS = 1000

export function parseVideoTextIndex(items: unknown, project: VideoProject): VideoTextEntry[] {
  if (!Array.isArray(items) || items.length > MAX_ENTRIES) throw invalid()
  const spans = sceneSpans(project.scenes)
  const ids = new Set<string>()
  return [...items].map(item => {
    const [content] = parseVideoContents([item])
    const { id, sceneId, frame, instance } = item
    const span = spans.get(sceneId)
    if (
      content!.kind !== 'text' ||
      !span ||
      typeof id !== 'string' ||
      !/^text-\d+$/.test(id) ||
      ids.has(id) ||
      !Number.isInteger(frame) ||
      frame < span.start ||
      frame >= span.end
    )
      throw invalid()
    ids.add(id)
    const entry = { ...content!, id, sceneId, frame }
    return instance ? { ...entry, instance: parseVideoSourceInstance(instance) } : entry
  })
}

/** The frames of each scene, by its id. The end is not included. */
export function sceneSpans(scenes: readonly Pick<VideoScene, 'id' | 'durationFrames'>[]) {
  let end = 0
  return new Map(
    scenes.map(({ id, durationFrames }) => {
      const start = end
      end += durationFrames
      return [id, { start, end }]
    }),
  )
}

const invalid = () => new Error('视频文字清单无效')

export interface VideoVisibleText extends VideoContentTarget {
  instance?: VideoSourceInstance
  /** How much of it is seen; above 0. */
  visibility: number
}

export interface VideoTextScan {
  duration: number
  cancelled(): boolean
  /** Shows a frame and returns the texts in it. */
  capture(frame: number): { sceneId: string; items: VideoVisibleText[] }
  onUpdate(update: { items: VideoTextEntry[]; complete: boolean }): void
}

interface FoundText {
  object: string
  entry: VideoTextEntry
  visibility: number
  /** In how many frames the text is visible. */
  frames: number
}

/**
 * Visits every frame, since a caption may be shown for a single one. In a hidden page, timers and animation frames
 * hardly run, so the scan continues with messages to itself.
 */
export async function scanVideoTextFrames({
  duration,
  cancelled,
  capture,
  onUpdate,
}: VideoTextScan) {
  const found = new Map<string, FoundText>()
  const textsOf = new Map<string, number>()
  const turns = createTurns()
  let batchEnd = performance.now() + BATCH_MS
  let updateAt = performance.now() + UPDATE_MS
  try {
    for (let frame = 0; frame < duration; frame++) {
      if (performance.now() >= batchEnd) {
        await turns.next()
        batchEnd = performance.now() + BATCH_MS
      }
      if (cancelled()) return
      const { sceneId, items } = capture(frame)
      for (const item of items) note(item, sceneId, frame)
      if (performance.now() >= updateAt) {
        // The editor parses each list but shows only the last one, so the earlier ones are empty.
        onUpdate({ items: [], complete: false })
        updateAt = performance.now() + UPDATE_MS
      }
    }
    const texts = withoutCounting([...found.values()])
    onUpdate({ items: texts.map(({ entry }) => entry), complete: true })
  } finally {
    turns.end()
  }

  /** Each text of an object is one entry, which stands where it is seen best. */
  function note({ visibility, ...item }: VideoVisibleText, sceneId: string, frame: number) {
    const object = `${sceneId} ${identity(item)}`
    const key = `${object} ${item.text}`
    const known = found.get(key)
    if (known) known.frames++
    if (known && known.visibility >= visibility) return
    if (!known) {
      const texts = textsOf.get(object) ?? 0
      if (found.size === MAX_ENTRIES || texts === MAX_TEXTS_OF_ONE) return
      textsOf.set(object, texts + 1)
    }
    const id = known?.entry.id ?? `text-${found.size + 1}`
    const entry = { ...item, id, sceneId, frame }
    found.set(key, { object, entry, visibility, frames: known?.frames ?? 1 })
  }
}

/** Keeps only the last number of a counter, whose numbers are shown too shortly to be read. */
function withoutCounting(found: FoundText[]): FoundText[] {
  const running = found.filter(
    ({ frames, entry }) => frames < READABLE_FRAMES && /\p{Nd}/u.test(entry.text),
  )
  const wordsOf = ({ object, entry }: FoundText) => `${object} ${entry.text.replace(/\P{L}/gu, '')}`
  const counters = [...groupBy(running, wordsOf).values()]
  const passed = counters.filter(numbers => numbers.length > MOST_NUMBERS)
  const dropped = new Set(passed.flatMap(numbers => numbers.slice(0, -1)))
  return found.filter(text => !dropped.has(text))
}

function identity({ elementId, sourceId, instance, target }: Omit<VideoVisibleText, 'visibility'>) {
  if (elementId) return `element ${elementId}`
  if (sourceId) return `source ${sourceId} ${instance ? videoSourceInstanceKey(instance) : ''}`
  return `node ${target.path.join('/')} ${target.signature}`
}

/** Returns a function that waits until the page has handled the messages that have come meanwhile. */
function createTurns() {
  const { port1, port2 } = new MessageChannel()
  let goOn: () => void
  port1.addEventListener('message', () => goOn())
  port1.start()
  return {
    next: () =>
      new Promise<void>(resolve => {
        goOn = resolve
        port2.postMessage(null)
      }),
    end: () => port1.close(),
  }
}

export interface VideoTextSelection {
  sceneId: string
  frame: number
  elementId?: string
  sourceId?: string
  instance?: VideoSourceInstance
  target: VideoDomTarget
  /** The text as it was picked, and as it stands in the draft. */
  originalText?: string
  text?: string
}

/** The entry of the selected object. The words only decide between several entries of one object. */
export function selectedVideoTextContent(
  entries: readonly VideoTextEntry[],
  selection: VideoTextSelection,
): VideoTextEntry | undefined {
  const candidates = entries.filter(entry => isSameObject(entry, selection))
  if (candidates.length < 2) return candidates[0]
  const only = (matches: (entry: VideoTextEntry) => boolean) => {
    const matching = candidates.filter(matches)
    return matching.length === 1 ? matching[0] : undefined
  }
  const texts = [selection.originalText, selection.text].filter(text => text !== undefined)
  const rules = [
    ...texts.map(text => (entry: VideoTextEntry) => entry.text === text),
    (entry: VideoTextEntry) => entry.frame === selection.frame,
    ...texts
      .filter(text => text !== '')
      .map(
        text => (entry: VideoTextEntry) =>
          entry.text.startsWith(text) || text.startsWith(entry.text),
      ),
  ]
  for (const rule of rules) {
    const entry = only(rule)
    if (entry) return entry
  }
}

function isSameObject(entry: VideoTextEntry, selection: VideoTextSelection): boolean {
  if (entry.sceneId !== selection.sceneId) return false
  if (selection.elementId) return entry.elementId === selection.elementId
  if (selection.sourceId)
    return (
      entry.sourceId === selection.sourceId &&
      instanceText(entry.instance) === instanceText(selection.instance)
    )
  return (
    !entry.elementId &&
    !entry.sourceId &&
    entry.target.signature === selection.target.signature &&
    entry.target.path.join() === selection.target.path.join()
  )
}

const instanceText = (instance: VideoSourceInstance | undefined) =>
  instance ? videoSourceInstanceKey(instance) : ''

/** The frame at which the preview has stopped. Undefined if the user has since played or moved on. */
export function confirmedVideoPauseFrame(
  message: { requestId?: unknown; frame?: unknown },
  pendingPause: string | undefined,
  pendingSeek: number | undefined,
  totalFrames: number,
): number | undefined {
  const { requestId, frame } = message
  if (pendingPause === undefined || requestId !== pendingPause || pendingSeek !== undefined) return
  if (Number.isInteger(frame) && (frame as number) >= 0 && (frame as number) < totalFrames)
    return frame as number
}
