/**
 * Lists the exports that no other module uses, or only tests: `node scripts/unused-exports.ts app/src/lib`. They are
 * places to look at, not faults: what is loaded by a name that is put together at run time is listed too.
 */
import { readModules } from './modules.ts'

const EXPORT =
  /^export (?:async )?(?:function\*?|const|let|class|interface|type|enum) (?<name>[\w$]+)/gm
const TEST = /\.(test|fixture)\.tsx?$|^(bench|tests)\//

const modules = [
  ...readModules([
    'app',
    'bench',
    'devshell',
    'lattice',
    'office-runtime',
    'sandbox',
    'scripts',
    'tests',
  ]),
]
const [folder = ''] = process.argv.slice(2)
for (const [file, { text }] of modules.filter(([file]) => file.startsWith(folder))) {
  const importers = modules.filter(([, { imports }]) => imports.includes(file))
  for (const { groups } of text.matchAll(EXPORT)) {
    const word = new RegExp(`(?<![\\w$])${groups!.name!.replaceAll('$', '\\$')}(?![\\w$])`)
    const users = importers.filter(([, { text }]) => word.test(text))
    if (!users.length) console.log(`${file}: ${groups!.name}`)
    else if (!TEST.test(file) && users.every(([user]) => TEST.test(user)))
      console.log(`${file}: ${groups!.name}, only for tests`)
  }
}
