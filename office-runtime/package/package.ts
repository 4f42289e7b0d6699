/** The parts of a docx, xlsx or pptx file, and the relationships between them. Part names have no leading slash. */
import { unreadable } from './failure'
import { isStrict } from './namespaces'
import { findUndeclaredPrefix } from './prefixes'
import { finish } from './steps'
import { childrenNamed, parseXml, type XmlNode } from './xml'
import { element, replacing, rewrite, splice } from './xml-edit'
import { type Bytes, pack, readZipSteps, unpack, writeZip, type ZipEntry } from './zip'

const CONTENT_TYPES = '[Content_Types].xml'
/** For the target of a relationship. */
const MAX_TARGET_LENGTH = 1000
const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n'
const NO_RELATIONSHIPS =
  '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"/>'
const RELATIONSHIP_TYPES = {
  transitional: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships',
  strict: 'http://purl.oclc.org/ooxml/officeDocument/relationships',
}

export interface Relationship {
  id: string
  /** The last word of the type's address: "styles", "image", "slideLayout". */
  type: string
  /** The name of a part, or an address outside the file. */
  target: string
  isExternal: boolean
}

interface NewPart {
  name: string
  contentType: string
  /** The part's content without the XML declaration. */
  xml: string
  /** The part that refers to the new one, and the relationship's type, such as "numbering" or "worksheet". */
  from: string
  type: string
}

export type OfficePackage = ReturnType<typeof openPackage>
export type PackageEdit = ReturnType<typeof editPackage>

export function openPackage(file: Bytes) {
  const entries = new Map<string, ZipEntry>()
  for (const entry of finish(readZipSteps(file))) {
    const key = keyOf(entry.name)
    if (entries.has(key)) throw unreadable('corrupted', `${entry.name} occurs twice`)
    entries.set(key, entry)
  }
  const lists = new Map<string, Promise<Relationship[]>>()
  const has = (name: string) => entries.has(keyOf(name))
  const text = async (name: string) => decode(await unpack(find(name)))
  const xml = async (name: string) => parseXml(await text(name))

  return {
    has,
    sizeOf(name: string) {
      const { size, packed } = find(name)
      return { unpacked: size, packed: packed.length }
    },
    /** Of all other parts, in the archive's order. */
    checksumsBeside: (name: string) =>
      [...entries].filter(([key]) => key !== keyOf(name)).map(([, entry]) => entry.crc),
    bytes: async (name: string) => unpack(find(name)),
    text,
    xml,
    relationships,
    related,

    /** The name of the part with the document itself. The caller checks that its root fits the file's extension. */
    async mainPart(): Promise<string> {
      const name = await related('', 'officeDocument')
      if (!name) throw unreadable('type_mismatch', 'the archive holds no document')
      return name
    },

    /** Any change would break a signature. After one is removed, an empty list remains. */
    async isSigned(): Promise<boolean> {
      const list = await related('', 'origin')
      return !!list && !!(await related(list, 'signature'))
    },

    /** Begins a changed copy. This package stays the original. */
    edit: () => editPackage(entries, text),
  }

  function find(name: string): ZipEntry {
    const entry = entries.get(keyOf(name))
    if (!entry) throw unreadable('corrupted', `${name} is missing`)
    return entry
  }

  /** The relationships of a part, or with an empty name those of the package itself. */
  function relationships(from: string): Promise<Relationship[]> {
    const list = lists.get(from) ?? readRelationships(from)
    lists.set(from, list)
    return list
  }

  async function readRelationships(from: string): Promise<Relationship[]> {
    const list = relationshipsOf(from)
    if (!has(list)) return []
    return childrenNamed(await xml(list), 'Relationship').map(one => readRelationship(one, from))
  }

  /** The first part of this type that is really there. */
  async function related(from: string, type: string): Promise<string | undefined> {
    const all = await relationships(from)
    return all.find(one => one.type === type && !one.isExternal && has(one.target))?.target
  }
}

