/** A covered page's drag regions swallow the mouse even below the overlay, so they are switched off while it shows. */
import type { WebContents } from 'electron'

const NO_DRAG = '* { -webkit-app-region: no-drag !important; }'

type StyledPage = Pick<WebContents, 'insertCSS' | 'isDestroyed' | 'removeInsertedCSS'>

export function createDragRegions() {
  /** The key is missing while the style is being inserted. */
  const styles = new Map<StyledPage, { key?: string }>()

  return {
    suppress(pages: StyledPage[]) {
      for (const page of pages) if (!styles.has(page) && !page.isDestroyed()) void insert(page)
    },

    restore() {
      for (const [page, { key }] of styles) if (key) void remove(page, key)
      styles.clear()
    },
  }

  async function insert(page: StyledPage) {
    const style: { key?: string } = {}
    styles.set(page, style)
    try {
      style.key = await page.insertCSS(NO_DRAG, { cssOrigin: 'author' })
      if (styles.get(page) !== style) await remove(page, style.key) // restored meanwhile
    } catch {
      if (styles.get(page) === style) styles.delete(page) // tried again when the overlay resurfaces
    }
  }
}

async function remove(page: StyledPage, key: string) {
  try {
    if (!page.isDestroyed()) await page.removeInsertedCSS(key)
  } catch {
    // The style has gone with its document.
  }
}
