/**
 * Shows pictures from the film's SVG sprites. Chromium draws a part of another SVG file only where both have one origin,
 * and the page has an origin that nothing is the same as: it makes a copy of its own.
 */
import { hold } from 'lattice'

/** Returns how to stop. */
export function showSprites(region: Element): () => void {
  const copies = new Map<string, Promise<string>>()
  const loading = new Map<SVGUseElement, () => void>()

  function release(use: SVGUseElement) {
    loading.get(use)?.()
    loading.delete(use)
  }

  async function copyOf(file: string) {
    const answer = await fetch(file)
    return URL.createObjectURL(await answer.blob())
  }

  async function show(use: SVGUseElement) {
    const { baseVal } = use.href
    const { protocol, hash, href } = new URL(baseVal, location.href)
    if (!hash || protocol === 'blob:' || baseVal.startsWith('#')) return
    release(use)
    loading.set(use, hold('sprite'))
    const file = href.slice(0, -hash.length)
    const copy = copies.get(file) ?? copyOf(file)
    copies.set(file, copy)
    const address = await copy.catch(() => undefined)
    if (use.href.baseVal !== baseVal) return // it shows another picture by now
    if (address) use.href.baseVal = address + hash
    else release(use)
  }

  function look() {
    for (const use of loading.keys()) if (!use.isConnected) release(use)
    region.querySelectorAll('use').forEach(show)
  }

  const settle = ({ target }: Event) => {
    if (target instanceof SVGUseElement) release(target)
  }
  const observer = new MutationObserver(look)
  observer.observe(region, {
    subtree: true,
    childList: true,
    attributeFilter: ['href', 'xlink:href'],
  })
  for (const name of ['load', 'error']) region.addEventListener(name, settle, true)
  look()
  return () => {
    observer.disconnect()
    for (const name of ['load', 'error']) region.removeEventListener(name, settle, true)
  }
}
