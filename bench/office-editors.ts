/** How fast large documents show and save, and how long they hold the main thread meanwhile. */
import { createRequire } from 'node:module'
import path from 'node:path'
import { parseXml } from '@rgrove/parse-xml'
import { buildSync } from 'esbuild'
import { connectAgent } from '../tests/editor-agent.ts'
import { watchMainThread } from '../tests/harness/main-thread.ts'
import { createWorkspace } from '../tests/harness/workspace.ts'
import { showOffice } from '../tests/office.ts'
import { CHANGES } from '../tests/office-samples.ts'
import { type Bench, median, timed } from './harness/bench.ts'

type Archives = typeof import('../office-runtime/package/archives.fixture.ts')
type Sheets = typeof import('../office-runtime/sheets/large.fixture.ts')
type Agent = import('../app/src/editor-service/editor-agents.ts').SheetsAgent
type AtomicFile = typeof import('../app/src/lib/atomic-file.ts')

const ROUNDS = 5
const DOCUMENTS = [
  { name: '100 pages', extension: 'docx', module: 'docs', make: 'largeDocx', readyMs: 2000 },
  { name: '50 slides', extension: 'pptx', module: 'slides', make: 'largePptx', readyMs: 2000 },
  { name: '200 PDF pages', extension: 'pdf', module: 'pdf', make: 'largePdf', readyMs: 2000 },
  {
    name: '100,000 cells',
    extension: 'xlsx',
    module: 'sheets',
    make: 'largeWorkbook',
    readyMs: 5000,
  },
] as const

export default async function ({ report, load, folder }: Bench) {
  const { changedParts, partsOf, zipOf } = loadSource<Archives>('package/archives.fixture.ts')
  const { writeFileAtomic } = load<AtomicFile>('src/lib/atomic-file')
  const workspace = await createWorkspace({ platform: 'darwin' })
  try {
    const client = await workspace.start({ signedIn: true })
    const office = await showOffice(workspace, client)
    const agent = await connectAgent(workspace)

    for (const { name, extension, module, make, readyMs } of DOCUMENTS) {
      const fixture = loadSource<Record<string, () => Promise<Uint8Array>>>(
        `${module}/large.fixture.ts`,
      )
      const original = await fixture[make]!()
      const times: Record<'ready' | 'held' | 'save' | 'bare', number[]> = {
        ready: [],
        held: [],
        save: [],
        bare: [],
      }
      for (let round = 0; round < ROUNDS; round++) {
        await office.close()
        const longestHold = await watchMainThread(client)
        const document = await office.open(office.write(`large.${extension}`, original))
        times.ready.push(
          Number(
            client
              .output()
              .match(/(?<="ready","elapsedMs":)\d+/g)!
              .at(-1),
          ),
        )
        if (extension !== 'pdf') {
          await CHANGES[extension](agent, document, '改')
          times.save.push(await timed(document.save))
          const changed = await changedParts(original, document.read())
          if (!changed.length) throw new Error(`${name}: nothing was saved`)
          times.bare.push(await timed(() => repack(original, changed)))
          const { viewId: fileId } = document
          await agent.call('editor_capabilities', { fileId, includeDocument: true })
        }
        times.held.push(await longestHold())
      }
      report(`${name} ready`, { ours: median(times.ready), bare: 0, limit: { value: readyMs } })
      report(`${name} longest hold`, {
        ours: Math.max(...times.held),
        bare: 0,
        limit: { value: 100 },
      })
      if (times.save.length)
        report(`${name} saved`, {
          ours: median(times.save),
          bare: median(times.bare),
          limit: { ratio: 1.5 },
        })
    }

    const { largeCalculation } = loadSource<Sheets>('sheets/large.fixture.ts')
    await office.close()
    const { editor } = await office.open(office.write('formulas.xlsx', await largeCalculation()))
    const holds = await editor.run<number[]>(`(${holdsOfEntries})(${ROUNDS})`)
    report('entry beside 16,000 formulas, longest hold', {
      ours: median(holds),
      bare: 0,
      limit: { value: 100 },
    })
  } finally {
    await workspace.remove()
  }

  async function repack(file: Uint8Array, changed: string[]) {
    const parts = await partsOf(file)
    for (const name of changed) if (parts[name]) parseXml(String(parts[name]))
    writeFileAtomic(path.join(folder, 'bare.zip'), await zipOf(parts))
  }

  /** The runtime's sources are written for the bundler. */
  function loadSource<Module>(file: string): Module {
    const source = path.join(import.meta.dirname, '..', 'office-runtime', file)
    const outfile = path.join(folder, `${file}.cjs`)
    buildSync({ entryPoints: [source], outfile, bundle: true, platform: 'node' })
    return createRequire(outfile)(outfile)
  }
}

/**
 * Runs in the sheets editor's page. Returns for how long the page stood still at most, in ms, after each of some entries
 * on which no formula depends. The first entry isn't counted: all formulas are parsed for it.
 */
async function holdsOfEntries(count: number): Promise<number[]> {
  const { orvoOfficeAgentSheets: sheets } = window as unknown as { orvoOfficeAgentSheets: Agent }
  const { port1, port2 } = new MessageChannel()
  let last = 0
  let longest = 0
  port1.onmessage = () => {
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
    port2.postMessage(0)
  }
  port2.postMessage(0)
  const holds: number[] = []
  for (let row = 0; row <= count; row++) {
    const range = { startRow: row, endRow: row, startColumn: 9, endColumn: 9 }
    const before = await sheets.read({ range })
    if ('error' in before) throw new Error(before.error)
    last = performance.now()
    longest = 0
    const { sheetId, text: expectedText } = before
    await sheets.write({ sheetId, range, expectedText, cells: [[{ value: row }]] })
    holds.push(longest)
  }
  port1.close()
  return holds.slice(1)
}
