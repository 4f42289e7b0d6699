/** Makes the new file: the original with its body's changes, and what those need in the other parts. */
import type { Node } from '@tiptap/pm/model'
import { NAMESPACES } from '../../package/namespaces'
import type { PackageEdit } from '../../package/package'
import { child, childrenNamed, outerXml, parseXml, type XmlNode } from '../../package/xml'
import { element, replacing, rewrite, splice } from '../../package/xml-edit'
import { prefixIn } from '../../package/xml-parser'
import type { Bytes } from '../../package/zip'
import type { LinkedText } from '../../page/link-address'
import { defineList, isNewList } from '../format/numbering'
import { order } from '../format/properties'
import { type WordFile, type Wrapper, wrapperChain } from '../model'
import { wrapperOf } from '../schema'
import { type Revision, writeBody } from './body'
import { EDGE } from './ids'
import { settleNotes } from './notes'

/**
 * Turns the edited document tree back into a Word file. `writeWordFile` first collects what the
 * tree uses, then defines its new lists and styles, because the body needs the numbers those lists
 * get. The body comes back as pieces that are joined into the XML of the root, and this finished
 * XML then decides which relationships go and which pasted pictures and links are added. Each step
 * records its changes in one `PackageEdit`, which becomes bytes at the very end.
 */
const NUMBERING_ORDER = order('numPicBullet abstractNum num numIdMacAtCleanup')
const CONTENT_TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml'

export async function writeWordFile(file: WordFile, revision: Revision): Promise<Bytes> {
  const edit = file.package.edit()
  const { lists, styles, objects } = findUses(file, revision.doc)
  // Objects are known by their index in `file.body.objects`. One that the tree no longer holds
  // counts as deleted, along with the pieces of its field's result.
  const deleted = file.body.objects.flatMap(({ node, field }, id) =>
    objects.has(id)
      ? []
      : [node, ...(field?.result ?? []).map(piece => piece.node)].flatMap(withDescendants),
  )
  const listNumbers = await addLists(file, edit, lists)
  await addStyles(file, edit, styles)

  let pieces = writeBody(file, revision, listNumbers)
  // The second round works on the first one's result. `settleNotes` keeps the count and order of
  // the pieces, so the even indexes below are still the written ones.
  for (const kind of ['footnote', 'endnote']) pieces = await settleNotes(file, edit, kind, pieces)
  // `EDGE` stands in for the blocks and can't occur in XML, so the split gives exactly two halves.
  // The pieces stay separate until the written ones have been picked out for parsing.
  const [before, after] = withBody(file, EDGE).split(EDGE)
  const xml = [before, ...pieces, after].join('')
  // The copied elements were parsed when the file was opened. Without them the rest must parse as well.
  const written = pieces.filter((_, index) => index % 2 === 0)
  edit.replace(file.part, xml, () => parseXml([before, ...written, after].join('')))
  await emptyComments(file, edit, revision)
  // All wrappers are listed, even those still in use, because `unusedLinks` drops the ids that the
  // new XML still mentions.
  const unused = unusedLinks([...deleted, ...file.body.wrappers.map(({ node }) => node)], xml)
  if (unused.length) await edit.unlink(file.part, unused)
  // A picture that was pasted and then removed again has no id in the XML, so its bytes are
  // neither awaited nor attached.
  for (const [id, { part, contentType }] of file.pastedPictures)
    if (xml.includes(`"${id}"`)) await edit.attach(await part, contentType, file.part, id, 'image')
  const links = [...file.pastedLinks].filter(([id]) => xml.includes(`"${id}"`))
  // All at once: a web page can have thousands.
  if (links.length) await edit.linkOutside(file.part, 'hyperlink', new Map(links))
  const [old, now] = [revision.original, revision.doc].map(doc => linkedText(file, doc))
  const relationships = await file.package.relationships(file.part)
  // The loop below counts in the source as it was opened. One mention of an id splits it into two
  // parts and the new target stands; two mentions give three parts, and the target is dropped so
  // that the other user keeps its own.
  const targets = file.linkTargets.startSave()(old!, now!, relationships)
  // A picture or a text box can share one.
  for (const id of targets.keys())
    if (file.root.source.split(`"${id}"`).length > 2) targets.delete(id)
  if (targets.size) await edit.retarget(file.part, targets)
  return edit.toBytes()
}

