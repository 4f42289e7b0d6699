/** Makes and reads docx, xlsx and pptx files with other ZIP libraries than the editors' own. */
import yauzl from 'yauzl'
import yazl from 'yazl'

const PACKAGE = 'http://schemas.openxmlformats.org/package/2006/relationships'
const SIGNATURE = `${PACKAGE}/digital-signature`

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

/** The file with a digital signature, or with the empty list that a removed one leaves behind. */
export async function withSignature(file: Uint8Array, isRemoved = false) {
  const parts: Record<string, string | Buffer> = await partsOf(file)
  const link = (type: string, target: string) =>
    `<Relationship Id="s-${type}" Type="${SIGNATURE}/${type}" Target="${target}"/>`
  const links = (content: string) => `<Relationships xmlns="${PACKAGE}">${content}</Relationships>`
  return zipOf({
    ...parts,
    '_rels/.rels': String(parts['_rels/.rels']).replace(
      '</Relationships>',
      `${link('origin', '_xmlsignatures/origin.sigs')}$&`,
    ),
    '_xmlsignatures/origin.sigs': '',
    ...(!isRemoved && {
      '_xmlsignatures/_rels/origin.sigs.rels': links(link('signature', 'sig1.xml')),
      '_xmlsignatures/sig1.xml': '<Signature xmlns="http://www.w3.org/2000/09/xmldsig#"/>',
    }),
  })
}

/** The names of the parts that differ, or that only one of the two has. */
export async function changedParts(before: Uint8Array, after: Uint8Array): Promise<string[]> {
  const [old, now] = await Promise.all([partsOf(before), partsOf(after)])
  const names = Object.keys({ ...old, ...now })
  return names.filter(name => !(old[name] && now[name]?.equals(old[name]))).sort()
}
