/** What a file of `bench/` gets to measure with. Every figure is printed as one row, beside its bare equivalent. */
import { createRequire } from 'node:module'
import path from 'node:path'
import { BUILD_FOLDER } from '../../scripts/build-folder.ts'

interface Figure {
  ours: number
  bare: number
  unit?: string
  /** The most that is allowed: as a multiple of the bare figure, or as a value. */
  limit?: { ratio?: number; value?: number }
}

interface Comparison extends Pick<Figure, 'limit'> {
  ours: () => unknown
  bare: () => unknown
  rounds?: number
}

export type Bench = ReturnType<typeof createBench>

const require = createRequire(path.join(BUILD_FOLDER, 'index.js'))

export const HEADING = row('', 'ours', 'bare', 'ratio', 'limit')

export function createBench(subject: string, folder: string) {
  function report(name: string, { ours, bare, unit = 'ms', limit: { ratio, value } = {} }: Figure) {
    const amount = (figure: number) => `${Number(figure.toPrecision(3))} ${unit}`
    const isOver = ours > (value ?? Infinity) || ours / bare > (ratio ?? Infinity)
    const limit = [ratio && `${ratio}x`, value && amount(value), isOver && 'OVER'].filter(Boolean)
    const times = bare ? `${(ours / bare).toFixed(2)}x` : ''
    console.log(row(`${subject}: ${name}`, amount(ours), amount(bare), times, limit.join(' ')))
  }

  return {
    /** Scratch space, removed afterwards. */
    folder,
    /** A module of the built client, such as "src/lib/values". */
    load: <Module>(file: string): Module => require(`./${file}`),
    report,

    /** The two take turns, so that other work on the machine slows both alike. The first round only warms up. */
    async compare(name: string, { ours, bare, rounds = 7, limit }: Comparison) {
      const pairs: [number, number][] = []
      for (let round = 0; round <= rounds; round++)
        pairs.push([await timed(ours), await timed(bare)])
      const side = (index: 0 | 1) => median(pairs.slice(1).map(pair => pair[index]))
      report(name, { ours: side(0), bare: side(1), limit })
    },
  }
}

export function median(values: number[]): number {
  return values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)]!
}

export async function timed(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

function row(name: string, ours: string, bare: string, ratio: string, limit: string): string {
  return `${name.padEnd(64)} ${ours.padStart(11)} ${bare.padStart(11)} ${ratio.padStart(7)}  ${limit}`
}
