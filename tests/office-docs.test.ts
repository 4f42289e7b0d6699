/** The word processor in the running client: what it shows, and what the user and an agent can save with it. */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, test } from 'vitest'
import {
  field,
  heading,
  item,
  paragraph,
  REPORT,
  row,
  run,
  table,
  withSettings,
  wordFile,
} from '../office-runtime/docs/report.fixture.ts'
import { changedParts, partsOf, withSignature } from '../office-runtime/package/archives.fixture.ts'
import { shareClient } from './client.ts'
import { connectAgent } from './editor-agent.ts'
import { selectCells, showOffice } from './office.ts'

const EDITOR = '__aidocs.editor'
const SAMPLE = fs.readFileSync(
  path.join(import.meta.dirname, '../office-runtime/docs/samples/sample.docx'),
)
const report = await wordFile(REPORT)

const { workspace, client } = await shareClient({ platform: 'win32', signedIn: true })
const office = await showOffice(workspace, client)
const agent = await connectAgent(workspace)

const bodyOf = async (file: Uint8Array) => String((await partsOf(file))['word/document.xml'])
const paragraphsOf = (xml: string) => xml.split(/(?=<w:p[ >])/)

async function open(bytes: Uint8Array, mode: 'edit' | 'preview' = 'edit') {
  const doc = await office.open(office.write('report.docx', bytes), { mode })
  const fileId = doc.viewId
  const find = async (query: string) =>
    (await agent.call('text_find', { fileId, query })).matches[0]
  const select = (range: unknown) =>
    doc.editor.run(
      `${EDITOR}.commands.setTextSelection(${JSON.stringify(range)}), ${EDITOR}.view.focus()`,
    )
  return {
    ...doc,
    fileId,
    find,
    select,
    caretAfter: async (words: string) => select((await find(words)).anchor.to),
    shows: (words: string) =>
      doc.editor.waitFor(`${EDITOR}.getText({ blockSeparator: '|' }).includes('${words}')`),
    async saved() {
      expect(await doc.save()).toBe(true)
      return bodyOf(doc.read())
    },
  }
}

test('a report shows with its styles, numbers, table, picture and margins, and looking changes nothing', async () => {
  const doc = await open(report)
  await doc.editor.waitFor(`document.querySelector('.drawing img')?.naturalWidth === 2`)
  const shown = await doc.editor.run(`{
    const all = selector => [...document.querySelectorAll(selector)]
    const styleOf = words => getComputedStyle(all('.run').findLast(one => one.textContent === words))
    const cell = words => all('td').find(one => one.textContent === words)
    const right = element => element.getBoundingClientRect().right
    const pageNumber = all('.ProseMirror .field')[0];
    ({
      title: [styleOf('年度经营报告').fontFamily, styleOf('年度经营报告').color],
      labels: all('[data-label]').map(one => one.dataset.label).join(' '),
      head: [getComputedStyle(cell('指标')).backgroundColor, styleOf('指标').color],
      spans: [cell('指标').colSpan, cell('华东').rowSpan],
      isAtTabStop: right(pageNumber.closest('p')) - right(pageNumber) < 5,
      around: all('.doc-header, .text-box, .doc-notes, .doc-footer').map(one => one.textContent),
    }) }`)
  expect(shown).toEqual({
    title: [expect.stringMatching(/^Calibri, .*黑体/), 'rgb(31, 56, 100)'],
    labels: '一、 1. 1.a) 1.b) 2. • 二、',
    head: ['rgb(68, 114, 196)', 'rgb(255, 255, 255)'],
    spans: [2, 2],
    isAtTabStop: true,
    around: ['示例公司\t内部资料', '文本框里的说明', ' 未经审计。', '第 1 页'],
  })

  for (const place of ['td', '.drawing img', '.ProseMirror > p:last-child']) await doc.click(place)
  await doc.press('Up')
  expect(await doc.isDirty()).toBe(false)
  expect(await doc.save()).toBe(true)
  expect(doc.read().equals(report)).toBe(true)
})

test.each([
  ['Word', report],
  ['LibreOffice', SAMPLE],
])('typing and Enter change one paragraph of a file as %s spells it', async (_, bytes) => {
  const doc = await open(bytes)
  await doc.caretAfter('营业')
  await doc.type('总')
  await doc.shows('营业总收入')
  await doc.press('Enter')
  await doc.shows('营业总|收入')

  const [before, after] = [paragraphsOf(await bodyOf(bytes)), paragraphsOf(await doc.saved())]
  const index = before.findIndex(one => one.includes('营业收入'))
  expect(after.toSpliced(index, 2)).toEqual(before.toSpliced(index, 1))
  expect(await changedParts(bytes, doc.read())).toEqual(['word/document.xml'])
  const outline = (xml: string) =>
    xml.replace(
      /<\/?w:(p|r|t|[pr]Pr)( [^>]*)?\/?>|<w:(?!book|comm|foot|del |ins |hyper|fld)[^>]*>/g,
      '',
    )
  expect(outline(after[index]! + after[index + 1]!)).toBe(
    outline(before[index]!).replace('营业', '营业总'),
  )
  expect(after[index]).toMatch(/<w:b\/>.*C00000.*>营业总</)
})

test("an agent finds words across a bookmark, and takes back its own edit but not the user's", async () => {
  const doc = await open(report)
  const { fileId } = doc
  await doc.caretAfter('今年')
  await doc.type('全年')
  await doc.shows('全年的')
  const { anchor, hash } = await doc.find('的营业')
  const edits = [{ anchor, originalHash: hash, text: '主营' }]
  expect(await agent.call('text_replace', { fileId, edits })).toMatchObject({ saved: true })
  expect(await bodyOf(doc.read())).toMatch(
    /今年全年主营<.*name="income".*>收入<.*<w:bookmarkEnd w:id="2"/,
  )

  expect(await agent.call('undo_edit', { fileId })).toMatchObject({ undone: true, saved: true })
  expect(await bodyOf(doc.read())).toBe((await bodyOf(report)).replace('今年的', '今年全年的'))
  expect((await agent.call('text_read', { fileId })).text).toContain('今年全年的营业收入')
  // A date that Word fills in is found whole or not at all.
  const matches = async (query: string) =>
    (await agent.call('text_find', { fileId, query })).matches
  expect(await matches('12-31')).toEqual([])
  expect(await matches('2024-12-31')).toHaveLength(1)
})

test('an agent writes where it has read, or not at all once something else stands there', async () => {
  const rates = ['4000', '5000', '6000'].map(rate => `Rate ${rate} EUR`)
  const doc = await open(
    await wordFile([...rates, 'End'].map(text => paragraph(run(text))).join('')),
  )
  const text = () => doc.editor.run<string>(`${EDITOR}.getText({ blockSeparator: '|' })`)
  const before = await text()
  const { matches } = await agent.call('text_find', { fileId: doc.fileId, query: 'EUR' })
  const replace = (index: number) => {
    const { anchor, hash } = matches[index]
    const edits = [{ anchor, originalHash: hash, text: 'USD' }]
    return agent.call('text_replace', { fileId: doc.fileId, edits, save: false })
  }
  const undoAll = () => expect.poll(() => doc.press('z', ['control']).then(text)).toBe(before)

  await doc.select(1)
  await doc.type('Rate 1500 EUR')
  await doc.press('Enter')
  await doc.shows('1500 EUR|Rate 4000')
  expect((await replace(1)).error.code).toBe('STALE_SELECTION')
  await undoAll()
  await doc.select({ from: matches[1].anchor.from - 10, to: matches[1].anchor.to })
  await doc.press('Backspace')
  await doc.shows('4000 EUR||Rate 6000')
  expect((await replace(1)).error.code).toBe('STALE_SELECTION')
  await undoAll()

  await doc.caretAfter('End')
  await doc.type(' of the list')
  await doc.shows('of the list')
  for (const index of [1, 0, 2]) expect(await replace(index)).toHaveProperty('editId')
  expect(await text()).toBe(`${before.replaceAll('EUR', 'USD')} of the list`)
})

