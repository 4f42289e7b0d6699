import { describe, expect, test } from 'vitest'
import { changedParts, partsOf, zipOf } from './archives.fixture'
import { openPackage } from './package'
import { child, parseXml } from './xml'
import { element, escapeXml, replacing, rewrite, splice } from './xml-edit'

const WORD = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main'
const SHEET = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main'
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
const PARTS = {
  '[Content_Types].xml': `<Types xmlns="${PACKAGE}/content-types"/>`,
  '_rels/.rels': `<Relationships xmlns="${PACKAGE}/relationships"><Relationship Id="rId2"
    Type="http://x/officeDocument" Target="/Word/main%20part.xml"/></Relationships>`,
  'word/main part.xml': `<w:document xmlns:w="${WORD}">😀</w:document>`,
  'media/picture.bin': Buffer.from([1, 2, 3]),
}

const readMain = async (file: Uint8Array<ArrayBuffer>) => {
  const opened = openPackage(file)
  return opened.xml(await opened.mainPart())
}

describe('a package', () => {
  test.each([{}, { forceZip64Format: true }, { compress: false }])(
    'changes only the parts that were replaced (%o)',
    async options => {
      const file = await zipOf(PARTS, options)
      const opened = openPackage(file)
      const name = await opened.mainPart()
      const root = await opened.xml(name)
      const edit = opened.edit()
      edit.replace(name, splice(root, [replacing(root, rewrite(root, { content: '新' }))]))
      const saved = await edit.toBytes()
      expect(await changedParts(file, saved)).toEqual(['word/main part.xml'])
      expect((await readMain(saved)).text).toBe('新')
    },
  )

  test('a part is added and removed with its relationship and content type', async () => {
    const from = 'word/main part.xml'
    const adding = openPackage(await zipOf(PARTS)).edit()
    for (const type of ['one', 'two'])
      await adding.add({ name: `word/${type}.xml`, contentType: type, xml: '<a/>', from, type })
    const removing = openPackage(await adding.toBytes()).edit()
    await removing.remove('word/one.xml', from)
    const saved = await removing.toBytes()

    expect(await openPackage(saved).relationships(from)).toEqual([
      { id: 'rId2', type: 'two', target: 'word/two.xml', isExternal: false },
    ])
    const parts = await partsOf(saved)
    expect(parts['word/one.xml']).toBeUndefined()
    expect(String(parts['[Content_Types].xml']).match(/PartName="[^"]*"/g)).toEqual([
      'PartName="/word/two.xml"',
    ])
  })

  test.each([
    ['<a><b></a>', false],
    ['<a><x:b/></a>', false],
    ['<a><b x:c="1"/></a>', false],
    ['<a><b xmlns:x="urn:x"><x:c/></b><x:c/></a>', false],
    [
      '<a><x:b xmlns:x="urn:x" xml:space="preserve" c=" y:d=">y:e="1"<!-- <y:f> --></x:b></a>',
      true,
    ],
  ])('a part is written only if it parses and declares its prefixes: %s', async (xml, isSound) => {
    const edit = openPackage(await zipOf(PARTS)).edit()
    const write = async () => {
      edit.replace('word/main part.xml', xml)
      await edit.toBytes()
    }
    if (isSound) await write()
    else await expect(write()).rejects.toThrow()
  })

  test('a file that brought an undeclared prefix can be saved, but no new part with one', async () => {
    const file = await zipOf({ ...PARTS, 'word/main part.xml': '<a><x:b/></a>' })
    const edit = openPackage(file).edit()
    edit.replace('word/main part.xml', '<a><x:b/>c</a>')
    expect((await readMain(await edit.toBytes())).text).toBe('c')
    const added = { name: 'word/one.xml', contentType: 'one', xml: '<a><x:b/></a>', type: 'one' }
    await edit.add({ ...added, from: 'word/main part.xml' })
    await expect(edit.toBytes()).rejects.toThrow('prefix')
  })

  test.each([
    [`<?xml version='1.0' encoding='us-ascii'?>`, `<?xml version='1.0' encoding='UTF-8'?>`],
    [
      '<?xml version="1.0" encoding = "x" standalone="no"?>',
      '<?xml version="1.0" encoding = "UTF-8" standalone="no"?>',
    ],
    ['<?xml version="1.0"?>', '<?xml version="1.0"?>'],
  ])('a changed part declares the encoding that it is written in: %s', async (before, after) => {
    const name = 'word/main part.xml'
    const edit = openPackage(await zipOf({ ...PARTS, [name]: `${before}<a/>` })).edit()
    edit.replace(name, `${before}<a encoding="b">价</a>`)
    const written = (await partsOf(await edit.toBytes()))[name]
    expect(String(written)).toBe(`${after}<a encoding="b">价</a>`)
  })

  const sound = () => zipOf(PARTS)
  const withMain = (content: string) => zipOf({ ...PARTS, 'word/main part.xml': content })
  /** Changes a field of the main part's record in the archive's directory. */
  const tampered = async (file: Promise<Uint8Array>, field: number, value: number) => {
    const bytes = Buffer.from(await file)
    bytes.writeUInt32LE(value, bytes.lastIndexOf('word/main part.xml') - 46 + field)
    return bytes
  }
  const bomb = () => withMain(`<a>${' '.repeat(20_000_000)}</a>`)
  /** An archive whose record for the picture points to the main part's data. */
  const overlapping = async () => {
    const parts = { ...PARTS, 'word/main part.xml': `<a>${' '.repeat(5000)}</a>` }
    const bytes = Buffer.from(await zipOf(parts, { compress: false }))
    const record = (name: string) => bytes.lastIndexOf(name) - 46
    const [from, to] = [record('word/main part.xml'), record('media/picture.bin')]
    for (const field of [20, 42]) bytes.copy(bytes, to + field, from + field, from + field + 4)
    return bytes
  }
  const longNames = () => {
    const names = Array.from({ length: 100 }, (_, index) => `${index}`.padEnd(60_000, 'a'))
    return zipOf({ ...PARTS, ...Object.fromEntries(names.map(name => [name, ''])) })
  }
  test.each<[string, () => Promise<Uint8Array>, string]>([
    ['an empty file', async () => new Uint8Array(), 'corrupted'],
    ['a file that is cut off', async () => (await sound()).subarray(0, -30), 'corrupted'],
    ['a wrong checksum', () => tampered(sound(), 16, 1), 'corrupted'],
    ['an encrypted file', async () => Buffer.from('d0cf11e0a1b11ae1', 'hex'), 'encrypted'],
    ['an encrypted entry', () => tampered(sound(), 8, 0x80001), 'encrypted'],
    ['a bomb', bomb, 'too_large'],
    ['a bomb that lies about its size', () => tampered(bomb(), 24, 100), 'corrupted'],
    ['names of millions of letters', longNames, 'too_large'],
    ['entries that overlap', overlapping, 'corrupted'],
    ['entities', () => withMain('<!DOCTYPE a [<!ENTITY b "c">]><a>&b;</a>'), 'corrupted'],
    ['another kind of archive', () => zipOf({ 'a.txt': 'a' }), 'type_mismatch'],
  ])('refuses %s', async (_, make, code) => {
    await expect(readMain(new Uint8Array(await make()))).rejects.toMatchObject({ code })
  })
})

