/** Deploying a large runtime beside `unzip`, and a downloaded one beside `md5sum` and `unzip`. */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import { type Bench, median } from './harness/bench.ts'

const ROUNDS = 3

/** In a process of its own, so that its memory and its main thread can be told apart. */
const DEPLOY = `
const [runtimes, expectedMd5] = process.argv.slice(1)
const [startedAt, memory] = [performance.now(), process.memoryUsage().rss]
const { createArchiveDeployer } = require(runtimes + '/deployment/archive-deployer')
const { runArchiveExtract: extract } = require(runtimes + '/archives/extractor')
const delays = perf_hooks.monitorEventLoopDelay({ resolution: 1 })
delays.enable()
createArchiveDeployer({ log() {} })
  .deploy({ archivePath: 'runtime.zip', destinationDir: 'out', archiveRoot: 'runtime', extract, expectedMd5 })
  .then(() => console.log(JSON.stringify({
    ms: performance.now() - startedAt,
    blockMs: delays.max / 1e6,
    megabytes: (process.resourceUsage().maxRSS * 1024 - memory) / 2 ** 20,
  })))`

export default async function ({ report, folder }: Bench) {
  // Runs in the scratch folder, which is why runtime.zip and out can be relative names, here and
  // in DEPLOY. It blocks until the program ends and throws if that fails.
  const run = (program: string, ...args: string[]) =>
    execFileSync(program, args, { cwd: folder, encoding: 'utf8' })
  // With force, a missing folder is no error, as before the first round.
  const clear = () => fs.rmSync(path.join(folder, 'out'), { recursive: true, force: true })
  const timed = (program: string, ...args: string[]) => {
    const start = performance.now()
    run(program, ...args)
    return performance.now() - start
  }

  writeRuntime(path.join(folder, 'runtime'))
  // -m deletes the folder once it is in the archive, so the files don't take up the disk twice. -1
  // picks the fastest compression.
  run('zip', '-q', '-1', '-r', '-m', 'runtime.zip', 'runtime')
  // md5sum prints 32 hexadecimal digits and then the file name, which is cut off here.
  const digest = run('md5sum', 'runtime.zip').slice(0, 32)
  const runtimes = path.join(BUILD_FOLDER, 'src', 'runtimes')

  for (const md5 of ['', digest]) {
    const rounds = Array.from({ length: ROUNDS }, () => {
      clear()
      // With -e there is no script path in argv, so the two arguments start at index 1, where
      // DEPLOY takes them. Its one line of JSON is all that it prints, and becomes the figures of
      // the round.
      const ours = JSON.parse(run(process.execPath, '-e', DEPLOY, runtimes, md5))
      // Emptied again, because unzip would ask before it overwrites the files that the deployer
      // has just written.
      clear()
      // With a digest the deployer has to check the archive as well, so the bare side then pays
      // for md5sum and unzip together.
      const digestMs = md5 ? timed('md5sum', 'runtime.zip') : 0
      return { ...ours, bareMs: digestMs + timed('unzip', '-q', 'runtime.zip', '-d', 'out') }
    })
    // The median is taken for each figure by itself, so time and memory in one report may stem
    // from different rounds.
    const figure = (name: string) => median(rounds.map(round => round[name]))
    const name = `20,000 files, 500 MB${md5 && ', with digest'}`
    report(name, { ours: figure('ms'), bare: figure('bareMs'), limit: { ratio: 1.2 } })
    report('  extra memory', {
      ours: figure('megabytes'),
      bare: 0,
      unit: 'MB',
      limit: { value: 150 },
    })
    report('  longest block', { ours: figure('blockMs'), bare: 0, limit: { value: 50 } })
  }
}

/** Many small files and ten large ones, cut from a real program so that they compress like one. */
function writeRuntime(root: string) {
  const source = fs.readFileSync(process.execPath)
  let position = 0
  for (let index = 0; index < 20_000; index++) {
    // Indexes 0, 2000 and so on up to 18,000 give the ten large files, 200 MB together. The others
    // spread over 1000 to 28,999 bytes, about 300 MB: index 4 gives 31,676 % 28,000 + 1000 = 4676.
    const size = index % 2000 === 0 ? 20_000_000 : 1000 + ((index * 7919) % 28_000)
    // Starts over when the rest of the program is too short, since subarray would silently return
    // fewer bytes than asked for.
    if (position + size > source.length) position = 0
    // 256 files share a package and 16 a module: file 300 goes to package-1/module-18.
    const folder = path.join(root, `package-${index >> 8}`, `module-${index >> 4}`)
    fs.mkdirSync(folder, { recursive: true })
    fs.writeFileSync(path.join(folder, `file-${index}`), source.subarray(position, position + size))
    position += size
  }
}