test("an agent runs the toolbar's actions and the editor's commands, as far as the file can hold them", async () => {
  const doc = await open(report)
  const execute = async (command: string, args: unknown[], words: string) =>
    agent.execute(doc.fileId, command, args, { anchor: (await doc.find(words)).anchor })
  expect(await execute('ribbon.style', ['Heading2'], 'The end')).toMatchObject({ saved: true })
  expect(await execute('formatText', [{ color: '#00A650' }], 'end')).toMatchObject({ saved: true })
  expect(await execute('ribbon.addRow', [], '1,200')).toMatchObject({ saved: true })
  const xml = await bodyOf(doc.read())
  expect(xml).toMatch(/<w:pStyle w:val="Heading2"\/>.*00A650"\/><\/w:rPr><w:t[^>]*>end</)
  expect(xml.match(/<w:vMerge\/>/g)).toHaveLength(2)
  const from = await doc.editor.run<number>(`{
    let place
    ${EDITOR}.state.doc.descendants((node, position) => {
      if (${EDITOR}.view.nodeDOM(position)?.querySelector?.('img') && node.isInline) place = position
    })
    place
  }`)
  const picture = { anchor: { from, to: from + 1 } }
  expect(await agent.execute(doc.fileId, 'ribbon.deletePicture', [], picture)).toMatchObject({
    saved: true,
  })
  expect(await bodyOf(doc.read())).not.toContain('<a:blip')

  for (const refused of [
    await execute('ribbon.fontSize', ['huge'], 'end'),
    await execute('formatText', [{ fontSize: 12 }], 'end'),
    await execute('updateAttributes', ['paragraph', { textAlign: 'right' }], 'end'),
    await execute('ribbon.deleteRow', [], 'end'),
    await execute('insertContent', ['x'], '年度'),
    await execute('setContent', ['<p>nothing else</p>'], 'end'),
  ]) {
    expect(refused.error.code).toBe('COMMAND_REJECTED')
  }
  expect(await doc.isDirty()).toBe(false)
})

test('a press on the white page puts the caret at the nearest place in the text, and one on a page number nowhere', async () => {
  const spaced = paragraph(run('first'), '<w:spacing w:after="800"/>')
  const doc = await open(await wordFile(spaced + paragraph(run('last'))))
  const type = async (typed: string, words: string) => {
    await doc.type(typed)
    await doc.shows(words)
  }
  await doc.click('.doc-page')
  await type(' below', 'first|last below')
  await doc.click('.doc-header')
  await type(' above', 'first above|last below')
  await doc.press('A', ['control'])
  await doc.click('.doc-footer .field')
  await doc.type('7')
  await doc.editor.waitFor(`${EDITOR}.state.selection.empty`)

  const clickBelowFirst = (distance: number) =>
    client.evaluate(
      async ({ findFrame, user }, { address, distance }) => {
        const { x, y } = await user.find(findFrame(address)!, '.doc-body p')
        await user.click({ x, y: Math.round(y + distance) })
      },
      { address: /modules\/docs/, distance },
    )
  await clickBelowFirst(20)
  await type('!', 'first above!|last below')
  await clickBelowFirst(50)
  await type('!', 'first above!|last below!')
})

test('Home right behind a tab goes to the start of the line', async () => {
  const position = `${run('1')}<w:r><w:tab/></w:r>${run('Lamp')}`
  const doc = await open(await wordFile(paragraph(run('Offer')) + paragraph(position)))
  const { from } = (await doc.find('Lamp')).anchor
  await doc.select({ from, to: from })
  await doc.press('Home')
  await client.evaluate(({ user }) => user.type('3'))
  await doc.shows('Offer|31')
})

test('a click beside a table puts the caret into the row beside which it is', async () => {
  const doc = await open(await wordFile(table(row('a', '1') + row('b', '2') + row('c', '3'))))
  const width = await doc.editor.run<number>(
    `document.querySelector('table').getBoundingClientRect().width`,
  )
  for (const [row, reach] of [
    [1, -width / 2 - 20],
    [2, width / 2 + 20],
  ]) {
    await client.evaluate(
      async ({ findFrame, user }, { address, row, reach }) => {
        const { x, y } = await user.find(findFrame(address)!, `tr:nth-child(${row})`)
        await user.click({ x: Math.round(x + reach), y })
      },
      { address: /modules\/docs/, row: row!, reach: reach! },
    )
    await doc.type('!')
  }
  await doc.shows('!a||1|||b||2!|||c||3')
})

test('a drag that begins beside a table selects the row beside which it does', async () => {
  const doc = await open(await wordFile(table(row('a', '1') + row('b', '2') + row('c', '3'))))
  for (const [from, to] of [
    ['tr:nth-child(2) td:first-child', 'tr:nth-child(2) td:last-child'],
    ['tr:nth-child(1) td:last-child', 'tr:nth-child(1) td:first-child'],
  ]) {
    await client.evaluate(
      async ({ findFrame, user }, { address, from, to }) => {
        const frame = findFrame(address)!
        const [start, end] = [await user.find(frame, from!), await user.find(frame, to!)]
        await user.press({ x: Math.round(start.x * 1.6 - end.x * 0.6), y: start.y })
        await user.moveTo(end)
        await user.release()
      },
      { address: /modules\/docs/, from, to },
    )
    await doc.press('Delete')
  }
  await doc.shows('||||||||||c||3')
})

test('the toolbar and its keys format, make lists and delete a picture', async () => {
  const doc = await open(report)
  await doc.select((await doc.find('The end')).anchor)
  await doc.press('b', [process.platform === 'darwin' ? 'meta' : 'control'])
  await doc.editor.waitFor(`!!document.querySelector('[title=Bold][aria-pressed=true]')`)
  await doc.click('[title="Numbered list"]')
  await doc.click('.drawing img')
  await doc.editor.waitFor(`!document.querySelector('[title="Delete picture"]').disabled`)
  await doc.click('[title="Delete picture"]')
  await doc.editor.waitFor(`!document.querySelector('.drawing img')`)

  const xml = await doc.saved()
  expect(xml).toMatch(/<w:numId w:val="6"\/><\/w:numPr><\/w:pPr><w:r><w:rPr><w:b\/>.*>The end</)
  expect(xml).not.toContain('<a:blip')
  expect(await changedParts(report, doc.read())).toEqual([
    'word/_rels/document.xml.rels',
    'word/document.xml',
    'word/media/a.png',
    'word/numbering.xml',
  ])
})

test('an input method leaves the caret and the bookmarks where they were, and undoing it restores the file', async () => {
  const bytes = await wordFile(
    paragraph(
      `<w:bookmarkStart w:id="1" w:name="all"/>${run('稳步增')}<w:bookmarkEnd w:id="1"/>${run('长')}`,
    ),
  )
  const doc = await open(bytes)
  await doc.caretAfter('稳步')
  await doc.compose(['n', 'ni', "ni'hao"], '你好')
  await doc.compose(['m', 'ma'], '吗')
  await doc.shows('稳步你好吗增长')
  expect(await doc.saved()).toContain('稳步你好吗增</w:t></w:r><w:bookmarkEnd')
  await doc.editor.run(`while (${EDITOR}.commands.undo());`)
  await doc.saved()
  expect(doc.read().equals(bytes)).toBe(true)
})

test('an input method replaces a bold name with the comma behind it, or other letters that it chooses', async () => {
  const bytes = await wordFile(
    paragraph(run('译者：') + run('安娜', '<w:b/>') + run('，编辑：李明')),
  )
  const doc = await open(bytes)
  const selectName = () => doc.select({ from: 4, to: 7 })
  await selectName()
  await doc.compose(['z', 'zhang'], '张')
  await doc.shows('译者：张编辑：李明')
  expect(await doc.saved()).toContain(run('张', '<w:b/>') + run('编辑：李明'))
  await doc.press('Z', ['control'])
  await doc.shows('译者：安娜，编辑：李明')
  await doc.saved()
  expect(doc.read().equals(bytes)).toBe(true)

  await selectName()
  await doc.compose(['z', 'zhu'], '著', [0, 1])
  await doc.shows('著者：安娜，编辑：李明')
})

test('an input method replaces a word with a reading above it after a click and a double click', async () => {
  const reading = `<w:rt>${run('さいとう')}</w:rt><w:rubyBase>${run('齋藤')}</w:rubyBase>`
  const word = `<w:r><w:rPr><w:b/></w:rPr><w:ruby>${reading}</w:ruby></w:r>`
  const bytes = await wordFile(paragraph(run('講師：') + word + run('先生')))
  const doc = await open(bytes)
  for (const times of [1, 2]) {
    await doc.click('ruby', times)
    await doc.compose(['n', 'な', 'なか'], '中村')
    await doc.shows('講師：中村先生')
    expect(await doc.saved()).toContain(run('講師：') + run('中村', '<w:b/>') + run('先生'))
    await doc.press('Z', ['control'])
    await doc.shows('講師：先生')
    await doc.saved()
    expect(doc.read().equals(bytes)).toBe(true)
  }
})

test("an input method writes behind a note's number in the text's format, also if the number is selected", async () => {
  const number =
    '<w:r><w:rPr><w:vertAlign w:val="superscript"/></w:rPr><w:footnoteReference w:id="1"/></w:r>'
  const text = run('收入增长', '<w:b/>')
  const bytes = await wordFile(paragraph(text + number))
  const doc = await open(bytes)
  await doc.caretAfter('增长')
  await doc.press('End')
  await doc.compose(['l', ''], '')
  await doc.compose(['l', 'li', "li'run"], '利润')
  await doc.shows('收入增长利润')
  expect(await doc.saved()).toContain(text + number + run('利润', '<w:b/>'))
  const copied = await doc.editor.run<string>(`{
    ${EDITOR}.commands.selectAll()
    ${EDITOR}.view.serializeForClipboard(${EDITOR}.state.selection.content()).dom.textContent }`)
  expect(copied).toBe('收入增长利润')
  await doc.editor.run(`while (${EDITOR}.commands.undo());`)
  await doc.saved()
  expect(doc.read().equals(bytes)).toBe(true)

  await doc.caretAfter('增长')
  await doc.press('Right')
  await doc.compose(['l', 'li'], '利润')
  await doc.shows('收入增长利润')
  expect(await doc.saved()).toContain(text + number + run('利润', '<w:b/>'))

  const ending = await open(await wordFile(paragraph(run('收入 grew') + number + run(' in 2025'))))
  await ending.caretAfter('收入 ')
  await ending.press('Delete', ['control'])
  await ending.shows('收入 in 2025')
})

test("Shift+End after a click on a note's number selects to the end of its own line", async () => {
  const number = '<w:r><w:footnoteReference w:id="1"/></w:r>'
  const line = paragraph(run('It grew') + number + run(' in 2025'))
  const doc = await open(await wordFile(line + paragraph(run('below'))))
  await doc.click('.note-reference')
  await doc.press('End', ['shift'])
  await doc.editor.waitFor(`{
    const { doc, selection } = ${EDITOR}.state
    doc.textBetween(selection.from, selection.to, '|') === ' in 2025' }`)
})

test('End and Shift+End lead from behind a tab to the end of the line', async () => {
  const tabs = '<w:tabs><w:tab w:val="left" w:pos="2000"/></w:tabs>'
  const date = `${run('Date')}<w:r><w:tab/><w:tab/></w:r>${run('May 1')}`
  const doc = await open(await wordFile(paragraph(date, tabs)))
  const typeAtEnd = async (words: string, ...modifiers: 'shift'[]) => {
    await doc.caretAfter('Date')
    await doc.press('Right')
    await doc.press('End', modifiers)
    await doc.type(words)
  }
  await typeAtEnd('st')
  await typeAtEnd('June', 'shift')
  await doc.shows('Date\\tJune')
})

test('Ctrl with an arrow up or down goes from paragraph to paragraph', async () => {
  const lines = ['Subject: your order', 'Dear all,', 'thank you']
  const doc = await open(await wordFile(lines.map(line => paragraph(run(line))).join('')))
  await doc.caretAfter('Dear all')
  await doc.press('Up', ['control', 'shift'])
  await doc.type('Hi')
  await doc.press('Down', ['control'])
  await doc.type('we ')
  await doc.press('Up', ['control'])
  await doc.press('Up', ['control'])
  await doc.type('To ')
  await doc.shows('Subject: your order|To Hi,|we thank you')
})

test("Ctrl+Backspace takes the full stop behind a note's number without the number, and the number without the word", async () => {
  const number = '<w:r><w:footnoteReference w:id="1"/></w:r>'
  const doc = await open(
    await wordFile(
      paragraph(run('收入增长') + number + run('。下一句')) +
        paragraph(run('it grew') + number + run(' in 2025')),
    ),
  )
  await doc.caretAfter('。')
  await doc.press('Backspace', ['control'])
  await doc.shows('收入增长下一句')
  await doc.select((await doc.find('in 2025')).anchor.from)
  await doc.press('Backspace', ['control'])
  await doc.shows('it grewin 2025')
  expect((await doc.saved()).match(/footnoteReference/g)).toHaveLength(1)
})

test("a line that macOS's Ctrl+K or the menu joins to another keeps its note, link and formats", async () => {
  const note = '<w:r><w:footnoteReference w:id="1"/></w:r>'
  const link = `<w:hyperlink r:id="site">${run('site')}</w:hyperlink>`
  const line = run('grew', '<w:b/>') + note + link
  const doc = await open(await wordFile(paragraph(run('it')) + paragraph(line)))
  await doc.caretAfter('it')
  await doc.command('deleteToEndOfParagraph')
  await doc.shows('itgrew')
  expect(await doc.saved()).toContain(run('it') + line)
  await doc.editor.run(`${EDITOR}.commands.undo()`)
  await doc.select({ from: 2, to: 6 })
  await doc.command('delete')
  await doc.shows('irew')
  expect(await doc.saved()).toContain(run('i') + run('rew', '<w:b/>') + note + link)
})

test('an undo brings back what a held Backspace has taken', async () => {
  const doc = await open(await wordFile(paragraph(run('正文'))))
  await doc.caretAfter('正文')
  await doc.type(' one two three')
  for (let held = 0; held < 8; held++) {
    await doc.press('Backspace')
    await delay(100)
  }
  await doc.editor.waitFor(`${EDITOR}.getText() === '正文 one t'`)
  const undone = await doc.editor.run(`{
    const texts = []
    while (${EDITOR}.commands.undo()) texts.push(${EDITOR}.getText())
    texts }`)
  expect(undone).toContainEqual(expect.stringMatching(/^正文 one two/))
})

test.each([
  ['typed over', `tr.insertText('x', end + 4, end + 8)`, `tr.insertText('y', end + 5)`],
  ['deleted one after the other', 'tr.delete(end + 5, end + 8)', 'tr.delete(end + 1, end + 5)'],
])('an undo brings back words that are %s right after they were typed', async (_, ...changes) => {
  const doc = await open(await wordFile(paragraph(run('正文'))))
  const undone = await doc.editor.run(`{
    const { view } = ${EDITOR}
    const end = view.state.doc.content.size - 1
    view.dispatch(view.state.tr.insertText(' one two', end))
    ${changes.map(change => `view.dispatch(view.state.${change})`).join('\n')}
    ${EDITOR}.commands.undo()
    ${EDITOR}.getText() }`)
  expect(undone).toBe('正文 one two')
})

test('a link leads to the address that is typed into it, and to its own one again once that is undone', async () => {
  const link = `<w:hyperlink r:id="site">${run('https://example.com/')}</w:hyperlink>`
  const doc = await open(await wordFile(paragraph(run('See ') + link)))
  const savedLinks = async () => {
    await doc.saved()
    return String((await partsOf(doc.read()))['word/_rels/document.xml.rels'])
  }
  await doc.caretAfter('example.com')
  for (const _ of 'com') await doc.press('Backspace')
  for (const letter of 'org') await doc.type(letter)
  await doc.shows('example.org')
  expect(await savedLinks()).toContain('Target="https://example.org/"')
  await doc.editor.run(`while (${EDITOR}.commands.undo());`)
  await doc.select((await doc.find('https://example.com/')).anchor)
  await doc.editor.run(`${EDITOR}.view.pasteText('our site')`)
  expect(await savedLinks()).toContain('Target="https://example.com/"')
})

test('Delete stays in its cell, a triple click selects the text there, and typing over cells begins in the first', async () => {
  const cells = row('one', 'two', 'three').replace('</w:tc>', `${paragraph('')}</w:tc>`)
  const doc = await open(await wordFile(table(cells) + paragraph(run('end'))))
  const showsCells = (...texts: string[]) =>
    doc.editor.waitFor(
      `String(Array.from(document.querySelectorAll('td'), one => one.textContent)) === '${texts}'`,
    )
  await doc.select((await doc.find('one')).anchor.from)
  for (let presses = 0; presses < 6; presses++) await doc.press('Delete')
  await doc.type('1')
  await showsCells('1', 'two', 'three')
  await doc.click('td + td', 3)
  await doc.editor.run(`${EDITOR}.view.pasteText('2')`)
  await showsCells('1', '2', 'three')

  await doc.caretAfter('1')
  await doc.press('Right', ['shift'])
  await doc.editor.waitFor(`document.querySelectorAll('.selectedCell').length === 2`)
  await client.evaluate(({ user }) => user.type('a'))
  await doc.press('Tab')
  await doc.type('b')
  await showsCells('a', 'b', 'three')
})

test('typing over selected cells beside a merged one empties no other cell', async () => {
  const head = row('Head', 'H3').replace('<w:tc>', '<w:tc><w:tcPr><w:gridSpan w:val="2"/></w:tcPr>')
  const doc = await open(await wordFile(table(head + row('a', 'b', 'c') + row('d', 'e', 'f'))))
  await client.evaluate(async ({ findFrame, user }, address) => {
    const cell = (selector: string) => user.find(findFrame(address)!, selector)
    const [from, to] = [await cell('td + td'), await cell('tr:last-child td:nth-child(2)')]
    await user.press(from)
    await user.moveTo(to)
    await user.release()
  }, /modules\/docs\/renderer/)
  await doc.editor.waitFor(`document.querySelectorAll('.selectedCell').length > 1`)
  await client.evaluate(({ user }) => user.type('q'))
  await doc.editor.waitFor(`document.querySelector('.ProseMirror').textContent.includes('q')`)
  for (const words of ['Head', 'a', 'd']) await doc.shows(words)
})

test('a selection that reaches a table from outside ends beside it', async () => {
  const lines = paragraph(run('first')) + paragraph(run('second line'))
  const doc = await open(await wordFile(lines + table(row('a', 'b')) + paragraph(run('below it'))))
  const expectSelected = (words: string) =>
    doc.editor.waitFor(`{
      const { doc, selection } = ${EDITOR}.state
      doc.textBetween(selection.from, selection.to, '|') === '${words}' }`)
  await doc.select(1)
  for (let lines = 0; lines < 2; lines++) await doc.press('Down', ['shift'])
  await expectSelected('first|second line')
  await doc.caretAfter('below it')
  await doc.press('Home', ['shift'])
  await expectSelected('below it')
  await doc.press('Left', ['shift'])
  await doc.type('x')
  await doc.shows('b|x')
})

test('Shift with an arrow held too long keeps what is selected in a table, and above it', async () => {
  const prices = table(row('Roof', '1') + row('Wall', '2'))
  // ProseMirror takes a quick step to the document's very start for one that Chromium makes when it gets the focus.
  const above = paragraph('') + paragraph(run('Prices'))
  const doc = await open(await wordFile(above + prices + paragraph(run('Regards'))))
  const press = async (key: string, count: number) => {
    for (let presses = 0; presses < count; presses++) await doc.press(key, ['shift'])
  }
  const shows = (text: string) =>
    doc.editor.waitFor(`${EDITOR}.state.doc.textContent === '${text}'`)
  await doc.caretAfter('Roof')
  await press('Right', 1)
  await doc.editor.waitFor(`document.querySelectorAll('.selectedCell').length === 2`)
  await press('Right', 3)
  await client.evaluate(({ user }) => user.type('R'))
  await shows('PricesR1Wall2Regards')
  await doc.caretAfter('Prices')
  await doc.press('Home')
  await press('Down', 1)
  await doc.type('Costs')
  await shows('CostsR1Wall2Regards')
  await doc.press('Home')
  await press('Down', 2)
  await press('Up', 1)
  await doc.type('Fees')
  await shows('FeesR1Wall2Regards')
  await doc.press('Home')
  await press('Down', 3)
  await doc.type('Sums')
  await shows('SumsR1Wall2Regards')
  await doc.press('Home')
  await press('Down', 3)
  await doc.press('Delete')
  await shows('Regards')
})

test('what is meant for the words in a text box changes nothing, Ctrl+End leaves it, and after a click on its edge Delete takes it', async () => {
  const doc = await open(report)
  const before = await doc.editor.run<string>(`${EDITOR}.getText()`)
  const keys: [clicks: number, press: () => Promise<unknown>][] = [
    [1, () => doc.press('Backspace')],
    [2, () => client.evaluate(({ user }) => user.type('x'))],
    [2, () => doc.compose(['z', 'zhu'], '主')],
  ]
  for (const [clicks, press] of keys) {
    await doc.click('.text-box p', clicks)
    await press()
    await doc.editor.waitFor(`document.querySelector('.notice')?.textContent.includes('text box')`)
    expect(await doc.editor.run(`${EDITOR}.getText()`)).toBe(before)
    await doc.press('Escape')
  }
  await doc.click('.text-box p')
  await doc.press('End', ['control'])
  await client.evaluate(({ user }) => user.type('End'))
  await doc.editor.waitFor(`${EDITOR}.getText().endsWith('End')`)
  const width = await doc.editor.run<number>(
    `document.querySelector('.text-box').getBoundingClientRect().width`,
  )
  await client.evaluate(
    async ({ findFrame, user }, { address, reach }) => {
      const { x, y } = await user.find(findFrame(address)!, '.text-box')
      await user.click({ x: Math.round(x - reach), y })
    },
    { address: /modules\/docs/, reach: width / 2 - 2 },
  )
  await doc.press('Delete')
  await doc.editor.waitFor(`!document.querySelector('.text-box')`)
})

test('a field gives way to what is typed once it is dragged over or its word double-clicked, but not after a click', async () => {
  const texts = ['Mr Keller', '2,00 €', 'May 5'].map(text =>
    paragraph(run('to ') + field('REF a', text)),
  )
  const doc = await open(await wordFile(texts.join('')))
  const type = (text: string) => client.evaluate(({ user }, text) => user.type(text), text)
  const width = await doc.editor.run<number>(
    `document.querySelector('.doc-body .field').getBoundingClientRect().width`,
  )
  await client.evaluate(
    async ({ findFrame, user }, { address, reach }) => {
      const { x, y } = await user.find(findFrame(address)!, '.doc-body .field')
      await user.press({ x: Math.round(x + reach), y })
      await user.moveTo({ x: Math.round(x - reach), y })
      await user.release()
    },
    { address: /modules\/docs/, reach: width / 2 - 1 },
  )
  await doc.compose(['an', 'anna'], '安娜')
  await doc.shows('to 安娜|to 2,00 €|')
  await doc.click('p:nth-child(2) .field', 2)
  await type('3')
  await doc.shows('to 安娜|to 3|')
  await doc.click('p:nth-child(3) .field')
  await type('!')
  await doc.shows('to 安娜|to 3|to May 5!')
})

test('Ctrl+click selects no paragraph, and Enter over a picture begins a line for its caption', async () => {
  const picture = /<w:r><w:drawing>.*?<\/w:drawing><\/w:r>/.exec(REPORT)![0]
  const doc = await open(await wordFile(paragraph(run('our chairs')) + paragraph(picture)))
  await doc.press('A', ['control'])
  await client.evaluate(async ({ findFrame, user }, address) => {
    await user.click(await user.find(findFrame(address)!, '.doc-body .run'), {
      modifiers: ['control'],
    })
    await user.type('X')
  }, /modules\/docs/)
  await doc.editor.waitFor(`/^our.*X.*s$/m.test(${EDITOR}.getText())`)
  await doc.click('.drawing img')
  await doc.press('Enter')
  await doc.editor.waitFor(`${EDITOR}.state.doc.childCount === 3`)
  await doc.type('One of them')
  await doc.shows('One of them')
  expect(await doc.saved()).toMatch(/<a:blip .*>One of them</)
})

test('after Enter at the very beginning, the caret is before the text that has moved down', async () => {
  const doc = await open(await wordFile(paragraph(run('正文'))))
  await doc.select(1)
  await doc.press('Enter')
  await doc.editor.waitFor(`${EDITOR}.state.doc.childCount === 2`)
  await doc.type('新')
  await doc.shows('|新正文')
})

test('Home, Shift+Down and Delete in a blank line take only that line', async () => {
  const lines = [run('第一行文字'), '', run('下一行文字')]
  const doc = await open(await wordFile(lines.map(line => paragraph(line)).join('')))
  await doc.caretAfter('第一行文字')
  await doc.press('Down')
  await doc.press('Home')
  await doc.press('Down', ['shift'])
  await doc.press('Delete')
  await doc.shows('第一行文字|下一行文字')
})

test('a tracked deletion that was alone in its paragraph shows before the next one, once the two are joined', async () => {
  const deletion = '<w:del w:id="2"><w:r><w:delText>违约条款</w:delText></w:r></w:del>'
  const doc = await open(await wordFile(paragraph(deletion) + paragraph(run('正文'))))
  await doc.select(1)
  await doc.press('Delete')
  await doc.editor.waitFor(`${EDITOR}.state.doc.childCount === 1`)
  await doc.type('新')
  await doc.shows('新正文')
  expect(await doc.editor.run(`${EDITOR}.view.dom.textContent`)).toBe('违约条款新正文')
  expect(await doc.saved()).toContain(deletion + run('新正文'))
})

test('Backspace and Delete after a click on struck words take no text on their other side', async () => {
  const deletion = '<w:del w:id="2"><w:r><w:delText>half a year</w:delText></w:r></w:del>'
  const doc = await open(await wordFile(paragraph(run('Rent for') + deletion + run(' a month'))))
  await doc.click('del', 2)
  await doc.press('Delete')
  await doc.press('Backspace')
  await doc.type('ty')
  await doc.shows('Rent forty a month')
  const width = await doc.editor.run<number>(
    `document.querySelector('del').getBoundingClientRect().width`,
  )
  // Whoever corrects the word before them often hits their first letter.
  await client.evaluate(
    async ({ findFrame, user }, { address, reach }) => {
      const { x, y } = await user.find(findFrame(address)!, 'del')
      await user.click({ x: Math.round(x - reach), y })
    },
    { address: /modules\/docs/, reach: width / 2 - 1 },
  )
  await doc.press('Delete')
  await doc.press('Backspace')
  await doc.shows('Rent fort a month')
})

test('a point of which all words are struck can go', async () => {
  const struck = '<w:del w:id="2"><w:r><w:delText>Sofas</w:delText></w:r></w:del>'
  const points = [run('Chairs'), struck + run(' '), run('Desks')].map(words => item(words, 1))
  const doc = await open(await wordFile(points.join('')))
  await doc.click('del')
  await doc.press('Backspace')
  await doc.press('Backspace')
  await doc.shows('Chairs |Desks')
})

test('an emoji over several paragraphs replaces only the selected words', async () => {
  const deletion = '<w:del w:id="2"><w:r><w:delText>略降</w:delText></w:r></w:del>'
  const rest = `<w:bookmarkStart w:id="1" w:name="all"/>${run('收入')}<w:bookmarkEnd w:id="1"/>${deletion}`
  const doc = await open(await wordFile(paragraph(run('今年稳步')) + paragraph(run('增长') + rest)))
  const from = (await doc.find('稳步')).anchor.from
  await doc.select({ from, to: (await doc.find('增长')).anchor.to })
  await doc.compose([], '😀')
  await doc.shows('今年😀收入')
  expect(await doc.saved()).toContain(`今年😀</w:t></w:r>${rest}</w:p>`)
})

test('what is written in place of the whole text has the format of its beginning', async () => {
  const title = paragraph(run('标题', '<w:sz w:val="44"/>'), '<w:jc w:val="center"/>')
  const doc = await open(await wordFile(title + paragraph(run('正文'))))
  await doc.select(1)
  await doc.press('a', [process.platform === 'darwin' ? 'meta' : 'control'])
  await doc.press('Delete')
  await doc.editor.waitFor(`${EDITOR}.isEmpty`)
  await doc.type('新')
  await doc.shows('新')
  expect(await doc.saved()).toMatch(/"center"\/><\/w:pPr><w:r>.*>新</)
})

test("a form's prompt gives way to the letters that are typed into it, but not to those before it", async () => {
  const pale = '<w:rPr><w:color w:val="808080"/></w:rPr>$&'
  const report = REPORT.replace('请填写姓名', '0').replace(/<w:t[^>]*>0</, pale)
  const doc = await open(await wordFile(report))
  const type = (text: string) => client.evaluate(({ user }, text) => user.type(text), text)
  await doc.caretAfter('负责人')
  await doc.press('Right')
  await type('Ann')
  await doc.shows('负责人：Ann0')
  await doc.caretAfter('Ann0')
  await type('05')
  await doc.shows('负责人：Ann05')
  expect(await doc.saved()).toMatch(
    /<w:id w:val="13"\/><w:text\/><\/w:sdtPr><w:sdtContent><w:r><w:t[^>]*>05</,
  )
})

test('pasted HTML brings only words, links and plain formats, and a copy repeats nothing that must be single', async () => {
  const doc = await open(report)
  const paste = (html: string) =>
    doc.editor.run(`${EDITOR}.view.pasteHTML(${JSON.stringify(html)})`)
  await doc.select({
    from: (await doc.find('今年')).anchor.from,
    to: (await doc.find('扩大')).anchor.to,
  })
  const copied = await doc.editor.run<string>(
    `${EDITOR}.view.serializeForClipboard(${EDITOR}.state.selection.content()).dom.innerHTML`,
  )
  await doc.caretAfter('The end.')
  await paste(copied)
  await doc.caretAfter('升级设备')
  await paste(`<p data-pm-slice='1 1 ["table",{"properties":0}]' properties="1" source="0"><a href="https://a.example/">甲</a><b>乙</b>
    <img src=x onerror="window.ran = true"></p><table><tr><td><sup>丙</sup></table><script>window.ran = true</script>`)
  await doc.editor.run(`${EDITOR}.view.pasteText('丁\\r\\n戊\\v己')`)
  await doc.shows('升级设备甲乙|丙丁|戊\\n己')

  const xml = await doc.saved()
  const count = (part: string) => xml.split(part).length - 1
  const once = ['name="income"', '<w:commentRangeStart', '<w:del ', '<w:tbl>']
  expect(once.map(count)).toEqual(once.map(() => 1))
  const twice = ['营业收入', '<w:footnoteReference', 'r:id="site"', ' DATE ']
  expect(twice.map(count)).toEqual(twice.map(() => 2))
  expect(xml).toMatch(/<w:hyperlink [^>]*r:id="[^"]+"><w:r>(<w:rPr>.{1,99}<\/w:rPr>)?<w:t[^>]*>甲</)
  expect(xml).toMatch(/<w:b\/><w:bCs\/><\/w:rPr><w:t[^>]*>乙</)
  expect(xml).toMatch(/<w:vertAlign w:val="superscript"\/><\/w:rPr><w:t[^>]*>丙/)
  expect(await doc.editor.run('window.ran')).toBeNull()
})

test('each of several pasted lists begins at 1, but one that goes on or is pasted into another', async () => {
  const doc = await open(await wordFile(paragraph('')))
  const label = (text: string, list = 1) =>
    `<p style="mso-list:l0 level1 lfo${list}"><span style="mso-list:Ignore">${text}</span>`
  const page = `<ol><li>a<ul><li>b<ol><li>c</ol></ul><li>d</ol><p>Or:<ol><li><p>e<p>f<li>g</ol><ol start=3><li><div></div><div>h</div></ol>
    ${label('1.')}i${label('2.')}j${label('a)', 2)}k${label('b)', 2)}l${label('3.')}m
    <ol><li>n</ol><ul><li>o<ol><li>p</ol></ul><ol start=2><li>q</ol>`
  for (const html of [page, '<ol><li>r<li>s</ol>'])
    await doc.editor.run(`${EDITOR}.view.pasteHTML(${JSON.stringify(html)})`)
  const lists = new Map<string, string>()
  for (const line of paragraphsOf(await doc.saved())) {
    const list = /<w:numId w:val="(\d+)"/.exec(line)?.[1]
    if (list) lists.set(list, (lists.get(list) ?? '') + line.replace(/<.*?>|\s/g, ''))
  }
  expect([...lists.values()]).toEqual(['acd', 'bo', 'efgh', 'ijm', 'kl', 'nqrs', 'p'])
})

test('clauses, boxes to tick and other signs of a copied list are there in another file', async () => {
  const signsOfAll = '第一条1.11.2第二条2.3☐✓•'
  const source = await open(await wordFile(paragraph('')))
  const paste = (doc: typeof source, html: string) =>
    doc.editor.run(`${EDITOR}.view.pasteHTML(${JSON.stringify(html)})`)
  const signs = (doc: typeof source) =>
    doc.editor.run(
      `Array.from(document.querySelectorAll('p[data-label]'), ({ dataset }) => dataset.label).join('')`,
    )
  const line = (tag: string, list: string, level: number, text: string) =>
    `<${tag} data-formats='${JSON.stringify({ list, level })}'>${text}</${tag}>`
  const bullets = ['☐', '✓', '"'].map((sign, index) =>
    line('li', `bullet:::tab:420:420:${sign}-${index + 1}`, 0, 'Key'),
  )
  const signsOfClauses = 'chineseCounting:::space:0:0:第%1条|decimal:0:1:tab:0:0:%1.%2-0'
  const clause = (level: number, text: string) =>
    line(level ? 'p' : 'h2', signsOfClauses, level, text)
  const clauses = [
    clause(0, 'Rent'),
    clause(1, '10 €'),
    clause(1, 'in May'),
    clause(0, 'Term'),
    clause(1, 'two years'),
  ].join('')
  await paste(source, `${clauses}<ul>${bullets.join('')}</ul>`)
  expect(await signs(source)).toBe(signsOfAll)
  await source.saved()
  const copyAll = (doc: typeof source) =>
    doc.editor.run<string>(`{
      ${EDITOR}.commands.selectAll()
      ${EDITOR}.view.serializeForClipboard(${EDITOR}.state.selection.content()).dom.innerHTML }`)
  const copied = await copyAll(source)
  const target = await open(source.read())
  expect(await signs(target)).toBe(signsOfAll)
  await target.editor.run(`${EDITOR}.commands.selectAll()`)
  await paste(target, copied)
  expect(await signs(target)).toBe(signsOfAll)

  // Headings go on with the numbers of the file.
  const numbered = await open(await wordFile(paragraph('')))
  await paste(numbered, clauses.replaceAll('h2', 'h1'))
  expect(await signs(numbered)).toBe('一、1.11.2二、1.3')

  // A clause that is set to "a" by hand stays below its chapter. Of steps that begin anew, only the first can say so.
  const chapters = item(run('Rent'), 1) + item(run('Term'), 1) + item(run('two years'), 5, 1)
  const steps = item(run('Dig'), 5) + item(run('Plant'), 4)
  const restarted = await copyAll(await open(await wordFile(chapters + steps)))
  await target.editor.run(`${EDITOR}.commands.selectAll()`)
  await paste(target, restarted)
  expect(await signs(target)).toBe('1.2.2.a)1.2.')
})

test('copied points have their numbers in a chat, but none that double those of an editor here', async () => {
  const numbered = row('', 'Desk').replace(/<w:p [^>]*>.*?<\/w:p>/, item('', 1))
  const typed = paragraph(run('1. Typed'))
  const lines = ['One', 'Two', 'Three'].map(text => item(run(text), 1)).join('')
  const doc = await open(
    await wordFile(
      `${typed}${lines}${item(run('Dot'), 3)}${table(numbered)}${paragraph(run('End'))}`,
    ),
  )
  const copy = async (from: number, to: number) => {
    await doc.select({ from, to })
    await doc.command('copy')
    return doc.editor.run('navigator.clipboard.readText()')
  }
  const at = async (words: string) => (await doc.find(words)).anchor
  const [one, two, three, end] = await Promise.all(['One', 'Two', 'Three', 'End'].map(at))
  expect([
    await copy(one.from, end.to),
    await copy(one.from + 1, three.from),
    await copy(two.from, three.from),
    await copy(two.from, two.to),
    await copy(two.from, three.to),
  ]).toEqual([
    '1. One\n2. Two\n3. Three\nDot\n4.\tDesk\nEnd',
    'ne\n2. Two\n',
    '2. Two\n',
    'Two',
    '2. Two\n3. Three',
  ])
  await doc.select(three.to)
  await doc.press('Enter')
  await doc.command('pasteAndMatchStyle')
  await doc.shows('Three|Two|Three|Dot')

  await copy((await at('1. Typed')).from, two.to)
  const deck = path.join(import.meta.dirname, '../office-runtime/slides/samples/sample.pptx')
  const slides = await office.open(office.write('deck.pptx', fs.readFileSync(deck)))
  await slides.click('.slide-item:nth-child(2)')
  const points = '.stage-rel .shape[data-shape="3"]'
  await slides.click(`${points} span`)
  for (const name of ['selectAll', 'paste']) await slides.command(name)
  await slides.editor.waitFor(
    `/^1\\. Typed\\s+One\\s+Two/.test(document.querySelector('${points}').innerText)`,
  )
  const csv = await office.open(office.write('points.csv', 'a\n'))
  await selectCells(csv, 'A1')
  await csv.command('paste')
  await selectCells(csv, 'A2')
  await csv.editor.waitFor(`orvoOfficeReadSelection().cells[0][0].value === 'One'`)
})

test("copied text has a line for each paragraph, Word's bullets become a list, and a picture alone replaces nothing", async () => {
  const doc = await open(report)
  const paste = (html: string) =>
    doc.editor.run(`${EDITOR}.view.pasteHTML(${JSON.stringify(html)})`)
  await doc.select({
    from: (await doc.find('截至')).anchor.from,
    to: (await doc.find('扩大')).anchor.to,
  })
  expect(
    await doc.editor.run(
      `${EDITOR}.view.serializeForClipboard(${EDITOR}.state.selection.content()).text`,
    ),
  ).toBe('截至 2024-12-31。\n1. 扩大')
  await paste('<img src="a.png">')
  expect(await doc.isDirty()).toBe(false)

  await doc.caretAfter('The end.')
  await paste(
    `<p>甲<br><p><![if !supportLists]><span style='mso-list:Ignore'>l&nbsp;</span><![endif]>乙<p>丙<span style='mso-tab-count:2'>&nbsp;&nbsp;&nbsp;&nbsp; </span>丁<span style='mso-tab-count:1 lined'>____</span><u><span style='mso-tab-count:1'>&nbsp; </span></u></p>
    <br class="Apple-interchange-newline">`,
  )
  expect(await doc.editor.run(`${EDITOR}.getText({ blockSeparator: '|' })`)).toMatch(
    /甲\|乙\|丙\t\t丁____\t$/,
  )
  expect(await doc.saved()).toMatch(/<\/w:numPr><\/w:pPr><w:r><w:t[^>]*>乙</)
})

test('a message of several lines keeps them', async () => {
  const doc = await open(await wordFile(paragraph('')))
  const message = '<span style="white-space: pre-wrap">Hello,\nin May.</span>'
  await doc.editor.run(`${EDITOR}.view.pasteHTML(${JSON.stringify(message)})`)
  await doc.shows('Hello,\\nin May.')
})

test('a screenshot is pasted and a photo dropped, no wider than their line, and a picture that cannot come in is told', async () => {
  const doc = await open(await wordFile(table(row('Desk', '2')) + paragraph(run('End'))))
  await doc.editor.run(`{
    window.draw = async (type, width) => {
      const canvas = new OffscreenCanvas(width, width / 2)
      canvas.getContext('2d')
      return canvas.convertToBlob({ type })
    }
    window.drop = file => {
      const dataTransfer = new DataTransfer()
      dataTransfer.items.add(file)
      const { left, top } = ${EDITOR}.view.coordsAtPos(${EDITOR}.state.doc.content.size - 1)
      const at = { clientX: left, clientY: top + 4, bubbles: true, cancelable: true }
      ${EDITOR}.view.dom.dispatchEvent(new DragEvent('drop', { ...at, dataTransfer }))
    }
    navigator.clipboard.write([new ClipboardItem({ 'image/png': draw('image/png', 900) })]) }`)
  const shows = (count: number) =>
    doc.editor.waitFor(
      `[...document.querySelectorAll('.drawing img')].filter(one => one.naturalWidth).length === ${count}`,
    )
  await doc.caretAfter('Desk')
  await doc.press('v', ['control'])
  await doc.type('Fig. 1')
  await shows(1)
  await doc.editor.run(`draw('image/webp', 3000).then(one => drop(new File([one], 'a.webp', one)))`)
  await shows(2)
  const xml = await doc.saved()
  const widths = Array.from(xml.matchAll(/<wp:extent cx="(\d+)" cy="(\d+)"/g), ([, cx, cy]) => {
    expect(Math.round(Number(cx) / Number(cy))).toBe(2)
    return Math.round(Number(cx) / 914_400)
  })
  expect(widths).toEqual([1, 6]) // inches
  expect(xml).toMatch(/Desk<.*<w:drawing.*>Fig. 1<.*<\/w:tc>.*End<.*<w:drawing/)

  await doc.editor.run(`drop(new File(['?'], 'a.heic', { type: 'image/heic' }))`)
  await doc.editor.waitFor(`!!document.querySelector('.notice')`)
  await doc.press('z', ['control'])
  await shows(1)

  await doc.caretAfter('End')
  await doc.press('Home', ['shift'])
  await doc.press('v', ['control'])
  await shows(2)
  await doc.type('Fig. 2') // behind the picture, not in its place
  await doc.shows('Fig. 2')
  await shows(2)
})

test('a word with a reading above it is copied with the reading in brackets, and End leads past it', async () => {
  const reading = `<w:rt>${run('うじ')}</w:rt><w:rubyBase>${run('宇治')}</w:rubyBase>`
  const doc = await open(
    await wordFile(paragraph(`<w:r><w:ruby>${reading}</w:ruby></w:r>${run('駅')}`)),
  )
  const copied = await doc.editor.run(`{
    ${EDITOR}.commands.selectAll()
    const { dom, text } = ${EDITOR}.view.serializeForClipboard(${EDITOR}.state.selection.content())
    ;[text, dom.textContent] }`)
  expect(copied).toEqual(Array(2).fill('宇治(うじ)駅'))
  expect(await doc.editor.run(`document.querySelector('rt').offsetHeight`)).toBeGreaterThan(0)
  const { from } = (await doc.find('駅')).anchor
  await doc.select({ from, to: from })
  await doc.press('End')
  await doc.type('前')
  await doc.shows('駅前')
})

test('the cells of a copied row go into those of an empty one, and otherwise come as a row above', async () => {
  const doc = await open(await wordFile(table(row('Desk', '2') + row('', '') + row('Lamp', ''))))
  await doc.caretAfter('Desk')
  await doc.press('Right', ['shift'])
  await doc.editor.waitFor(`!!document.querySelector('.selectedCell + .selectedCell')`)
  await doc.press('c', ['control'])
  await doc.click('tr:nth-child(2) td')
  await doc.press('v', ['control'])
  await doc.editor.waitFor(`${EDITOR}.getText().match(/Desk/g).length === 2`)
  await doc.click('tr:nth-child(3) td')
  await doc.press('v', ['control'])
  await doc.editor.waitFor(`${EDITOR}.getText().match(/Desk/g).length === 3`)
  const text = (await doc.saved()).replace(/<w:tr[ >]/g, '/$&').replace(/<w:tc>/g, '|$&')
  expect(text.replace(/<[^>]+>/g, '')).toMatch('/|Desk|2/|Desk|2/|Desk|2/|Lamp|')
})

test('cells that are cut go back into their places at once, also after undo and redo', async () => {
  const doc = await open(await wordFile(table(row('Desk', '2') + row('Lamp', '3'))))
  await doc.caretAfter('Desk')
  for (const key of ['Right', 'Down']) await doc.press(key, ['shift'])
  await doc.editor.waitFor(`document.querySelectorAll('.selectedCell').length === 4`)
  for (const key of ['x', 'z', 'y', 'v']) {
    await doc.press(key, ['control'])
    const isThere = /[zv]/.test(key)
    await doc.editor.waitFor(`${EDITOR}.getText().includes('Lamp') === ${isThere}`)
  }
  const text = (await doc.saved()).replace(/<w:tr[ >]/g, '/$&').replace(/<w:tc>/g, '|$&')
  expect(text.replace(/<[^>]+>/g, '')).toMatch('/|Desk|2/|Lamp|3')
})

test('what is typed after cells were cut stands in the first one, beside a gap in the corner', async () => {
  const head = row('Price', 'Sum').replace('<w:tr>', '$&<w:trPr><w:gridBefore w:val="1"/></w:trPr>')
  const doc = await open(
    await wordFile(paragraph(run('List')) + table(head + row('Desk', '2', '3'))),
  )
  await doc.caretAfter('Desk')
  for (const key of ['Right', 'Right', 'Up']) await doc.press(key, ['shift'])
  await doc.editor.waitFor(`document.querySelectorAll('.selectedCell').length === 6`)
  await doc.press('x', ['control'])
  await doc.type('x')
  const text = (await doc.saved()).replace(/<w:tr[ >]/g, '/$&').replace(/<w:tc>/g, '|$&')
  expect(text.replace(/<[^>]+>/g, '')).toMatch('List/|x|/|||')
})

/** A picture that floats beside the line. */
const BESIDE = /<w:r><w:drawing>.*?<\/w:drawing><\/w:r>/
  .exec(REPORT)![0]
  .replaceAll('wp:inline', 'wp:anchor')
const withStars = (xml: string) =>
  xml
    .replace(/<wp:anchor/g, '*$&')
    .replace(/<w:p[ >]/g, '|$&')
    .replace(/<[^>]+>/g, '')

test('lines copied from their first letter bring the picture that floats beside them, and replace it', async () => {
  const lines = [run('Daily'), BESIDE + run('Rolls'), run('Ten times.'), BESIDE + run('Next')]
  const doc = await open(await wordFile(lines.map(line => paragraph(line)).join('')))
  const { from } = (await doc.find('Rolls')).anchor
  await doc.select({ from, to: (await doc.find('Next')).anchor.from })
  await doc.editor.run(`document.execCommand('copy')`) // as the menu does
  await doc.press('v', ['control'])
  const next = (await doc.find('Next')).anchor.from // behind its picture, where a click leads
  await doc.select({ from: next, to: next })
  await doc.press('v', ['control'])
  await doc.shows('Ten times.|Rolls|Ten times.|Next')
  expect(withStars(await doc.saved())).toMatch('|*Rolls|Ten times.|*Rolls|Ten times.|*Next')
})

test('a selection drawn into a picture beside several lines stays in its line, and a click there selects the picture', async () => {
  const square = '<wp:extent cx="1270000" cy="1270000"/><wp:wrapSquare wrapText="bothSides"/>'
  const lines = [BESIDE.replace(/<wp:extent[^>]*>/, square) + run('Rolls'), run('Ten times.')]
  const doc = await open(await wordFile(lines.map(line => paragraph(line)).join('')))
  const act = (isDrag: boolean) =>
    client.evaluate(
      async ({ findFrame, user }, { address, isDrag }) => {
        const frame = findFrame(address)!
        const line = await user.find(frame, '.ProseMirror > p:nth-child(2)')
        const place = { x: (await user.find(frame, '.drawing')).x, y: line.y }
        if (!isDrag) return user.click(place)
        await user.press(line)
        await user.moveTo(place)
        await user.release()
      },
      { address: /modules\/docs/, isDrag },
    )
  await act(true)
  await doc.type('Twice.')
  await doc.shows('Rolls|Twice.')
  await act(false)
  await doc.press('Delete')
  await doc.editor.waitFor(`!document.querySelector('.drawing')`)
  expect(withStars(await doc.saved())).toMatch('|Rolls|Twice.')
})

test('a heading pasted in place of a whole letter stays one beside its logo', async () => {
  const doc = await open(await wordFile(paragraph(BESIDE + run('Leeds')) + paragraph(run('Dear'))))
  await doc.editor.waitFor(`document.hasFocus() && getSelection().type !== 'None'`)
  await doc.press('a', ['control'])
  await doc.editor.waitFor(`!${EDITOR}.state.selection.empty`)
  await doc.editor.run(`${EDITOR}.view.pasteHTML('<h1>Offer</h1><p>Two desks')`)
  const saved = await doc.saved()
  expect(withStars(saved)).toMatch('|*Offer|Two desks')
  expect(saved).toMatch(/<w:pStyle [^>]*>(?=.*Offer)/)
})

test('the arrow keys pass a picture that floats beside the line, also in Hebrew', async () => {
  const hebrew = paragraph(BESIDE + run('שלום'), '<w:bidi/>')
  const doc = await open(await wordFile(paragraph(BESIDE + run('Rolls')) + hebrew))
  for (const [word, key] of [
    ['Rolls', 'Right'],
    ['שלום', 'Left'],
  ] as const) {
    const place = (await doc.find(word)).anchor.from - 1
    await doc.select({ from: place, to: place })
    await doc.press(key, ['shift'])
    await doc.type('x')
  }
  expect(withStars(await doc.saved())).toMatch('|*xolls|*xלום')
})

test('what other programs have copied goes into the selected cells or into empty ones, and looks like these', async () => {
  const prices = row('Roof', '1') + row('Wall', '2') + row('', '') + row('', '')
  const bold = prices.replace(/<w:r>(?=<w:t [^>]*>\d)/g, '$&<w:rPr><w:b/></w:rPr>')
  const doc = await open(await wordFile(table(bold)))
  const put = async (kind: 'Text' | 'HTML', copied: string, expected: string) => {
    await doc.editor.run(`${EDITOR}.view.paste${kind}(${JSON.stringify(copied)})`)
    const text = (await doc.saved())
      .replace(/<w:[bi]\/>/g, '*')
      .replace(/<w:vertAlign[^>]*>/g, '^')
      .replace(/<w:tr[ >]/g, '/$&')
      .replace(/<w:tc>/g, '|$&')
    expect(text.replace(/<[^>]+>/g, '')).toMatch(expected)
  }
  const selectPrices = async () => {
    await doc.click('tr:nth-child(1) td + td')
    await doc.press('Down', ['shift'])
    await doc.editor.waitFor(`document.querySelectorAll('.selectedCell').length === 2`)
  }
  const column = (...cells: string[]) =>
    `<html xmlns:x="urn:schemas-microsoft-com:office:excel"><table><tr><td>${cells.join('<tr><td>')}</table>`
  await selectPrices()
  await put('HTML', column('<i>3</i>', '4 m<sup>2</sup>'), '/|Roof|**3/|Wall|*4 m*^2/|')
  await selectPrices()
  await put('Text', 'free', '/|Roof|**free/|Wall|*4 m*^2/|')
  await doc.click('tr:nth-child(3) td')
  await put('HTML', column('Door', 'Gate'), '/|Wall|*4 m*^2/|Door|/|Gate|')
  await selectPrices()
  await put('Text', 'x\ny\nz', '/|Roof|xyz/|Wall|*4 m*^2/|Door|/|Gate|')
  await doc.click('tr:nth-child(3) td + td')
  await put('Text', 'a\nb', '/|Door|ab/|Gate|')
  await doc.click('tr:nth-child(4) td + td')
  await doc.press('Tab')
  const grid = column('Sill<td>8', 'Tile<td>9')
  await put('HTML', grid, '/|Gate|/|Sill|8/|Tile|9')
})

test('cells of another file bring the marks of their words along, but not the design of their table', async () => {
  const words: Record<string, string> = {
    late: '<w:color w:val="FF0000"/>',
    check: '<w:highlight w:val="yellow"/>',
    total: '<w:b/><w:u w:val="single"/>',
    head: '<w:color w:val="1F3864"/><w:sz w:val="40"/>',
    web: '<w:shd w:val="clear" w:color="auto" w:fill="FFFFFF"/>',
  }
  const names = Object.keys(words)
  const rows = names.map(name => row(name).replace('<w:r>', `$&<w:rPr>${words[name]}</w:rPr>`))
  const source = await open(await wordFile(table(rows.join(''))))
  await source.click('td')
  for (const _ of names.slice(1)) await source.press('Down', ['shift'])
  await source.editor.waitFor(
    `document.querySelectorAll('.selectedCell').length === ${names.length}`,
  )
  const copied = await source.editor.run<string>(
    `${EDITOR}.view.serializeForClipboard(${EDITOR}.state.selection.content()).dom.innerHTML`,
  )
  const doc = await open(await wordFile(table(row('').repeat(names.length))))
  await doc.click('td')
  await doc.editor.run(`${EDITOR}.view.pasteHTML(${JSON.stringify(copied)})`)
  const saved = await doc.saved()
  const looks = names.map(name => {
    const formats = saved.split(`>${name}<`)[0]!.split('<w:r>').at(-1)!
    return Array.from(formats.matchAll(/<w:(?!rPr|t\b)(\w+)/g), ([, format]) => format).join(' ')
  })
  expect(looks).toEqual(['color', 'highlight', 'b bCs u', 'color', 'highlight'])
})

test('Right ends the selection of a word within its cell, also at the left of Hebrew words', async () => {
  const hebrew = row('שלום', 'b').replace(/<w:p [^>]*>/, '$&<w:pPr><w:bidi/></w:pPr>')
  const doc = await open(await wordFile(table(row('Desk', '2') + hebrew)))
  for (const line of [1, 2]) {
    await doc.click(`tr:nth-child(${line}) td .run`, 2)
    await doc.press('Right')
    await doc.type('!')
  }
  const text = (await doc.saved()).replace(/<w:tc>/g, '|').replace(/<[^>]+>/g, '')
  expect(text).toMatch('|Desk!|2|!שלום|b')
})

test('in a table, Shift selects Hebrew words letter by letter, and an emoji over cells replaces only the first', async () => {
  const hebrew = paragraph(run('שלום'), '<w:bidi/>')
  const prices = table(row('Roof', '1') + row('Wall', 'x')).replace(
    /<w:p [^>]*>(?=<w:r><w:t[^>]*>x<).*?<\/w:p>/,
    hebrew,
  )
  const doc = await open(await wordFile(prices))
  await doc.caretAfter('שלום')
  for (let letters = 0; letters < 2; letters++) await doc.press('Right', ['shift'])
  await doc.type('!')
  await doc.shows('Wall||של!')
  await doc.caretAfter('Roof')
  await doc.press('Right', ['shift'])
  await doc.editor.waitFor(`document.querySelectorAll('.selectedCell').length === 2`)
  await doc.compose([], '😀')
  await doc.shows('😀||1')
})

test('cells of a workbook are pasted as a table without the indent or gaps of the text, and a single one as its words', async () => {
  const copied = (rows: string) =>
    `<html xmlns:x="urn:schemas-microsoft-com:office:excel"><body><table><!--StartFragment--><col width=64 span=2>${rows}<!--EndFragment--></table></body></html>`
  const indented = paragraph(run('End'), '<w:ind w:firstLine="420"/>')
  const doc = await open(await wordFile(paragraph(run('Price: ')) + indented))
  const paste = (rows: string) =>
    doc.editor.run(`${EDITOR}.view.pasteHTML(${JSON.stringify(copied(rows))})`)
  await doc.caretAfter('Price: ')
  await paste('<tr><td>90</td></tr>')
  await doc.caretAfter('End')
  await doc.press('Enter')
  await paste('<tr><td>Shelf</td><td>1</td></tr><tr><td>Lamp</td><td></td></tr>')
  const saved = await doc.saved()
  const text = saved.replace(/<w:tc>|<w:tbl>/g, '|').replace(/<[^>]+>/g, '')
  expect(text).toMatch('Price: 90End||Shelf|1|Lamp|')
  const [, ...cells] = paragraphsOf(/<w:tbl>.*<\/w:tbl>/s.exec(saved)![0])
  expect(cells.map(cell => /<w:pPr>.*?<\/w:pPr>/.exec(cell)?.[0])).toEqual(
    Array(4).fill('<w:pPr><w:spacing w:after="0" w:line="240" w:lineRule="auto"/></w:pPr>'),
  )
})

test('a column of a workbook goes on a list, merged heads keep its columns, and the table that places a signature comes as lines', async () => {
  const doc = await open(await wordFile(item(run('Eva'), 1) + paragraph(run('End'))))
  const paste = (rows: string, programs = ['excel']) => {
    const names = programs.map(
      (name, at) => `xmlns:n${at}="urn:schemas-microsoft-com:office:${name}"`,
    )
    const copied = `<html ${names.join(' ')}><body><table>${rows}</table></body></html>`
    return doc.editor.run(`${EDITOR}.view.pasteHTML(${JSON.stringify(copied)})`)
  }
  await doc.caretAfter('Eva')
  await doc.press('Enter')
  await paste('<tr><td>Ann</td></tr><tr><td>Bob</td></tr>')
  await paste(
    '<tr><td rowspan=2>Name</td><td rowspan=2>Sum</td></tr><tr></tr><tr><td>Cid</td><td>1</td></tr>',
  )
  await doc.caretAfter('End')
  await paste('<tr><td>Logo</td><td>Ann Lee</td></tr>', ['word', 'excel'])
  const text = (await doc.saved())
    .replace(/<w:numPr>/g, '*')
    .replace(/<w:tc>/g, '|')
    .replace(/<\/w:(p|tr)>/g, ';')
    .replace(/<[^>]+>/g, '')
  expect(text).toMatch('*Eva;*Ann;*Bob;|Name;|Sum;;||;|Cid;|1;;*;EndLogo;Ann Lee;')
})

test('tables with heads or lines stay tables among the text of a web page, and are filled up where the selection ended', async () => {
  const doc = await open(await wordFile(paragraph(run('End'))))
  await doc.caretAfter('End')
  const lined = '<td style="border-width: 0 0 1px; border-style: solid">'
  const copied = [
    '<h3>Plans</h3><table><caption>per month</caption><thead><tr><th>Plan<th>Price</thead><tr><td>Basic<td>10</table>',
    `<p>Seats</p><table><tr>${lined}<b>a</b>${lined}b<tr>${lined}c</table>`,
    '<p>Regards</p><table><tr><td style="border-right: 1px solid">Logo<td>Ann Lee</table>',
    '<table border="1"><tr><td style="border: none; border-right: 1px solid">Tel<td style="border: none">5</table>',
    // Notes and TextEdit
    '<style>td.td1 {border-style: solid; border-width: 1.0px 1.0px 1.0px 1.0px}</style>',
    '<style>td.td2 {border-style: solid; border-width: 0.0px 1.0px 0.0px 0.0px}</style>',
    '<table><tr><td class="td1">Tea<td class="td1">3</table><table><tr><td class="td2">Fax<td class="td2">7</table>',
  ]
  await doc.editor.run(`${EDITOR}.view.pasteHTML(${JSON.stringify(copied.join(''))})`)
  const saved = await doc.saved()
  expect(saved).toMatch('<w:gridCol w:w="4153"/><w:gridCol w:w="4153"/>') // as wide as the page's text
  const text = saved
    .replace(/<w:tc>/g, '|')
    .replace(/<w:b\/>/g, '*')
    .replace(/<\/w:(p|tr)>|<w:p\/>/g, ';')
    .replace(/<[^>]+>/g, '')
  expect(text).toMatch(
    'EndPlans;per month;|*Plan;|*Price;;|Basic;|10;;Seats;|*a;|b;;|c;|;;Regards;Logo;Ann Lee;Tel;5;Tea;3;Fax;7;',
  )
})

test('a whole line that is dragged keeps its style, and so do the lines around it, also when it is dropped on itself', async () => {
  const bytes = await wordFile(
    heading(run('Rent')) + paragraph(run('Call')) + heading(run('Power')) + paragraph(run('End')),
  )
  const doc = await open(bytes)
  const [rent, call, power] = await Promise.all(
    ['Rent', 'Call', 'Power'].map(async words => (await doc.find(words)).anchor.from),
  )
  await doc.select({ from: call, to: power })
  const dropAt = async (place: number) => {
    await doc.editor.run(`{
      const { view } = ${EDITOR}
      const dataTransfer = new DataTransfer()
      for (const [type, place] of [['dragstart', ${call}], ['drop', ${place}]]) {
        const { left, top } = view.coordsAtPos(place)
        const at = { clientX: left + 1, clientY: top + 4 }
        view.dom.dispatchEvent(new DragEvent(type, { ...at, dataTransfer, bubbles: true }))
      } }`)
    return paragraphsOf(await doc.saved())
      .slice(1)
      .map(line => (line.includes('w:pStyle') ? '#' : '') + line.replace(/<[^>]+>/g, ''))
  }
  expect(await dropAt(call)).toEqual(['#Rent', 'Call', '#Power', 'End'])
  expect(await dropAt(rent)).toEqual(['Call', '#Rent', '#Power', 'End'])
  await doc.editor.run(`${EDITOR}.commands.undo()`)
  await doc.saved()
  expect(doc.read()).toEqual(Buffer.from(bytes))
})

const STRUCK = '<w:strike/><w:sz w:val="40"/><w:szCs w:val="40"/><w:vertAlign w:val="superscript"/>'

test('another file gets the words, formats, headings, lists and tables of a copy, but no labels of the editor', async () => {
  const picture = /<w:r><w:drawing>.*?<\/w:drawing><\/w:r>/.exec(REPORT)![0]
  const source = await open(
    await wordFile(
      paragraph(`${run('See the plan')}${picture}${run(' and the prices')}`) +
        heading(run('数据')) +
        item(run('扩大产能'), 1) +
        item(run('新建生产线'), 1, 1) +
        item('', 1, 1) +
        table(
          row('甲', '乙', '丙')
            .replace('<w:tcPr>', '$&<w:vMerge w:val="restart"/>')
            .replace(/<w:p .*?<\/w:p>/, item(run('升级设备'), 1)) +
            row('', '丁').replace(
              /<w:tcPr>/g,
              (tag, at) => tag + (at < 20 ? '<w:vMerge/>' : '<w:gridSpan w:val="2"/>'),
            ),
        ) +
        paragraph(
          `${run('End of part one.', '<w:color w:val="FFFFFF"/>')}<w:r><w:br w:type="page"/></w:r>${run('Part\ttwo', STRUCK)}`,
        ),
    ),
  )
  const copied = await source.editor.run<string>(`{
    ${EDITOR}.commands.selectAll()
    ${EDITOR}.view.serializeForClipboard(${EDITOR}.state.selection.content()).dom.innerHTML }`)
  expect(
    copied.replace(
      / (style|data-level|data-number|data-look|data-formats)=".*?"|<\/?span.*?>/g,
      '',
    ),
  ).toMatch(
    /<ol type="1" start="1"><li>扩大产能<ol type="a" start="1"><li>新建生产线<\/li><li><\/li><\/ol><\/li><\/ol>.*<td[^>]*><ol type="1" start="2"><li>升级设备</,
  )
  const doc = await open(await wordFile(paragraph(run('The start. '))))
  await doc.caretAfter('The start. ')
  await doc.editor.run(`${EDITOR}.view.pasteHTML(${JSON.stringify(copied)})`)
  expect(
    await doc.editor.run(`${EDITOR}.getText({ blockSeparator: '|' }).replace(/[|]+/g, '|')`),
  ).toBe(
    'The start. See the plan and the prices|数据|扩大产能|新建生产线|升级设备|乙|丙|丁|End of part one.Part\ttwo',
  )
  const saved = await doc.saved()
  expect(saved).toMatch(
    /<w:pStyle w:val="1"\/>.*>数据<.*<w:numPr>.*>扩大产能<.*<w:ilvl w:val="1"\/>.*>新建生产线</,
  )
  expect(saved).toContain(`<w:rPr>${STRUCK}</w:rPr><w:t xml:space="preserve">Part</w:t><w:tab/>`)
  expect(saved).not.toContain('FFFFFF') // there is no dark cell behind it
  const rows = /<w:tbl>.*<\/w:tbl>/.exec(saved)![0].replace(/<w:tblPr>.*?<w:tr>/, '')
  expect(rows.match(/<w:(vMerge|gridSpan)[^>]*>|<\/w:tr>|[^<>]+(?=<\/w:t>)/g)).toEqual([
    '<w:vMerge w:val="restart"/>',
    '升级设备',
    '乙',
    '丙',
    '</w:tr>',
    '<w:vMerge/>',
    '<w:gridSpan w:val="2"/>',
    '丁',
    '</w:tr>',
  ])
})

test('a step with a picture below its words is a point of the list that it is pasted into, but a line between steps is not', async () => {
  const doc = await open(await wordFile(item(run('Own'), 1)))
  const paste = async (html: string) => {
    await doc.select((await doc.find('Own')).anchor)
    await doc.editor.run(`${EDITOR}.view.pasteHTML(${JSON.stringify(html)})`)
    const points = paragraphsOf(await doc.saved()).filter(line => line.includes('<w:numPr>'))
    await doc.press('z', ['control'])
    await doc.shows('Own')
    return points.map(line => line.replace(/<.*?>/g, '')).join()
  }
  expect(await paste('<ol><li>a<li>b<div><img></div><li>c</ol>')).toBe('a,b,c')
  expect(await paste('<ol><li>a</ol><p>b<ol start=2><li>c</ol>')).toBe('a,c')
  // a mail that has a block for each line
  const block = (text: string) => `<div>${text}</div>`
  const mail = `<ol><li>${block('a')}</ol>${block('b')}<ol start=2><li>${block('c')}</ol>`
  expect(await paste(mail)).toBe('a,c')
})

test('lines of another file keep their indent and spacing on a blank line without any, but a point has the indent of its list', async () => {
  const spacing = '<w:spacing w:line="560" w:lineRule="exact"/>'
  const indent = '<w:ind w:firstLineChars="200" w:firstLine="640"/>'
  const point = '<w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr>'
  const source = await open(
    await wordFile(
      paragraph(run('Clause'), spacing + indent) +
        paragraph(run('Point'), point + spacing + indent) +
        paragraph(run('End')),
    ),
  )
  const copied = await source.editor.run<string>(`{
    ${EDITOR}.commands.selectAll()
    ${EDITOR}.view.serializeForClipboard(${EDITOR}.state.selection.content()).dom.innerHTML }`)
  const own = '<w:ind w:left="300"/>'
  const doc = await open(await wordFile(paragraph('') + paragraph('', own) + paragraph('')))
  // Another page can use the attribute, too.
  const strange = copied.replace('w:lineRule', 'w:rule')
  for (const [place, html] of [
    [5, strange],
    [3, copied],
    [1, copied],
  ]) {
    await doc.editor.run(`${EDITOR}.commands.setTextSelection(${place})`)
    await doc.editor.run(`${EDITOR}.view.pasteHTML(${JSON.stringify(html)})`)
  }
  const lines = paragraphsOf(await doc.saved()).filter(line => line.includes('<w:t'))
  expect(lines.map(line => line.match(/<w:(spacing|ind) .*?>/g)?.join(''))).toEqual([
    ...[spacing + indent, spacing, undefined],
    ...[spacing + indent, spacing, undefined],
    ...[indent, spacing, undefined],
  ])
})

test('a picture and a link that are copied out of one file are in the next one, saved with content and address', async () => {
  const picture = /<w:r><w:drawing>.*?<\/w:drawing><\/w:r>/.exec(REPORT)![0]
  const shows = (count: number) =>
    `[...document.querySelectorAll('.drawing img')].filter(one => one.naturalWidth === 2).length === ${count}`
  const source = await open(
    await wordFile(
      paragraph(
        `${run('Our ')}<w:hyperlink r:id="site" w:anchor="all chairs">${run('chair')}${run('s', '<w:b/>')}</w:hyperlink>${field('HYPERLINK "https://example.com/" \\l "desks"', 'desks')}${picture}<w:r><w:footnoteReference w:id="1"/></w:r>`,
      ),
    ),
  )
  await source.editor.waitFor(shows(1))
  const copied = await source.editor.run<string>(`{
    ${EDITOR}.commands.selectAll()
    ${EDITOR}.view.serializeForClipboard(${EDITOR}.state.selection.content()).dom.innerHTML }`)
  expect(copied).toMatch(/<a [^>]*href="https:\/\/example.com\/#all%20chairs"/) // mails know no other link
  expect(copied).toContain('<a href="https://example.com/#desks">')

  const bare = await wordFile(paragraph(run('The start. ')), false)
  const doc = await open(bare)
  await doc.caretAfter('The start. ')
  const damaged = copied.replace('base64,', 'base64,?')
  for (const html of [copied, damaged, copied.replace(/src="[^"]*/, 'src="a.png'), copied])
    await doc.editor.run(`${EDITOR}.view.pasteHTML(${JSON.stringify(html)})`)
  await doc.editor.waitFor(shows(2))
  expect(await doc.saved()).toMatch(/^(?:.*?<wp:extent cx="216\d{4}" cy="72\d{4}"\/>){2}/s)
  const saved = doc.read()
  const parts = await partsOf(saved)
  const links = String(parts['word/document.xml']).match(/<w:hyperlink .*?<\/w:hyperlink>/g)!
  const words = links.map(link => link.replace(/<.*?>/g, ''))
  expect(words).toEqual(Array(4).fill(['chairs', 'desks']).flat())
  const id = /r:id="(.*?)"/.exec(links[0]!)![1]
  expect(String(parts['word/_rels/document.xml.rels'])).toMatch(
    RegExp(
      `Id="${id}"[^>]*/hyperlink" Target="https://example.com/#all%20chairs" TargetMode="External"`,
    ),
  )
  expect(String(parts['word/document.xml']).split(' [未经审计。]')).toHaveLength(5)
  const media = Object.keys(parts).filter(name => name.startsWith('word/media/'))
  const { 'word/media/a.png': original } = await partsOf(report)
  expect(media.map(name => parts[name])).toEqual([original, original])

  await doc.editor.run(`while (${EDITOR}.commands.undo());`)
  await doc.saved()
  expect(doc.read()).toEqual(Buffer.from(bare))
  await (await open(saved)).editor.waitFor(shows(2))
})

