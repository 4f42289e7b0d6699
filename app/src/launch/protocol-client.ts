/** Makes the client the system's handler of its own links. */
import path from 'node:path'
import type { App } from 'electron'

const SCHEME = 'orvodesk'

/** False when the system refused. */
export function registerOrvodeskProtocolClient(
  app: Pick<App, 'setAsDefaultProtocolClient'>,
  { defaultApp = process.defaultApp, argv = process.argv, execPath = process.execPath } = {},
): boolean {
  try {
    // In a development run the program is Electron itself, which needs the client's script.
    const script = defaultApp && argv[1]
    return script
      ? app.setAsDefaultProtocolClient(SCHEME, execPath, [path.resolve(script)])
      : app.setAsDefaultProtocolClient(SCHEME)
  } catch {
    return false
  }
}
