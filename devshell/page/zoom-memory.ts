/** Keeps a page's zoom for its host, as the shell does: in the default session also across starts. */
import fs from 'node:fs'
import path from 'node:path'
import type { Session } from 'electron'

/**
 * Filled from the file on a session's first use, after which reads come from memory. A change made
 * to the file by anything else goes unnoticed and is lost at the next write.
 */
const known = new WeakMap<Session, Record<string, number>>()

export function readZoom(session: Session, url: string): number {
  return factorsOf(session)[hostOf(url)] ?? 1
}

export function rememberZoom(session: Session, url: string, factor: number) {
  const factors = factorsOf(session)
  factors[hostOf(url)] = factor
  const file = fileOf(session)
  // Without a storage path the factors last only as long as the session object.
  if (!file) return
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, JSON.stringify(factors))
}

function factorsOf(session: Session): Record<string, number> {
  let factors = known.get(session)
  if (!factors) {
    const file = fileOf(session)
    factors = file && fs.existsSync(file) ? JSON.parse(fs.readFileSync(file, 'utf8')) : {}
    known.set(session, factors!)
  }
  return factors!
}

function fileOf(session: Session): string | null {
  return session.storagePath && path.join(session.storagePath, 'zoom.json')
}

function hostOf(url: string): string {
  // The host includes a port, so localhost:3000 and localhost:4000 keep separate factors.
  return URL.parse(url)?.host ?? ''
}
