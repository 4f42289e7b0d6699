/**
 * The bridge script: it runs in every frame of a main window, before the frame's own scripts and out of their reach.
 * It only decides what a frame is offered; the main process checks each message again by its sender. Each stage is
 * loaded only in the frames that get that far.
 */
import { contextBridge } from 'electron'
import { installLocalPreviewFocusGuard } from '../local-preview/focus-guard.page'
import {
  BLOCKED_NETWORK_GLOBALS,
  installLocalPreviewNetworkGuard,
} from '../local-preview/network-guard.page'
import { isLocalPreviewRequestUrl } from '../local-preview/preview-urls'

type FailurePages = typeof import('../offline-page/failure-pages.preload')
type TrustedHosts = typeof import('../bridge/trusted-hosts')
type Offers = typeof import('./offers.preload')

// Checked first: a previewed file gets no bridge, whatever the list of trusted hosts says. A frame that it fills itself
// (srcdoc) is recognised by its base address alone.
if ([location.href, window.origin, document.baseURI].some(isLocalPreviewRequestUrl)) guardPreview()
else offerToFrame()

function guardPreview() {
  contextBridge.executeInMainWorld({
    func: installLocalPreviewNetworkGuard,
    args: [BLOCKED_NETWORK_GLOBALS],
  })
  contextBridge.executeInMainWorld({ func: installLocalPreviewFocusGuard })
}

function offerToFrame() {
  if (location.protocol === 'file:') {
    const { offerToFailurePage }: FailurePages = require('../offline-page/failure-pages.preload')
    offerToFailurePage()
  }
  const { isTrustedDocument }: TrustedHosts = require('../bridge/trusted-hosts')
  if (!isTrustedDocument(window)) return
  const { offerToTrustedFrame }: Offers = require('./offers.preload')
  offerToTrustedFrame()
}
