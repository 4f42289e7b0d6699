/**
 * Keeps the keyboard with a document's text, so that no word of the user is lost or presses a button. In the toolbars
 * around the document only a field to type in takes it, a list while it is open, and what the user reaches by Tab.
 */

import { shortcutKey } from './shortcut-key.page'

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

/** The text stays, and has the keyboard, until the user clicks or presses Escape. */
export function keepKeyboard(text: string) {
  const notice = document.createElement('div')
  const look = { className: 'notice lasting', popover: 'auto', tabIndex: -1, textContent: text }
  document.body.append(Object.assign(notice, look))
  notice.showPopover()
  notice.focus()
  getSelection()?.empty() // an input method writes there, wherever the focus is
  notice.onclick = () => notice.hidePopover()
  // Tab would move the focus, and so would Chromium's undo, into the text that it changes.
  notice.onkeydown = event => !['tab', 'z', 'y'].includes(shortcutKey(event))
  notice.ontoggle = ({ newState }) => newState === 'closed' && notice.remove()
}

/** For an editor without a search: who presses its keys by habit would write the word over what is selected. */
export function refuseSearch(text: string) {
  // On a Mac Command+H hides the client, and Ctrl+F and Ctrl+H move and delete.
  const isMac = navigator.platform.startsWith('Mac')
  addEventListener('keydown', event => {
    const keys = isMac ? event.metaKey && 'f' : event.ctrlKey && 'fh'
    if (!keys || event.altKey || !keys.includes(shortcutKey(event))) return
    if (isWithin(event, '[data-keep-edit]')) return // the selection toolbar's field would lose its text
    event.preventDefault()
    keepKeyboard(text)
  })
}

const isInUse = () => !!document.querySelector(IN_USE)
const isWithin = ({ target }: Event, selector: string) =>
  target instanceof Element && !!target.closest(selector)