test('a photo that lies on its side in the file and is turned there stands upright, also in another file', async () => {
  const turned = '<a:xfrm rot="5400000" flipH="1">'
  const picture = /<w:r><w:drawing>.*?<\/w:drawing><\/w:r>/
    .exec(REPORT)![0]
    .replace('<a:xfrm>', turned)
    .replace('<wp:docPr', '<wp:effectExtent l="0" t="720000" r="0" b="720000"/>$&')
  const source = await open(await wordFile(paragraph(picture)))
  // What is three times as wide as high in the file, with room for that in the text
  const isUpright = `(() => {
    const [picture, room] = ['.drawing img', '.drawing'].map(one => document.querySelector(one)?.getBoundingClientRect())
    return Math.round(picture?.height / picture?.width) === 3 && Math.abs(room.height - picture.height) < 1 })()`
  await source.editor.waitFor(isUpright)
  const copied = await source.editor.run<string>(`{
    ${EDITOR}.commands.selectAll()
    ${EDITOR}.view.serializeForClipboard(${EDITOR}.state.selection.content()).dom.innerHTML }`)

  const doc = await open(await wordFile(paragraph(''), false))
  // Another page can use the attribute, too.
  for (const html of [copied, copied.replace('5400000', '54e99')])
    await doc.editor.run(`${EDITOR}.view.pasteHTML(${JSON.stringify(html)})`)
  await doc.editor.waitFor(isUpright)
  const saved = await doc.saved()
  expect(saved.match(/<a:xfrm.*?>/g)).toEqual([turned, '<a:xfrm>'])
  expect(saved).toMatch(
    / cx="21\d{5}" cy="72\d{4}"\/><wp:effectExtent l="0" t="72\d{4}" r="0" b="72/,
  )
})