/** A comment that went with its line leaves no words behind. Other parts may still name its last paragraph. */
async function emptyComments(
  { package: all, part, body }: WordFile,
  edit: PackageEdit,
  { positions }: Revision,
) {
  // `positions` runs parallel to `body.markers`, and null means that the marker has gone from the
  // document.
  const deleted = body.markers
    .filter(({ node }, index) => node.name === 'w:commentReference' && positions[index] === null)
    .map(({ node }) => node.attributes['w:id'])
  // If no comment was deleted, `name` and `root` are both 0, so nothing is looked up and the
  // function returns.
  const name = deleted.length && (await all.related(part, 'comments'))
  const root = name && (await all.xml(name).catch(() => undefined)) // a damaged part stays as it is
  if (!root) return
  const changes = root.children
    .filter(({ attributes }) => deleted.includes(attributes['w:id']))
    .map(comment => {
      // Of a comment with three paragraphs just the last stays, without content. A comment that
      // has no children is simply left empty.
      const last = comment.children.at(-1)
      return replacing(
        comment,
        rewrite(comment, { content: last ? rewrite(last, { content: '' }) : '' }),
      )
    })
  edit.replace(name, splice(root, changes))
}

function linkedText({ body }: WordFile, doc: Node): LinkedText<string>[] {
  const texts: LinkedText<string>[] = []
  if (!body.wrappers.some(isLink)) return texts
  // Blocks add an entry too, a blank without a link, which keeps the texts of neighbouring
  // paragraphs apart. An inline node without text, such as a picture, also counts as one blank,
  // and what is inside it isn't visited.
  doc.descendants(node => {
    const chain = node.isInline ? wrapperChain(body, wrapperOf(node)) : []
    const link = chain.map(id => body.wrappers[id]!).find(isLink)
    texts.push({ link: link?.node.attributes['r:id'], text: node.text ?? ' ' })
    return !node.isInline
  })
  return texts
}

const isLink = ({ node }: Wrapper) => node.name === 'w:hyperlink'

const withDescendants = (node: XmlNode): XmlNode[] => [
  node,
  ...node.children.flatMap(withDescendants),
]

/** The relationships of deleted pictures, charts and links. What the user has deleted must not travel on in the file. */
function unusedLinks(nodes: XmlNode[], xml: string): string[] {
  // The quotes are part of the search: without them `rId1` would be found inside `rId12` and its
  // relationship would stay. An equal value in some unrelated attribute also keeps it, which errs
  // towards keeping too much.
  return nodes
    .flatMap(({ attributes }) => Object.entries(attributes))
    .flatMap(([name, id]) => (id && /^r:|:relid$/.test(name) ? [id] : []))
    .filter(id => !xml.includes(`"${id}"`) && !xml.includes(`'${id}'`))
}

function findUses({ styles }: WordFile, doc: Node) {
  const uses = { lists: new Set<string>(), styles: new Set<XmlNode>(), objects: new Set<number>() }
  // The callback returns nothing, so the walk goes on into every child. The test for undefined
  // matters because 0 is a valid object id.
  doc.descendants(({ attrs }) => {
    const style = styles.all.get(attrs.style)
    if (style?.isNew) uses.styles.add(style.node)
    if (isNewList(attrs.list)) uses.lists.add(attrs.list)
    if (attrs.id !== undefined) uses.objects.add(attrs.id)
  })
  return uses
}

