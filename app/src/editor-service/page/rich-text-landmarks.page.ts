/**
 * Finds in an agent's plain text what the old one held besides words.
 *
 * A picture or note (`*`), a line break (`/`) and the end of a paragraph (`¶`) all read as a line feed, and the agent
 * writes one for each, or leaves some out. So each line feed of the new text is matched with a landmark of the old one:
 * - The signs beside it say what it can be: no paragraph begins with a comma or ends in the middle of a sentence.
 * - The word before it says which one it is. A picture that begins a paragraph goes by the word behind it.
 * - `findFeeds` makes the surest matches first, which leaves fewer landmarks and line feeds to choose from for the rest.
 * - A line feed that no landmark is left for ends a new paragraph, if it can. A picture or note without one stays beside
 *   its word. Where two readings are left, nothing is written, and the agent is told why.
 *
 *   text before                   what the agent writes       text after
 *   The rent* is due.¶Costs fell. Costs fell.¶The rent* rose. Costs fell.¶The rent* rose.
 *   Costs fell.*¶Sales rose.      Costs fell.¶Sales grew.     Costs fell.*¶Sales grew.
 *   Beta GmbH/Berlin              Beta Ltd/Bonn/Germany       Beta Ltd/Bonn¶Germany
 *   成本下降。*                   成本下降。*销售上升。       refused: the new sentence may be a new paragraph, or not
 *
 * Fields, links and source text have words of their own. They are found by these, before any line feed.
 */
import type { Node } from '@tiptap/pm/model'
import { findAll } from './text-operations.page'

/** What a rewording keeps whole. A field, a link or source text has words of its own, by which it is found. */
export interface Landmark {
  kind: 'object' | 'break' | 'end' | 'field' | 'link' | 'source'
  from: number
  text: string
  nodes: Node[]
}

/** A part of a text that isn't plain words. Without a landmark a paragraph ends there. */
export interface Place {
  from: number
  to: number
  landmark?: Landmark | undefined
}

/** What an edit covers, and what stands beside it in the same paragraphs. Offsets count from the start of `text`. */
export interface TextInContext {
  before: string
  text: string
  after: string
}

interface Word {
  from: number
  to: number
  /** In lower case. */
  text: string
  /** The word before it in its line. */
  before: Word | undefined
}

/** What stands beside a line feed. */
interface Spot {
  at: number
  word: Word | undefined
  next: Word | undefined
  /** The next word, if no line feed stands before it. */
  nextInLine: Word | undefined
  isBehindLetter: boolean
  isBehindFeed: boolean
  /** Whether the text before it, without the line feeds, ends with a letter and not with a full stop or the like. */
  endsWithLetter: boolean
  isBeforeFeed: boolean
  /** Between a full stop and a letter. */
  beginsSentence: boolean
  /** Before a letter of a script that puts blanks between its words. */
  isGlued: boolean
  /** Before a blank or a sign with which no paragraph begins, or at the end. */
  isInner: boolean
}

interface OldLandmark extends Spot {
  landmark: Landmark
  /** It has no word before it in its paragraph, so it goes by the next one. */
  isFirst: boolean
  /** The word by which it is found. */
  key: string
}

type Reading = ReturnType<typeof read>

/** Stands for a picture's paragraph that is still there. No text of a document has it. */
export const KEPT = '\uffff'

const KINDS = ['object', 'break', 'end']
const NAMED = ['field', 'link', 'source']
const SEGMENTER = new Intl.Segmenter(undefined, { granularity: 'word' })
const LETTER = /[\p{L}\p{N}]/u
const STOP = /[.!?。！？]/
/** Letters, and signs before them such as a bracket. */
const BEGINNING = /[\p{L}\p{N}\p{Ps}\p{Pi}\p{Sc}"'`]/u
const CLOSING_SIGN = /[\p{Pe}\p{Pf},.;:!?，。；：、！？]/u
/** Of scripts that put blanks between their words. */
const SPACED_LETTER =
  /[\p{L}--[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Thai}\p{sc=Laoo}\p{sc=Khmr}\p{sc=Mymr}]]/v

