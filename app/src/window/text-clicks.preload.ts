/** Tells the main process when the user clicks into a text of the page: he types there from then on. */
import { TEXT_CLICKED } from '../bridge/channels'
import { tell } from '../lib/messages.preload'

export function tellTextClicks() {
  const onPress = (event: Event) => {
    if (event.isTrusted && isText(event.composedPath()[0] as HTMLInputElement)) tell(TEXT_CLICKED)
  }
  addEventListener('mousedown', onPress, { capture: true })
}

/** Buttons and boxes have no selection. */
const isText = (target: HTMLInputElement) =>
  target.isContentEditable || typeof target.selectionStart === 'number'
