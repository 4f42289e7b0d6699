/** What lies at a path, for callers to whom an unreadable path is as good as an absent one. */
import fs from 'node:fs'

export function isDirectory(target: string): boolean {
  return statOrNothing(target)?.isDirectory() ?? false
}

export function isFile(target: string): boolean {
  return statOrNothing(target)?.isFile() ?? false
}

function statOrNothing(target: string): fs.Stats | undefined {
  try {
    return fs.statSync(target, { throwIfNoEntry: false })
  } catch {
    return undefined
  }
}
