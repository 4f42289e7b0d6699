/** The page of the viewer's window (viewer.ts). Sent there as text, so it uses nothing from outside. */
import type { Rectangle } from 'electron'

/** One of the client's pages as it lies on the desktop. */
export interface Layer {
  id: number
  place: Rectangle
  /** The bounds of its window, which cut it off. */
  clip: Rectangle
  opacity: number
}

/** The result becomes the global `viewer`, which the main process calls. */
export function viewerPage(wallpaper: string) {
  const { viewerTell } = window as unknown as { viewerTell(text: string): void }
  const tell = (kind: string, ...args: unknown[]) => viewerTell(JSON.stringify([kind, ...args]))
  const images = new Map<number, HTMLImageElement>()
  // Typing goes through a field, so that input methods and the system's clipboard work.
  const field = document.createElement('textarea')
  const chooser = Object.assign(document.createElement('input'), { type: 'file' })
  let files: File[] = []

  document.body.style.cssText = `overflow:hidden;background:${wallpaper}`
  field.style.cssText = 'position:fixed;width:1px;height:1px;opacity:0'
  document.body.append(field)
  field.focus()

  const pointOf = (event: MouseEvent) => ({ x: event.clientX, y: event.clientY })
  const modifiersOf = (event: MouseEvent | KeyboardEvent) =>
    ['Shift', 'Control', 'Alt', 'Meta']
      .filter(name => event.getModifierState(name))
      .map(name => name.toLowerCase())

  window.onresize = () => tell('resize', innerWidth, innerHeight)
  window.onmousemove = event => tell('move', pointOf(event))
  window.onmouseup = () => tell('release')
  window.onwheel = event => tell('scroll', { x: event.deltaX, y: event.deltaY })
  window.oncontextmenu = window.ondragenter = window.ondragover = () => false
  window.onmousedown = event => {
    const button = ['left', 'middle', 'right'][event.button]
    tell('press', pointOf(event), {
      button,
      clickCount: event.detail,
      modifiers: modifiersOf(event),
    })
    Object.assign(field.style, { left: `${event.clientX}px`, top: `${event.clientY}px` })
    field.focus()
    return false
  }
  window.ondrop = event => {
    files = [...event.dataTransfer!.files]
    tell('drop', pointOf(event), files.length)
    return false
  }

  field.onkeydown = field.onkeyup = event => {
    const { key, ctrlKey, altKey, metaKey } = event
    const isPaste = ctrlKey && key === 'v'
    if (event.isComposing || isPaste) return true
    const type = event.type === 'keydown' ? 'keyDown' : 'keyUp'
    const keyCode = key === ' ' ? 'Space' : key.replace('Arrow', '')
    tell('key', { type, keyCode, modifiers: modifiersOf(event) })
    return key.length === 1 && !ctrlKey && !altKey && !metaKey // only text may reach the field
  }
  const sendText = (event: Event) => {
    if ((event as InputEvent).isComposing || !field.value) return
    tell('text', field.value)
    field.value = ''
  }
  field.addEventListener('input', sendText)
  field.addEventListener('compositionend', sendText)

  function imageOf(id: number): HTMLImageElement {
    if (!images.has(id)) images.set(id, document.body.appendChild(new Image()))
    return images.get(id)!
  }

  return {
    /** The layers come from the lowest to the topmost. */
    arrange(title: string, layers: Layer[]) {
      document.title = title
      for (const [id, image] of images)
        if (!layers.some(layer => layer.id === id) && images.delete(id)) image.remove()
      for (const [index, { id, place, clip, opacity }] of layers.entries()) {
        const { x, y, width, height } = place
        imageOf(id).style.cssText = `position:fixed;z-index:${index};opacity:${opacity};
          left:${x}px;top:${y}px;width:${width}px;height:${height}px;
          clip-path:xywh(${clip.x - x}px ${clip.y - y}px ${clip.width}px ${clip.height}px)`
      }
    },

    draw(id: number, png: string) {
      images.get(id)?.setAttribute('src', `data:image/png;base64,${png}`)
    },

    /** Opens the system's file chooser; resolves with the number of files chosen. */
    choose: (multiple: boolean) =>
      new Promise<number>(resolve => {
        chooser.onchange = chooser.oncancel = () => {
          files = [...chooser.files!]
          resolve(files.length)
        }
        Object.assign(chooser, { multiple, value: '' }).click()
      }),

    /** One of the files that were last dropped or chosen. */
    file: (index: number) => files[index],
  }
}
