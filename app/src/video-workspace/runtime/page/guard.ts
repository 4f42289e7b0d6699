/**
 * Loaded before the film's own code, which can neither undo nor reach what is set up here. A press brings the user into
 * the picture, and he is there until it loses the focus. Only meanwhile does the film hear keys and the clipboard. What
 * he really does there is told to the editor, through a port that the film doesn't have.
 *
 * The film can send ports too. So the editor sends a word back to the page, which only this guard gets to see, and takes
 * the port whose sender knows it.
 */
import type { VideoUserAct } from '../../shared/videoPreviewMessages'

/** The longest report, as JSON. The list of all texts of a film is by far the longest. */
const LONGEST = new URLSearchParams(location.search).has('textIndex') ? 2 ** 25 : 2 ** 20
const KEYBOARD_AND_CLIPBOARD = [
  ...['keydown', 'keypress', 'keyup', 'textInput', 'beforeinput', 'input'],
  ...['compositionstart', 'compositionupdate', 'compositionend', 'copy', 'cut', 'paste'],
]

const { call } = Function.prototype
/** Keeps a built-in method for calls that the film can't intercept: it may replace any method of a prototype. */
const keep = <Self, Rest extends unknown[], Result>(
  method: (this: Self, ...rest: Rest) => Result,
): ((self: Self, ...rest: Rest) => Result) => call.bind(method) as never
const getterOf = <Owner extends object, Name extends keyof Owner>(owner: Owner, name: Name) =>
  keep(Object.getOwnPropertyDescriptor(owner, name)!.get as (this: Owner) => Owner[Name])

const stop = keep(Event.prototype.stopImmediatePropagation)
const prevent = keep(Event.prototype.preventDefault)
const keyOf = getterOf(KeyboardEvent.prototype, 'key')
const clicksOf = getterOf(UIEvent.prototype, 'detail')
const targetOf = getterOf(Event.prototype, 'target')
const sourceOf = getterOf(MessageEvent.prototype, 'source')
const dataOf = getterOf(MessageEvent.prototype, 'data')
const hasControl = getterOf(KeyboardEvent.prototype, 'ctrlKey')
const hasCommand = getterOf(KeyboardEvent.prototype, 'metaKey')
const hasFocus = document.hasFocus.bind(document)
const focusWindow = window.focus.bind(window)
const selection = getSelection()!
const deselect = selection.removeAllRanges.bind(selection)
const { stringify } = JSON
const editor = parent
const reports = new MessageChannel()
const post = reports.port1.postMessage.bind(reports.port1)
const proof = new MessageChannel()
const prove = proof.port1.postMessage.bind(proof.port1)
const tell = (act: VideoUserAct) => post(act)
let isHere = false
/** The user has come into the picture with the last press. */
let isNew = false

export function report(message: object) {
  const text = stringify({ __proto__: null, ...message }) // else a `toJSON` of the film could replace it
  if (text.length <= LONGEST) post(text)
}

/** The film can dispatch events too, but these are never trusted. */
function listen(types: string[], take: (event: Event) => void) {
  for (const type of types)
    addEventListener(type, event => event.isTrusted && take(event), { capture: true })
}

editor.postMessage(undefined, '*', [reports.port2, proof.port2])
listen(['message'], event => {
  const message = event as MessageEvent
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
listen(['pointerup', 'pointercancel'], () => tell('release'))
listen(['click', 'dblclick'], event => {
  if (!isNew || clicksOf(event as UIEvent) < 2) return tell('click')
  // The first click of the two has closed a panel that lay here.
  stop(event)
  prevent(event)
})
listen(['blur'], event => {
  // With the focus in a frame of the film, the window wouldn't hear that the user leaves the picture.
  isHere &&= hasFocus() && targetOf(event) !== window
})
listen(['focus'], () => isHere || tell('focus'))
listen(KEYBOARD_AND_CLIPBOARD, event => {
  if (isHere) return
  stop(event)
  prevent(event)
  deselect() // else an input method could still write into the page
})
listen(['beforeinput', 'compositionend'], () => tell('key'))
listen(['keydown'], event => {
  const press = event as KeyboardEvent
  const key = keyOf(press)
  if (key === 'Enter') tell('key') // the preview itself breaks the line, so that no `beforeinput` follows
  if (key === 'Escape') tell('escape')
  const isHistory = key === 'z' || key === 'Z' || key === 'y' || key === 'Y'
  if (isHistory && (hasControl(press) || hasCommand(press))) tell('undo')
})

// The film may take the focus only while the user is in the picture, or it would get what he types elsewhere.
const taking: [object, string][] = [
  [window, 'focus'],
  [HTMLElement.prototype, 'focus'],
  [SVGElement.prototype, 'focus'],
  [MathMLElement.prototype, 'focus'],
  [HTMLInputElement.prototype, 'select'],
  [HTMLTextAreaElement.prototype, 'select'],
]
for (const [owner, name] of taking) {
  const methods = owner as Record<string, (this: unknown, options?: FocusOptions) => void>
  const method = keep(methods[name]!)
  methods[name] = function (options) {
    if (isHere) method(this ?? window, options)
  }
}
