import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { bundleForExport, bundleForPreview } from './index.ts'

/** Two files of the project and one beside it; returns what both tools say to a film that begins with this import. */
async function bundle(statement: string) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'bundle-'))
  onTestFinished(() => fs.rmSync(folder, { recursive: true, force: true }))
  const write = (file: string, text: string) => {
    fs.mkdirSync(path.dirname(path.join(folder, file)), { recursive: true })
    fs.writeFileSync(path.join(folder, file), text)
  }
  write('secret.ts', 'export default "secret"')
  write('templates/start.ts', 'import "film"')
  write('project/data.json', '{ "title": "早安" }')
  write('project/notes.txt', 'text')
  write('project/part/index.tsx', 'export default () => <p>part</p>')
  write('project/index.ts', 'export default 1')
  fs.symlinkSync('../secret.ts', path.join(folder, 'project/link.ts'))
  write('project/film.tsx', `// A film.\n${statement.replace('$', folder)}\nconsole.log(it)`)
  const output = path.join(folder, 'film.js')
  const options = {
    entry: 'start',
    output,
    project: path.join(folder, 'project'),
    templates: path.join(folder, 'templates'),
    modules: path.join(import.meta.dirname, '..', '..'),
    aliases: { 'lattice-tool': path.join(folder, 'secret.ts') },
    generated: { start: `import ${JSON.stringify(path.join(folder, 'project/film'))}` },
    transform(text: string, file: string) {
      if (text.includes('<<')) throw new Error(`${file}: Unexpected token`)
      return `${text}\nconsole.log("from ${file}")`
    },
    define: {},
  }
  const outcomes: string[] = []
  for (const tool of [bundleForPreview, bundleForExport])
    outcomes.push(
      await tool(options).then(
        () => fs.readFileSync(output, 'utf8'),
        error => error.message,
      ),
    )
  return outcomes
}

test.each([
  [`import it from './data.json'`, '早安'],
  [`import it from './part'`, 'from part/index.tsx'],
  [`import it from '.'`, 'from index.ts'],
  [`import { ramp as it } from 'lattice'`, 'The points of a ramp must grow'],
])('a project may %s', async (statement, content) => {
  for (const script of await bundle(statement)) expect(script).toContain(content)
})

test.each([
  `import it from '../secret'`,
  `import it from '$/secret.ts'`,
  `import it from '../absent'`,
  `import it from './link'`,
  `import it from './notes.txt'`,
  `import it from 'react-dom'`,
  `import it from '@lattice/renderer'`,
  `import it from 'lattice-tool'`,
  `import it from 'node:fs'`,
  `const it = import('../secret')`,
  `const it = require('../secret')`,
])('a project may not %s', async statement => {
  const [preview, film] = await bundle(statement)
  expect(preview).toMatch(/^film.tsx:2: .*(not a file of this project|can import|can't import)/)
  expect(film).toMatch(/not a file of this project|can import|can't import/)
})

test('a file that a tool finds by itself never gets into a film', async () => {
  // esbuild reads every file whose name fits.
  const search = `const it = import('${'../'.repeat(20)}$/sec' + name, { with: { type: 'text' } })`
  const [preview, film] = await bundle(search)
  expect(preview).toMatch(/can't contain this file .*secret.ts/)
  expect(film).not.toContain('"secret"')
})

test('a mistake in a source is told with its own place alone', async () => {
  const [preview] = await bundle('const it = <<')
  expect(preview).toBe('film.tsx: Unexpected token')
})