/** The landmarks come in the order of the old text. `lost` are those whose deletion the agent hardly means. */
export function findLandmarks(old: TextInContext, landmarks: Landmark[], text: string) {
  const isIndented =
    /^[^\S\n]/.test(old.before + old.text) ||
    landmarks.some(({ kind, from }) => kind === 'end' && /[^\S\n]/.test(old.text[from + 1] ?? ''))
  const [was, now] = [read(old, isIndented), read({ ...old, text }, isIndented)]
  const addsWords = () => [...now.words().keys()].some(word => !was.words().has(word))
  const all = withNeighbours(was, landmarks)
  const named = findNamed(was, now, all)
  const feeds = findFeeds(was, now, all, named)
  const places = [...named, ...feeds.places]
  const found = new Set(places.map(({ landmark }) => landmark))
  const lost = all.filter(one => {
    const { kind } = one.landmark
    if (found.has(one.landmark) || (kind !== 'object' && kind !== 'field')) return false
    const word = one.isFirst ? one.next : one.word
    return !word || now.words().has(word.text) || addsWords()
  })
  return {
    places: places.sort(inOrder),
    lost: lost.map(({ landmark }) => landmark),
    isUnclear: feeds.isUnclear,
    addsWords,
  }
}

/**
 * A note whose line feed was left out is put back behind its word, which is where the paragraph's end stands as well. The
 * note comes first, or it would begin the next paragraph.
 */
function inOrder(one: Place, other: Place): number {
  if (one.from !== other.from) return one.from - other.from
  const areObjects = [one, other].every(({ landmark }) => landmark?.kind === 'object')
  return areObjects ? one.landmark!.from - other.landmark!.from : one.to - other.to
}

/** Before a blank, a closing sign or another line feed, or at the end: no paragraph begins there. */
const beginsNothing = ({ isInner, isBeforeFeed }: Spot) => isInner || isBeforeFeed

const keyBeside = ({ word, next }: Pick<Spot, 'word' | 'next'>, isFirst: boolean) =>
  isFirst ? `> ${next?.text}` : `< ${word?.text}`

