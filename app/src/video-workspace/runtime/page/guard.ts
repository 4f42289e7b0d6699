/**
 * Loaded before the film's own code, which can neither undo nor reach what is set up here. A press brings the user into
 * the picture, and he is there until it loses the focus. Only meanwhile does the film hear keys and the clipboard. What
 * he really does there is told to the editor, through a port that the film doesn't have. Files that he drops or pastes
 * never reach the film.
 *
 * The film can send ports too. So the editor sends a word back to the page, which only this guard gets to see, and takes
 * the port whose sender knows it.
 */
import type { VideoUserAct } from '../../shared/videoPreviewMessages'
import { getterOf, keep } from './kept'

/** The longest report, as JSON. The list of all texts of a film is by far the longest. */
const LONGEST = new URLSearchParams(location.search).has('textIndex') ? 2 ** 25 : 2 ** 20
/** Much longer than any text of the film can become. */
const LONGEST_INPUT = 10_000
/** The codes of these keys, which are the same on any keyboard layout. */
const [SPACE, Z, Y] = [32, 90, 89]
const KEYBOARD_AND_CLIPBOARD = [
  ...['keydown', 'keypress', 'keyup', 'textInput', 'beforeinput', 'input'],
  ...['compositionstart', 'compositionupdate', 'compositionend', 'copy', 'cut', 'paste'],
]

const stop = keep(Event.prototype.stopImmediatePropagation)
const prevent = keep(Event.prototype.preventDefault)
const keyOf = getterOf(KeyboardEvent.prototype, 'key')
const codeOf = getterOf(KeyboardEvent.prototype, 'keyCode')
const clicksOf = getterOf(UIEvent.prototype, 'detail')
const targetOf = getterOf(Event.prototype, 'target')
const matches = keep(Element.prototype.matches)
const sourceOf = getterOf(MessageEvent.prototype, 'source')
const dataOf = getterOf(MessageEvent.prototype, 'data')
const hasControl = getterOf(KeyboardEvent.prototype, 'ctrlKey')
const hasCommand = getterOf(KeyboardEvent.prototype, 'metaKey')
const dataTransferOf = getterOf(DragEvent.prototype, 'dataTransfer')
const clipboardOf = getterOf(ClipboardEvent.prototype, 'clipboardData')
const typesOf = getterOf(DataTransfer.prototype, 'types')
const readData = keep(DataTransfer.prototype.getData)
const inputOf = getterOf(InputEvent.prototype, 'data')
const inputTransferOf = getterOf(InputEvent.prototype, 'dataTransfer')
const compositionOf = getterOf(CompositionEvent.prototype, 'data')
const { userActivation } = navigator
const isActivated = getterOf(UserActivation.prototype, 'isActive')
const postToWindow = window.postMessage.bind(window)
const DELEGATE = {
  __proto__: null, // else the film could add an option that makes the call fail
  targetOrigin: '/',
  delegate: 'display-capture',
} as object
const hasFocus = document.hasFocus.bind(document)
const focusWindow = window.focus.bind(window)
const selection = getSelection()!
const deselect = selection.removeAllRanges.bind(selection)
const cut = keep(String.prototype.slice)
const { stringify } = JSON
const editor = parent
const reports = new MessageChannel()
const post = reports.port1.postMessage.bind(reports.port1)
/** Marks the guard's messages to its own window, which the film must not get. */
const ownWord = `${Math.random()}`
const proof = new MessageChannel()
const prove = proof.port1.postMessage.bind(proof.port1)
/** `text` is what the user has put in with a key, a paste or the like. */
const tell = (act: VideoUserAct, text = '') => post(`${act} ${cut(text, 0, LONGEST_INPUT)}`)
let isHere = false
/** The user has come into the picture with the last press. */
let isNew = false

export function report(message: object) {
  const text = stringify({ __proto__: null, ...message }) // else a `toJSON` of the film could replace it
  if (text.length <= LONGEST) post(text)
}

