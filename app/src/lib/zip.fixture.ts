/** Writes ZIP files byte by byte, also those that no honest tool would make. */
import zlib from 'node:zlib'

export interface ZipMember {
  name: string
  content?: string | Buffer
  /** Makes the member a symbolic link. */
  linkTo?: string
  mode?: number
  /** Deflated by default. */
  method?: number
  /** What the headers say, in place of the truth. */
  crc32?: number
  size?: number
}

export function buildZip(members: ZipMember[]): Buffer {
  const [body, directory]: [Buffer[], Buffer[]] = [[], []]
  let offset = 0
  for (const { linkTo, method = 8, ...member } of members) {
    const name = Buffer.from(member.name)
    const content = Buffer.from(linkTo ?? member.content ?? '')
    const data = method === 8 ? zlib.deflateRawSync(content, { level: 1 }) : content
    const mode = linkTo === undefined ? (member.mode ?? 0) : 0o120777
    const crc32 = member.crc32 ?? zlib.crc32(content)
    const common = Buffer.concat([
      shorts(20, 0, method, 0, 0x21),
      longs(crc32, data.length, member.size ?? content.length),
      shorts(name.length, 0),
    ])
    body.push(longs(0x04034b50), common, name, data)
    directory.push(longs(0x02014b50), shorts(0x314), common, shorts(0, 0, 0, 0, mode))
    directory.push(longs(offset), name)
    offset += 30 + name.length + data.length
  }
  const listing = Buffer.concat(directory)
  const counts = shorts(0, 0, members.length, members.length)
  const end = [longs(0x06054b50), counts, longs(listing.length, offset), shorts(0)]
  return Buffer.concat([...body, listing, ...end])
}

const shorts = (...values: number[]) => Buffer.from(Uint16Array.from(values).buffer)
const longs = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer)
