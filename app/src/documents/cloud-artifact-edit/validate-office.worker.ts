/** Says whether bytes are a ZIP archive with this member. A damaged archive ends the worker with an error. */
import { parentPort, workerData } from 'node:worker_threads'
import yauzl from 'yauzl'

void hasMainPart(workerData).then(ok => parentPort!.postMessage({ ok }))

async function hasMainPart({ bytes, mainPart }: { bytes: Uint8Array; mainPart: string }) {
  const content = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
  const archive = await yauzl.fromBufferPromise(content)
  let isFound = false
  for await (const { fileName } of archive.eachEntry()) isFound ||= fileName === mainPart
  return isFound
}
