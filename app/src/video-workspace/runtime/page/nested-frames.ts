/**
 * Frames that the film makes can only be looked at. The guard wouldn't hear what the user does in one, and a press there
 * would allow the film to ask for files and to take the focus.
 */
import { keep } from './kept'

const NESTED = 'iframe, frame, object, embed'

const find = keep(Document.prototype.querySelectorAll)
const findInShadow = keep(ShadowRoot.prototype.querySelectorAll)
const toggle = keep(Element.prototype.toggleAttribute)
const attach = keep(Element.prototype.attachShadow)

/** Changes are handled before the user can press anywhere. */
function watch(root: Node, findFrames: () => NodeListOf<Element>) {
  const observer = new MutationObserver(() => {
    const frames = findFrames()
    for (let i = 0; frames[i]; i++) toggle(frames[i]!, 'inert', true)
  })
  observer.observe(root, { childList: true, subtree: true, attributeFilter: ['inert'] })
}

watch(document, () => find(document, NESTED))

Element.prototype.attachShadow = function (options) {
  const root = attach(this, { ...options, clonable: false }) // nobody would watch the copy
  watch(root, () => findInShadow(root, NESTED))
  return root
}
// These can make shadow roots too.
for (const owner of [Document, Element.prototype, ShadowRoot.prototype])
  for (const name of Object.getOwnPropertyNames(owner))
    if (name.endsWith('Unsafe'))
      Object.defineProperty(owner, name, { value: undefined, writable: false, configurable: false })