/** Returns the number that each new list has in the file. */
async function addLists(file: WordFile, edit: PackageEdit, lists: Set<string>) {
  const numbers = new Map<string, string>()
  if (lists.size === 0) return numbers
  await changePart(file, edit, 'numbering', root => {
    const definitions = childrenNamed(root, 'w:abstractNum')
    const instances = childrenNamed(root, 'w:num')
    // A missing or unreadable id counts as 0, so an empty part starts at 1. Gaps stay unfilled:
    // after 1, 2 and 7 comes 8.
    const highest = (nodes: XmlNode[], name: string) =>
      nodes.reduce((most, node) => Math.max(most, Number(node.attributes[name]) || 0), 0)
    let definition = highest(definitions, 'w:abstractNumId')
    let number = highest(instances, 'w:numId')
    const children = {
      'w:abstractNum': definitions.map(outerXml).join(''),
      'w:num': instances.map(outerXml).join(''),
    }
    // The two counters run independently. With 4 as the highest definition and 7 as the highest
    // instance, the first new list gets definition 5 and instance 8, and paragraphs refer to it by
    // the 8.
    for (const list of lists) {
      children['w:abstractNum'] += defineList(list, ++definition, file.isStrict)
      const link = element('w:abstractNumId', { 'w:val': definition })
      children['w:num'] += element('w:num', { 'w:numId': ++number }, link)
      numbers.set(list, String(number))
    }
    // The schema wants the definitions ahead of the instances that point to them.
    return rewrite(root, { children, order: NUMBERING_ORDER })
  })
  return numbers
}

async function addStyles(file: WordFile, edit: PackageEdit, styles: Set<XmlNode>) {
  // Leaving here also keeps `changePart` from creating a styles part that nobody needs.
  if (styles.size === 0) return
  const added = [...styles].map(outerXml).join('')
  await changePart(file, edit, 'styles', root => rewrite(root, { children: { added } }))
}

/** Creates the part when the file has none. */
async function changePart(
  file: WordFile,
  edit: PackageEdit,
  type: 'numbering' | 'styles',
  change: (root: XmlNode) => string,
) {
  const name = await file.package.related(file.part, type)
  if (name) {
    // Just the root element is replaced, so whatever surrounds it in the part stays.
    const root = await file.package.xml(name)
    return edit.replace(name, splice(root, [replacing(root, change(root))]))
  }
  const empty = element(`w:${type}`, { 'xmlns:w': NAMESPACES.w![Number(file.isStrict)] })
  // The usual name can be taken by a part that the document has no relationship to. Then
  // `word/styles2.xml` is tried, then `word/styles3.xml`, and so on.
  let free = `word/${type}.xml`
  for (let number = 2; file.package.has(free); number++) free = `word/${type}${number}.xml`
  const contentType = `${CONTENT_TYPE}.${type}+xml`
  await edit.add({ name: free, contentType, xml: change(parseXml(empty)), from: file.part, type })
}

/** New XML, and content that has left the element which declared its namespace, find theirs on the root. */
function withBody({ root, body, isStrict }: WordFile, blocks: string): string {
  // New XML is written with a literal `w:`, so under another meaning of the prefix its elements
  // would be misread. The save fails instead.
  if (prefixIn(root.scope, 'w') !== undefined)
    throw new Error('the prefix "w" has another meaning in this file')
  const needed = Object.entries({ 'xmlns:w': NAMESPACES.w![Number(isStrict)], ...body.namespaces })
  // A declaration that the root already has is left alone.
  const attributes = Object.fromEntries(needed.filter(([name]) => !root.attributes[name]))
  // The last section's properties sit at the end of the body, not in a paragraph, so they are
  // carried over behind the new blocks.
  const old = child(root, 'w:body')!
  const last = old.children.at(-1)
  const content = blocks + (last?.name === 'w:sectPr' ? outerXml(last) : '')
  const children = { 'w:body': rewrite(old, { content }) }
  const { source, start, end } = root
  return source.slice(0, start) + rewrite(root, { attributes, children }) + source.slice(end)
}
