/** Runs before any of the film's own code. */
import './nested-frames'

const takeAway = (owner: object, name: string) =>
  Object.defineProperty(owner, name, { value: undefined, writable: false, configurable: false })

// No content policy covers peer-to-peer connections.
for (const name of Object.getOwnPropertyNames(window))
  if (/^(webkit)?RTC/.test(name)) takeAway(window, name)
// Any click in the picture would allow the film to replace the clipboard, and to open a window above all others.
takeAway(Document.prototype, 'execCommand')
takeAway(HTMLVideoElement.prototype, 'requestPictureInPicture')
takeAway(window, 'documentPictureInPicture')
// Ways around the listeners that keep the user's keys from the film: the first gets texts without any, the others remove all.
takeAway(window, 'EditContext')
for (const name of ['open', 'write', 'writeln']) takeAway(Document.prototype, name)

// Modules of the film may ask for their files while they load. The standalone host looks for this very assignment, and
// writes another folder into it.
window.lattice_assets = '/public'

// The page's origin is opaque, so that its own files are foreign to it: asked for in the usual way, pictures and videos
// could be shown, but not drawn on a canvas, and sounds could not be mixed.
const { createElement } = document
document.createElement = ((...given: Parameters<typeof createElement>) =>
  makeReadable(createElement.apply(document, given))) as typeof createElement
const reading: ProxyHandler<new () => HTMLElement> = {
  construct: (...given) => makeReadable(Reflect.construct(...given)),
}
window.Image = new Proxy(window.Image, reading) as typeof Image
window.Audio = new Proxy(window.Audio, reading) as typeof Audio

function makeReadable(element: HTMLElement) {
  if (element instanceof HTMLImageElement || element instanceof HTMLMediaElement)
    element.crossOrigin = 'anonymous'
  return element
}
