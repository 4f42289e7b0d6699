/** What lies above and inside document views: overlays and the selection toolbar. Loaded when first needed. */
import { WebContentsView } from 'electron'
import {
  createModalOverlayFactory,
  type ModalOverlayOptions,
} from '../../src/documents/office-preview/overlays/modal-overlay'
import { createDefaultTooltipOverlay } from '../../src/documents/office-preview/overlays/tooltip'
import { createViewOverlays } from '../../src/documents/office-preview/overlays/view-overlays'
import { makeView } from '../../src/window/view-layers'

export { createSelectionHost as makeSelectionHost } from '../../src/documents/office-preview/selection/selection-host'

type OverlayOptions = Omit<ModalOverlayOptions, 'createView'>

const createView: ModalOverlayOptions['createView'] = options => makeView(WebContentsView, options)

export function makeViewOverlays({
  log,
  ...options
}: OverlayOptions & { log: (line: string) => void }) {
  return createViewOverlays({
    createModalOverlay: makeModalOverlayFactory(options),
    createTooltipOverlay: win => createDefaultTooltipOverlay({ ...options, createView }, win),
    log,
  })
}

/** The embedded browser draws its notifications with the same overlay. */
export function makeModalOverlayFactory(options: OverlayOptions) {
  return createModalOverlayFactory({ ...options, createView })
}