/** Chromium takes this key as a press on the element, so that the preview itself writes the space. */
export const isLostSpace = (event: KeyboardEvent) =>
  codeOf(event) === SPACE && matches(targetOf(event) as Element, 'button, summary')

/** The film can dispatch events too, but these are never trusted. */
function listen(types: string[], take: (event: Event) => void) {
  for (const type of types)
    addEventListener(type, event => event.isTrusted && take(event), { capture: true })
}

function refuse(event: Event) {
  stop(event)
  prevent(event)
}

function hasFiles(data: DataTransfer | null): boolean {
  const types = data ? typesOf(data) : []
  for (let i = 0; i < types.length; i++) if (types[i] === 'Files') return true
  return false
}

editor.postMessage(undefined, '*', [reports.port2, proof.port2])
listen(['message'], event => {
  const message = event as MessageEvent
  if (dataOf(message) === ownWord) return stop(event)
  if (editor === window || sourceOf(message) !== editor) return
  const word = dataOf(message)
  if (typeof word !== 'string') return
  stop(event)
  prove(word)
})
listen(['pointerdown'], () => {
  isNew = !isHere
  isHere = true
  focusWindow() // the film could keep the focus from moving here, and the user would go on typing elsewhere
  tell('press')
})
// Each press and key would allow the film, for some seconds, to take the focus, to pick colours from the screen and to ask
// for files. Passing a capability on ends this at once, and the film may not use that one anyway.
listen(['gotpointercapture', 'pointerdown', 'pointerup', 'mousedown', 'keydown', 'drop'], () => {
  if (isActivated(userActivation)) postToWindow(ownWord, DELEGATE)
})
listen(['drop'], event => hasFiles(dataTransferOf(event as DragEvent)) && refuse(event))
listen(['beforeinput'], event => hasFiles(inputTransferOf(event as InputEvent)) && refuse(event))
// Chromium would replace the selected words with nothing.
listen(['paste'], event => {
  const data = clipboardOf(event as ClipboardEvent)
  if (data && !readData(data, 'text/plain')) prevent(event)
})
// Text that was copied from a table often comes with a picture of it, and is still pasted.
listen(['paste'], event => hasFiles(clipboardOf(event as ClipboardEvent)) && stop(event))
listen(['pointerup', 'pointercancel'], () => tell('release'))
for (const act of ['click', 'dblclick'] as const)
  listen([act], event => {
    if (!isNew || clicksOf(event as UIEvent) < 2) return tell(act)
    // The first click of the two has closed a panel that lay here.
    refuse(event)
  })
listen(['blur'], event => {
  // With the focus in a frame of the film, the window wouldn't hear that the user leaves the picture.
  isHere &&= hasFocus() && targetOf(event) !== window
})
listen(['keydown'], event => {
  if (!isHere && keyOf(event as KeyboardEvent) === 'Tab') stop(event) // the user leaves with it
})
listen(KEYBOARD_AND_CLIPBOARD, event => {
  if (isHere) return
  refuse(event)
  deselect() // else an input method could still write into the page
})
listen(['beforeinput'], event => {
  const transfer = inputTransferOf(event as InputEvent)
  tell('key', inputOf(event as InputEvent) ?? (transfer ? readData(transfer, 'text/plain') : ''))
})
listen(['keypress'], event => isLostSpace(event as KeyboardEvent) && tell('key', ' '))
listen(['compositionend'], event => tell('key', compositionOf(event as CompositionEvent)))
listen(['keydown'], event => {
  const press = event as KeyboardEvent
  const key = keyOf(press)
  if (key === 'Enter') tell('key') // the preview itself breaks the line, so that no `beforeinput` follows
  if (key === 'Escape') tell('escape')
  const code = codeOf(press)
  const isHistory = code === Z || code === Y
  if (isHistory && (hasControl(press) || hasCommand(press))) tell('undo')
})
