/** Faults of a library that only its own text can mend, while it is bundled. */
import fs from 'node:fs'

/** Returns a script of a library with its faults replaced. The build fails when an update has changed one of them. */
export function readMended(file: string, mends: [fault: string, mend: string][]): string {
  return mends.reduce(
    (text, [fault, mend]) => {
      if (!text.includes(fault)) throw new Error(`${file} no longer has "${fault}"`)
      return text.replaceAll(fault, () => mend)
    },
    fs.readFileSync(file, 'utf8'),
  )
}