/** Changes a copy of the package. The caller must await each operation before the next. */
function editPackage(entries: Map<string, ZipEntry>, original: (name: string) => Promise<string>) {
  const changes = new Map<string, { name: string; text: string | null }>()
  const attached = new Map<string, ZipEntry>()
  /** The targets of the removed relationships. */
  const unlinked: string[] = []

  return {
    change,
    link,

    /** Changes a part without waiting. For one that is too large to parse as a whole, pass another check. */
    replace(name: string, text: string, check: (text: string) => unknown = parseXml) {
      check(text)
      changes.set(keyOf(name), { name, text })
    },

    /** Returns the id of the new relationship. */
    async add({ name, contentType, xml, from, type }: NewPart): Promise<string> {
      await change(name, DECLARATION + xml)
      const override = element('Override', { PartName: `/${name}`, ContentType: contentType })
      await append(CONTENT_TYPES, await current(CONTENT_TYPES), override)

      const root = await current(relationshipsOf(from))
      const taken = new Set(root.children.map(one => one.attributes.Id))
      let number = taken.size + 1
      while (taken.has(`rId${number}`)) number++
      await link(from, `rId${number}`, type, targetFor(name, from))
      return `rId${number}`
    },

    /** Adds a part that is no XML, such as a picture, under an id which the part `from` already names. */
    async attach(part: ZipEntry, contentType: string, from: string, id: string, type: string) {
      attached.set(keyOf(part.name), part)
      const override = element('Override', { PartName: `/${part.name}`, ContentType: contentType })
      await append(CONTENT_TYPES, await current(CONTENT_TYPES), override)
      await link(from, id, type, targetFor(part.name, from))
    },

    /** Removes a part, and also its entries in the content types and in the relationships of the part `from`. */
    async remove(name: string, from: string) {
      const isIt = (other = '') => keyOf(other) === keyOf(name)
      changes.set(keyOf(name), { name, text: null })
      await drop(CONTENT_TYPES, one => isIt(one.attributes.PartName))
      await drop(relationshipsOf(from), one => isIt(readRelationship(one, from).target))
    },

    /** Drops relationships of the part `from`. Parts that only they led to are left out of the file. */
    async unlink(from: string, ids: Iterable<string | undefined>) {
      const gone = new Set(ids)
      unlinked.push(...(await targetsOf(from, gone)))
      await drop(relationshipsOf(from), one => gone.has(one.attributes.Id))
    },

    /** Gives relationships of the part `from` other addresses outside the file. */
    async retarget(from: string, targets: Map<string, string>) {
      const root = await current(relationshipsOf(from))
      const changes = root.children.flatMap(one => {
        const Target = targets.get(one.attributes.Id ?? '')
        return Target ? [replacing(one, rewrite(one, { attributes: { Target } }))] : []
      })
      await change(relationshipsOf(from), splice(root, changes))
    },

    /** Adds relationships of the part `from`, by their ids, to addresses outside the file. */
    linkOutside(from: string, type: string, addresses: Map<string, string>) {
      const TargetMode = 'External'
      return addRelationships(
        from,
        type,
        Array.from(addresses, ([Id, Target]) => ({ Id, Target, TargetMode })),
      )
    },

    async toBytes(): Promise<Bytes> {
      if (unlinked.length) await removeUnreachable()
      const packing = [...changes].map(async ([key, { name, text }]) => {
        if (text !== null) await checkPrefixes(name, text)
        const packed = text !== null && (await pack(entries.get(key)?.name ?? name, asUtf8(text)))
        return [key, packed || undefined] as const
      })
      // Changed parts keep their places. New ones come last.
      const written = new Map([...entries, ...attached, ...(await Promise.all(packing))])
      return writeZip([...written.values()].filter(one => !!one))
    },
  }

  /** Adds a relationship of the part `from`. With the mode "External", the target is an address outside the file. */
  async function link(
    from: string,
    Id: string,
    type: string,
    Target: string,
    TargetMode?: 'External',
  ) {
    await addRelationships(from, type, [{ Id, Target, TargetMode }])
  }

  async function addRelationships(
    from: string,
    type: string,
    added: { Id: string; Target: string; TargetMode?: string }[],
  ) {
    const root = await current(relationshipsOf(from))
    const isStrictFile = root.children.some(one => isStrict(one.attributes.Type ?? ''))
    const Type = `${RELATIONSHIP_TYPES[isStrictFile ? 'strict' : 'transitional']}/${type}`
    const xml = added.map(({ Id, ...rest }) => element('Relationship', { Id, Type, ...rest }))
    await append(relationshipsOf(from), root, xml.join(''))
  }

  /** Changes a part, checks the new text, and returns its root. */
  async function change(name: string, text: string): Promise<XmlNode> {
    const root = parseXml(text)
    changes.set(keyOf(name), { name, text })
    return root
  }

  /** Throws for an undeclared prefix, unless the file's own part had one: that must not keep it from being saved. */
  async function checkPrefixes(name: string, text: string) {
    const prefix = findUndeclaredPrefix(text)
    if (!prefix) return
    if (entries.has(keyOf(name)) && findUndeclaredPrefix(await original(name))) return
    throw new Error(`the prefix "${prefix}" is not declared`)
  }

  async function removeUnreachable() {
    const [kept, loose] = [await reachedFrom(['']), await reachedFrom(unlinked)]
    const gone = [...loose].filter(([key]) => !kept.has(key)).map(([, name]) => name)
    const names = gone.flatMap(name => [name, relationshipsOf(name)])
    const keys = new Set(names.map(keyOf))
    for (const name of names)
      if (entries.has(keyOf(name))) changes.set(keyOf(name), { name, text: null })
    await drop(CONTENT_TYPES, one => keys.has(keyOf(one.attributes.PartName ?? '')))
  }

  /** The names of all parts that can be reached from these, by key. The loop also visits the entries that it adds. */
  async function reachedFrom(starts: string[]) {
    const reached = new Map(starts.map(name => [keyOf(name), name]))
    for (const name of reached.values())
      for (const target of await targetsOf(name)) reached.set(keyOf(target), target)
    return reached
  }

  async function targetsOf(from: string, ids?: Set<string | undefined>): Promise<string[]> {
    const { children } = await current(relationshipsOf(from))
    return children
      .map(one => readRelationship(one, from))
      .filter(one => !one.isExternal && (!ids || ids.has(one.id)))
      .map(one => one.target)
  }

  /** The part as it is now. A missing part counts as an empty list of relationships. */
  async function current(name: string): Promise<XmlNode> {
    const changed = changes.get(keyOf(name))?.text
    const isNew = name !== CONTENT_TYPES && !entries.has(keyOf(name))
    const text = changed ?? (isNew ? DECLARATION + NO_RELATIONSHIPS : await original(name))
    return parseXml(text)
  }

  function append(name: string, root: XmlNode, xml: string) {
    return change(name, splice(root, [replacing(root, rewrite(root, { children: { new: xml } }))]))
  }

  async function drop(name: string, goes: (node: XmlNode) => boolean) {
    const root = await current(name)
    const removals = root.children.filter(goes).map(one => replacing(one, ''))
    if (removals.length) await change(name, splice(root, removals))
  }
}

