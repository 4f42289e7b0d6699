/** Checks types, imports and style; prints every fault and ends with 1 when there is one. */
import { spawn } from 'node:child_process'
import path from 'node:path'
import { findCircles, findForbiddenImports } from './imports.ts'

const modules = path.join(import.meta.dirname, '..', 'node_modules')
const compiler = path.join(modules, 'typescript', 'bin', 'tsc')
const formatter = path.join(modules, '@biomejs', 'biome', 'bin', 'biome')

export async function check(): Promise<boolean> {
  const results = await Promise.all([
    run(compiler, '-p', 'app', '--noEmit', '--incremental', 'false'),
    run(compiler, '-p', 'app/tsconfig.preload.json'),
    run(compiler, '-p', 'app/tsconfig.page.json'),
    run(compiler, '-p', 'app/tsconfig.video.json'),
    run(compiler, '-p', 'lattice'),
    run(compiler, '-p', 'office-runtime'),
    run(compiler, '-p', 'office-runtime/tsconfig.page.json'),
    run(compiler, '-p', 'office-runtime/tsconfig.mixed.json'),
    run(compiler, '-p', '.'),
    run(formatter, 'check', '--error-on-warnings', '.'),
    checkImports(),
  ])
  return results.every(Boolean)
}

function checkImports() {
  const faults = [...findForbiddenImports(), ...findCircles()]
  for (const fault of faults) console.error(fault)
  return faults.length === 0
}

function run(program: string, ...args: string[]): Promise<boolean> {
  const child = spawn(process.execPath, [program, ...args], {
    cwd: path.dirname(modules),
    stdio: 'inherit',
  })
  return new Promise(resolve => child.once('exit', code => resolve(code === 0)))
}

if (import.meta.main && !(await check())) process.exit(1)
