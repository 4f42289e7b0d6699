/** Changes links that show their address, in each editor alike, and looks where the saved file's link leads. */
import { Editor, type Extensions } from '@tiptap/core'
import { undo } from '@tiptap/pm/history'
import { expect, test } from 'vitest'
import { createEditing } from './docs/edit/editing'
import { readWordFile } from './docs/read/document'
import { paragraph, run, wordFile } from './docs/report.fixture'
import { MARKS, NODES } from './docs/schema'
import { writeWordFile } from './docs/write/document'
import { EXTENSIONS } from './markdown/page/extensions.page'
import { keepAddresses } from './markdown/page/link-address.page'
import { readMarkdown } from './markdown/read/file'
import { writeMarkdown } from './markdown/write/file'
import { partsOf, zipOf } from './package/archives.fixture'
import { adding, openDeck, shapeXml } from './slides/decks.fixture'

interface OpenedLink {
  /** Offsets count in the paragraph. */
  replace(from: number, to: number, text: string): unknown
  undo(): unknown
  /** Returns the link's address in the saved file. */
  save(): Promise<string | undefined>
}

type Open = (before: string, words: string, after: string, address: string) => Promise<OpenedLink>

const EDITORS: Record<string, Open> = {
  async Word(before, words, after, address) {
    const link = `<w:hyperlink r:id="site">${run(words)}</w:hyperlink>`
    const parts: Record<string, string | Buffer> = await partsOf(
      await wordFile(paragraph(run(before) + link + run(after))),
    )
    const rels = 'word/_rels/document.xml.rels'
    parts[rels] = String(parts[rels]).replace('https://example.com/', address)
    const file = await readWordFile(await zipOf(parts))
    const { extension, markers } = createEditing(file)
    const editor = createEditor([...NODES, ...MARKS, extension], {
      type: 'doc',
      content: file.body.content,
    })
    const original = editor.state.doc
    return {
      ...editing(editor),
      async save() {
        const { doc } = editor.state
        const revision = { original, doc, positions: markers.positionsIn(doc) }
        const saved = String((await partsOf(await writeWordFile(file, revision)))[rels])
        return /Id="site"[^>]*Target="([^"]*)"/.exec(saved)?.[1]
      },
    }
  },

  async slides(before, words, after, address) {
    const looks = '<a:rPr><a:hlinkClick r:id="rId9"/></a:rPr>'
    const runs = [before, words, after].map(
      (text, index) => text && `<a:r>${index === 1 ? looks : ''}<a:t>${text}</a:t></a:r>`,
    )
    const link = `<Relationship Id="rId9" Type="/hyperlink" Target="${address}" TargetMode="External"/>`
    const rels = 'slides/_rels/slide1.xml.rels'
    const deck = await openDeck({
      ...adding(shapeXml(9, '', `<a:p>${runs.join('')}</a:p>`)),
      [rels]: xml => xml.replace('</Rel', `${link}</Rel`),
    })
    return {
      replace: (from, to, text) =>
        deck.edit({ op: 'replaceText', target: { slide: 0, el: '9' }, from, to, text }),
      undo: () => deck.call({ type: 'undo' }),
      save: async () => /Id="rId9"[^>]*Target="([^"]*)"/.exec((await deck.save()).part(rels))?.[1],
    }
  },

  async markdown(before, words, after, address) {
    const text = `${before}[${words}](<${address}>)${after}`
    const { file, content } = readMarkdown(new Uint8Array(Buffer.from(text)))
    const editor = createEditor(EXTENSIONS, content)
    const original = editor.state.doc
    return {
      ...editing(editor),
      async save() {
        const { doc } = editor.state
        keepAddresses(doc)
        const written = Buffer.from(writeMarkdown(file, original, doc))
        const saved = createEditor(EXTENSIONS, readMarkdown(written).content).state.doc
        let target: string | undefined
        saved.descendants(({ marks }) => {
          target ??= marks.find(({ type }) => type.name === 'link')?.attrs.href
        })
        return target
      },
    }
  },
}

function createEditor(extensions: Extensions, content: object) {
  const enableCoreExtensions = { delete: false, textDirection: false } as const
  const editor = new Editor({ element: null, enableCoreExtensions, extensions, content })
  // Tiptap adds the plug-ins only together with a view.
  editor.view.updateState(editor.state.reconfigure({ plugins: editor.extensionManager.plugins }))
  return editor
}

const editing = ({ view }: Editor) => ({
  replace(from: number, to: number, text: string) {
    const { tr } = view.state
    view.dispatch(text ? tr.insertText(text, from + 1, to + 1) : tr.delete(from + 1, to + 1))
  },
  undo: () => undo(view.state, view.dispatch),
})

const MAIL = 'info@firma.de'
const SITE = 'https://a.example/files/annual.pdf'

