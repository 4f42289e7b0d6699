/** Checking and installing the largest pet package must not freeze the client. The image decoder's own calls are left out. */
import { randomBytes } from 'node:crypto'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { Transformer } from '@napi-rs/image'
import type { NativeImage } from 'electron'
import { samplePetPackage, sampleSheet } from '../sandbox/pets/sample-pet.ts'
import type { Bench } from './harness/bench.ts'

type Store = typeof import('../app/src/desktop-pets/library/asset-store.ts')

const ROUNDS = 5

export default async function ({ report, load, folder }: Bench) {
  const bitmap = new Transformer(sampleSheet('png')).rawPixelsSync()
  const image = {
    getSize: () => ({ width: 1536, height: 1456 }),
    toBitmap: () => bitmap,
    crop: () => image,
    resize: () => image,
    toDataURL: () => '',
  } as unknown as NativeImage
  const { createPetAssetStore } = load('src/desktop-pets/library/asset-store') as Store
  const store = createPetAssetStore({ root: folder, decodeImage: async () => image })
  const sheet = Buffer.concat([sampleSheet('png'), randomBytes(20 * 1024 * 1024)], 20 * 1024 * 1023)
  const archive = samplePetPackage({ encoding: 'png', sheet })

  const stalls: { ours: number; bare: number }[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const ours = await longestStall(() => store.install(`${round}`.repeat(64), archive))
    stalls.push({ ours, bare: await longestStall(async () => Buffer.from(archive)) })
  }
  const median = stalls.sort((one, other) => one.ours - other.ours)[ROUNDS >> 1]!
  report('longest stall while a 20 MiB pet installs, against one copy of it', {
    ...median,
    unit: 'ms',
    limit: { value: 50 },
  })
}

async function longestStall(work: () => Promise<unknown>): Promise<number> {
  const delays = monitorEventLoopDelay({ resolution: 1 })
  delays.enable()
  await sleep(5)
  await work()
  await sleep(5)
  delays.disable()
  return delays.max / 1e6
}
