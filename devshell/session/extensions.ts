/**
 * `session.extensions`. Chromium no longer loads Manifest V2, which Electron does: the background scripts run in a
 * hidden page instead, without any `chrome.*` API. Content scripts are not run.
 */
import { createHash, randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { Extensions, Session, WebContents } from 'electron'
import { makers } from '../makers.ts'
import { shellObject } from '../shell-object.ts'

export function createExtensions(getSession: () => Session): Extensions {
  const backgroundPages = new Map<string, WebContents>()

  return shellObject<Extensions>('session.extensions', {
    async loadExtension(folder) {
      const read = (file: string) => fs.readFileSync(path.join(folder, file), 'utf8')
      const manifest = JSON.parse(read('manifest.json'))
      const scripts: string[] = (manifest.background?.scripts ?? []).map(read)
      const id = idOf(folder)
      const url = `chrome-extension://${id}/`
      if (scripts.length) openBackgroundPage(id, url, scripts)
      const { name, version } = manifest
      return { id, dynamicId: randomUUID(), url, manifest, name, version, path: folder }
    },
    removeExtension,
  })

  function removeExtension(id: string) {
    const page = backgroundPages.get(id)
    backgroundPages.delete(id)
    if (page && !page.isDestroyed()) page.close()
  }

  /** As in Electron, the page has its address only some time after the extension has loaded. */
  function openBackgroundPage(id: string, baseUrl: string, scripts: string[]) {
    const page = makers.createContents({ session: getSession() })
    removeExtension(id)
    backgroundPages.set(id, page)
    page.getType = () => 'backgroundPage'
    const run = async () => {
      await page.loadURL('about:blank')
      for (const script of scripts) await page.executeJavaScript(`${script}\n;undefined`)
      page.getURL = () => `${baseUrl}_generated_background_page.html`
    }
    run().catch(error => page.isDestroyed() || console.error(error))
  }
}

/** Chromium's id of an unpacked extension: the hash of its path, written with the letters a to p. */
function idOf(folder: string): string {
  const digits = createHash('sha256').update(folder).digest('hex').slice(0, 32)
  return digits.replace(/./g, digit => String.fromCharCode(97 + Number.parseInt(digit, 16)))
}
