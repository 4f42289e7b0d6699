/** Takes a pasted picture into the file. */
import { NAMESPACES } from '../../package/namespaces'
import { parseXml } from '../../package/xml'
import { element } from '../../package/xml-edit'
import { type Bytes, pack } from '../../package/zip'
import type { WordFile } from '../model'

const EMU_PER_PIXEL = 9525

export interface ForeignPicture {
  bytes: Bytes
  contentType: string
  description: string
  /** In pixels. */
  width: number
  height: number
  /** What is cut off, in percent: at the top, right, bottom and left, with equal ones left out as in CSS. */
  crop: number[]
  /**
   * Its angle as in the file, whether it is mirrored in width and height, and the room added at its left, top, right and
   * bottom, in thousandths of a percent of its width.
   */
  turn?: number[]
}

/** Returns the new object's index. */
export function addPicture(
  { body, isStrict, pastedPictures }: WordFile,
  { bytes, contentType, description, width, height, crop, turn = [] }: ForeignPicture,
): number {
  // The next save writes it under this id, which must be none that the file has.
  const id = `picture-${crypto.randomUUID()}`
  const part = pack(`word/media/${id}.${contentType.replace(/.*\//, '')}`, bytes)
  pastedPictures.set(id, { bytes, contentType, part })

  const namespace = (prefix: string) => NAMESPACES[prefix]![Number(isStrict)]!
  const declared = ['wp', 'a', 'pic', 'r'].map(prefix => [`xmlns:${prefix}`, namespace(prefix)])
  const size = {
    cx: Math.round(width * EMU_PER_PIXEL),
    cy: Math.round(height * EMU_PER_PIXEL),
  }
  const [t = 0, r = t, b = t, l = r] = crop.map(percent => Math.round(percent * 1000))
  const [rot, flipH, flipV, ...added] = turn.map(number => number || null)
  const room = added.map(share => Math.round(((share ?? 0) / 100_000) * size.cx))
  const names = element('pic:cNvPr', { id: 0, name: '' }) + element('pic:cNvPicPr')
  const fill =
    element('a:blip', { 'r:embed': id }) +
    (crop.some(Boolean) ? element('a:srcRect', { l, t, r, b }) : '') +
    element('a:stretch', {}, element('a:fillRect'))
  const shape =
    element(
      'a:xfrm',
      { rot, flipH, flipV },
      element('a:off', { x: 0, y: 0 }) + element('a:ext', size),
    ) + element('a:prstGeom', { prst: 'rect' }, element('a:avLst'))
  const picture = element(
    'pic:pic',
    {},
    element('pic:nvPicPr', {}, names) +
      element('pic:blipFill', {}, fill) +
      element('pic:spPr', {}, shape),
  )
  const graphic = element('a:graphicData', { uri: namespace('pic') }, picture)
  const inline =
    element('wp:extent', size) +
    (turn.length
      ? element('wp:effectExtent', { l: room[0], t: room[1], r: room[2], b: room[3] })
      : '') +
    element('wp:docPr', { id: 1, name: 'Picture', descr: description || null }) +
    element('a:graphic', {}, graphic)
  const xml = element(
    'w:drawing',
    Object.fromEntries(declared),
    element('wp:inline', { distT: 0, distB: 0, distL: 0, distR: 0 }, inline),
  )
  const node = parseXml(xml)
  return body.objects.push({ node, xml, level: 'run', isUnique: false, isPinned: false }) - 1
}