function readRelationship({ attributes }: XmlNode, from: string): Relationship {
  const { Id = '', Type = '', Target = '', TargetMode } = attributes
  const isExternal = TargetMode === 'External'
  if (!isExternal && Target.length > MAX_TARGET_LENGTH)
    throw unreadable('too_large', `${from} has a link that is too long`)
  const target = isExternal ? Target : resolve(Target, from)
  return { id: Id, type: Type.slice(Type.lastIndexOf('/') + 1), target, isExternal }
}

function resolve(target: string, from: string): string {
  const steps: string[] = []
  for (const step of (target.startsWith('/') ? target : folderOf(from) + target).split(/[/\\]/)) {
    if (step === '..') steps.pop()
    else if (step && step !== '.') steps.push(step)
  }
  return steps.join('/')
}

/** How a relationship of the part `from` names another part. */
const targetFor = (name: string, from: string) =>
  name.startsWith(folderOf(from)) ? name.slice(folderOf(from).length) : `/${name}`

const folderOf = (name: string) => name.slice(0, name.lastIndexOf('/') + 1)

function relationshipsOf(name: string): string {
  return `${folderOf(name)}_rels/${name.slice(folderOf(name).length)}.rels`
}

/** Part names are compared without regard to case and to percent escapes. */
function keyOf(name: string): string {
  const plain = name.replaceAll('\\', '/').replace(/^\//, '')
  if (!plain.includes('%')) return plain.toLowerCase()
  try {
    return decodeURIComponent(plain).toLowerCase()
  } catch {
    return plain.toLowerCase() // the percent sign is part of the name
  }
}

function decode(bytes: Bytes): string {
  const encoding = { 255: 'utf-16le', 254: 'utf-16be' }[bytes[0] ?? 0] ?? 'utf-8'
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(bytes)
  } catch {
    throw unreadable('encoding_error', `a part is not ${encoding}`)
  }
}

/** Parts are written in UTF-8, whatever they were read in. */
const asUtf8 = (text: string) =>
  text.replace(/^(<\?xml[^>]*\sencoding\s*=\s*["'])[^"']*/, '$1UTF-8')
