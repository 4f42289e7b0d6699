/**
 * Lets a built client run without the shell's program: `node --require ./devshell/register.cjs SCRIPT ARGS`.
 * A client that ends before it asks for `electron` pays for nothing but this file.
 */
const { enableCompileCache, registerHooks } = require('node:module')
const path = require('node:path')
const { pathToFileURL } = require('node:url')

const LAYER = pathToFileURL(path.join(__dirname, 'electron.ts')).href
const CACHE = path.join(__dirname, '..', 'node_modules', '.cache', 'devshell')

// There is no shell in worker threads, which may not change the folder, nor where its program plays plain Node.js.
if (!process.chdir.disabled && !process.env.ELECTRON_RUN_AS_NODE) {
  process.type = 'browser'
  process.defaultApp = true
  process.resourcesPath = __dirname
  Object.defineProperties(process.versions, {
    electron: { get: () => require('electron/package.json').version, enumerable: true },
    chrome: { value: '156.0.0.0', enumerable: true },
  })
  stayForOwnProcesses()

  registerHooks({
    resolve(specifier, context, next) {
      if (!/^electron(\/main|\/common)?$/.test(specifier)) return next(specifier, context)
      enableCompileCache(CACHE) // the layer then loads in a fifth of the time
      return { url: LAYER, shortCircuit: true }
    },
  })
}

/** A client that starts its own program again gets the shell again. */
function stayForOwnProcesses() {
  const option = `--require ${JSON.stringify(__filename)}`
  const given = process.env.NODE_OPTIONS ?? ''
  if (!given.includes(option)) process.env.NODE_OPTIONS = `${given} ${option}`.trim()
}
