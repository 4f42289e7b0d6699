/**
 * Typing into a text where it stands in the picture. The preview holds the field, the text editor holds the draft. The
 * film's own code could change the field too, so only wordings that follow from the user's input are taken.
 */

import { withTimeLimit } from '../../../lib/time-limit'
import { isSameVideoText, type VideoWriteTarget } from '../../shared/videoEdit'
import type { VideoPreviewReport } from '../../shared/videoPreviewMessages'
import type { Contents } from './contents'
import { isEmpty, localEditIdentity } from './local-edits'
import type { PictureGuard } from './picture-guard'
import type { Session } from './session'
import { isAnswerDue, mayType, whyNotText } from './state'
import type { TextFields } from './text-fields'
import type { TextHistory } from './text-history'

const LONGEST_TEXT = 2000
/** How long the user's last words in the picture may take. A film that hangs never tells them. */
const TOLD_MS = 3000

/**
 * Whether the user can have made the one text of the other by putting in some of `input` at one place, instead of what
 * stood there. Blanks and capitals don't count: a browser or a style may show others than were written.
 */
export function followsFromInput(before: string, after: string, input: string): boolean {
  const letters = (text: string) => text.replace(/\s/g, '').toUpperCase()
  const [from, to, put] = [letters(before), letters(after), letters(input)]
  let sameEnd = 0
  while (sameEnd < from.length && from.at(-1 - sameEnd) === to.at(-1 - sameEnd)) sameEnd++
  for (let start = 0; ; start++) {
    const end = to.length - Math.min(sameEnd, from.length - start, to.length - start)
    let found = start
    for (let at = 0; at < put.length && found < end; at++) if (put[at] === to[found]) found++
    if (found === end) return true
    if (start === from.length || from[start] !== to[start]) return false
  }
}

type InlineReport = VideoPreviewReport<'inline-text' | 'inline-end' | 'inline-unavailable'>
export type InlineText = ReturnType<typeof createInlineText>

export function createInlineText(
  session: Session,
  { hasActed, hasPutIn, mayBeTyping }: PictureGuard,
  { keepUndoneVersion }: TextHistory,
  fields: TextFields,
  { contentTextsTaken }: Contents,
) {
  /** The newest edit and its text. Its last words may arrive after the editor has ended it. */
  let newest: { id: string; writeTarget?: VideoWriteTarget; wordings: string[] } | undefined
  /** Who waits for the picture's last words, by request. */
  const waiting = new Map<unknown, () => void>()
  let isSuspended = false

  /** Whether there may be words that the list doesn't have yet. */
  const isUntold = () =>
    session.now.selection?.inlineText !== undefined ||
    !isEmpty(session.now.typedContents) ||
    mayBeTyping()

  /** Waits until the editor has the words that the user has typed in the picture. */
  async function pictureHasTold() {
    if (!isUntold()) return
    const requestId = crypto.randomUUID()
    const told = new Promise<void>(resolve => waiting.set(requestId, resolve))
    const isTold = () =>
      withTimeLimit(
        told.then(() => true),
        TOLD_MS,
        () => false,
      )
    const wasAnswerDue = isAnswerDue(session.now)
    session.post({ type: 'tell-typing', requestId })
    // Once the editor has allowed the typing, the words are on their way.
    if (!(await isTold()) && wasAnswerDue && !isAnswerDue(session.now)) await isTold()
    waiting.delete(requestId)
  }

  /** Set while what the user has asked for outside the picture waits for his words there. */
  let acting: Promise<void> | undefined

  /** Does what the user asks for outside the picture, after his last words there, and in the order in which he asks. */
  function afterWords(act: () => void) {
    if (!acting && !isUntold()) return act()
    acting ??= pictureHasTold().finally(() => {
      acting = undefined
    })
    acting.then(() => session.isOpen() && act())
  }

  /** Waits until everything that the user has typed is a pending change. Returns false if that takes too long. */
  async function typedTextsTaken(): Promise<boolean> {
    await pictureHasTold()
    return contentTextsTaken()
  }

  /** Whether the text says this by what the user has done in the picture since its last wording. */
  function takeWording(text: string, isHistory: boolean): boolean {
    const { wordings } = newest!
    const last = wordings.at(-1)!
    const isFormer = wordings.some(wording => isSameVideoText(wording, text))
    const isUsers = isHistory
      ? isFormer && hasActed('undo')
      : text !== last &&
        hasPutIn(
          input => isFormer || wordings.slice(-2).some(from => followsFromInput(from, text, input)),
        )
    if (isUsers) newest!.wordings = [...wordings.filter(wording => wording !== text), text]
    return isUsers
  }

  return {
    afterWords,
    pictureHasTold,
    typedTextsTaken,

    takeTypingTold: (requestId: unknown) => waiting.get(requestId)?.(),

    /** A suspended page takes no more words, so those that are on their way come first. */
    suspend(next: boolean) {
      isSuspended = next
      if (!next || !isUntold()) return session.set({ suspended: next })
      void typedTextsTaken().then(() => session.set({ suspended: isSuspended }))
    },

    takeInlineMessage({ type, requestId, frame, text, history }: InlineReport) {
      const { now } = session
      if (newest?.id !== requestId || newest?.writeTarget !== now.selection?.writeTarget) return
      const direction = history === 'undo' || history === 'redo' ? history : undefined
      if (type === 'inline-text') {
        if (typeof text !== 'string' || text.length > LONGEST_TEXT) return
        if (!takeWording(text, direction !== undefined)) return
      }
      if (frame !== now.frame || !mayType(now)) return
      if (type === 'inline-text') {
        if (direction) {
          keepUndoneVersion()
          fields.step(direction, false)
        }
        // Undo in the picture may have other steps than this list, so the list takes the words that the picture shows.
        const shown = String(fields.shown('text'))
        const isOriginal =
          direction && !fields.isChanged('text') && isSameVideoText(shown, text as string)
        if (shown !== text && !isOriginal) fields.change('text', text as string, false)
      } else {
        session.changeSelection({ inlineText: undefined })
        if (type === 'inline-end') fields.preview()
        else session.showTextSettings(true)
      }
    },

    watchInlineText() {
      session.effect(
        now => [now.selection?.inlineText, mayType(now)],
        () => {
          const { now } = session
          const { frame, selection } = now
          const { inlineText: requestId, target, writeCapabilities } = selection ?? {}
          const isAllowed = mayType(now)
          if (requestId === undefined || isAllowed === undefined) return
          if (isAllowed) return session.post({ type: 'inline-start', target, frame, requestId })
          session.changeSelection({ inlineText: undefined })
          if (writeCapabilities && !writeCapabilities.fields.text)
            session.set({ notice: whyNotText(writeCapabilities) })
        },
      )
      session.effect(
        now => [now.selection?.inlineText],
        () => {
          const { inlineText: requestId, writeTarget } = session.now.selection ?? {}
          if (requestId === undefined) return
          const isSame =
            newest?.writeTarget &&
            writeTarget &&
            localEditIdentity(newest.writeTarget) === localEditIdentity(writeTarget)
          // The list may still lack what was typed a moment ago, which the picture shows already.
          const typed = isSame ? newest!.wordings.slice(-1) : []
          const wordings = [...typed, String(fields.shown('text'))]
          newest = { id: requestId, writeTarget, wordings }
          return () => session.post({ type: 'inline-stop', requestId })
        },
      )
    },
  }
}
