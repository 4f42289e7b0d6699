/** The page that plays the desktop in a browser: shows the client's pages, and tells what the user does there. */
import type { Rectangle } from 'electron'
import { askInDialog, type Question } from './dialogs.page.ts'
import { upload } from './files.page.ts'
import type { PersonKey } from './keyboard.ts'

/** One of the client's pages as it lies on the desktop. */
export interface Layer {
  id: number
  place: Rectangle
  /** The bounds of its window, which cut it off. */
  clip: Rectangle
  opacity: number
}

/** Something beside the windows that takes a click. */
export interface Button {
  id: number
  /** The id of the element that holds it. */
  place: 'windows' | 'tray' | 'notices'
  text: string
  /** The address of a picture. */
  icon?: string
}

export interface Desktop {
  title: string
  /** Whether the client runs on a played Mac. */
  isMac: boolean
  /** From the lowest to the topmost. */
  layers: Layer[]
  buttons: Button[]
}

const socket = new WebSocket(location.href.replace('http', 'ws'))
const desktop = document.querySelector('main')!
const bar = document.querySelector('nav')!
/** Typing goes through a field, so that input methods and the system's clipboard work. */
const field = document.querySelector('textarea')!
/** On the browser's clipboard it says that the newest copy is on the client's own. */
const CLIENT_HAS_IT = 'application/x-devshell'
/** So browsers name a picture that was copied as such, and no file. */
const COPIED_PICTURE = 'image.png'
const canvases = new Map<number, HTMLCanvasElement>()
const buttons = new Map<number, HTMLButtonElement>()
const dialogs = new Map<number, HTMLDialogElement>()
/** The played Mac's key for what Control does on the keyboard of this browser's system. */
let controlKey = 'control'
let drawn: Promise<unknown> = Promise.resolve()

socket.binaryType = 'arraybuffer'
socket.onopen = tellSize
socket.onclose = () => {
  for (const dialog of dialogs.values()) dialog.close() // nobody would get the answers
  const ended = 'The client has ended. This page shows it again as soon as it runs.'
  document.body.append(Object.assign(document.createElement('h1'), { textContent: ended }))
  returnToClient()
}
socket.onmessage = ({ data }) => {
  if (data instanceof ArrayBuffer) return show(data)
  const [kind, ...args] = JSON.parse(data)
  if (kind === 'arrange') arrange(...(args as Parameters<typeof arrange>))
  if (kind === 'ask') void answer(...(args as Parameters<typeof answer>))
  if (kind === 'answered') dialogs.get(args[0])?.close()
}

resizeTo(screen.availWidth, screen.availHeight) // only the viewer's own window obeys
field.focus()
followUser()

/** Waits until a client runs again at this address. */
function returnToClient() {
  fetch(location.href).then(
    () => location.reload(),
    () => setTimeout(returnToClient, 1000),
  )
}

function tell(kind: string, ...args: unknown[]) {
  if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify([kind, ...args]))
}

function tellSize() {
  tell('resize', innerWidth, innerHeight)
}

/** The page's id comes before its picture. Pictures are decoded side by side but drawn in turn, or an old one could stay. */
function show(frame: ArrayBuffer) {
  const id = new DataView(frame).getUint32(0)
  const decoding = createImageBitmap(new Blob([new Uint8Array(frame, 4)]))
  drawn = Promise.all([decoding, drawn])
    .then(([picture]) => draw(id, picture))
    .catch(() => {}) // the next picture replaces a damaged one
    .then(() => tell('drawn'))
}

function draw(id: number, picture: ImageBitmap) {
  const canvas = canvases.get(id)
  if (!canvas) return // it was hidden meanwhile
  Object.assign(canvas, { width: picture.width, height: picture.height })
  canvas.getContext('bitmaprenderer')!.transferFromImageBitmap(picture)
}

function arrange({ title, isMac, layers, buttons: shownButtons }: Desktop) {
  controlKey = isMac && !navigator.platform.startsWith('Mac') ? 'meta' : 'control'
  document.title = title
  removeOthers(canvases, layers)
  for (const [index, { id, place, clip, opacity }] of layers.entries()) {
    const { x, y, width, height } = place
    const canvas = canvases.get(id) ?? desktop.appendChild(document.createElement('canvas'))
    canvases.set(id, canvas)
    canvas.style.cssText = `z-index:${index};opacity:${opacity};
      left:${x}px;top:${y}px;width:${width}px;height:${height}px;
      clip-path:xywh(${clip.x - x}px ${clip.y - y}px ${clip.width}px ${clip.height}px)`
  }
  bar.hidden = layers.some(({ clip }) => clip.height === innerHeight) // a window that fills the screen
  removeOthers(buttons, shownButtons)
  for (const { id, place, text, icon } of shownButtons) {
    const button = buttons.get(id) ?? createButton(id, place)
    button.textContent = button.title = text
    button.style.backgroundImage = icon ? `url(${icon})` : ''
  }
}

