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
const Observer = MutationObserver
const observe = keep(Observer.prototype.observe)
/** Without a prototype, to which the film could add options. */
const CHANGES = {
  __proto__: null,
  childList: true,
  subtree: true,
  attributeFilter: ['inert'],
} as MutationObserverInit

/** Changes are handled before the user can press anywhere. */
function watch(root: Node, findFrames: () => NodeListOf<Element>) {
  const observer = new Observer(() => {
    const frames = findFrames()
    for (let i = 0; frames[i]; i++) toggle(frames[i]!, 'inert', true)
  })
  observe(observer, root, CHANGES)
}

watch(document, () => find(document, NESTED))

Element.prototype.attachShadow = function (options) {
  // Nobody would watch a copy.
  const root = attach(this, { __proto__: null, ...options, clonable: false } as ShadowRootInit)
  watch(root, () => findInShadow(root, NESTED))
  return root
}
// These can make shadow roots too.
for (const owner of [Document, Element.prototype, ShadowRoot.prototype])
  for (const name of Object.getOwnPropertyNames(owner))
    if (name.endsWith('Unsafe'))
      Object.defineProperty(owner, name, { value: undefined, writable: false, configurable: false })
