/** Invisible attributes, which a node keeps when it is copied and pasted. */
import type { Attribute } from '@tiptap/core'

export function carried(name: string, fallback: string | boolean | null = null) {
  const key = `data-${name.toLowerCase()}`
  const attribute: Attribute = {
    default: fallback,
    renderHTML: ({ [name]: value }) => (value === fallback ? {} : { [key]: String(value) }),
    parseHTML(element) {
      const value = element.getAttribute(key)
      return typeof fallback === 'boolean' ? value === 'true' : value
    },
  }
  return { [name]: attribute }
}