function findFeeds(
  was: Reading,
  now: Reading,
  landmarks: OldLandmark[],
  named: Place[],
): { places: Place[]; isUnclear: boolean } {
  const places: Place[] = []
  const isEnd = ({ landmark }: OldLandmark) => landmark.kind === 'end'
  const isObject = ({ landmark }: OldLandmark) => landmark.kind === 'object'
  // Source text that was found brings its own line feeds.
  const sources = named.filter(({ landmark }) => landmark!.kind === 'source')
  const marks = landmarks.filter(
    ({ at, landmark: { text } }) =>
      text === '\n' &&
      !was.isBesideKept(at) &&
      !sources.some(({ landmark: one }) => one!.from <= at && at < one!.from + one!.text.length),
  )
  const isHit = (at: number) => !sources.some(({ from, to }) => from <= at && at < to)
  const all = findAll(now.text, '\n', { isHit })
  if (marks.every(isEnd))
    return { places: all.map(at => ({ from: at, to: at + 1 })), isUnclear: false }

  for (const at of all.filter(now.isBesideKept)) places.push({ from: at, to: at + 1 })
  const feeds = all.filter(at => !now.isBesideKept(at)).map(now.spotAt)
  const left = new Set(marks)
  const free = new Set(feeds)
  const taken = new Map<OldLandmark, number>()
  const marksByKey = Map.groupBy(marks, ({ key }) => key)
  const feedsByKey = new Map([
    ...Map.groupBy(feeds, feed => keyBeside(feed, false)),
    ...Map.groupBy(
      feeds.filter(({ isBehindFeed }) => isBehindFeed),
      feed => keyBeside(feed, true),
    ),
  ])
  const isWhole = feeds.length === marks.length
  let isUnclear = false
  match()
  for (const { at } of free) places.push({ from: at, to: at + 1 })
  return { places, isUnclear }

  /** Each example is one that goes wrong without the lines below it: the old text, and what the agent writes. */
  function match() {
    // All landmarks beside the same word: `Rents rose*/Costs fell.` → `Rents rose.*/Costs fell.`
    for (const [key, ones] of marksByKey) {
      const spots = freeBeside(key)
      if (!spots.some(spot => isDoubtful(ones[0]!, spot, new Set(ones)))) matchInOrder(ones, spots)
    }
    // One of them: `In 2024¶Terms*¶In 2024` → `In 2024 Terms¶In 2024`, where the note stays
    for (const one of [...marks.filter(isEnd), ...marks]) matchByWord(one)

    // Pictures that begin a paragraph: `*The rent is due.` → `*Sales rose.¶Costs fell.`
    const firsts = [...left].filter(({ isFirst }) => isFirst)
    const starts = [...free].filter(feed => feed.isBehindFeed && !canBeOfKind('end', feed))
    matchInOrder(firsts, starts)

    // By the word behind a note: `营业收入*稳步增长。` → `营业收入总额*稳步增长。`
    const objects = marks.filter(isObject)
    for (const object of objects) matchByNextWord(object)
    // Behind other words: `The rent*` → `The rent now*`
    const isMoved = objects.filter(object => left.has(object))
    matchInOrder(
      isMoved,
      [...free].filter(feed => isSurelyObject(feed, isMoved.at(-1))),
    )
    // Without a line feed: `Costs fell.*¶Sales rose.` → `Costs fell.¶Sales grew.`, where the note stays
    const staying = objects.filter(object => left.has(object) && keepBesideWord(object))
    while (
      // None was added or left out: `公司*/市场。` → `增长*/市场。`
      (isWhole && matchInOrder([...left], [...free])) ||
      // `Beta GmbH/Berlin` → `Beta Ltd/Bonn/Germany`
      matchBetweenFound() ||
      // `Sales rose¶In 2024.*¶Costs fell.` → `Sales rose¶Terms.*`
      KINDS.some(matchOfKind)
    );
    const isObjectWithout = staying.length > 0 || objects.some(object => left.has(object))
    isUnclear = [...free].some(feed => {
      const canBeOther = canBeOfKind('object', feed) || canBeOfKind('break', feed)
      if (canBeOther && canBeOfKind('end', feed)) return true
      // Where no blank parts two sentences, the second may go on behind the object or begin a paragraph.
      const isBesideObject = places.some(({ from, to }) => from === feed.at && to === from)
      if (isBesideObject && !feed.isGlued) return true
      if (isObjectWithout) return beginsNothing(feed) || feed.isBehindLetter
      return feed.isInner && feed.at < now.text.length - 1
    })
  }

  function freeBeside(key: string): Spot[] {
    return feedsByKey.get(key)?.filter(feed => free.has(feed)) ?? []
  }

  function matchByWord(one: OldLandmark) {
    const feed = freeBeside(one.key).find(feed => canBe(one, feed))
    if (left.has(one) && feed && !isDoubtful(one, feed, new Set([one]))) take(one, feed)
  }

  /** New words may stand between an object and the word before it. */
  function matchByNextWord(one: OldLandmark) {
    const word = one.nextInLine
    if (!word || !left.has(one)) return
    const isBehindEdit = word.from >= was.text.length
    if (!isBehindEdit && [was, now].some(text => text.words().get(word.text)?.length !== 1)) return
    const feed = [...free].find(
      ({ nextInLine: next }) =>
        next && (isBehindEdit ? next.from >= now.text.length : next.text === word.text),
    )
    if (feed && canBe(one, feed)) take(one, feed)
  }

  /**
   * Whether this line feed can only be a picture or note that has moved. Agents like to end a text with a line feed, so the
   * last one counts only if the old text ended with one that is still missing.
   */
  function isSurelyObject(feed: Spot, last: OldLandmark | undefined): boolean {
    const isEnd = feed.at === now.text.length - 1
    if (isEnd && last?.at !== was.text.length - 1) return false
    return beginsNothing(feed) && !canBeOfKind('end', feed) && !canBeOfKind('break', feed)
  }

  /** Words like "the" prove little, and the same word may stand before several landmarks. */
  function isDoubtful(one: OldLandmark, feed: Spot, alike: Set<OldLandmark>): boolean {
    const word = (one.isFirst ? one.next : one.word)?.text ?? ''
    const isDistinct = [was, now].every(text => text.words().get(word)?.length === 1)
    for (const other of isDistinct ? marksByKey.get(one.key)! : left) {
      const isRival = left.has(other) && !alike.has(other) && canBe(other, feed)
      if (isRival && (isObject(one) || other.landmark.kind !== one.landmark.kind)) return true
    }
    return false
  }

  function matchInOrder(ones: OldLandmark[], spots: Spot[]): boolean {
    if (ones.length !== spots.length || !ones.every((one, index) => canBe(one, spots[index]!)))
      return false
    for (const [index, one] of ones.entries()) take(one, spots[index]!)
    return ones.length > 0
  }

  function canBeOfKind(kind: string, feed: Spot): boolean {
    for (const one of left) if (one.landmark.kind === kind && canBe(one, feed)) return true
    return false
  }

  /** Takes the line feeds that can be nothing else. One line break is like another. */
  function matchOfKind(kind: string): boolean {
    const spots = [...free].filter(feed =>
      KINDS.every(other => canBeOfKind(other, feed) === (other === kind)),
    )
    // Of a script without blanks also a new paragraph can begin there.
    if (kind === 'object' && !isWhole && !spots.every(beginsNothing)) return false
    const ones = [...left].filter(({ landmark }) => landmark.kind === kind)
    return matchInOrder(kind === 'break' ? ones.slice(0, spots.length) : ones, spots)
  }

  /** Line breaks and paragraph ends also go by what was found before and behind them. */
  function matchBetweenFound(): boolean {
    const fixed = marks.filter(one => taken.has(one))
    const places = fixed.map(one => taken.get(one)!)
    if (places.some((at, index) => at < places[index - 1]!)) return false
    const isBetween = (at: number, from = -1, to = Infinity) => from < at && at < to
    const found = [...fixed, undefined].map((next, index) => {
      const ones = [...left].filter(({ at }) => isBetween(at, fixed[index - 1]?.at, next?.at))
      if (!ones.length || ones.some(isObject)) return false
      const spots = [...free].filter(({ at }) => isBetween(at, places[index - 1], places[index]))
      // Lines that are added to an address leave its other line breaks alone.
      const areBreaks = ones.every(({ landmark }) => landmark.kind === 'break')
      return matchInOrder(ones, areBreaks ? spots.slice(0, ones.length) : spots)
    })
    return found.includes(true)
  }

  function take(one: OldLandmark, feed: Spot) {
    taken.set(one, feed.at)
    left.delete(one)
    free.delete(feed)
    const landmark = isEnd(one) ? undefined : one.landmark
    places.push({ from: feed.at, to: feed.at + 1, landmark })
  }

  /** For an object whose line feed was left out. Returns whether it was. */
  function keepBesideWord(one: OldLandmark): boolean {
    const at = placeBesideWord(was, now, one, isWhole)
    if (at === undefined) return false
    const feed = [...free].find(feed => feed.at === at && beginsNothing(feed))
    if (feed) {
      take(one, feed)
      return false
    }
    left.delete(one)
    places.push({ from: at, to: at, landmark: one.landmark })
    return true
  }
}