test.each<[shown: string, next: string[], target: string]>([
  [MAIL, ['info@firma.com'], 'mailto:info@firma.com'],
  [MAIL, ['Inge Mai'], 'mailto:info@firma.de'],
  [MAIL, ["o'neil@firma.ie"], "mailto:o'neil@firma.ie"],
  [MAIL, ['sales@neu.de', 'our sales team'], 'mailto:sales@neu.de'],
  [MAIL, ['www.firma.de'], 'http://www.firma.de'],
  [SITE, ['annual.pdf'], SITE],
  [SITE, ['https://a.example'], SITE],
  [SITE, ['https://a.example/files/ann…'], SITE],
  ['https://a.example/old', ['neu.de'], 'https://a.example/old'],
])('a link from %s to %j leads to %s', async (shown, next, target) => {
  for (const [name, open] of Object.entries(EDITORS)) {
    const link = await open('See ', shown, ' now', shown === MAIL ? `mailto:${shown}` : shown)
    let length = shown.length
    let saved: string | undefined
    for (const words of next) {
      link.replace(4, 4 + length, words)
      saved = await link.save()
      length = words.length
    }
    expect(saved, name).toBe(target)
  }
})

test.each([
  ['See ', MAIL, '.', 'info@firma.com', 'mailto:info@firma.com'],
  ['请联系', MAIL, '谢谢', 'info@neu.de', 'mailto:info@neu.de'],
  ['See ', MAIL, "'s team", 'info@firma.com', 'mailto:info@firma.com'],
  ['(', MAIL, ')', 'inge Mai', 'mailto:info@firma.de'],
  ['Büro:', SITE, ', or', 'https://b.example/x', 'https://b.example/x'],
  ['Call ', '0800 123 456', ' 24/7', '0800 123 457', 'tel:0800123457'],
  ['Tel. ', '+49 30 123', ' or', '+49 40 56 7', 'tel:+4940567'],
])(
  'in "%s%s%s" letters make it %s, which leads to %s, also if each is saved',
  async (before, shown, after, next, target) => {
    const start = [...next].findIndex((letter, index) => letter !== shown[index])
    const schemes: Record<string, string> = { [MAIL]: 'mailto:', [SITE]: '' }
    const address = (schemes[shown] ?? 'tel:') + shown.replaceAll(' ', '')
    for (const [name, open] of Object.entries(EDITORS)) {
      for (const isSaved of [false, true]) {
        const link = await open(before, shown, after, address)
        const edit = async (from: number, to: number, text: string) => {
          link.replace(before.length + from, before.length + to, text)
          if (isSaved) await link.save()
        }
        for (let end = shown.length; end > start; end--) await edit(end - 1, end, '')
        for (let end = start; end < next.length; end++) await edit(end, end, next[end]!)
        expect(await link.save(), name).toBe(target)
      }
    }
  },
)

test('a link that shows only the beginning of its address keeps the rest', async () => {
  const [shown, address] = ['https://a.example/pay', 'https://a.example/pay?id=7']
  for (const [name, open] of Object.entries(EDITORS)) {
    const link = await open('See ', shown, ' now', address)
    link.replace(25, 25, '2')
    await link.save()
    link.replace(25, 26, '')
    expect((await link.save()) ?? address, name).toBe(address)
  }
})

test('a word that goes on behind a link is no part of its address when a letter is typed anew', async () => {
  for (const [name, open] of Object.entries(EDITORS)) {
    const link = await open('Die ', 'www.firma.de', '-Seite', 'http://www.firma.de')
    link.replace(15, 16, '')
    await link.save()
    link.replace(15, 15, 'e')
    expect((await link.save()) ?? 'http://www.firma.de', name).toBe('http://www.firma.de')
  }
})

test('letters that are typed beside an unchanged address are no part of it', async () => {
  for (const [name, open] of Object.entries(EDITORS)) {
    const link = await open('See ', MAIL, '', `mailto:${MAIL}`)
    link.replace(17, 17, 'now')
    expect(await link.save(), name).toBe(`mailto:${MAIL}`)
    link.replace(4, 4, '1.')
    expect(await link.save(), name).toBe(`mailto:${MAIL}`)
  }
})

test.each([
  ['0', '+49 ', 'tel:+4930123456'],
  ['030', '+49 30', 'tel:+4930123456'],
  ['0', '12 ', 'tel:30123456'],
])('030 123456 without its %s and with %j in front leads to %s', async (gone, typed, target) => {
  for (const [name, open] of Object.entries(EDITORS)) {
    for (const isSaved of [false, true]) {
      const link = await open('Tel. ', '030 123456', '', 'tel:030123456')
      link.replace(5, 5 + gone.length, '')
      for (const [index, letter] of [...typed].entries()) {
        if (isSaved) await link.save()
        link.replace(5 + index, 5 + index, letter)
      }
      expect(await link.save(), name).toBe(target)
    }
  }
})

test('an undo brings back the own address from before a save', async () => {
  for (const name of ['slides', 'markdown']) {
    const link = await EDITORS[name]!('See ', MAIL, '', `mailto:${MAIL}`)
    link.replace(4, 17, 'sales@neu.de')
    expect(await link.save()).toBe('mailto:sales@neu.de')
    link.undo()
    link.replace(4, 17, 'Inge Mai')
    expect(await link.save(), name).toBe(`mailto:${MAIL}`)
  }
})
