/** Tells the main process what Electron doesn't report there: clicks into texts, and taps in frames of other sites. */
import { TAPPED, TEXT_CLICKED } from '../bridge/channels'
import { tell } from '../lib/messages.preload'

/** A busy page hears of a tap later. By then the user may type elsewhere, and must not lose the keyboard there. */
const TAP_LASTS_MS = 300

/** The user types there from then on. */
export function tellTextClicks() {
  const onPress = (event: Event) => {
    if (event.isTrusted && isText(event.composedPath()[0] as HTMLInputElement)) tell(TEXT_CLICKED)
  }
  addEventListener('mousedown', onPress, { capture: true })
}

/** A tap comes before the `mousedown` that Chromium makes of it. A finger that scrolls ends with `pointercancel`. */
export function tellTaps() {
  const onRelease = ({ isTrusted, pointerType, timeStamp }: PointerEvent) => {
    const isRecent = performance.now() - timeStamp <= TAP_LASTS_MS
    if (isTrusted && pointerType === 'touch' && isRecent) tell(TAPPED)
  }
  addEventListener('pointerup', onRelease, { capture: true })
}

/** Buttons and boxes have no selection. */
const isText = (target: HTMLInputElement) =>
  target.isContentEditable || typeof target.selectionStart === 'number'