test.each([
  [
    'restricted',
    await withSettings('<w:documentProtection w:edit="readOnly" w:enforcement="1"/>'),
    'READ_ONLY_VIEW',
  ],
  ['digitally signed', await withSignature(report), 'READ_ONLY_VIEW'],
  ['Track Changes is on', await withSettings('<w:trackRevisions/>'), undefined],
])('a document says beside its tools that it is %s', async (notice, bytes, refusal) => {
  const doc = await open(bytes)
  const tools = await doc.editor.run(`document.querySelector('.ribbon').textContent`)
  expect(tools).toContain(notice)
  expect((await agent.execute(doc.fileId, 'insertContent', ['x'])).error?.code).toBe(refusal)
})

test('the selection toolbar sends selected text, and selected cells with their spans', async () => {
  const doc = await open(report)
  await office.page.run(`document.querySelector('#overlays-selection').click()`)
  await doc.editor.waitFor('!!window.orvoOfficeSelectionController')
  const submit = async () => {
    await doc.editor.run(
      `${EDITOR}.view.dom.dispatchEvent(new KeyboardEvent('keyup', { key: 'Shift', bubbles: true }))`,
    )
    await doc.editor.waitFor(`!!document.querySelector('.file-selection:not([hidden])')`)
    await doc.click('.file-selection__actions button')
  }
  const sent = () =>
    office.page.run(
      `sample.overlays.events.findLast(event => event.type === 'submit')?.request.selection`,
    )
  const words = '表现突出，详见 our web site。统计截至 2024-12-31'
  const { anchor } = await doc.find(words)
  await doc.select(anchor)
  await submit()
  await expect.poll(sent).toMatchObject({ text: words, anchor })

  await doc.click('td[rowspan="2"] .run')
  await doc.caretAfter('华东')
  await doc.press('Right', ['shift'])
  await doc.editor.waitFor(`document.querySelectorAll('.selectedCell').length > 1`)
  await submit()
  await expect.poll(sent).toMatchObject({
    text: expect.stringContaining('{"row":2,"column":1,"rowspan":2,"colspan":1,"text":"华东"}'),
  })
})

test('a preview changes nothing, and full screen has a zoom of its own', async () => {
  const doc = await open(SAMPLE, 'preview')
  expect(await doc.editor.run(`${EDITOR}.chain().insertContent('x').run()`)).toBe(false)
  const zoom = () => doc.editor.run<number>(`document.querySelector('.doc-page').currentCSSZoom`)
  const send = (command: string) =>
    client.evaluate(({ webContents }, command) => {
      webContents
        .getAllWebContents()
        .find(one => one.getURL().includes('modules/docs'))!
        .send('menu:command', command)
    }, command)
  const fitting = await zoom()
  await doc.click('[title="Zoom out"]')
  await expect.poll(zoom).toBeLessThan(fitting)
  const chosen = await zoom()
  await send('zoom-enter-fullscreen')
  await expect.poll(zoom).toBeGreaterThanOrEqual(fitting)
  await send('zoom-exit-fullscreen')
  await expect.poll(zoom).toBe(chosen)
})
