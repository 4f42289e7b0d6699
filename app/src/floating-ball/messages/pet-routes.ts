/** The requests of the pet and of its task cards. */

import type { TaskIdentity } from '../../desktop-pets/records'
import type { Rectangle } from '../../lib/rectangle'
import { type Fields, fieldsOf } from '../../lib/values'
import { CHANNELS } from '../channels'
import type { MessageHost, WindowCallbacks } from '../contracts'
import { OK, refusal } from '../records'
import { exactPayload, INVALID_ARGUMENT, isOneOf, present, type Route } from './route'

/**
 * Bounds both a card's index, 0 to 49, and the size of a batch, 1 to 50.
 */
const MAX_CARDS = 50
const MAX_RECTANGLES = 128
const MAX_CONTENT_HEIGHT = 5000
const IDENTITY_KEYS = ['taskId', 'turnId']
const REVISION_KEYS = ['contextEpoch', 'activityRevision']
const LAYOUT_KEYS = ['revision', 'width', 'height', 'contentHeight', 'hitRects']

/**
 * Each route names the exact keys of its payload besides the token. A wrong set of keys is
 * answered with `PERMISSION_DENIED`, before `handle` runs; a wrong value under the right keys is
 * for `handle` to refuse.
 */
export function petRoutes(host: MessageHost, callbacks: WindowCallbacks): Route[] {
  return [
    {
      channel: CHANNELS.PET_OPEN_TASK,
      surface: 'cards',
      // An index and an identity exclude each other: with `index` present, `taskId` or `turnId` is
      // a key too many.
      keys: payload => (Object.hasOwn(payload, 'index') ? ['index'] : IDENTITY_KEYS),
      handle(payload) {
        const { index } = payload
        // Index 50 is out of range and falls through to `identityOf`, which finds no ids and gives
        // `undefined`. The next line compares with `undefined` because index 0 is a valid task.
        const task = isBetween(index, 0, MAX_CARDS - 1) ? index : identityOf(payload)
        return task === undefined ? INVALID_ARGUMENT : found(callbacks.onPetOpenTask?.(task))
      },
    },
    {
      channel: CHANNELS.PET_DISMISS_TASK,
      surface: 'cards',
      keys: payload => (isBatch(payload) ? ['identities', ...REVISION_KEYS] : IDENTITY_KEYS),
      handle: payload => (isBatch(payload) ? dismissBatch(payload) : dismissOne(payload)),
    },
    {
      channel: CHANNELS.PET_CARDS_LAYOUT,
      surface: 'cards',
      // The keys must match exactly, so an optional key is expected only when the payload has it:
      // a report with `inputRects` alone must have six keys.
      keys: payload => [...LAYOUT_KEYS, ...present(payload, ['inputRects', 'transitioning'])],
      handle: takeLayout,
    },
    {
      channel: CHANNELS.PET_HOVER,
      surface: 'ball',
      keys: ['hovered'],
      handle({ hovered }) {
        if (typeof hovered !== 'boolean') return INVALID_ARGUMENT
        // Without a cards window there is nothing to tell, and the answer is still `OK`.
        host.cards?.setHovered(hovered)
        return OK
      },
    },
    {
      channel: CHANNELS.PET_ACTIVITY_MODE,
      surface: 'cards',
      keys: ['mode', ...REVISION_KEYS],
      handle({ mode, ...payload }) {
        const revision = revisionOf(payload)
        if (!revision || !isOneOf(['hidden', 'collapsed', 'expanded'], mode))
          return INVALID_ARGUMENT
        return found(callbacks.onPetActivityMode?.({ mode, ...revision }))
      },
    },
    { channel: CHANNELS.PET_IMAGE, surface: 'ball', handle: () => found(callbacks.onPetImage?.()) },
  ]

  function dismissOne(payload: Fields) {
    const identity = identityOf(payload)
    return identity ? found(callbacks.onPetDismissTask?.(identity)) : INVALID_ARGUMENT
  }

  function dismissBatch(payload: Fields) {
    const revision = revisionOf(payload)
    // Anything but an array becomes an empty list, which the lower bound of 1 then refuses.
    const list = Array.isArray(payload.identities) ? payload.identities : []
    if (!revision || !isBetween(list.length, 1, MAX_CARDS)) return INVALID_ARGUMENT
    // A malformed entry contributes nothing, and a hole in the array is skipped, so the result is
    // shorter than the list. With one bad entry among three, 2 differs from 3 and the whole batch
    // is refused.
    const identities = list.flatMap(
      entry => (exactPayload(entry, IDENTITY_KEYS) && identityOf(entry)) || [],
    )
    if (identities.length !== list.length) return INVALID_ARGUMENT
    return found(callbacks.onPetDismissTasks?.({ identities, ...revision }))
  }

  function takeLayout(report: Fields) {
    const { cards } = host
    const layout = cards?.layout()
    // The revision is compared before the rest is looked at, so an outdated report gets `STALE`
    // even if its other values are malformed.
    if (!cards || !layout || report.revision !== layout.revision) return refusal('STALE')
    const {
      width,
      height,
      contentHeight,
      hitRects,
      inputRects = hitRects,
      transitioning = false,
    } = report
    // The order matters: `width` and `height` must be proven integers before the rectangles are
    // measured against them. `hitRects` needs at least one rectangle, whereas a given `inputRects`
    // may be empty.
    const isValid =
      typeof transitioning === 'boolean' &&
      isBetween(width, 1, layout.maxWidth) &&
      isBetween(height, 1) &&
      height === layout.viewportHeight &&
      isBetween(contentHeight, 1, MAX_CONTENT_HEIGHT) &&
      areRectanglesIn(hitRects, width, height) &&
      hitRects.length > 0 &&
      areRectanglesIn(inputRects, width, height)
    if (!isValid) return INVALID_ARGUMENT
    // `inputRects` falls back to `hitRects` itself, so copying it keeps the two lists from being
    // one shared array.
    cards.acceptLayout({
      revision: layout.revision,
      width,
      height,
      contentHeight,
      hitRects,
      inputRects: structuredClone(inputRects),
      transitioning,
    })
    return OK
  }
}