/** Whether the signs beside a line feed allow it to be this. */
function canBe(one: OldLandmark, feed: Spot): boolean {
  if (one.landmark.kind === 'end')
    return (
      !feed.isInner &&
      (!feed.isBeforeFeed || one.isBeforeFeed) &&
      (!feed.endsWithLetter || one.endsWithLetter)
    )
  if (feed.beginsSentence && !one.beginsSentence) return false
  if (one.landmark.kind === 'break') return !feed.isInner || one.isInner
  return !feed.isGlued || one.isGlued
}

/**
 * The word must stand once in both texts or, if line feeds are missing, once behind the same words. The signs between the
 * two stay between them.
 */
function placeBesideWord(
  was: Reading,
  now: Reading,
  one: OldLandmark,
  isWhole: boolean,
): number | undefined {
  const word = one.isFirst ? one.next : one.word
  if (!word) return
  const isOutside = !was.holds(word)
  const isOnce = [was, now].every(text => text.words().get(word.text)?.length === 1)
  if (isWhole && !isOutside && !isOnce) return
  const own = isOutside ? word : findWord(was, now, word)
  if (!own) return
  if (one.isFirst) {
    const end = Math.min(own.from, now.text.length)
    const signs = was.text.slice(one.at + 1, word.from).replaceAll('\n', '')
    return now.text.slice(0, end).endsWith(signs) ? end - signs.length : end
  }
  const start = Math.max(own.to, 0)
  const signs = was.text.slice(Math.max(word.to, 0), one.at).replaceAll('\n', '')
  return now.text.startsWith(signs, start) ? start + signs.length : start
}

