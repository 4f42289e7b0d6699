/** The tests in four groups, which run one after the other, each with as many workers as it can use well. */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { defineConfig } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'

const cores = os.availableParallelism()

// The temporary folder lies behind a link on macOS and may have a shortened name on Windows.
process.env.TMPDIR = process.env.TEMP = fs.realpathSync.native(os.tmpdir())

// The tests start the same scripts hundreds of times, and each then loads in half the time.
process.env.NODE_COMPILE_CACHE ??= path.join(import.meta.dirname, 'node_modules', '.cache', 'tests')

/** A client with its Chromium keeps more than one core busy: with many of them at once, all take longer. */
const clients = Math.ceil(cores * 0.6)
const GROUPS = {
  unit: { workers: cores, has: () => true },
  page: {
    workers: clients,
    has: (file: string) => file.startsWith('devshell/') || usesChromium(file),
  },
  client: { workers: clients, has: (file: string) => file.startsWith('tests/') },
  windows: { workers: clients, has: (file: string) => file.endsWith('.windows.test.ts') },
}

/** Vitest starts large files first. Of those that take longest some are small, and would run alone at the end. */
const LONG =
  /(renderer\/render|tests\/(film-picture|first-preparation|office-sheets|quit|typing-chance|video-[a-z]+))(\.windows)?\.test\.ts$/

class LongFilesFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const groupOf = ({ project }: TestSpecification) => project.config.sequence.groupOrder
    const isLong = ({ moduleId }: TestSpecification) => Number(LONG.test(moduleId))
    const sorted = await super.sort(files)
    return sorted.sort((a, b) => groupOf(a) - groupOf(b) || isLong(b) - isLong(a))
  }
}

const RUN_THE_BUILD = ['client', 'windows']

const files = fs
  .globSync(
    '{app,devshell,lattice,native,office-runtime,sandbox,scripts,tests}/**/*.test.{ts,tsx}',
    {
      cwd: import.meta.dirname,
      exclude: ['**/node_modules'],
    },
  )
  .map(file => file.replaceAll('\\', '/'))
/** A file belongs to the last group that has it. */
const byGroup = Map.groupBy(
  files,
  file => Object.entries(GROUPS).findLast(([, { has }]) => has(file))![0],
)

export default defineConfig({
  test: {
    sequence: { sequencer: LongFilesFirst },
    projects: Object.entries(GROUPS).map(([name, { workers }], groupOrder) => ({
      test: {
        name,
        include: byGroup.get(name) ?? [],
        maxWorkers: Math.ceil(Math.min(workers, 8)),
        sequence: { groupOrder },
        globalSetup: RUN_THE_BUILD.includes(name) ? './tests/harness/built-client.ts' : [],
        setupFiles: ['./tests/harness/patience.ts'],
        // Real programs are started, also on slow machines.
        testTimeout: 120_000,
        hookTimeout: 120_000,
        expect: { poll: { timeout: 60_000 } },
      },
    })),
  },
})

/** By its own imports, or those of a fixture beside it. */
function usesChromium(file: string): boolean {
  const filePath = path.resolve(import.meta.dirname, file)
  if (!fs.existsSync(filePath)) return false
  const text = fs.readFileSync(filePath, 'utf8')
  if (/from '[./]+(devshell\/(fixture|driver|chromium)|tests\/client)/.test(text)) return true
  return [...text.matchAll(/from '(\.[^']*fixture)(?:\.ts)?'/g)].some(([, fixture]) =>
    usesChromium(path.join(path.dirname(filePath), `${fixture}.ts`)),
  )
}
