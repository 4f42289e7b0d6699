/** Finds and makes the page's elements. Frames enter the page only as text, never as markup. */

export function byId<Element extends HTMLElement = HTMLElement>(id: string): Element {
  return document.getElementById(id) as Element
}

export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]>,
  ...children: Node[]
) {
  const made = Object.assign(document.createElement(tag), properties)
  made.append(...children)
  return made
}
