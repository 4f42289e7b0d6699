/** Links, pictures and wrapped lines. Nothing here ever loads or opens an address. */
import { InputRule, Mark } from '@tiptap/core'
import Image from '@tiptap/extension-image'
import { isHistoryTransaction } from '@tiptap/pm/history'
import type { Mark as ModelMark, Node } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { keepOverwritten } from '../../page/inline-content'
import { showsAddress } from '../../page/link-address'
import { carried } from './attributes.page'
import { composeAroundLinks } from './composition.page'
import { followAddresses } from './link-address.page'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    markdownLink: {
      setLinkTarget(target: { href: string; title?: string | null }): ReturnType
      removeLink(): ReturnType
    }
  }
}

/** Tiptap would read "007" as the number 7. */
const text = (name: string) => ({
  default: null,
  rendered: false,
  parseHTML(element: HTMLElement) {
    const value = element.getAttribute(`data-${name}`) ?? element.getAttribute(name)
    // Words that are pasted into a link without a title stay a part of it.
    return name === 'title' ? value || null : value
  },
})

/** Where a link that showed its address leads while its words are none. Words that are pasted into it bring it along. */
const OWN_ADDRESS = {
  default: null,
  rendered: false,
  parseHTML(element: HTMLElement) {
    const href = element.getAttribute('data-href') ?? element.getAttribute('href')!
    const isShown = showsAddress({ words: element.textContent, before: '', after: '' }, href)
    return element.getAttribute('data-own') ?? (isShown ? href : null)
  },
}

/** Other addresses without one may be files, also "logo@2x.png". */
const withScheme = (address: string) =>
  address
    .replace(/^(?=www\.[^\s/]+\.)/i, 'https://')
    .replace(/^(?=[^\s/:?#@]+@(?!\dx\.)[^\s/:?#@]+\.[a-z]{2,}$)/i, 'mailto:')

const REFERENCE = { ...carried('identifier'), ...carried('label'), ...carried('referenceType') }

export const Link = Mark.create({
  name: 'link',
  priority: 1000,
  inclusive: false,
  keepOnSplit: false,
  extendMarkSchema: ({ name }) => ({ isLink: () => name === 'link' }),
  addAttributes: () => ({
    href: text('href'),
    title: text('title'),
    ownAddress: OWN_ADDRESS,
    ...REFERENCE,
  }),
  // A place within another page, such as a note below it, isn't pasted along.
  parseHTML: () => [{ tag: 'a[href]:not([href^="#"])' }, { tag: 'a[data-href]' }],
  /** Written by hand, as bold words can be. Behind a backtick it becomes code, and a box without words no link. */
  addInputRules() {
    const find = /(?<!`[^`]*|[!\\])\[(?!\s*\])([^[\]]+)\]\(([^\s()]+)\)$/
    return [
      new InputRule({
        find,
        handler: ({ state: { tr }, range: { from, to }, match: [, words, href] }) => {
          const end = from + words!.length
          tr.delete(end + 1, to).delete(from, from + 1)
          tr.addMark(from, end, this.type.create({ href })).removeStoredMark(this.type)
        },
      }),
    ]
  },
  addProseMirrorPlugins() {
    const isLink = ({ type }: ModelMark) => type === this.type
    return [
      new Plugin({
        appendTransaction(changes, _, { tr }) {
          const [change, more] = changes.filter(({ docChanged }) => docChanged)
          if (!change || more || isHistoryTransaction(change)) return
          // Changing marks would end the input method's composition. Afterwards the links follow it by themselves.
          if (change.getMeta('composition') !== undefined) return
          if (change.getMeta('appendedTransaction')) return
          keepOverwritten(change, tr, isLink)
          followAddresses(change, tr, isLink)
          return tr.docChanged ? tr : undefined
        },
      }),
      composeAroundLinks(this.type),
    ]
  },
  renderHTML({ mark: { attrs }, HTMLAttributes }) {
    // A web address stays a link when it is copied into another program.
    const href = /^(https?|mailto):/i.test(attrs.href) ? attrs.href : null
    const own = {
      'data-href': attrs.href,
      'data-title': attrs.title ?? '',
      'data-own': attrs.ownAddress,
    }
    return ['a', { ...HTMLAttributes, ...own, href, title: attrs.title || attrs.href }, 0]
  },
  addCommands: () => ({
    setLinkTarget:
      ({ href: address, title }) =>
      ({ chain, tr, editor }) => {
        const href = withScheme(address)
        const attrs = title === undefined ? { href } : { href, title }
        const isNew = tr.selection.empty && !editor.isActive('link')
        if (!isNew) return chain().extendMarkRange('link').setMark('link', attrs).run()
        const marks = [{ type: 'link', attrs: { ...attrs, ownAddress: href } }]
        return chain().insertContent({ type: 'text', text: address, marks }).run()
      },
    removeLink:
      () =>
      ({ commands }) =>
        commands.unsetMark('link', { extendEmptyMarkRange: true }),
  }),
})

/** The page has neither paths nor a network, so only a picture inside the file can show. */
export const Picture = Image.extend({
  extendNodeSchema: () => ({ nameOf: ({ attrs }: Node) => attrs.alt || attrs.src }),
  addAttributes: () => ({ src: text('src'), alt: text('alt'), title: text('title'), ...REFERENCE }),
  // One of a Word file would fill the text with its content, and Google Docs draws the boxes of its tasks.
  parseHTML: () => [
    { tag: 'img[src]:not(.word-picture, [role=checkbox] > img)' },
    { tag: 'span[data-src]' },
  ],
  renderHTML({ node, HTMLAttributes }) {
    const { src, alt, title } = node.attrs
    if (/^data:image\//i.test(src)) return ['img', { ...HTMLAttributes, src, alt, title }]
    const own = { 'data-src': src, 'data-alt': alt, 'data-title': title ?? '' }
    const look = { class: 'kept-frame', title: src }
    return ['span', { ...HTMLAttributes, ...own, ...look }, String(alt || src)]
  },
}).configure({ inline: true })

/** On the space that stands for a line end inside a paragraph. */
export const LineWrap = Mark.create({
  name: 'lineWrap',
  inclusive: false,
  keepOnSplit: false,
  parseHTML: () => [{ tag: 'span[data-wrap]' }],
  renderHTML: () => ['span', { 'data-wrap': '' }, 0],
})
