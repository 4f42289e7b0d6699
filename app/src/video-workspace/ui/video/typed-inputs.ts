/** What the user has typed into note fields and not yet added to the list: it survives closing the page. */
import { userVisibleFailureMessage } from './failures'
import type { Session } from './session'

const MOST_CHARACTERS = 200_000
const LONGEST_KEY = 1023
const LONGEST_TEXT = 2000
/** How far beside a begun note a click still goes on with it, in parts of the picture. */
const NEAR = 0.1

export const typedInputsKey = (sessionId: string) => `video-inputs:${sessionId}`

type FrameOf = (sceneId: string, frame: number) => number

/** Names the same place in a new film. A note of the list has a name that stays. */
export function movedKey(key: string, revision: string, frameOf: FrameOf): string {
  const [at, sceneId, frame, ...place] = key.split(':')
  const isOlder = place.length > 0 && at !== revision
  return isOlder ? [revision, sceneId, frameOf(sceneId!, Number(frame)), ...place].join(':') : key
}

/**
 * Returns the name under which the note of this place is stored. The user may have begun it at another moment of the scene,
 * as nobody finds the same frame again by hand, or elsewhere on the same object.
 */
function storedKey(key: string, texts: Map<string, string>): string {
  const [, sceneId, frame, object, x, y] = key.split(':')
  if (object === undefined || texts.has(key)) return key
  const begun = [...texts.keys()]
    .map(name => name.split(':'))
    .filter(([, scene, , other]) => scene === sceneId && other === object)
  const known =
    begun.findLast(
      ([, , , , left, top]) => Math.hypot(Number(left) - Number(x), Number(top) - Number(y)) < NEAR,
    ) ?? begun.findLast(([, , at]) => at === frame)
  return known?.join(':') ?? key
}

export type TypedInputs = ReturnType<typeof createTypedInputs>

export function createTypedInputs({ sessionId, set }: Session) {
  const storageKey = typedInputsKey(sessionId)

  /** Changes what is stored now, since another view of this project stores its own notes there. */
  function update(change: (texts: Map<string, string>) => void) {
    const texts = readTypedInputs(storageKey)
    const before = JSON.stringify(Object.fromEntries(texts))
    change(texts)
    let text = JSON.stringify(Object.fromEntries(texts))
    if (text === before) return
    // The oldest entries are dropped, since a longer text would not be read again.
    while (text.length >= MOST_CHARACTERS) {
      texts.delete(texts.keys().next().value!)
      text = JSON.stringify(Object.fromEntries(texts))
    }
    localStorage.setItem(storageKey, text)
  }

  return {
    /** Returns what was typed into the field of that name. */
    typedInput(key: string): string | undefined {
      const texts = readTypedInputs(storageKey)
      return texts.get(storedKey(key, texts))
    },

    rememberTypedInput(key: string, text: string) {
      try {
        update(texts => {
          texts.delete(storedKey(key, texts))
          texts.set(key, text)
        })
      } catch (error) {
        set({
          error: userVisibleFailureMessage(error, '未提交输入无法保存，请先加入待提交列表'),
        })
      }
    },

    /** For when the text has been added to the list. */
    removeTypedInput(key: string) {
      try {
        update(texts => texts.delete(storedKey(key, texts)))
      } catch {
        // Nothing is lost: the list holds the text.
      }
    },

    /** Moves what was typed for places of an older film to the same places of the new one. */
    moveTypedInputs(revision: string, frameOf: FrameOf) {
      try {
        update(texts => {
          const moved = [...texts].map(([key, text]): [string, string] => [
            movedKey(key, revision, frameOf),
            text,
          ])
          texts.clear()
          for (const [key, text] of moved) texts.set(key, text)
        })
      } catch {
        // The texts stay stored under the older film's places.
      }
    },
  }
}

export function readTypedInputs(storageKey: string): Map<string, string> {
  try {
    const text = localStorage.getItem(storageKey) ?? ''
    const value: unknown = text.length < MOST_CHARACTERS ? JSON.parse(text) : undefined
    if (typeof value !== 'object' || value === null || Array.isArray(value)) return new Map()
    return new Map(
      Object.entries(value).filter(
        ([key, typed]) =>
          key.length <= LONGEST_KEY && typeof typed === 'string' && typed.length <= LONGEST_TEXT,
      ),
    )
  } catch {
    return new Map()
  }
}
