/** Reaches the elements of the modal overlay's markup. */
export function find<Found extends HTMLElement = HTMLElement>(
  selector: string,
  within: ParentNode = document,
): Found {
  return within.querySelector<Found>(selector)!
}

/** Sets properties of an element, such as its text, and returns it. */
export function fill(
  selector: string,
  properties: Partial<HTMLButtonElement | HTMLImageElement>,
  within?: ParentNode,
): HTMLElement {
  return Object.assign(find(selector, within), properties)
}

export function copyOf(template: string): HTMLElement {
  return document.importNode(find('*', find<HTMLTemplateElement>(template).content), true)
}