/** The one with the most words before it that are the same, if no other one in either text has as many. */
function findWord(was: Reading, now: Reading, word: Word): Word | undefined {
  const [old, next] = [was, now].map(text => text.words().get(word.text) ?? []) as [Word[], Word[]]
  let found: Word | undefined
  let [most, mostOfOthers] = [0, 0]
  for (const one of next) {
    const count = countAlike(one, word)
    if (count > most) [found, most, mostOfOthers] = [one, count, most]
    else mostOfOthers = Math.max(mostOfOthers, count)
  }
  if (!found || mostOfOthers === most) return
  if (old.some(one => one !== word && countAlike(one, word) >= most)) return
  // Where the words have changed their order, the same words may stand before another one.
  const isInPlace = old.length !== next.length || old.indexOf(word) === next.indexOf(found)
  return isInPlace ? found : undefined
}

/** How many words are the same, from these two back to the starts of their lines. */
function countAlike(one: Word | undefined, other: Word | undefined): number {
  let count = 0
  for (; one && one.text === other?.text; count++) [one, other] = [one.before, other.before]
  return count
}

/** Finds fields and links by their own words, and where these stand more than once by the word before them. */
function findNamed(was: Reading, now: Reading, landmarks: OldLandmark[]): Place[] {
  const places: Place[] = []
  const named = landmarks.filter(({ landmark }) => NAMED.includes(landmark.kind))
  const byName = [...Map.groupBy(named, ({ landmark }) => landmark.text)]
  for (const [name, ones] of byName.toSorted(([one], [other]) => other.length - one.length)) {
    const free = now
      .find(name)
      .filter(at => places.every(({ from, to }) => at + name.length <= from || to <= at))
    const take = (index: number, landmark?: Landmark) => {
      const [from] = free.splice(index, 1)
      if (landmark) places.push({ from: from!, to: from! + name.length, landmark })
    }
    // Plain words that say the same take their places too.
    const plain = was.find(name).filter(from => ones.every(({ at }) => at !== from))
    const all = [...ones, ...plain.map(at => ({ at, landmark: undefined }))]
    const left = all
      .toSorted((one, other) => one.at - other.at)
      .filter(({ at, landmark }) => {
        const word = was.wordBefore(at)?.text
        const index = free.findIndex(place => now.wordBefore(place)?.text === word)
        if (index >= 0) take(index, landmark)
        return index < 0
      })
    if (left.length === free.length) for (const { landmark } of left) take(0, landmark)
  }
  return places
}