const isBatch = (payload: Fields) => Object.hasOwn(payload, 'identities')

/**
 * Turns a missing callback, or one that answers null or undefined, into `NOT_FOUND`. Other answers
 * pass through unchanged.
 */
async function found(answer: unknown) {
  return (await answer) ?? refusal('NOT_FOUND')
}

function identityOf({ taskId, turnId }: Fields): TaskIdentity | undefined {
  const isId = (id: unknown): id is string => typeof id === 'string' && id.length <= 512
  return isId(taskId) && isId(turnId) ? { taskId, turnId } : undefined
}

/**
 * The lower bound of `-Infinity` lets negative numbers through; what is required is a safe integer
 * for both.
 */
function revisionOf({ contextEpoch, activityRevision }: Fields) {
  const isValid = isBetween(contextEpoch, -Infinity) && isBetween(activityRevision, -Infinity)
  return isValid ? { contextEpoch, activityRevision } : undefined
}

function areRectanglesIn(
  list: unknown,
  outerWidth: number,
  outerHeight: number,
): list is Rectangle[] {
  if (!Array.isArray(list) || list.length > MAX_RECTANGLES) return false
  // A list from a page can have holes, which `every` alone would pass over.
  return Array.from(list).every(entry => {
    // Each bound relies on the check before it: `x` must be an integer before `outerWidth - x`
    // means anything. In a layout 300 wide, a rectangle at x 10 can be at most 290 wide.
    const { x, y, width, height } = fieldsOf(entry)
    return (
      exactPayload(entry, ['x', 'y', 'width', 'height']) &&
      isBetween(x, 0) &&
      isBetween(y, 0) &&
      isBetween(width, 1, outerWidth - x) &&
      isBetween(height, 1, outerHeight - y)
    )
  })
}

/**
 * `Number.isSafeInteger` turns away strings, fractions, NaN and infinities without converting,
 * which is what makes the casts after it hold.
 */
function isBetween(value: unknown, least: number, most = Infinity): value is number {
  return Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most
}
