/**
 * Pictures that move by themselves can keep a page from ever being drawn on command. The browser can show them still, but
 * then stops the animations of SVG as well, so that films with these go without it.
 */
import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'

const SWITCH = '--blink-settings=imageAnimationPolicy=2'
/** As an element's name in a script, and in a drawing. */
const SVG_ANIMATION =
  /["'`](animate(Motion|Transform)?|set)["'`]|<(animate(Motion|Transform)?|set)[\s>]/

/** Returns the browser's switches for a film with this bundle and these files. */
export async function stillPictures(bundle: string, assets: string): Promise<string[]> {
  const files = [...(await filesIn(bundle, '.js')), ...(await filesIn(assets, '.svg'))]
  for (const file of files) {
    const text = await readFile(file, 'utf8').catch(() => '') // a folder can have such a name
    if (SVG_ANIMATION.test(text)) return []
  }
  return [SWITCH]
}

async function filesIn(folder: string, ending: string): Promise<string[]> {
  const names = await readdir(folder, { recursive: true }).catch(() => []) // a film may have no files
  return names
    .filter(name => name.toLowerCase().endsWith(ending))
    .map(name => path.join(folder, name))
}
