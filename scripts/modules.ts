/** Which of our own modules imports which, types included. */
import fs from 'node:fs'
import path from 'node:path'

const ROOT = path.join(import.meta.dirname, '..')
const IMPORT = /\b(?:from |import |import\(|require\()'(\.[^']+)'/g
const ENDINGS = ['', '.ts', '.tsx', '/index.ts', '/index.tsx']

export interface Module {
  text: string
  imports: string[]
}

/** Our modules, by their paths from the top of the checkout. */
export function readModules(folders: string[]): Map<string, Module> {
  const files = fs
    .globSync(
      folders.map(folder => `${folder}/**/*.{ts,tsx}`),
      { cwd: ROOT, exclude: ['**/node_modules'] },
    )
    .map(file => file.replaceAll(path.sep, '/'))
  const known = new Set(files)
  return new Map(
    files.map(file => {
      const text = fs.readFileSync(path.join(ROOT, file), 'utf8')
      const imports = Array.from(text.matchAll(IMPORT), ([, name]) => {
        const target = path.posix.join(path.posix.dirname(file), name!).replace(/\.js$/, '')
        return ENDINGS.map(ending => target + ending).find(file => known.has(file)) ?? file
      })
      return [file, { text, imports: imports.filter(target => target !== file) }]
    }),
  )
}
