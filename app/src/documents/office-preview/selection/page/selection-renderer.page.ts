/**
 * Installs the selection toolbar. A document view lies above the workspace page, so the toolbar has to live in the
 * document's own page: the selection host runs this script there, with the first configuration.
 */
import { watchComposition } from '../../../../lib/composition.page'
import {
  MAX_IMAGE_URL_LENGTH,
  type SelectionBridge,
  type SelectionConfig,
  type SelectionSnapshot,
} from '../records'
import { createCapture } from './capture.page'
import { followGestures } from './gestures.page'
import { tellOfSelection } from './told-selection.page'
import { createToolbar } from './toolbar.page'
import { createToolbarView, type ToolbarState } from './toolbar-view.page'

/**
 * Sets up the selection toolbar in the page and leaves a controller on window that takes snapshots
 * and tears everything down. One state object is shared: the gestures, the capture and the toolbar
 * work on it, and the view draws it. A snapshot is given out for the current selection's id alone,
 * after that selection was checked against the document.
 */
declare const scriptArgument: SelectionConfig

interface SelectionGlobals {
  orvoOfficeSelection?: SelectionBridge
  orvoOfficeSelectionController?: {
    snapshot(selectionId: string): SelectionSnapshot | null
    dispose(): void
  }
}

function installSelectionRenderer(config: SelectionConfig) {
  const page = window as SelectionGlobals
  // Running twice in one page would otherwise leave two toolbars and two sets of listeners.
  page.orvoOfficeSelectionController?.dispose()
  const bridge = page.orvoOfficeSelection
  if (!bridge) return

  const lastPoint = { x: 24, y: 80 }
  const listening = new AbortController()
  const composingField = watchComposition(listening)
  const state: ToolbarState = {
    config,
    lastPoint,
    isFieldOpen: false,
    isWishReturned: false,
    // A getter asks the watcher at each look; a plain value would stay as it was at installation.
    get isComposing() {
      return !!composingField()
    },
  }
  const view = createToolbarView(state)
  // The capture needs the toolbar, and the toolbar needs stopCapturing. The function is hoisted
  // and reads capture when called, not here, so it can be passed before capture exists.
  const toolbar = createToolbar({ state, view, bridge, onDismiss: stopCapturing })
  const capture = createCapture(state, view, toolbar)
  // They run in this order. Reading stops first, since it could bring the toolbar back, and the
  // view goes after the toolbar and the gestures that use it.
  const stops = [
    stopCapturing,
    toolbar.dispose,
    bridge.onState(toolbar.follow),
    followGestures({ state, view, toolbar, capture }),
    view.dispose,
    () => listening.abort(),
  ]
  page.orvoOfficeSelectionController = {
    // An edit elsewhere may have moved the selection. Following it first gives the snapshot the
    // new anchor under the same id, and changed content gives null.
    snapshot: selectionId => (toolbar.followSelection() ? takeSnapshot(state, selectionId) : null),
    dispose() {
      for (const stop of stops) stop()
    },
  }
  toolbar.render()

  function stopCapturing() {
    capture.forgetPreparation()
    capture.stopTimer()
  }
}

function takeSnapshot(
  { config, selection }: ToolbarState,
  selectionId: string,
): SelectionSnapshot | null {
  if (selection?.selectionId !== selectionId || selection.issue) return null
  tellOfSelection(config.kind, selection)
  const { text, type, anchor, rangeLabel, imageElement } = selection
  const snapshot = { selectionId, text, type, anchor, rangeLabel }
  if (!imageElement) return snapshot
  const dataUrl = encodePicture(imageElement)
  // A picture that cannot be encoded, or is too large, fails the whole snapshot, so an image
  // selection does not leave without its image.
  return dataUrl ? { ...snapshot, image: { dataUrl, mimeType: 'image/png' } } : null
}

function encodePicture(picture: HTMLImageElement): string | undefined {
  try {
    const canvas = document.createElement('canvas')
    canvas.width = picture.naturalWidth
    canvas.height = picture.naturalHeight
    canvas.getContext('2d')!.drawImage(picture, 0, 0)
    const dataUrl = canvas.toDataURL('image/png')
    return dataUrl.length <= MAX_IMAGE_URL_LENGTH ? dataUrl : undefined
  } catch {
    return // the page may show this picture, but not read it
  }
}

installSelectionRenderer(scriptArgument)
