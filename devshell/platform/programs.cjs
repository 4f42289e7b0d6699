/** Steps in wherever the client starts a program: a system tool is answered by its stand-in, its own program stays played. */
const childProcess = require('node:child_process')
const fs = require('node:fs')
const path = require('node:path')

const OWN_SETTINGS = Object.entries(process.env).filter(([name]) =>
  /^(DEVSHELL_(PLATFORM|MACHINE|CONSTANTS|SWITCHES|HEADLESS)|NODE_OPTIONS)$/.test(name),
)

exports.answerTools = (toolFolder, load) => {
  /** The program and arguments that really run, or nothing when the file has no stand-in. */
  function standInFor(file, args) {
    if (process.platform === 'win32') allowToRun(file)
    const name = path.win32
      .basename(file)
      .toLowerCase()
      .replace(/\.exe$/, '')
    const standIn = path.join(toolFolder, `${name}.ts`)
    if (fs.existsSync(standIn))
      return load('tools.ts').commandFor(name, load(standIn).default, args)
  }

  // Every asynchronous way to start a program ends here; `args` begins with the program's name.
  const { spawn } = childProcess.ChildProcess.prototype
  childProcess.ChildProcess.prototype.spawn = function (options) {
    const command = standInFor(options.file, options.args.slice(1))
    if (command) return spawn.call(this, { ...options, file: command[0], args: command })
    if (options.file === process.execPath) keepOwnSettings(options.envPairs)
    return spawn.call(this, options)
  }

  for (const name of ['spawnSync', 'execFileSync']) {
    const run = childProcess[name]
    childProcess[name] = (file, ...rest) => {
      const args = Array.isArray(rest[0]) ? rest.shift() : []
      const [program, ...programArguments] = standInFor(file, args) ?? [file, ...args]
      return run(program, programArguments, ...rest)
    }
  }
}

/** Windows knows no execute bit, so nobody sets one there. */
function allowToRun(file) {
  const mode = /\.exe$/i.test(file) && fs.statSync(file, { throwIfNoEntry: false })?.mode
  if (mode && !(mode & 0o100)) fs.chmodSync(file, mode | 0o111)
}

/** Electron's program is Electron in any environment, also in one that the client has emptied. */
function keepOwnSettings(pairs) {
  for (const [name, value] of OWN_SETTINGS)
    if (!pairs.some(pair => pair.startsWith(`${name}=`))) pairs.push(`${name}=${value}`)
}
