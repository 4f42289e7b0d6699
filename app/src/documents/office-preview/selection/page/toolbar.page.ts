/** What the toolbar does with a selection: adopts it, watches it, submits it and follows the host's answers. */
import {
  MAX_SELECTION,
  type SelectionBridge,
  type SelectionConfig,
  type SelectionInput,
  type SelectionStateMessage,
} from '../records'
import { hasSameContent, isSameSelection, type SelectionCandidate } from './editors.page'
import { readSelection } from './reading.page'
import type { ToolbarState, ToolbarView } from './toolbar-view.page'

const FRESHNESS_INTERVAL_MS = 200

export type Toolbar = ReturnType<typeof createToolbar>

interface ToolbarOptions {
  state: ToolbarState
  view: ToolbarView
  bridge: SelectionBridge
  /** Stops the reading of a selection that is still under way, which would bring the toolbar back. */
  onDismiss(): void
}

export function createToolbar({ state, view, bridge, onDismiss }: ToolbarOptions) {
  const { field } = view.elements
  let freshnessTimer: ReturnType<typeof setTimeout> | undefined

  return {
    render,
    adoptSelection,
    openField,
    choose,
    dismiss,
    drop,
    follow,
    followSelection,
    dispose() {
      state.submission = undefined
      clearTimeout(freshnessTimer)
    },
  }

  function render() {
    view.render()
    watchFreshness()
  }

  /** Edits made by code raise no events, so a shown toolbar has to keep looking. */
  function watchFreshness() {
    clearTimeout(freshnessTimer)
    if (!view.isShown()) return
    freshnessTimer = setTimeout(() => {
      if (state.isFieldOpen) keepInPlace()
      else if (!state.press && !state.isComposing && !isCurrent(read())) drop()
      watchFreshness()
    }, FRESHNESS_INTERVAL_MS)
  }

  /** The open field stays whatever happens to the document: without it, the user would type into the document. */
  function keepInPlace() {
    if (state.selection?.isFresh()) return
    followSelection()
    view.render()
    view.paint()
  }

  /** Returns false once the selected content itself has changed or gone. */
  function followSelection(): boolean {
    const { selection } = state
    if (!selection || selection.isFresh()) return !!selection
    const moved = selection.readAgain()
    if (!moved || !hasSameContent(moved, selection)) return false
    state.selection = { ...moved, selectionId: selection.selectionId }
    return true
  }

  function read() {
    return state.isComposing ? undefined : readSelection(state.config, state.lastPoint)
  }

  function isCurrent(reading?: SelectionCandidate): boolean {
    return isSameSelection(reading, state.selection) && !!state.selection?.isFresh()
  }

  /** A drag selects anew, even when it ends in the selection that was there before. */
  function adoptSelection(isDrag: boolean) {
    const reading = read()
    const kept = isCurrent(reading) ? state.selection : undefined
    if (!kept) {
      cancelSubmission()
      state.blockedKey = undefined
    }
    if (reading && reading.text.length > MAX_SELECTION) reading.issue = 'tooMuchText'
    const isUsable = reading && (reading.issue || reading.text.trim())
    state.selection = isUsable
      ? { ...reading, selectionId: kept?.selectionId ?? crypto.randomUUID() }
      : undefined
    if (!kept || isDrag) {
      if (isUsable) state.dismissedKey = undefined
      if (state.isWishReturned) state.isFieldOpen = false
      else resetField()
    }
    if (reading?.issue) state.isFieldOpen = false
    render()
  }

  function openField() {
    const selection = state.isFieldOpen ? undefined : selectionToActOn()
    if (!selection) return
    state.isFieldOpen = true
    state.isWishReturned = false
    render()
    view.paint()
    field.focus()
    const { actions, supportsSelectionAnalytics } = state.config
    const { selectionId } = selection
    if (supportsSelectionAnalytics)
      tellHost({ opened: true, selectionId, index: 0, label: actions[0]!.label })
  }

  async function choose(index: number) {
    const action = state.config.actions[index]
    const instruction = index === 0 ? field.value.trim() : ''
    const isIncomplete = state.isComposing || (index === 0 && !instruction)
    const selection = action && selectionToActOn(isIncomplete)
    if (!selection) return
    const submission = { requestId: '' }
    state.submission = submission
    state.blockedKey = undefined
    render()
    const input = { selectionId: selection.selectionId, index, label: action.label, instruction }
    const answer = await bridge.submit(input).catch(() => undefined)
    if (state.submission !== submission) return
    if (answer?.succ) submission.requestId = answer.requestId ?? ''
    else if (state.isFieldOpen && !followSelection()) returnWish()
    else endSubmission('dismissedKey')
  }

  /**
   * Undefined when nothing can be done now. A missing login also closes the toolbar, and so does a stale selection
   * unless its field is open.
   */
  function selectionToActOn(isIncomplete = false) {
    const { selection, config } = state
    if (!view.isShown() || !selection || selection.issue) return
    if (config.requiresLogin) {
      dismiss()
      tellHost({ requestLogin: true })
    } else if (isIncomplete) return
    else if (followSelection()) return state.selection
    else if (state.isFieldOpen) returnWish()
    else dismiss()
  }

  /** Tells the user that the selected content has changed. The wish waits for a new selection. */
  function returnWish() {
    state.submission = undefined
    state.isWishReturned = true
    render()
    field.focus()
  }

  function tellHost(input: SelectionInput) {
    bridge.submit(input).catch(() => {}) // the toolbar needs no answer
  }

  /** The results appear in the owner page's chat. */
  function endSubmission(mark: 'dismissedKey' | 'blockedKey') {
    state.submission = undefined
    state[mark] = state.selection?.key
    resetField()
    render()
  }

  function cancelSubmission() {
    const { submission } = state
    state.submission = undefined
    if (submission) bridge.cancel(submission.requestId).catch(() => {}) // the view is closing
  }

  /** Hides the toolbar. Its field keeps what was typed. */
  function dismiss() {
    onDismiss()
    cancelSubmission()
    state.blockedKey = undefined
    state.dismissedKey = state.selection?.key
    state.isFieldOpen = false
    render()
  }

  function drop() {
    dismiss()
    state.selection = undefined
  }

  function resetField() {
    state.isFieldOpen = false
    state.isWishReturned = false
    field.value = ''
  }

  function follow(message: SelectionStateMessage) {
    const { submission, selection, config } = state
    if (message.type === 'configure') return reconfigure(message.config)
    if (!submission) return
    if (message.type === 'started') submission.requestId = message.requestId
    else if (message.requestId === submission.requestId) {
      const isBlocked = message.status === 'busy' && config.labels.busy && selection
      endSubmission(isBlocked ? 'blockedKey' : 'dismissedKey')
    }
  }

  function reconfigure(config: SelectionConfig) {
    const menuOf = ({ actions, requiresLogin }: SelectionConfig) =>
      JSON.stringify([actions, !!requiresLogin])
    if (menuOf(config) !== menuOf(state.config)) {
      dismiss()
      field.value = ''
    }
    state.config = config
    if (config.active) render()
    else drop()
  }
}
