/** Gives named constants of the built client other values as their modules load, so that a test need not wait. */
const Module = require('node:module')
const path = require('node:path')

/** `changes` is a list of `{ file, name, value }`. */
exports.changeConstants = changes => {
  const compile = Module.prototype._compile
  Module.prototype._compile = function (source, file, ...rest) {
    const changed = changes
      .filter(change => path.resolve(change.file) === file)
      .reduce(rewrite, source)
    return compile.call(this, changed, file, ...rest)
  }
}

/** The old value stays in the text, unused: its end need not be found, and line numbers hold. */
function rewrite(source, { name, value }) {
  const definition = new RegExp(`^(?:const |exports\\.)${name} = (?!.*void 0;$)`, 'm')
  return source.replace(definition, start => `${start}true ? ${JSON.stringify(value)} : `)
}
