/** Finds the built client's constants by their names, so that a test can shorten one wait and no other of its length. */
import fs from 'node:fs'
import path from 'node:path'
import { BUILD_FOLDER } from '../../scripts/build-folder.ts'

/** New values by the constant's name. A name that several modules use is written "module-name:NAME". */
export type Constants = Record<string, number | number[]>

let sources: [file: string, text: string][] | undefined

export function locateConstants(constants: Constants) {
  return Object.entries(constants).map(([key, value]) => {
    const [name = '', module = ''] = key.split(':').reverse()
    const definition = new RegExp(`^(const |exports\\.)${name} = `, 'm')
    const isModule = (file: string) => !module || file.endsWith(path.normalize(`/${module}.js`))
    sources ??= readSources()
    const files = sources
      .filter(([file, text]) => isModule(file) && definition.test(text))
      .map(([file]) => file)
    if (files.length !== 1)
      throw new Error(`${key} is defined in ${files.length} modules: ${files}`)
    return { file: files[0]!, name, value }
  })
}

function readSources(): [string, string][] {
  return fs
    .globSync('**/*.js', { cwd: BUILD_FOLDER, exclude: ['**/*.{page,preload}.js', 'resources/**'] })
    .map(file => path.join(BUILD_FOLDER, file))
    .map(file => [file, fs.readFileSync(file, 'utf8')])
}
