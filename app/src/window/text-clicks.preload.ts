/** Tells the main process what Electron doesn't report there: clicks into texts, and taps in frames of other sites. */
import { TAPPED, TEXT_CLICKED } from '../bridge/channels'
import { tell } from '../lib/messages.preload'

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
    if (isTrusted && pointerType === 'touch') tell(TAPPED, { age: performance.now() - timeStamp })
  }
  addEventListener('pointerup', onRelease, { capture: true })
}

/** Buttons and boxes have no selection. */
const isText = (target: HTMLInputElement) =>
  target.isContentEditable || typeof target.selectionStart === 'number'