function withNeighbours(was: Reading, landmarks: Landmark[]): OldLandmark[] {
  let start = -Infinity
  return landmarks.map(landmark => {
    const spot = was.spotAt(landmark.from)
    const next = was.wordBehind(landmark.from + landmark.text.length)
    const isFirst =
      landmark.kind !== 'end' &&
      landmark.kind !== 'break' &&
      !(spot.word && spot.word.from >= start)
    if (landmark.kind === 'end') start = landmark.from
    return { ...spot, next, landmark, isFirst, key: keyBeside({ ...spot, next }, isFirst) }
  })
}

function read({ before, text, after }: TextInContext, isIndented: boolean) {
  const whole = before + text + after
  const start = before.length
  const charAt = (at: number) => whole[start + at] ?? ''
  let all: Word[] | undefined
  let own: Map<string, Word[]> | undefined
  const signs = new Map<number, string>()

  /** Also those outside the edit. */
  function allWords(): Word[] {
    if (all) return all
    all = []
    let before: Word | undefined
    for (const { segment, index } of SEGMENTER.segment(whole)) {
      const from = index - start
      if (LETTER.test(segment)) {
        before = { from, to: from + segment.length, text: segment.toLowerCase(), before }
        all.push(before)
      } else if (segment.includes('\n')) before = undefined
    }
    return all
  }

  /** Also one that the edit covers only in part. */
  function holds({ from, to }: Word): boolean {
    return to > 0 && from < text.length
  }

  function countBefore(at: number): number {
    const words = allWords()
    let [low, high] = [0, words.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (words[middle]!.from < at) low = middle + 1
      else high = middle
    }
    return low
  }

  /** What stands before the line feeds that end here. */
  function signBefore(at: number): string {
    const previous = charAt(at - 1)
    const sign = previous === '\n' ? (signs.get(at - 1) ?? signBefore(at - 1)) : previous
    signs.set(at, sign)
    return sign
  }

  const wordBefore = (at: number) => allWords()[countBefore(at) - 1]
  const wordBehind = (at: number) => allWords()[countBefore(at)]
  const isCut = (at: number) =>
    [SPACED_LETTER, /\d/].some(kind => kind.test(charAt(at - 1)) && kind.test(charAt(at)))

  return {
    text,
    wordBefore,
    wordBehind,
    holds,
    words() {
      own ??= Map.groupBy(allWords().filter(holds), word => word.text)
      return own
    },
    /** Where this stands, but not as a part of a longer word. */
    find: (name: string) =>
      findAll(text, name).filter(at => !isCut(at) && !isCut(at + name.length)),
    /** Where a paragraph ends for sure. */
    isBesideKept: (at: number) => charAt(at - 1) === KEPT || charAt(at + 1) === KEPT,
    spotAt(at: number): Spot {
      const [previous, following] = [charAt(at - 1), charAt(at + 1)]
      const next = wordBehind(at)
      const isInLine = next && !whole.slice(start + at + 1, start + next.from).includes('\n')
      return {
        at,
        word: wordBefore(at),
        next,
        nextInLine: isInLine ? next : undefined,
        isBehindLetter: LETTER.test(previous),
        isBehindFeed: !previous || previous === '\n',
        endsWithLetter: /[\p{L}\p{N}\p{S}%]/u.test(signBefore(at)),
        isBeforeFeed: following === '\n',
        beginsSentence: STOP.test(previous) && BEGINNING.test(following),
        isGlued: SPACED_LETTER.test(following) || /[\d([$"'`]/.test(following),
        isInner:
          !following || CLOSING_SIGN.test(following) || (!isIndented && /[^\S\n]/.test(following)),
      }
    },
  }
}
