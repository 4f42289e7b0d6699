/**
 * Puts together the video editor for agents that work without the client: everything but its packages. Whoever installs it
 * fills `common/dependencies` from the package list there, with install scripts turned off, and runs
 * `video-workspace/standalone/install.js`.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { BUILD_FOLDER } from './build-folder.ts'
import { compileLattice } from './video-runtime.ts'

const APPLICATION = path.join(import.meta.dirname, '..', 'app')
const BUILT = path.join(BUILD_FOLDER, 'src')
/** The parts of the built client that the editor needs. */
const SCRIPTS = [
  'lib',
  ...[
    'engine',
    'fonts',
    'runtime',
    'shared',
    'standalone',
    'picture-crop.js',
    'runtime-layout.js',
  ].map(name => path.join('video-workspace', name)),
]
const PAGE = path.join('video-workspace', 'ui')
const LATTICE = ['lattice', '@lattice/player', '@lattice/renderer', '@lattice/bundler']
/** In the versions that the client itself is built with. */
const SHARED_PACKAGES = [
  'react',
  'react-dom',
  '@emotion/react',
  '@emotion/styled',
  '@mui/material',
  '@radix-ui/react-dialog',
  '@radix-ui/react-tooltip',
  'clsx',
  'tailwind-merge',
  'framer-motion',
  'lucide-react',
  'playwright-core',
  '@babel/parser',
]
const ESBUILD_VERSION = '0.25.12'

/** To be called after a build, with an empty folder. */
export async function stageStandaloneEditor(root: string) {
  for (const name of SCRIPTS) copy(path.join(BUILT, name), path.join(root, name))
  copy(path.join(APPLICATION, 'src', PAGE), path.join(root, PAGE))

  const dependencies = path.join(root, 'common', 'dependencies')
  fs.mkdirSync(dependencies, { recursive: true })
  const archives = await packLattice(dependencies)
  const record = JSON.parse(fs.readFileSync(path.join(APPLICATION, 'package.json'), 'utf8'))
  const versions = { ...record.devDependencies, ...record.dependencies }
  const list = {
    name: 'orvodesk-video-standalone',
    version: '1.0.0',
    private: true,
    dependencies: {
      ...archives,
      ...Object.fromEntries(SHARED_PACKAGES.map(name => [name, versions[name]])),
      esbuild: ESBUILD_VERSION,
    },
  }
  fs.writeFileSync(path.join(dependencies, 'package.json'), `${JSON.stringify(list, null, 2)}\n`)
}

function copy(from: string, to: string) {
  const filter = (file: string) => !/\.(test|fixture)\.\w+$/.test(file)
  fs.cpSync(from, to, { recursive: true, filter })
}

/** Our own packages are in no registry. Returns where the package list finds them, by name. */
async function packLattice(folder: string): Promise<Record<string, string>> {
  const files = await compileLattice()
  const scratch = fs.mkdtempSync(path.join(os.tmpdir(), 'lattice-'))
  try {
    return Object.fromEntries(
      LATTICE.map(name => {
        const source = path.join(scratch, name)
        const own = [...files]
          .map(([file, text]) => [path.relative(name, file), text] as const)
          .filter(([inside]) => !inside.startsWith('..'))
          .sort(([one], [other]) => (one < other ? -1 : 1))
        for (const [inside, text] of own) {
          fs.mkdirSync(path.join(source, 'package'), { recursive: true })
          fs.writeFileSync(path.join(source, 'package', inside), text)
        }
        // An update is installed only if the name differs: the version stays the same.
        const hash = createHash('sha256').update(JSON.stringify(own)).digest('hex').slice(0, 12)
        const archive = `${name.replace('@', '').replace('/', '-')}-${hash}.tgz`
        execFileSync('tar', ['-czf', path.join(folder, archive), '-C', source, 'package'])
        return [name, `file:${archive}`]
      }),
    )
  } finally {
    fs.rmSync(scratch, { recursive: true })
  }
}

if (import.meta.main) {
  const folder = path.join(BUILD_FOLDER, 'video-standalone')
  fs.rmSync(folder, { recursive: true, force: true })
  await stageStandaloneEditor(folder)
}
