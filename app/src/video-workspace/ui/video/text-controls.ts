/** What the bar beside a text and the panel with its settings have in common. */
import type { KeyboardEvent, RefObject } from 'react'
import type { VideoDesignPatch, VideoWriteCapabilities } from '../../shared/videoEdit'
import type { DesignKey, TextDraft, TextDraftOptions } from './text-draft'

/** What the page may ask of the open text editor. */
export interface VideoTextEditorHandle {
  /** One step of the draft back; false when there is none. */
  undo(): boolean
  redo(): boolean
  changeText(text: string): void
  changeField(field: DesignKey, value: string | number): void
  /** Ignored for a text that may not be moved. */
  changeTranslation(value: string): void
  /** The picture shows the text already; with a direction it came from the picture's own history. */
  setInlineText(text: string, history?: 'undo' | 'redo'): void
  /** Shows the draft in the picture again. */
  preview(): void
  expand(): void
}

export interface VideoTextEditorProps extends TextDraftOptions {
  expanded: boolean
  panelMode: 'edit' | 'content'
  panelHost: HTMLElement | null
  anchorRef: RefObject<HTMLElement>
  busy: boolean
  capabilityReason?: string
  fieldReasons?: VideoWriteCapabilities['fieldReasons']
  fontAvailability: Record<string, boolean>
  unavailableFont?: string
  autoLineHeightPixels?: number
  /** A property to open the settings at. */
  fieldRequest?: string
  onFieldOpened: () => void
  editorRef: (handle: VideoTextEditorHandle | null) => void
  onDraftChange: (draft: VideoDesignPatch, isValid: boolean) => void
  onSave: (draft: VideoDesignPatch, steps: VideoDesignPatch[]) => void
  onExpandedChange: (isExpanded: boolean) => void
  onPanelModeChange: (mode: 'edit' | 'content') => void
  onClose: () => void
}

export const ALIGNMENTS = [
  ['left', '左对齐', 'align-left'],
  ['center', '居中对齐', 'align-center'],
  ['right', '右对齐', 'align-right'],
] as const

export const isBold = (weight: unknown) => weight === 'bold' || Number(weight) >= 600

/** Why the words of a text can't be changed. */
export const whyNotText = (
  fieldReasons: VideoWriteCapabilities['fieldReasons'],
  reason: string | undefined,
) => fieldReasons?.text ?? reason ?? '此文字暂不支持直接编辑，请通过批注修改'

/** Undo and redo in the editor's own fields are the draft's, not the field's or the page's. */
export function takeHistoryKey(draft: TextDraft, event: KeyboardEvent): boolean {
  const key = event.key.toLowerCase()
  const isComposing = draft.isComposing() || event.nativeEvent.isComposing
  const isHistory =
    (event.ctrlKey || event.metaKey) && !event.altKey && (key === 'z' || key === 'y')
  if (!isHistory || isComposing) return false
  event.preventDefault()
  event.stopPropagation()
  if (key === 'y' || event.shiftKey) draft.redo()
  else draft.undo()
  return true
}

/** A drag over a slider or a colour plane changes the draft many times, and is one step. Returns how to stop this. */
export function joinDragSteps(draft: TextDraft) {
  const press = () => draft.compose(true)
  const release = () => draft.compose(false)
  const events = [
    ['pointerdown', press],
    ['pointerup', release],
    ['pointercancel', release],
  ] as const
  for (const [name, listener] of events) addEventListener(name, listener, true)
  return () => {
    for (const [name, listener] of events) removeEventListener(name, listener, true)
  }
}

/** What the colour control reports of its hex field. */
export function colorEntry(draft: TextDraft, key: DesignKey, label: string) {
  const entry = `${key}:color`
  return {
    invalid: entry in draft.store.now.invalid,
    onValidityChange: (isValid: boolean) =>
      isValid
        ? draft.dropInvalid(entry)
        : draft.keepInvalid(entry, `${label}须为以 # 开头的六位十六进制颜色`),
  }
}
