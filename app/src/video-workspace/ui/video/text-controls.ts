/** What the bar beside a text and the panel with its settings have in common. */
import type { KeyboardEvent } from 'react'
import { historyKeyOf } from '../../shared/historyKey'
import type { UiText } from '../lib/ui-text'
import { currentFontLabel } from './font-menu'
import type { DesignKey, ReadyText, WorkspaceState } from './state'
import { createTextEffects } from './text-effects'
import { createTextMeasures } from './text-measures'
import type { Workspace } from './workspace'

export type TextDraft = ReturnType<typeof createTextDraft>

/** The fields of the open text, including the controls that set several of them at once. */
export const createTextDraft = (workspace: Workspace) => ({
  ...workspace.text,
  ...createTextEffects(workspace.text),
  ...createTextMeasures(workspace),
})

export interface TextEditorProps {
  workspace: Workspace
  now: WorkspaceState
  selection: ReadyText
  draft: TextDraft
  busy: boolean
}

export const ALIGNMENTS = [
  ['left', '左对齐', 'align-left'],
  ['center', '居中对齐', 'align-center'],
  ['right', '右对齐', 'align-right'],
] as const

export const isBold = (weight: unknown) => weight === 'bold' || Number(weight) >= 600

/** In the editor's own fields, the keys for undo and redo change the text's draft, not just the field. */
export function takeHistoryKey(draft: TextDraft, event: KeyboardEvent): boolean {
  const direction = historyKeyOf(event)
  if (!direction || event.nativeEvent.isComposing) return false
  event.preventDefault()
  event.stopPropagation()
  draft.step(direction)
  return true
}

/** While the user drags over a slider or a colour plane, all changes count as one step. Returns how to stop this. */
export function joinDragSteps({ joinTextSteps }: Pick<Workspace, 'joinTextSteps'>) {
  const press = () => joinTextSteps(true)
  const release = () => joinTextSteps(false)
  const events = [
    ['pointerdown', press],
    ['pointerup', release],
    ['pointercancel', release],
  ] as const
  for (const [name, listener] of events) addEventListener(name, listener, true)
  return () => {
    for (const [name, listener] of events) removeEventListener(name, listener, true)
    release()
  }
}

/** The properties of the colour control that report invalid entries in its hex field. */
export function colorEntry(draft: TextDraft, key: DesignKey, label: string) {
  const entry = `${key}:color`
  return {
    invalid: draft.isInvalid(entry),
    onValidityChange: (isValid: boolean) =>
      isValid
        ? draft.dropInvalid(entry)
        : draft.keepInvalid(entry, `${label}须为以 # 开头的六位十六进制颜色`),
  }
}

export function fontNotice(
  { unavailableFont, fontAvailability }: ReadyText,
  draft: TextDraft,
  text: UiText,
): string | undefined {
  const family = String(draft.shown('fontFamily'))
  const isOriginal = !draft.isChanged('fontFamily')
  const isMissing = fontAvailability?.[family] === false || (unavailableFont && isOriginal)
  if (!isMissing) return
  const name = isOriginal && unavailableFont ? unavailableFont.replaceAll('"', '') : undefined
  return text('字体不可用：{0}，请选择可用字体。', [name ?? currentFontLabel(family)])
}
