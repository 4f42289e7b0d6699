/** Says whether bytes are a ZIP archive that holds the main part of their office type. A damaged one ends the worker with an error. */
import { parentPort, workerData } from 'node:worker_threads'
import yauzl from 'yauzl'
import { PARTS } from './validation'

void hasMainPart(workerData).then(ok => parentPort!.postMessage({ ok }))

async function hasMainPart({ bytes, extension }: { bytes: Uint8Array; extension: string }) {
  const content = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
  const archive = await yauzl.fromBufferPromise(content)
  let isFound = false
  for await (const { fileName } of archive.eachEntry())
    isFound ||= fileName === PARTS.get(extension)
  return isFound
}
