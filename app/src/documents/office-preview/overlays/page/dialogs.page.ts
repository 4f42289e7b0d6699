/** The share dialog and the two confirmations. All their words come from the payload. */
import type { ConfirmPayload, SharePayload } from '../payload'
import { fill, find } from './elements.page'

type View = 'link' | 'qr' | 'confirm'

export function drawConfirmation(payload: ConfirmPayload) {
  // Only one of the two confirmations has a loading state. The other has no such field and counts
  // as not loading.
  const loading = 'loading' in payload && payload.loading
  // The empty notice takes away one that a share dialog may have left on screen.
  drawFrame('confirm', payload.title, payload.closeLabel, '')
  fill('#content', { textContent: payload.content })
  fill('#cancel', { textContent: payload.cancelText })
  fill('#confirm', { disabled: loading })
  fill('#confirm .spinner', { hidden: !loading })
  fill('#confirm .label', { textContent: payload.confirmText })
}

export function drawShare(payload: SharePayload) {
  const { labels, viewMode, notice } = payload
  if (viewMode === 'qr') drawFrame('qr', labels.titleQr, labels.close, notice)
  else drawFrame('link', labels.titleShare, labels.close, notice)
  fill('#back', { ariaLabel: labels.backToShare })
  // Both views are filled whichever one is shown, so neither keeps stale text or button states
  // from an earlier payload.
  drawLink(payload)
  drawQr(payload)
}

function drawFrame(view: View, title: string, closeLabel: string, notice: string) {
  find('#backdrop').classList.toggle('is-confirmation', view === 'confirm')
  // The three views share one frame, and exactly one is left visible. The names must match the ids
  // in the markup, such as link-view.
  for (const name of ['link', 'qr', 'confirm']) fill(`#${name}-view`, { hidden: name !== view })
  fill('#back', { hidden: view !== 'qr' })
  fill('#title', { textContent: title })
  fill('#close', { ariaLabel: closeLabel })
  // The old text stays while the notice fades out.
  if (notice) fill('#notice', { textContent: notice })
  find('#notice').classList.toggle('is-shown', !!notice)
}

function drawLink({ labels, accessEnabled, shareUrl, loading, ...state }: SharePayload) {
  // While loading, even a known address counts as missing here, so the switch and both buttons
  // stay disabled. The field below still shows that address.
  const hasNoLink = loading || !shareUrl
  find('#access').classList.toggle('is-on', accessEnabled)
  fill('#access-title', { textContent: labels.accessTitle })
  fill('#access-state', { textContent: accessEnabled ? labels.accessOn : labels.accessOff })
  fill('#switch', {
    ariaLabel: labels.accessTitle,
    ariaChecked: String(accessEnabled),
    disabled: hasNoLink || state.accessUpdating,
  })
  // The field doubles as a status line: the address comes first, then the failure text, and
  // otherwise the text that says the link is being made.
  fill('#link', {
    value: shareUrl || (state.generationFailed ? labels.linkGenFailed : labels.linkGenerating),
    ariaLabel: labels.permanentLinkLabel,
    ariaBusy: String(loading),
  })
  fill('#open-qr', { disabled: hasNoLink })
  fill('#open-qr .label', { textContent: labels.qr })
  fill('#copy-link', { disabled: hasNoLink || state.copyingLink })
  fill('#copy-link .label', { textContent: labels.copyLink })
}

function drawQr({ labels, qrDataUrl, copyingQr }: SharePayload) {
  // An empty address means that there is no picture yet: the image is hidden, the spinner takes
  // its place and copying is disabled. All three follow from qrDataUrl alone, so they can't
  // disagree.
  fill('#qr', { src: qrDataUrl, alt: labels.qrImageAlt, hidden: !qrDataUrl })
  fill('#qr-view .spinner', { ariaLabel: labels.qrGenerating, hidden: !!qrDataUrl })
  fill('#copy-qr', { textContent: labels.copyQr, disabled: !qrDataUrl || copyingQr })
}
