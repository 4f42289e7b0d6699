/**
 * What the agent's video skill does with the video editor that it brings along, before it runs the editor's own
 * installer. In place of a registry it takes the packages of this checkout.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { packageFolder } from '../../../scripts/video-runtime.ts'

const APPLICATION = path.join(import.meta.dirname, '..', '..', '..', 'app')

export function prepareStandaloneEditor(root: string) {
  const dependencies = path.join(root, 'common', 'dependencies')
  installPackages(dependencies)
  fs.mkdirSync(path.join(dependencies, 'scripts'))
  fs.copyFileSync(
    path.join(import.meta.dirname, 'build-video-workbench.cjs'),
    path.join(dependencies, 'scripts', 'build-video-workbench.js'),
  )
  writeSourceManifest(root)
}

/** Previews that were built with other templates or shared modules are out of date. */
function writeSourceManifest(root: string) {
  const hash = createHash('sha256')
  for (const name of ['runtime', 'shared']) {
    const folder = path.join(root, 'video-workspace', name)
    for (const file of fs.readdirSync(folder, { recursive: true, encoding: 'utf8' }).sort())
      if (fs.statSync(path.join(folder, file)).isFile())
        hash.update(`${name}/${file}\n`).update(fs.readFileSync(path.join(folder, file)))
  }
  const manifest = { commonSourceHash: hash.digest('hex'), nodeMinimum: '20.19.0' }
  fs.writeFileSync(path.join(root, 'source-manifest.json'), JSON.stringify(manifest))
}

/** As `npm install --ignore-scripts` would. */
function installPackages(folder: string) {
  const list = JSON.parse(fs.readFileSync(path.join(folder, 'package.json'), 'utf8'))
  const store = path.join(folder, 'node_modules')
  const installed = new Map<string, string>()

  for (const [name, version] of Object.entries<string>(list.dependencies)) {
    if (!version.startsWith('file:')) {
      install(name, APPLICATION, folder)
      continue
    }
    const target = path.join(store, name)
    fs.mkdirSync(target, { recursive: true })
    const archive = path.join(folder, version.slice('file:'.length))
    execFileSync('tar', ['-xzf', archive, '-C', target, '--strip-components=1'])
  }
  // Only the archive of our bundler asks for it.
  install('rolldown', path.join(APPLICATION, '..', 'lattice', 'bundler'), folder)

  /** Another version than the one that all share lies below its user. */
  function install(name: string, from: string, user: string) {
    const source = packageFolder(name, from)
    if (installed.get(name) === source) return
    const target = path.join(installed.has(name) ? user : folder, 'node_modules', name)
    if (fs.existsSync(target)) return
    if (!installed.has(name)) installed.set(name, source)
    const isOwn = (file: string) => !file.startsWith(path.join(source, 'node_modules'))
    fs.cpSync(source, target, { recursive: true, filter: isOwn })
    const record = JSON.parse(fs.readFileSync(path.join(source, 'package.json'), 'utf8'))
    const needed = { ...record.dependencies, ...record.optionalDependencies }
    for (const dependency of Object.keys(needed))
      if (isInstalled(dependency, source)) install(dependency, source, target)
  }
}

/** Whether npm has installed the package: it leaves out programs for other systems. */
function isInstalled(name: string, from: string): boolean {
  try {
    return Boolean(packageFolder(name, from))
  } catch {
    return false
  }
}
