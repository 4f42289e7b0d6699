/** One running Wine with its own registry, named objects and screen, so that no test sees another's. */
import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { promisify } from 'node:util'
import { startHost } from './host.ts'
import { isWinePrepared, WINE, WINE_FOLDER, WINE_SERVER, wineEnvironment } from './setup.ts'

const GUEST = path.join(import.meta.dirname, 'guest.cjs')

/** An absolute path of Linux, also as an option's value, as Wine names it. */
export const toWinePath = (text: string) =>
  text.replace(
    /^(--[\w-]+=)?(\/[^/]+\/.*)/,
    (_, option = '', file) => `${option}Z:${file.replaceAll('/', '\\')}`,
  )

export async function startWine(folder: string) {
  if (!isWinePrepared()) throw new Error('Wine is not prepared: run "npm test" once')
  const prefix = clonePrefix(path.join(folder, 'prefix'))
  const screen = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1280x800x24'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const [display] = await once(screen.stdout, 'data')
  const host = await startHost()
  const env = {
    ...wineEnvironment(prefix),
    DISPLAY: `:${Number(display)}`,
    NODE_OPTIONS: `--require ${JSON.stringify(toWinePath(GUEST))}`,
    NODE_PATH: toWinePath(path.join(WINE_FOLDER, 'node_modules')),
    DEVSHELL_HOST_PORT: String(host.port),
    ORVODESK_CHROMIUM: 'lent-chromium',
  }

  // Started by a test's program, Wine's services would hold that program's output open.
  const options = { env: { ...process.env, ...env }, stdio: 'ignore' } as const
  await once(spawn(WINE_SERVER, ['--persistent=60'], options), 'exit')
  await once(spawn(WINE, ['wineboot'], options), 'exit')

  return {
    env,
    drive: host.drive,
    async stop() {
      await promisify(execFile)(WINE_SERVER, ['--kill'], options).catch(() => {}) // it has ended already
      host.close()
      screen.kill()
    },
  }
}

/** The prepared prefix's 700 MB of system files are shared; what tests change is the clone's own. */
function clonePrefix(prefix: string): string {
  const original = path.join(WINE_FOLDER, 'prefix')
  const system = path.join('drive_c', 'windows')
  const isOwn = (file: string) => file !== path.join(original, system)
  fs.cpSync(original, prefix, { recursive: true, verbatimSymlinks: true, filter: isOwn })
  fs.symlinkSync(path.join(original, system), path.join(prefix, system))
  return prefix
}
