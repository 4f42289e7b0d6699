/** Whether the main process's memory stays flat while a page reads a large document in chunks. */
import fs from 'node:fs'
import path from 'node:path'
import { createWorkspace } from '../tests/harness/workspace.ts'
import type { Bench } from './harness/bench.ts'

const MIB = 1024 ** 2
const SIZE = 256 * MIB

const READ_WHOLE = `(async () => {
  const documents = orvoDocumentOpen
  const { readId, size } = await documents.beginRead((await documents.state()).files[0].fileId)
  for (let offset = 0; offset < size; ) offset += (await documents.readChunk(readId)).bytes.length
  if (!(await documents.endRead(readId, true)).versionTag) throw new Error('incomplete read')
})()`

export default async function ({ report }: Bench) {
  const workspace = await createWorkspace({ platform: 'darwin' })
  try {
    const file = path.join(workspace.home, 'large.pdf')
    fs.writeFileSync(file, Buffer.alloc(SIZE, 1))
    const client = await workspace.start({ args: ['--launch-intent=document-open', '--', file] })
    const page = await client.page()
    await page.waitFor('sample.opened.deliveries.length')

    const memory = () => client.evaluate(() => process.memoryUsage.rss())
    const sizes = [memory()]
    const watch = setInterval(() => sizes.push(memory()), 100)
    await page.run(READ_WHOLE).finally(() => clearInterval(watch))
    const all = await Promise.all(sizes)
    // The heap takes its working size during the first quarter.
    const settled = Math.max(...all.slice(0, Math.ceil(all.length / 4)))
    report('memory growth over the last three quarters of a 256 MiB read in chunks', {
      ours: (Math.max(...all) - settled) / MIB,
      bare: (SIZE * 0.75) / MIB, // not measured: the size of those chunks
      unit: 'MiB',
      limit: { value: 48 },
    })
  } finally {
    await workspace.remove()
  }
}
