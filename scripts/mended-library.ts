/** Faults of a library that only its own text can mend, while it is bundled. */
import fs from 'node:fs'

export type Mend = [fault: string | RegExp, mend: string | ((fault: string) => string)]

/** Returns a script of a library with its faults replaced. The build fails when an update has changed one of them. */
export function readMended(file: string, mends: Mend[]): string {
  return mends.reduce(
    (text, [fault, mend]) => {
      const mended = text.replaceAll(fault, typeof mend === 'string' ? () => mend : mend)
      if (mended === text) throw new Error(`${file} no longer has "${fault}"`)
      return mended
    },
    fs.readFileSync(file, 'utf8'),
  )
}
