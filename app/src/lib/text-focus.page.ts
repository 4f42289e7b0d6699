/**
 * Keeps the keyboard with a document's text, so that no word of the user is lost or presses a button. In the toolbars
 * around the document only a field to type in takes it, a list while it is open, and what the user reaches by Tab.
 */

/** What a press may give the keyboard to: the document itself, a slide show, and fields and lists. */
const TAKES_KEYS = 'main, dialog, select, textarea, input:not([type=checkbox]), [contenteditable]'
/** These lie in the toolbars and their menus. A document's own form, which is in `main`, keeps the keyboard. */
const TOOLS = 'body > :not(main) :is(button, select, [type=checkbox])'
/** A press that lasts, or a list that it has opened: Chromium has no event for the closing of a list. */
const IN_USE = ':root:active, select:open'

/** `focusText` also gets the press if that was in `main`, beside the text. */
export function keepFocusInText(focusText: (press?: PointerEvent) => void) {
  addEventListener('mousedown', event => {
    if (!isWithin(event, TAKES_KEYS)) event.preventDefault()
  })
  addEventListener('pointerdown', waitForEnd, true)
  // The next letter may come sooner than an animation frame. Keys click too, but have no pointer.
  addEventListener('click', press => press.pointerType && !isInUse() && giveBack(press))
  // What had the focus may have been hidden. If it is only drawn anew, it gets the focus back by itself. With a related
  // target the focus is on its way there, as by Tab.
  addEventListener('focusout', ({ relatedTarget }) => {
    if (!relatedTarget) queueMicrotask(() => isInUse() || giveBack())
  })
  // A field that was closed while the window was in the background has lost the focus without an event.
  addEventListener('focus', () => giveBack())

  function waitForEnd(press: PointerEvent) {
    requestAnimationFrame(() => (isInUse() ? waitForEnd(press) : giveBack(press)))
  }

  function giveBack(press?: PointerEvent) {
    const { activeElement: focused, body } = document
    // Text that can't be edited has no focus either, but can be selected to copy it.
    const isWithNobody = focused === body && getSelection()?.isCollapsed !== false
    if (isWithNobody) focusText(press && isWithin(press, 'main') ? press : undefined)
    else if (press && focused?.matches(TOOLS)) focusText()
  }
}

const isInUse = () => !!document.querySelector(IN_USE)
const isWithin = ({ target }: Event, selector: string) =>
  target instanceof Element && !!target.closest(selector)
