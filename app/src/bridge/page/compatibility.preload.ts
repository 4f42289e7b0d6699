/** Sends the installer of compatibility.page.ts into the page's own world, together with its parts. */
import { runInThisContext } from 'node:vm'
import { contextBridge } from 'electron'
import {
  installPageCompatibility,
  type PageWorldParts,
  type PageWorldSettings,
} from './compatibility.page'
import type { PageFileDelivery } from './file-delivery'

/** The text holds the client's own functions and nothing else; data crosses as the argument. */
export function installMainWorldCompatibility(
  parts: PageWorldParts,
  settings: PageWorldSettings,
): PageFileDelivery {
  const members = Object.entries(parts).map(([name, part]) => `${name}: ${part}`)
  const source = `(function (settings) {
    return (${installPageCompatibility})(window.orvoDesktopBridge, settings, { ${members.join()} })
  })`
  // Not `eval`: the page's content security policy binds this world too.
  return contextBridge.executeInMainWorld({ func: runInThisContext(source), args: [settings] })
}
