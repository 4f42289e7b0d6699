/** Typing into a text where it stands in the picture. The preview holds the field, the text editor holds the draft. */

import type { VideoWriteTarget } from '../../shared/videoEdit'
import type { InlineReport, Workspace } from './session'
import { isBusy, type WorkspaceState } from './state'
import { whyNotText } from './text-controls'

const LONGEST_TEXT = 2000

/** Undefined until the host has said what may be changed. */
function mayType(now: WorkspaceState): boolean | undefined {
  const { quickText, target, writeTarget, writeCapabilities, writeCapabilityError } = now
  const isText = quickText && target && writeTarget && !writeCapabilityError
  if (!isText || isBusy(now) || now.suspended) return false
  return writeCapabilities?.fields.text
}

/** Whether the picture has to wait until the editor allows or refuses typing. */
export const isAnswerDue = (now: WorkspaceState) =>
  now.inlineText !== undefined && mayType(now) === undefined

export function createInlineText(workspace: Workspace) {
  /** The newest edit and its text. Its last words may arrive after the editor has ended it. */
  let newest: { id: string; writeTarget?: VideoWriteTarget } | undefined

  return {
    takeInlineMessage({ type, requestId, frame, text, history }: InlineReport) {
      const { now } = workspace
      const isOpen = newest?.id === requestId && newest?.writeTarget === now.writeTarget
      if (!isOpen || frame !== now.frame || !mayType(now)) return
      if (type === 'inline-text') {
        if (typeof text !== 'string' || text.length > LONGEST_TEXT) return
        const direction = history === 'undo' || history === 'redo' ? history : undefined
        if (direction) {
          workspace.keepUndone()
          workspace.text.step(direction, false)
        }
        // Undo in the picture may have other steps than this list, so the list takes the words that the picture shows.
        if (workspace.text.shown('text') !== text) workspace.text.change('text', text, false)
      } else {
        workspace.set({ inlineText: undefined })
        if (type === 'inline-end') workspace.text.preview()
        else workspace.showTextSettings(true)
      }
    },

    watchInlineText() {
      workspace.effect(
        now => [now.inlineText, mayType(now)],
        () => {
          const { now } = workspace
          const { inlineText: requestId, target, frame, writeCapabilities } = now
          const isAllowed = mayType(now)
          if (requestId === undefined || isAllowed === undefined) return
          if (isAllowed) return workspace.post({ type: 'inline-start', target, frame, requestId })
          workspace.set({ inlineText: undefined })
          if (!writeCapabilities || writeCapabilities.fields.text) return
          const { fieldReasons, reason } = writeCapabilities
          workspace.set({ notice: whyNotText(fieldReasons, reason) })
        },
      )
      workspace.effect(
        now => [now.inlineText],
        () => {
          const { inlineText: requestId, writeTarget } = workspace.now
          if (requestId === undefined) return
          newest = { id: requestId, writeTarget }
          return () => workspace.post({ type: 'inline-stop', requestId })
        },
      )
    },
  }
}
