/** Keeps a page's zoom for its host, as Electron does: where the session has a folder, also across starts. */
import fs from 'node:fs'
import path from 'node:path'

export function createZoomMemory(folder: string | undefined) {
  const file = folder && path.join(folder, 'zoom.json')
  const factors: Record<string, number> =
    file && fs.existsSync(file) ? JSON.parse(fs.readFileSync(file, 'utf8')) : {}
  const hostOf = (url: string) => URL.parse(url)?.host ?? ''

  return {
    read: (url: string) => factors[hostOf(url)] ?? 1,
    remember(url: string, factor: number) {
      factors[hostOf(url)] = factor
      if (!file) return
      fs.mkdirSync(path.dirname(file), { recursive: true })
      fs.writeFileSync(file, JSON.stringify(factors))
    },
  }
}
