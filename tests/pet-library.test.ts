import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { samplePetPackage } from '../sandbox/pets/sample-pet.ts'
import { openWorkspace } from './client.ts'

type Decoder = typeof import('../app/src/desktop-pets/decoder/image-decoder.ts')
type Store = typeof import('../app/src/desktop-pets/library/asset-store.ts')

const KEY = 'a'.repeat(64)

test('a kill during an install leaves no pet, and PNG and WebP then install alike', async () => {
  const workspace = await openWorkspace({ platform: 'win32' })
  const root = path.join(workspace.home, 'pets')
  const installed = () => fs.readdirSync(path.join(root, KEY, 'installed')).sort()
  const encoded = (id: string, encoding: 'png' | 'webp') =>
    samplePetPackage({ id, encoding }).toString('base64')

  async function installInNewClient(packages: string[], dieBeforeCommit: boolean) {
    const client = await workspace.start()
    return client.evaluate(
      async (main, { root, key, packages, dieBeforeCommit }) => {
        const lines: string[] = []
        const { createPetImageDecoder } = main.load<Decoder>(
          'src/desktop-pets/decoder/image-decoder',
        )
        const { createPetAssetStore } = main.load<Store>('src/desktop-pets/library/asset-store')
        const electron = main as unknown as typeof import('electron')
        const decoder = createPetImageDecoder({ electron, log: line => lines.push(line) })
        const store = createPetAssetStore({ root, decodeImage: decoder.decode })
        const files = process.getBuiltinModule('node:fs')
        const { renameSync } = files
        files.renameSync = (from, to) => {
          if (dieBeforeCommit && `${from}`.includes('.install-'))
            process.kill(process.pid, 'SIGKILL')
          renameSync(from, to)
        }
        const bounds = []
        for (const archive of packages) {
          bounds.push((await store.install(key, Buffer.from(archive, 'base64'))).geometry.bounds)
        }
        decoder.dispose()
        return {
          bounds,
          stages: lines.flatMap(
            line => /(\d+) .*stage=(\w+) outcome=success/.exec(line)?.slice(1).join(' ') ?? [],
          ),
        }
      },
      { root, key: KEY, packages, dieBeforeCommit },
    )
  }

  await expect(installInNewClient([encoded('flat', 'png')], true)).rejects.toThrow()
  expect(installed()).toEqual([expect.stringMatching(/^\.install-/)])

  const packages = [encoded('flat', 'png'), encoded('webby', 'webp')]
  const { bounds, stages } = await installInNewClient(packages, false)
  expect(installed()).toEqual(['flat', 'webby'])
  expect(bounds[1]).toEqual(bounds[0])
  // The first two decodes, of the PNG, need no page; the other two share one.
  expect(stages).toEqual(['3 initialize', '3 image', '4 image'])
})
