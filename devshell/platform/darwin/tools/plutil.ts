/** plutil: `-extract KEY raw -o - FILE`, for string values of an XML property list. */
import fs from 'node:fs'
import type { ToolAnswer } from '../../machine.ts'

export default function plutil([, key, ...rest]: string[]): ToolAnswer {
  const file = rest.at(-1)!
  const text = fs.existsSync(file) ? fs.readFileSync(file, 'utf8') : ''
  const value = new RegExp(`<key>${key}</key>\\s*<string>(.*?)</string>`).exec(text)?.[1]
  return value === undefined
    ? { code: 1, stderr: `${file}: No value at that key path\n` }
    : { stdout: `${value}\n` }
}