describe('XML', () => {
  test('is read and written by namespace, whatever prefix the file uses', () => {
    const root = parseXml(`<x:doc xmlns:x="${WORD}"><x:jc x:val='left' other="1"/></x:doc>`)
    const alignment = child(root, 'w:jc')!
    expect(alignment.attributes['w:val']).toBe('left')
    const changed = rewrite(alignment, { attributes: { 'w:val': 'a"b' }, content: element('w:b') })
    expect(splice(root, [replacing(alignment, changed)])).toBe(
      `<x:doc xmlns:w="${WORD}" xmlns:x="${WORD}"><x:jc x:val="a&quot;b" other="1"><w:b/></x:jc></x:doc>`,
    )
  })

  test('a workbook with a prefix takes new elements without one', () => {
    const root = parseXml(`<x:row xmlns:x="${SHEET}"><x:c/></x:row>`)
    expect(splice(root, [replacing(child(root, 'c')!, '<c r="A1"/>')])).toBe(
      `<x:row xmlns="${SHEET}" xmlns:x="${SHEET}"><c r="A1"/></x:row>`,
    )
  })

  test("an unknown namespace can't pass for a known one", () => {
    expect(parseXml('<w:p xmlns:w="urn:other"/>').name).not.toBe('w:p')
  })

  test.each([
    ['<p/>', { c: '<c/>', a: '<a/>' }, '<p><a/><c/></p>'],
    ['<p><a/><ext/></p>', { b: '<b/>' }, '<p><a/><b/><ext/></p>'],
    ['<p><b n=">"/><c/></p>', { a: '<a/>', b: null }, '<p><a/><c/></p>'],
  ])("new children of %s keep the schema's order", (xml, children, expected) => {
    expect(rewrite(parseXml(xml), { children, order: ['a', 'b', 'c'] })).toBe(expected)
  })

  test('text loses only the characters that XML forbids', () => {
    const xml = element('t', {}, escapeXml('a\0\v<&\ud800😀\r\n'))
    expect(parseXml(xml).text).toBe('a<&😀\r\n')
  })
})
