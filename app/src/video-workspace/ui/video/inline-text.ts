/** Typing into a text where it stands in the picture. The preview holds the field, the text editor holds the draft. */

import type { InlineReport, Workspace } from './session'
import { isBusy, isEditingLocked, type WorkspaceState } from './state'
import { whyNotText } from './text-controls'

const LONGEST_TEXT = 2000

const canType = (now: WorkspaceState) =>
  now.inlineText &&
  now.quickText &&
  Boolean(now.writeCapabilities?.fields.text && now.target && now.writeTarget) &&
  !isBusy(now) &&
  !now.suspended

export function createInlineText(workspace: Workspace) {
  let request: string | undefined

  return {
    forgetInlineRequest() {
      request = undefined
    },

    takeInlineMessage({ type, requestId, frame, text, history }: InlineReport) {
      const { now } = workspace
      if (request === undefined || requestId !== request || frame !== now.frame) return
      if (now.suspended || now.actionBusy || isEditingLocked(now)) return
      if (type === 'inline-text') {
        if (typeof text !== 'string' || text.length > LONGEST_TEXT) return
        const direction = history === 'undo' || history === 'redo' ? history : undefined
        if (direction) workspace.text.step(direction, false)
        else workspace.text.change('text', text, false)
      } else {
        workspace.set({ inlineText: false })
        if (type === 'inline-end') workspace.text.preview()
        else workspace.showTextSettings(true)
      }
    },

    watchInlineText() {
      workspace.effect(
        now => [canType(now), now.target, now.writeTarget, now.writeCapabilities],
        () => {
          const { target, frame, inlineText, writeCapabilities } = workspace.now
          if (inlineText && writeCapabilities && !writeCapabilities.fields.text) {
            const { fieldReasons, reason } = writeCapabilities
            workspace.set({ inlineText: false, notice: whyNotText(fieldReasons, reason) })
          }
          if (!canType(workspace.now)) return
          request = crypto.randomUUID()
          workspace.post({ type: 'inline-start', target, frame, requestId: request })
          return () => {
            request = undefined
            workspace.post({ type: 'inline-stop' })
          }
        },
      )
    },
  }
}