function removeOthers(elements: Map<number, HTMLElement>, wanted: { id: number }[]) {
  for (const [id, element] of elements)
    if (!wanted.some(one => one.id === id) && elements.delete(id)) element.remove()
}

function createButton(id: number, place: Button['place']) {
  const button = document.getElementById(place)!.appendChild(document.createElement('button'))
  buttons.set(id, button)
  button.onmousedown = () => false // the focus stays in the field
  button.onclick = () => tell('click', id, 'click')
  button.oncontextmenu = () => tell('click', id, 'right-click')
  button.onanimationend = () => button.remove() // a notice has been there long enough
  return button
}

async function answer(id: number, question: Question) {
  const dialog = document.body.appendChild(document.createElement('dialog'))
  dialogs.set(id, dialog)
  tell('answer', id, await askInDialog(dialog, question))
  dialogs.delete(id)
  dialog.remove()
  field.focus()
  field.select() // the closed dialog has given back the focus, but not the caret, without which no letter arrives
}

function followUser() {
  const pointOf = (event: MouseEvent) => ({ x: event.clientX, y: event.clientY })
  const modifiersOf = (event: MouseEvent | KeyboardEvent) =>
    ['Shift', 'Control', 'Alt', 'Meta']
      .filter(name => event.getModifierState(name))
      .map(name => (name === 'Control' ? controlKey : name.toLowerCase()))

  window.onresize = tellSize
  // A dialog lies beside the desktop, so the client hears nothing of what happens in it.
  desktop.onmousemove = event => tell('move', pointOf(event))
  desktop.onmouseup = () => tell('release')
  desktop.onwheel = event => tell('scroll', { x: event.deltaX, y: event.deltaY })
  desktop.oncontextmenu = window.ondragenter = window.ondragover = () => false
  desktop.onmousedown = event => {
    if (bar.contains(event.target as Node)) return false // a window may lie below it
    const button = ['left', 'middle', 'right'][event.button]
    const options = { button, clickCount: event.detail, modifiers: modifiersOf(event) }
    tell('press', pointOf(event), options)
    Object.assign(field.style, { left: `${event.clientX}px`, top: `${event.clientY}px` })
    field.focus()
    return false
  }
  const dropFiles = (files: FileList, point: { x: number; y: number }) =>
    void upload(files).then(paths => tell('drop', point, paths))
  window.ondrop = event => {
    dropFiles(event.dataTransfer!.files, pointOf(event))
    return false
  }

  field.onblur = () => tell('releaseKeys')
  field.onkeydown = field.onkeyup = event => {
    const { key, code, ctrlKey, altKey, metaKey } = event
    tell('turnKey', describeKey(event), event.type === 'keydown')
    const isForClipboard = (ctrlKey || metaKey) && /^[cvx]$/.test(key)
    if (event.isComposing || isForClipboard) return true
    const type = event.type === 'keydown' ? 'keyDown' : 'keyUp'
    const keyCode = key === ' ' ? 'Space' : key.replace('Arrow', '')
    tell('key', { type, keyCode, modifiers: modifiersOf(event) }, code)
    return key.length === 1 && !ctrlKey && !altKey && !metaKey // only text may reach the field
  }
  field.oncopy = field.oncut = ({ type, clipboardData }) => {
    clipboardData!.setData(CLIENT_HAS_IT, 'yes')
    tell('edit', type)
    return false
  }
  field.onpaste = ({ clipboardData }) => {
    const { types, files } = clipboardData!
    if (types.includes(CLIENT_HAS_IT)) tell('edit', 'paste')
    else if (files.length && files[0]!.name !== COPIED_PICTURE)
      dropFiles(files, { x: field.offsetLeft, y: field.offsetTop })
    else {
      const [text, html] = ['text/plain', 'text/html'].map(type => clipboardData!.getData(type))
      void upload(files).then(([picture]) => tell('paste', { text, html, picture }))
    }
    return false
  }
  const sendText = (event: Event) => {
    if ((event as InputEvent).isComposing || !field.value) return
    tell('text', field.value)
    field.value = ''
  }
  field.addEventListener('input', sendText)
  field.addEventListener('compositionend', sendText)
}

/** As the person presses it, also where the played system has another key for it. */
function describeKey(event: KeyboardEvent): PersonKey {
  const { code, keyCode: number } = event
  const modifiers = ['Control', 'Alt', 'Shift', 'Meta'].filter(name => event.getModifierState(name))
  const names = [...modifiers, code.replace(/^(Key|Digit)/, '')]
  return { code, number, accelerator: names.join('+').replace('Meta', 'Super') }
}
