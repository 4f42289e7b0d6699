/** Makes and reads docx, xlsx and pptx files with other ZIP libraries than the editors' own. */
import yauzl from 'yauzl'
import yazl from 'yazl'

export async function zipOf(
  parts: Record<string, string | Uint8Array>,
  options: Partial<yazl.Options> = {},
): Promise<Uint8Array<ArrayBuffer>> {
  const zip = new yazl.ZipFile()
  for (const [name, content] of Object.entries(parts))
    zip.addBuffer(Buffer.from(content), name, options)
  zip.end({ forceZip64Format: !!options.forceZip64Format, comment: '' })
  const chunks: Buffer[] = []
  for await (const chunk of zip.outputStream) chunks.push(chunk as Buffer)
  return new Uint8Array(Buffer.concat(chunks))
}

/** The parts of a docx, xlsx or pptx file, as another ZIP library reads them. */
export async function partsOf(file: Uint8Array): Promise<Record<string, Buffer>> {
  const zip = await yauzl.fromBufferPromise(Buffer.from(file))
  const parts: Record<string, Buffer> = {}
  for await (const entry of zip.eachEntry()) {
    parts[entry.fileName] = Buffer.concat(await (await zip.openReadStreamPromise(entry)).toArray())
  }
  return parts
}

/** The names of the parts that differ, or that only one of the two has. */
export async function changedParts(before: Uint8Array, after: Uint8Array): Promise<string[]> {
  const [old, now] = await Promise.all([partsOf(before), partsOf(after)])
  const names = Object.keys({ ...old, ...now })
  return names.filter(name => !(old[name] && now[name]?.equals(old[name]))).sort()
}
