/** The markdown editor in the running client, used by a person and by an agent. */
import fs from 'node:fs'
import { expect, test } from 'vitest'
import { shareClient } from './client.ts'
import { connectAgent } from './editor-agent.ts'
import { showOffice } from './office.ts'

const SAMPLE = fs.readFileSync('office-runtime/markdown/samples/sample.md', 'utf8')
const FROM_WINDOWS = `\uFEFF${SAMPLE.replaceAll('\n', '\r\n')}`
const EDITOR = `document.querySelector('.doc-editor').editor`

const { workspace, client } = await shareClient({ platform: 'win32', signedIn: true })
const office = await showOffice(workspace, client)
const agent = await connectAgent(workspace)

async function open(text: string, mode?: 'preview') {
  const doc = await office.open(office.write('报告.md', text), { mode })
  // The text gets the keyboard a moment later. What an input method writes before that goes nowhere.
  if (!mode) await doc.editor.waitFor(`document.hasFocus() && getSelection().type !== 'None'`)
  const call = (tool: string, input?: object) => agent.call(tool, { fileId: doc.viewId, ...input })
  const find = async (query: string) => (await call('text_find', { query })).matches[0]
  return {
    ...doc,
    call,
    find,
    caretAfter: async (words: string) =>
      doc.editor.run(
        `void ${EDITOR}.chain().setTextSelection(${(await find(words)).anchor.to}).run(), ${EDITOR}.view.focus()`,
      ),
    paste: (html: string) => doc.editor.run(`${EDITOR}.view.pasteHTML(${JSON.stringify(html)})`),
    /** From the beginning of one run of text to the end of another. */
    copy: (from: string, to: string) =>
      doc.editor.run<{ html: string; text: string }>(`{
        const { view, commands, state } = ${EDITOR}
        const places = {}
        state.doc.descendants((node, at) => { if (node.isText) places[node.text] = [at, at + node.nodeSize] })
        commands.setTextSelection({ from: places['${from}'][0], to: places['${to}'][1] })
        const { dom, text } = view.serializeForClipboard(view.state.selection.content());
        ({ html: dom.innerHTML, text }) }`),
    shows: (selector: string) => doc.editor.waitFor(`!!document.querySelector('${selector}')`),
    async saved() {
      expect(await doc.save()).toBe(true)
      return doc.read().toString()
    },
  }
}

test.each([
  ['front matter', '---\ntitle: Notes\n---\n\n'],
  ['a comment', '<!-- keep -->\n\n'],
  ['a long comment', `<!--\n${'keep\n'.repeat(80)}-->\n\n`],
])('the first key in an opened document leaves %s above the text', async (_, above) => {
  const doc = await office.open(office.write('notes.md', `${above}text\n`))
  await expect
    .poll(() => doc.editor.run('document.hasFocus() && getSelection().type'))
    .toBe('Caret')
  expect(await doc.editor.run(`document.querySelector('.markdown-page').scrollTop`)).toBe(0)
  await doc.type('My ')
  expect(await doc.save()).toBe(true)
  expect(String(doc.read())).toBe(`${above}My text\n`)
})

test('only what was edited changes, and nothing in the file runs or loads', async () => {
  const doc = await open(FROM_WINDOWS)
  expect(await doc.editor.text('pre[data-kind=html]')).toContain('<script>')
  expect(await doc.editor.text('.kept-frame')).toBe('收入趋势')
  expect(
    await doc.editor.run(`document.querySelector('main :is(script, details, img[src])')`),
  ).toBe(null)

  await doc.click('.doc-editor td')
  await doc.caretAfter('新客户')
  expect(await doc.isDirty()).toBe(false)
  expect(await doc.saved()).toBe(FROM_WINDOWS)

  await doc.type('们')
  await expect.poll(doc.isDirty).toBe(true)
  await doc.press('z', ['control'])
  await expect.poll(doc.isDirty).toBe(false)

  await doc.type('群')
  await expect.poll(doc.isDirty).toBe(true)
  expect(await doc.saved()).toBe(FROM_WINDOWS.replace('新客户', '新客户群'))
  expect(await doc.isDirty()).toBe(false)
})

test('tasks, links and tables are edited with keys, buttons and paste', async () => {
  const doc = await open('+ [ ] one\n\nsite\n\n| a |\n| -: |\n| b |\n\nend\n')
  await doc.click('.task-box')
  await doc.shows('[data-checked=true]')
  await doc.caretAfter('one')
  await doc.press('Enter')
  await doc.shows('li + li')
  await doc.type('two')
  const [{ from }, { to }] = [(await doc.find('one')).anchor, (await doc.find('two')).anchor]
  await doc.editor.run(
    `void ${EDITOR}.commands.setTextSelection({ from: ${from + 1}, to: ${to - 1} })`,
  )
  await doc.press('Enter')

  await doc.editor.run(
    `void ${EDITOR}.commands.setTextSelection(${JSON.stringify((await doc.find('site')).anchor)})`,
  )
  await doc.click('.tool:has(+ .link-form)')
  await doc.shows('.link-form input:focus')
  await doc.type('https://example.com/')
  await doc.press('Enter')
  await doc.shows('.doc-editor a')

  await doc.caretAfter('b')
  await doc.paste('<h1>c</h1><ul><li><u>d</u></li></ul>')
  await doc.editor.run(`void ${EDITOR}.chain().addRowAfter().addRowBefore().run()`)
  await doc.caretAfter('end')
  await doc.paste(
    '<table><tr><th colspan=2><div style=display:flex><p>e<p>e</div><tr><td rowspan=2>f<p>f<p>g<td><span>h<br></span>i<tr><td>j<br> </table>',
  )

  expect(await doc.saved()).toBe(`+ [x] o
+ [ ] o

[site](https://example.com/)

| a |
| -: |
| |
| bc d |
| |

end

| e e | |
| - | - |
| f<br>f<br>g | h<br>i |
| | j |
`)
})

test.each([
  ['a thousand huge cells', '<tr><td colspan="1000" rowspan="1000">x</td></tr>'.repeat(1000)],
  [
    'one long row above empty ones',
    `<tr>${'<td>x</td>'.repeat(1000)}</tr>${'<tr></tr>'.repeat(9999)}`,
  ],
])(
  'a pasted table of %s becomes a paragraph for each row, and the draft stays',
  async (_, rows) => {
    const doc = await open('top\n')
    await doc.caretAfter('top')
    await doc.paste(`<table>${rows}</table>`)
    await expect.poll(doc.isDirty).toBe(true)
    const text = await doc.saved()
    expect(text).toMatch(/^top/)
    expect(text).not.toContain('|')
    expect(text.match(/x/g)).toHaveLength(1000)
  },
)

test('a drop splits no table, a paste loses no sign, and Backspace spares front matter', async () => {
  const doc = await open('---\na: b\n---\n\ntop\n\n| a | b |\n| - | - |\n| c | d |\n')
  await doc.caretAfter('top')
  await doc.editor.run(`${EDITOR}.view.pasteText(' 2 * 3 * 4')`)
  await doc.editor.run(`{
    const target = document.querySelector('tr + tr p')
    const { x, y } = target.getBoundingClientRect()
    const dataTransfer = new DataTransfer()
    dataTransfer.setData('text/html', '<h1>x</h1><p>y</p>')
    target.dispatchEvent(new DragEvent('drop', { dataTransfer, clientX: x, clientY: y + 8, bubbles: true })) }`)

  const { from } = (await doc.find('top')).anchor
  await doc.editor.run(`void ${EDITOR}.commands.setTextSelection(${from})`)
  await doc.press('Backspace')
  await doc.press('Backspace')
  await doc.press('a', ['control'])
  await doc.shows('.all-selected')
  expect(await doc.saved()).toBe(
    '---\na: b\n---\n\ntop 2 * 3 * 4\n\n| a | b |\n| - | - |\n| x yc | d |\n',
  )
})

test('Enter in a cell begins a new line there, as in a Word table, and reads back as one', async () => {
  const doc = await open('| a | b |\n| - | - |\n| 4 | 5 |\n')
  await doc.caretAfter('4')
  await doc.type('9')
  await doc.press('Enter')
  await doc.shows('td br')
  await doc.type('next')
  const text = await doc.saved()
  expect(text).toBe('| a | b |\n| - | - |\n| 49<br>next | 5 |\n')
  const again = await open(text)
  await again.shows('td br')
  await again.caretAfter('next')
  await again.type('!')
  expect(await again.saved()).toBe(text.replace('next', 'next!'))
})

test('a number that is typed into a heading begins no list', async () => {
  const doc = await open('a\n')
  await doc.caretAfter('a')
  await doc.press('Enter')
  for (const part of ['## ', '1. ', 'Goals']) await doc.type(part)
  expect(await doc.saved()).toBe('a\n\n## 1. Goals\n')
})

test('a list continues over a removed line, behind a typed sign and with pasted lines', async () => {
  const doc = await open('1. one\n2. b\n   1. c\n3. three\n\n---\n\n- [x] d\n\n* last\n')
  await doc.caretAfter('c')
  // The words, the inner number, the outer one, and the empty line.
  for (let count = 0; count < 4; count++) await doc.press('Backspace')
  await doc.shows('ol li:nth-child(3)')
  await doc.type('!')
  await doc.caretAfter('three')
  await doc.press('Enter')
  await doc.shows('ol li:nth-child(4)')
  await doc.type('4. ')
  await doc.type('four')

  await doc.caretAfter('d')
  await doc.press('Enter')
  await doc.shows('[data-checked=true] + li')
  await doc.type('- ')
  await doc.editor.run(`${EDITOR}.view.pasteText('f\\r\\n\\r\\ng\\r\\n')`)
  await doc.caretAfter('last')
  await doc.press('Enter')
  await doc.shows('ul + ul li + li')
  await doc.type('1. ')
  await doc.type('within')
  expect(await doc.saved()).toBe(
    '1. one\n2. b!\n3. three\n4. four\n\n---\n\n- [x] d\n- [ ] f\n- [ ] g\n\n* last\n* 1. within\n',
  )
})

test('a numbered list goes on below a line that comes between its items, and is whole again without it', async () => {
  const text = '1. one\n2. two\n3. three\n\n---\n\n1. other\n'
  const doc = await open(text)
  await doc.caretAfter('two')
  await doc.press('Tab', ['shift'])
  await doc.shows('ol + p + ol')
  const apart = text.replace(/2. two\n3/, '\ntwo\n\n2')
  expect(await doc.saved()).toBe(apart)
  await doc.press('z', ['control'])
  await expect.poll(doc.isDirty).toBe(true)
  expect(await doc.saved()).toBe(text)
  await doc.press('y', ['control'])
  await expect.poll(doc.isDirty).toBe(true)
  expect(await doc.saved()).toBe(apart)
  for (const _ of 'two.') await doc.press('Backspace')
  expect(await doc.saved()).toBe('1. one\n2. three\n\n---\n\n1. other\n')
})

test('a single copied cell is its text, and Ctrl+End goes behind the last cell', async () => {
  const doc = await open('a\n\n| b | c |\n| - | - |\n| d | e |\n')
  for (const place of ['a', 'd']) {
    await doc.caretAfter(place)
    await doc.paste('<table>\r\n <col width=64>\r\n <tr>\r\n  <td>42</td>\r\n </tr>\r\n</table>')
  }
  await doc.caretAfter('a')
  await doc.press('End', ['control'])
  await doc.editor.waitFor(`getSelection().anchorNode.data === 'e'`)
  await doc.type('!')
  expect(await doc.saved()).toBe('a42\n\n| b | c |\n| - | - |\n| d42 | e! |\n')
})

test('front matter and footnotes stay whatever is typed into them, and Ctrl+Home and Ctrl+End reach the text', async () => {
  const doc = await open('---\ntitle: a\n---\n\none\n\ntwo\n\n[^1]: The note.\n[^2]: Another.\n')
  const type = (letter: string) => client.evaluate(({ user }, letter) => user.type(letter), letter)
  for (const write of [
    () => doc.press('Backspace'),
    () => type('a'),
    () => doc.compose(['z', 'zhu'], '主'),
  ]) {
    await doc.click('.source')
    await write()
    await doc.shows('.notice')
  }
  await doc.click('.source:last-child')
  await type('b')
  await doc.click('.source:last-child')
  await doc.type('👍') // as an emoji picker does, without a key
  await doc.click('.source:last-child')
  await doc.paste('<p>paste</p>')
  await doc.press('Home', ['control'])
  await doc.type('c')
  expect(await doc.saved()).toBe(
    '---\ntitle: a\n---\n\ncone\n\ntwo\n\n[^1]: The note.\n\nb\n\n👍\n\npaste\n\n[^2]: Another.\n',
  )
  await doc.press('End', ['control'])
  await doc.type('d')
  expect(await doc.saved()).toMatch('pasted\n\n[^2]: Another.')
})

test('an arrow goes from the end of a cell to the end of the one below or above', async () => {
  const doc = await open('| a |\n| - |\n| 10 |\n| 20 |\n')
  await doc.caretAfter('10')
  await doc.press('Down')
  await doc.press('Backspace')
  await doc.type('5')
  await doc.press('Up')
  await doc.type('0')
  expect(await doc.saved()).toBe('| a |\n| - |\n| 100 |\n| 25 |\n')
})

test('an arrow goes from a marked word to the cell below or above, and from a marked line to the next one', async () => {
  const doc = await open('| a | b |\n| - | - |\n| 10 | x |\n| 20<br>30 | y |\n')
  await doc.caretAfter('10')
  await doc.press('Home', ['shift'])
  await doc.press('Down')
  await doc.type('1')
  await doc.press('Home', ['shift'])
  await doc.press('Up')
  await doc.type('2')
  await doc.press('Down')
  await doc.press('Home')
  await doc.press('Down', ['shift'])
  await doc.press('Down')
  await doc.type('3')
  expect(await doc.saved()).toBe('| a | b |\n| - | - |\n| 210 | x |\n| 201<br>330 | y |\n')
})

test.each([
  ['below', '- [ ] a\n  - b\n', '- [ ] a\n  - b\n- [ ] c\n'],
  ['in the middle of', '- [ ] a\n  - b\n  - d\n', '- [ ] a\n  - b\n- [ ] c\n  - d\n'],
])('a task that begins with two Enters %s an inner list is one', async (_, text, result) => {
  const doc = await open(text)
  await doc.caretAfter('b')
  await doc.press('Enter')
  await doc.press('Enter')
  await doc.type('c')
  expect(await doc.saved()).toBe(result)
})

test.each([
  ['a web page', '<li><input type="checkbox" checked> a</li><li><input type="checkbox"> b</li>'],
  [
    'Google Docs',
    '<li role="checkbox" aria-checked="true"><img src="data:,x" alt="checked"><p>a</p></li><li role="checkbox" aria-checked="false"><img src="data:,x"><p>b</p></li>',
  ],
])('tasks from %s stay tasks, and undo takes back the paste alone', async (_, items) => {
  const doc = await open('end\n')
  await doc.caretAfter('end')
  await doc.press('Enter')
  await doc.type('x')
  await doc.press('Enter')
  await doc.editor.run(`{
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/html', ${JSON.stringify(`<ul>${items}<li><input type="checkbox"><h3>No task</h3></li><li><input type="checkbox"> c<pre>d</pre></li></ul>`)})
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    ${EDITOR}.view.dom.dispatchEvent(event) }`)
  expect(await doc.saved()).toBe(
    'end\n\nx\n\n- [x] a\n- [ ] b\n- ### No task\n- [ ] c\n  ```\n  d\n  ```\n',
  )
  await doc.press('z', ['control'])
  await expect.poll(doc.saved).toBe('end\n\nx\n')
})

test('who types markdown ends code with its fence, has one quote of several lines, and fills the row that he adds', async () => {
  const doc = await open('| a |\n| - |\n| b |\n\nend\n')
  const type = (text: string) =>
    client.evaluate(async ({ user }, text) => void (await user.type(text)), text)
  await doc.caretAfter('b')
  await doc.click('[aria-label="Insert row below"]')
  await type('c')
  await doc.caretAfter('end')
  for (const line of ['> one', '> two', '', '```sh', 'ls', '```', 'last']) {
    await doc.press('Enter')
    await type(line)
  }
  expect(await doc.saved()).toBe(
    '| a |\n| - |\n| b |\n| c |\n\nend\n\n> one\n>\n> two\n\n```sh\nls\n```\n\nlast\n',
  )
})

test('a file that holds nothing but front matter takes a text', async () => {
  const doc = await open('---\ntitle: a\n---\n')
  await doc.editor.waitFor(`document.hasFocus() && getSelection().type === 'Caret'`)
  await doc.type('b')
  expect(await doc.saved()).toBe('---\ntitle: a\n---\n\nb\n')
})

test('the user types on below front matter after a key for which there is no search', async () => {
  const doc = await open('---\ntitle: a\n---\n\none\n')
  await doc.press('f', ['control'])
  await doc.shows('.notice')
  await doc.press('Escape')
  await client.evaluate(({ user }) => user.type('a'))
  expect(await doc.saved()).toBe('---\ntitle: a\n---\n\naone\n')
})

test('between front matter and a note, Ctrl+Shift+Home and Ctrl+Shift+End select the text, and the user types on behind a paste', async () => {
  const doc = await open('---\ntitle: a\n---\n\none\n\ntwo\n\nthree\n\n[^1]: The note.\n')
  await doc.caretAfter('two')
  await doc.press('End', ['control', 'shift'])
  await doc.type('!')
  await doc.press('Home', ['control', 'shift'])
  await doc.type('four')
  await doc.paste('<p>five</p><pre class="source" data-kind="footnote">[^1]: The note.</pre>')
  await doc.editor.waitFor(`getSelection().anchorNode.data === 'fourfive'`)
  await doc.type('!')
  expect(await doc.saved()).toBe(
    '---\ntitle: a\n---\n\nfourfive!\n\n[^1]: The note.\n\n[^1]: The note.\n',
  )
})

test('an arrow pressed once too often stays below front matter, and a whole file can be cut and pasted back', async () => {
  const text = '---\ntitle: a\n---\n\none\n\n[^1]: The note.\n'
  const doc = await open(text)
  await doc.caretAfter('one')
  for (const _ of 'two') await doc.press('Up')
  await doc.type('n')
  await doc.press('a', ['control'])
  await doc.press('x', ['control'])
  await doc.editor.waitFor(`!${EDITOR}.getText()`)
  await doc.press('v', ['control'])
  await doc.editor.waitFor(`${EDITOR}.getText().includes('none')`)
  expect(await doc.saved()).toBe(text.replace('one', 'none'))
})

test('a line of an address that is moved stays one', async () => {
  const doc = await open('**a\\\nb\\\nc**\n')
  await doc.caretAfter('b')
  await doc.press('Home')
  await doc.press('Down', ['shift'])
  await doc.press('x', ['control'])
  await doc.editor.waitFor(`!${EDITOR}.getText().includes('b')`)
  await doc.press('Home', ['control'])
  await doc.press('v', ['control'])
  await doc.editor.waitFor(`${EDITOR}.getText().includes('b')`)
  expect(await doc.saved()).toBe('**b\\\na\\\nc**\n')
})

test("an agent's answer is pasted as markdown, each line of it stays one, and other texts keep their signs", async () => {
  const doc = await open('- a\n')
  const paste = (text: string) =>
    doc.editor.run(`{
      const clipboardData = new DataTransfer()
      clipboardData.setData('text/plain', ${JSON.stringify(text)})
      ${EDITOR}.view.dom.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true })) }`)
  await doc.caretAfter('a')
  await doc.press('Enter')
  await paste('- [ ] b\r\n- **c:**\r\n  d')
  for (const _ of 'two') await doc.press('Enter')
  await paste('李**、138****12、139****34\r\n**/dist/**\r\n(a)**2 + (b)**3')
  await doc.press('Enter')
  await doc.type('x')
  await doc.editor.run(`{
    const { to } = ${EDITOR}.state.selection
    ${EDITOR}.commands.setTextSelection({ from: to - 1, to }) }`)
  await paste('**See** \\\\pc\\_new &lt;\r\n--\r\nBob')
  expect(await doc.saved()).toBe(
    [
      '- a\n- [ ] b\n- **c:**\\\n  d\n',
      '李\\*\\*、138\\*\\*\\*\\*12、139\\*\\*\\*\\*34\n\n\\*\\*/dist/\\*\\*\n\n(a)**2 + (b)**3\n',
      '**See** \\\\\\pc\\\\\\_new \\&lt;\\\n\\--\\\nBob\n',
    ].join('\n'),
  )
})

test('a title below front matter is written anew after a Backspace too many, a triple click selects one line of code, and a link can be written by hand', async () => {
  const doc = await open(
    '---\na: b\n---\n\n# Week\n\n- one\n\n```\ncd app\ngit pull\nnpm ci\n```\n',
  )
  await doc.caretAfter('Week')
  for (const _ of 'Week..') await doc.press('Backspace')
  await doc.type('Trip')
  await doc.click('pre:last-child', 3)
  await doc.type('git fetch')
  await doc.caretAfter('one')
  await doc.type(', see [the plan](https://a.example/b)')
  await doc.type(' today')
  expect(await doc.saved()).toMatch(
    '# Trip\n\n- one, see [the plan](https://a.example/b) today\n\n```\ncd app\ngit fetch\nnpm ci\n',
  )
})

test('an empty line below front matter goes by Backspace, and code and a task that look like a link stay', async () => {
  const doc = await open('---\na: b\n---\n\nplan\n\nend\n')
  await doc.caretAfter('plan')
  for (const _ of 'plan..') await doc.press('Backspace')
  await doc.press('End')
  for (const part of [' `[x](y)', '`']) await doc.type(part)
  await doc.press('Enter')
  for (const part of ['[ ](a)', ' b']) await doc.type(part)
  expect(await doc.saved()).toBe('---\na: b\n---\n\nend `[x](y)`\n\n\\[ ]\\(a) b\n')
})

test('Delete and Right stay in their cell, a triple click selects the text there, and what is typed over several replaces the first', async () => {
  const doc = await open('| a | b | c |\n| - | - | - |\n| one | two | three |\n')
  /** Chromium tells of a caret some time after the key that has moved it. */
  const settled = () => doc.editor.run('new Promise(done => setTimeout(done, 100))')
  await doc.editor.run(
    `void ${EDITOR}.commands.setTextSelection(${(await doc.find('one')).anchor.from})`,
  )
  for (let presses = 0; presses < 5; presses++) await doc.press('Delete')
  await doc.type('1')
  await doc.click('tr + tr td + td', 3)
  await doc.paste('2')
  await doc.type('!')
  expect(await doc.saved()).toMatch('| 1 | 2! | three |')

  await doc.click('tr + tr td', 2)
  await doc.press('Right')
  await doc.type('0')
  expect(await doc.saved()).toMatch('| 10 | 2! | three |')
  await doc.press('Backspace')

  await settled()
  await doc.press('Right', ['shift'])
  await doc.shows('.selectedCell + .selectedCell')
  await doc.compose(['z', 'zhu'], '主')
  await doc.press('Tab')
  await doc.type('页')
  expect(await doc.saved()).toMatch('| 主 | 页 | three |')

  await settled()
  await doc.press('Right', ['shift'])
  await doc.shows('.selectedCell + .selectedCell')
  await client.evaluate(({ user }) => user.type('2'))
  expect(await doc.saved()).toMatch('| 主 | 2 | three |')
})

test('a row that is cut goes back into its cells at once', async () => {
  const text = '| a | b |\n| - | - |\n| 1 | 2 |\n'
  const doc = await open(text)
  await doc.caretAfter('1')
  await doc.press('Right', ['shift'])
  await doc.shows('.selectedCell + .selectedCell')
  await doc.press('x', ['control'])
  await doc.editor.waitFor(`!${EDITOR}.getText().includes('1')`)
  await doc.press('v', ['control'])
  await doc.editor.waitFor(`${EDITOR}.getText().includes('1')`)
  expect(await doc.saved()).toBe(text)
})

test.each([
  ['of whole rows go in above a filled one', ['1', '2'], 'd', ['1 | 2', '1 | 2', 'c | d!', ' | ']],
  ['of whole rows go in below the heading', ['c', 'd'], 'b', ['c | d!', '1 | 2', 'c | d', ' | ']],
  ['fill empty ones, and the table grows', ['a', '2'], '', ['1 | 2', 'c | d', 'a | b', '1 | 2!']],
  ['take the places from the caret on', ['b', '2'], '1', ['b | 2', '2! | d', ' | ']],
])('copied cells %s, and typing goes on there', async (_, copied, place, rows) => {
  const doc = await open('| a | b |\n| - | - |\n| 1 | 2 |\n| c | d |\n|  |  |\n')
  const select = (...cells: string[]) =>
    doc.editor.run(`{
      const { state, commands } = ${EDITOR}
      const ends = []
      state.doc.descendants((node, at) => { if (node.isTextblock) ends[node.textContent] ??= at + node.nodeSize - 1 })
      const [from, to = from] = ${JSON.stringify(cells)}.map(words => ends[words])
      commands.setTextSelection({ from, to }) }`)
  await select(...copied)
  await doc.press('c', ['control'])
  await select(place)
  await doc.press('v', ['control'])
  await doc.type('!')
  const expected = ['a | b', '- | -', ...rows].map(row => `| ${row} |\n`)
  expect(await doc.saved()).toBe(expected.join(''))
})

test('a word that was copied in a cell fills all selected ones', async () => {
  const doc = await open('| a | b |\n| - | - |\n| yes | no |\n| c | d |\n')
  await doc.click('tr + tr td', 2)
  await doc.press('c', ['control'])
  await doc.caretAfter('c')
  await doc.press('Right', ['shift'])
  await doc.shows('.selectedCell + .selectedCell')
  await doc.press('v', ['control'])
  await doc.editor.waitFor(`!${EDITOR}.getText().includes('d')`)
  expect(await doc.saved()).toMatch('| yes | no |\n| yes | yes |')
})

test('a click right of a row goes into it, and one Shift+arrow too many in the last cell or below it changes no other cell', async () => {
  const doc = await open('top\n\n| a | b |\n| - | - |\n| 1 | 2 |\n| 3 | 4 |\n\nend\n')
  await doc.click('table')
  await doc.type('!')
  await doc.caretAfter('3')
  await doc.press('Tab')
  for (let presses = 0; presses < 2; presses++) {
    await doc.press('Right', ['shift'])
    await doc.editor.waitFor(`String(getSelection()) === '4'`) // a person isn't quicker than the editor
  }
  await doc.type('5')
  await doc.caretAfter('end')
  for (let presses = 0; presses < 4; presses++) await doc.press('Left', ['shift'])
  await doc.type('last')
  expect(await doc.saved()).toBe('top\n\n| a | b |\n| - | - |\n| 1 | 2! |\n| 3 | 5 |\n\nlast\n')
})

test("Tab in a step's code moves no step", async () => {
  const steps = '1. one\n2. two\n\n   ```\n   if\n   ```\n\n3. three\n'
  const doc = await open(steps)
  await doc.caretAfter('if')
  await doc.press('Tab')
  await doc.press('Tab', ['shift'])
  await doc.type(':')
  expect(await doc.saved()).toBe(steps.replace('if', 'if:'))
})

test('one Shift+Tab too many stays in the text', async () => {
  const doc = await open('- one\n')
  await doc.caretAfter('one')
  for (let presses = 0; presses < 3; presses++) await doc.press('Tab', ['shift'])
  await doc.type('!')
  expect(await doc.saved()).toBe('one!\n')
})

test('the words of a new link stay when the user types on, and its address can be corrected at once', async () => {
  const doc = await open('our site is new\n\n| a |\n| - |\n| b |\n')
  const select = async (words: string) =>
    doc.editor.run(
      `void ${EDITOR}.commands.setTextSelection(${JSON.stringify((await doc.find(words)).anchor)})`,
    )
  await select('site')
  for (const typed of ['www.a.exampl', 'e']) {
    await doc.click('.tool:has(+ .link-form)')
    await doc.shows('.link-form input:focus')
    await doc.press('End')
    await doc.type(typed)
    await doc.press('Enter')
    await doc.shows('.link-form:not(:popover-open)')
  }
  await doc.type('!')
  await select('is')
  await doc.click('[aria-label=Divider]')
  await doc.shows('hr')
  await doc.editor.run(`void ${EDITOR}.commands.selectAll()`)
  await doc.click('[aria-label=Divider]')
  expect(await doc.saved()).toBe(
    'our [site](https://www.a.example)! is\n\n---\n\nnew\n\n| a |\n| - |\n| b |\n',
  )
})

test('a style or a list is for the selected lines, and not for the next one, at whose start the selection ends', async () => {
  const doc = await open('one\n\ntwo\n\nthree\n')
  const selectLine = async (words: string, next: string) => {
    const [{ anchor }, { anchor: end }] = [await doc.find(words), await doc.find(next)]
    await doc.editor.run(
      `void ${EDITOR}.commands.setTextSelection({ from: ${anchor.from}, to: ${end.from} })`,
    )
  }
  await selectLine('one', 'two')
  await doc.click('[aria-label="Bulleted list"]')
  await doc.shows('li')
  await selectLine('two', 'three')
  await doc.editor.run(`{
    const style = document.querySelector('select')
    style.value = '2'
    style.dispatchEvent(new Event('change')) }`)
  expect(await doc.saved()).toBe('- one\n\n## two\n\nthree\n')
})

test.each([
  ['Bulleted list', '- one\n- two\n  - inner\n- three\n'],
  ['Numbered list', '1. one\n2. two\n   - inner\n3. three\n'],
  ['Task list', '- [x] one\n- [ ] two\n  - [ ] inner\n- [ ] three\n'],
])('"%s" gives an item back the sign that Backspace has taken', async (label, text) => {
  const doc = await open(text)
  await doc.caretAfter('two')
  await doc.press('Home')
  await doc.press('Backspace')
  await doc.editor.waitFor(`document.querySelectorAll('li').length === 3`)
  await doc.click(`[aria-label="${label}"]`)
  await doc.editor.waitFor(`document.querySelectorAll('li').length === 4`)
  await doc.type('X')
  expect(await doc.saved()).toBe(text.replace('two', 'Xtwo'))
})

test('Shift+Down from the start of a last item, or of code, selects nothing of the title below', async () => {
  const doc = await open('- [ ] one\n- [ ] two\n\n## Tuesday\n\n```\nx\ny\n```\n\n## Friday\n')
  for (const [words, count] of [['two', 1] as const, ['x', 2] as const]) {
    const { from } = (await doc.find(words)).anchor
    await doc.editor.run(`void ${EDITOR}.commands.setTextSelection(${from})`)
    for (let pressed = 0; pressed < count; pressed++) await doc.press('Down', ['shift'])
    await doc.press('Delete')
  }
  expect(await doc.saved()).toBe('- [ ] one\n\n## Tuesday\n\n## Friday\n')
})

test.each([
  ['above a paragraph', '- [x] ask\n- [ ] print\n\nend\n', 'new\n\nend\n'],
  ['below a table', '| a |\n| - |\n\n- ask\n- print\n', '| a |\n| - |\n\nnew\n'],
  ['between numbered lists', '1. a\n\n- ask\n  - print\n\n1. b\n', '1. a\n\nnew\n\n1. b\n'],
  ['in a quote', '> - ask\n> - print\n\nend\n', '> new\n\nend\n'],
  ['in a list', '- [ ] a\n  - ask\n  - print\n- [ ] b\n', '- [ ] a\n  - new\n- [ ] b\n'],
])(
  'a list %s whose words are all deleted leaves a line, for other words or for the list again',
  async (_, text, result) => {
    const doc = await open(text)
    await doc.copy('ask', 'print')
    await doc.press('Delete')
    await expect.poll(doc.isDirty).toBe(true)
    await doc.press('z', ['control'])
    await expect.poll(doc.isDirty).toBe(false)

    const { html } = await doc.copy('ask', 'print')
    await doc.press('Delete')
    await doc.paste(html)
    expect(await doc.saved()).toBe(text)

    await doc.copy('ask', 'print')
    await doc.press('Delete')
    await doc.type('new')
    expect(await doc.saved()).toBe(result)
  },
)

test.each([
  ['tasks', '- [ ] one\n- [x] two\n- [ ] three\n', '- a\n- b\n- [ ] three\n'],
  ['numbered items', '1. one\n2. two\n3. three\n', '1. a\n2. b\n3. three\n'],
  ['inner items', '- x\n  - one\n  - two\n- y\n', '- x\n  - a\n  - b\n- y\n'],
  ['tasks above inner ones', '- [ ] one\n- [ ] two\n  - [x] y\n', '- a\n- b\n  - [x] y\n'],
])('a list that is pasted over several %s takes their place', async (_, text, result) => {
  const doc = await open(text)
  const { html } = await doc.copy('one', 'two')
  await doc.paste('<ul><li>a</li><li>b</li></ul>')
  expect(await doc.saved()).toBe(result)
  await doc.copy('a', 'b')
  await doc.paste(html)
  expect(await doc.saved()).toBe(text)
})

test.each([
  ['a title', '<h1>Ten tips</h1>', 'Ten tips'],
  ['code', '<pre><code>npm ci\nnpm test</code></pre>', 'npm ci\\\n  npm test'],
])('%s that is pasted into an empty task becomes its words', async (_, html, words) => {
  const doc = await open('- [ ] one\n')
  await doc.caretAfter('one')
  await doc.press('Enter')
  await doc.shows('li + li')
  await doc.paste(html)
  expect(await doc.saved()).toBe(`- [ ] one\n- [ ] ${words}\n`)
})

test('code that is pasted before words leaves them what they are', async () => {
  const doc = await open('one **two**\n')
  await doc.paste('<pre>a\nb</pre>')
  await doc.paste('<pre>c</pre>')
  expect(await doc.saved()).toBe('```\na\nb\n```\n\n```\nc\n```\n\none **two**\n')
})

test('plain words take the format of those that they are pasted over, and others keep their own', async () => {
  const doc = await open('Ask **Anna** at *noon* in `B12`, **姓名**王芳\n')
  const pasteOver = async (words: string, type: string, copied: string) => {
    const { anchor } = await doc.find(words)
    await doc.editor.run(`{
      const { view, commands } = ${EDITOR}
      commands.setTextSelection(${JSON.stringify(anchor)})
      const clipboardData = new DataTransfer()
      clipboardData.setData('text/${type}', '${copied}')
      view.dom.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true })) }`)
  }
  // A double click on Windows also selects the blank behind a word.
  await pasteOver('Anna ', 'plain', 'Eva ')
  await pasteOver('noon', 'html', '<b>ten</b>')
  await pasteOver('B12', 'html', '<span style="font-weight: 400">C3</span>')
  await pasteOver('王芳', 'plain', '李雷')
  expect(await doc.saved()).toBe('Ask **Eva** at **ten** in `C3`, **姓名**李雷\n')
})

test.each([
  ['an item', '- one\n- two\n', 'one', 2],
  ['an item with a list', '- Monday\n  - call Ann\n  - pay rent\n- Tuesday\n', 'Monday', 2],
  ['an inner task', '- [x] Monday\n  - [x] call Ann\n  - [ ] pay rent\n', 'call Ann', 3],
  ['a step with code', '1. Install\n\n   ```\n   npm i\n   ```\n\n2. Run\n', 'Install', 2],
  ["an item's first word", '- Monday plan\n  - call Ann\n- Tuesday\n', 'Monday', 2],
  ["an inner item's first word", '- Monday\n  - call Ann\n  - pay rent\n', 'call', 3],
])(
  'Backspace takes back an Enter at the end of %s, and what is below stays there',
  async (_, text, words, presses) => {
    const doc = await open(text)
    await doc.caretAfter(words)
    await doc.press('Enter')
    for (let count = 0; count < presses; count++) await doc.press('Backspace')
    await doc.type('!')
    expect(await doc.saved()).toBe(text.replace(words, `${words}!`))
  },
)

test('a copied word brings no list or heading along, and a copied line stays what it was', async () => {
  const doc = await open('- [ ] one\n- [x] two words\n- [ ] three\n\n# A title\n\nend\n')
  const startOf = async (words: string) => (await doc.find(words)).anchor.from
  const copy = (from: number, to: number) =>
    doc.editor.run<string>(`{
      const { view, commands } = ${EDITOR}
      commands.setTextSelection({ from: ${from}, to: ${to} })
      view.serializeForClipboard(view.state.selection.content()).dom.innerHTML }`)
  const pasteBefore = async (words: string, copied: string) => {
    await doc.editor.run(`void ${EDITOR}.commands.setTextSelection(${await startOf(words)})`)
    await doc.paste(copied)
  }
  const [one, two, words] = [await startOf('one'), await startOf('two'), await startOf('words')]
  await pasteBefore('three', await copy(words, words + 5))
  await pasteBefore('wordsthree', await copy(one, two))
  const title = await startOf('title')
  await pasteBefore('end', await copy(title, title + 5))
  const whole = await copy(two, words + 5)
  await doc.caretAfter('titleend')
  await doc.editor.run(`void ${EDITOR}.commands.splitBlock()`)
  await doc.paste(whole)
  expect(await doc.saved()).toBe(
    '- [ ] one\n- [x] two words\n- [ ] one\n- [ ] wordsthree\n\n# A title\n\ntitleend\n\n- [x] two words\n',
  )
})

test('whole lines that are pasted before another line come above it, and each keeps its kind', async () => {
  const doc = await open('moved\n\n# Title\n\n- [ ] one\n- [x] two\n\nend\n')
  const startOf = async (words: string) => (await doc.find(words)).anchor.from
  const clip = (event: 'cut' | 'paste', from: number, to = from) =>
    doc.editor.run(`{
      const { view, commands } = ${EDITOR}
      commands.setTextSelection({ from: ${from}, to: ${to} })
      window.clipboardData ??= new DataTransfer()
      view.dom.dispatchEvent(new ClipboardEvent('${event}', { clipboardData, bubbles: true })) }`)
  await clip('cut', await startOf('moved'), await startOf('Title'))
  for (const words of ['Title', 'two', 'end']) await clip('paste', await startOf(words))
  await doc.editor.run(`{
    clipboardData.clearData()
    clipboardData.setData('text/plain', 'x\\r\\n') }`)
  for (const words of ['Title', 'two']) await clip('paste', await startOf(words))
  await doc.caretAfter('two')
  await doc.press('Enter')
  await doc.shows('[data-checked=true] + li')
  await doc.editor.run(`${EDITOR}.view.pasteText('y\\r\\n')`)
  await doc.type('!')
  expect(await doc.saved()).toBe(
    'moved\n\nx\n\n# Title\n\n- [ ] one\n\nmoved\n\n- [ ] x\n- [x] two\n- [ ] y!\n\nmoved\n\nend\n',
  )
})

test('a section that is pasted before a title comes above it, and the user types on there, but words go into it', async () => {
  const text = '## One\n\na\n\n## Two\n\nb\n'
  const doc = await open(text)
  const { html } = await doc.copy('Two', 'b')
  await doc.press('Home', ['control'])
  await doc.paste(html)
  await doc.type('!')
  expect(await doc.saved()).toBe(`## Two\n\nb!\n\n${text}`)
  await doc.press('Home', ['control'])
  await doc.paste('Part <i>of</i> ')
  expect(await doc.saved()).toBe(`## Part *of*Two\n\nb!\n\n${text}`)
})

test.each([
  ['a paragraph', 'two', 'two\n\nend'],
  ['a task', '- [ ] two', '- [ ] two\n\nend'],
])(
  '%s that is cut above a table comes above the words before which it is pasted',
  async (_, line, pasted) => {
    const table = '| a |\n| - |\n| b |\n'
    const doc = await open(`one\n\n${line}\n\n${table}\nend\n`)
    const goTo = async (words: string) => {
      await doc.caretAfter(words)
      await doc.press('Home')
    }
    await goTo('two')
    await doc.press('Down', ['shift'])
    await doc.press('x', ['control'])
    await doc.editor.waitFor(`!${EDITOR}.getText().includes('two')`)
    await goTo('end')
    await doc.press('v', ['control'])
    await doc.editor.waitFor(`${EDITOR}.getText().includes('two')`)
    expect(await doc.saved()).toMatch(`${table}\n${pasted}\n`)
  },
)

test('Backspace below a table and Delete above it delete an empty line at most', async () => {
  const table = '| a |\n| - |\n| b |\n'
  const doc = await open(`- top\n\n${table}\nx\n\nbelow\n\n${table}\n# y\n`)
  const hold = async (words: string, key: string) => {
    await doc.caretAfter(words)
    for (let presses = 0; presses < 4; presses++) await doc.press(key)
    await doc.type('!')
  }
  await hold('top', 'Delete')
  await hold('x', 'Backspace')
  await hold('y', 'Backspace')
  expect(await doc.saved()).toBe(`- top!\n\n${table}\n!below\n\n${table}\n!\n`)
})

test('a draft with too many pictures to be opened again is not saved until one is gone', async () => {
  const doc = await open('top\n')
  await doc.caretAfter('top')
  await doc.editor.run(`{
    const picture = size => ({ type: 'image', attrs: { src: 'data:image/png,' + 'A'.repeat(size) } })
    void ${EDITOR}.chain().insertContent([picture(1), picture(10 * 1024 * 1024)]).run() }`)
  expect(await doc.save()).toBe(false)
  await expect.poll(() => doc.editor.text('.notice')).toMatch(/10 MB/)
  await doc.press('Backspace')
  await doc.editor.waitFor(`document.querySelectorAll('.doc-editor img[src]').length === 1`)
  expect(await doc.saved()).toBe('top![](data:image/png,A)\n')
})

test('words in front of which a heading is pasted with its table stay outside, and a word of a cell is pasted alone', async () => {
  const text = '# a\n\n| b |\n| - |\n| c |\n'
  const doc = await open(`${text}\nend\n`)
  for (const from of 'ac') {
    const { html } = await doc.copy(from, 'c')
    await doc.editor.run(
      `void ${EDITOR}.commands.setTextSelection(${(await doc.find('end')).anchor.from})`,
    )
    await doc.paste(html)
  }
  expect(await doc.saved()).toBe(`${text}\n${text}\ncend\n`)
})

const LINKED = '见 [我们的网站](https://a.example) 吧'
test.each([
  ["within a link's words", LINKED, 'setTextSelection(5)', LINKED.replace('我们', '我们主页')],
  [
    "over a link's first words",
    LINKED,
    'setTextSelection({ from: 3, to: 5 })',
    LINKED.replace('我们', '主页'),
  ],
  [
    "over a link's last words",
    LINKED,
    'setTextSelection({ from: 6, to: 8 })',
    '见 [我们的](https://a.example)主页 吧',
  ],
  [
    'from a line into a link',
    '见[我们](/a)',
    'setTextSelection({ from: 1, to: 3 })',
    '主页[们](/a)',
  ],
  [
    'within an address',
    '<https://a.example/xy>',
    'setTextSelection({ from: 19, to: 20 })',
    '<https://a.example/主页y>',
  ],
  ['bold in a link', '[网站](/a)', 'setTextSelection(2).toggleBold()', '[网**主页**站](/a)'],
  ['over a picture', '见 ![图](p.png) 吧', 'setNodeSelection(3)', '见 主页 吧'],
  ['over a rule', '上\n\n---\n\n下', 'setNodeSelection(3)', '上\n\n主页\n\n下'],
  ['over everything', '```\na\n```\n\nb', 'selectAll()', '主页'],
])(
  'an input method writes %s what keys would, and one undo takes it back',
  async (_, text, select, result) => {
    const doc = await open(`${text}\n`)
    await doc.editor.run(`void ${EDITOR}.chain().${select}.run()`)
    await doc.compose(['z', 'zhuye'], '主页')
    expect(await doc.saved()).toBe(`${result}\n`)
    await doc.press('z', ['control'])
    await expect.poll(doc.isDirty).toBe(true)
    expect(await doc.saved()).toBe(`${text}\n`)
  },
)

test('an input method replaces the letters that it chooses, whatever was selected', async () => {
  const doc = await open('你好 [注页](/a)吧\n')
  await doc.editor.run(`void ${EDITOR}.commands.setTextSelection({ from: 1, to: 3 })`)
  await doc.compose(['z', 'zhu'], '主', [3, 4])
  expect(await doc.saved()).toBe('你好 [主页](/a)吧\n')
})

test('an agent reads, replaces, undoes, saves and runs commands', async () => {
  const doc = await open(SAMPLE)
  const replace = async (query: string, text: string) => {
    const { anchor, hash } = await doc.find(query)
    return doc.call('text_replace', { edits: [{ anchor, originalHash: hash, text }] })
  }
  expect((await doc.call('text_read')).text).toMatch(
    /^---\ntitle: 季度报告.*。 详见年度计划.*\$r = /s,
  )

  expect(await replace('杭州', '苏州\n南京')).toMatchObject({ saved: true })
  expect(doc.read().toString()).toMatch(/\* 苏州\n +\* 南京\n/)
  expect(await doc.call('undo_edit', { save: false })).toMatchObject({ undone: true })
  expect(await doc.call('save_file')).toMatchObject({ saved: true })
  expect(doc.read().toString()).toBe(SAMPLE)

  const { anchor } = await doc.find('信任')
  expect(await agent.execute(doc.viewId, 'toggleBold', [], { anchor })).toMatchObject({
    saved: true,
  })
  const edited = SAMPLE.replace('信任', '**信任**')
  expect(doc.read().toString()).toBe(edited)

  const cell = { anchor: (await doc.find('华南')).anchor }
  for (const [command, args, code] of [
    ['toggleUnderline', [], 'UNKNOWN_COMMAND'],
    ['mergeCells', [], 'UNKNOWN_COMMAND'],
    ['insertTable', [], 'COMMAND_REJECTED'],
    ['updateAttributes', ['tableCell', { colspan: 2 }], 'COMMAND_REJECTED'],
    ['setTextDirection', ['rtl'], 'COMMAND_REJECTED'],
    ['insertContent', [{ type: 'video' }], 'COMMAND_REJECTED'],
  ] as const) {
    expect((await agent.execute(doc.viewId, command, args, cell)).error?.code, command).toBe(code)
  }
  const centred = { type: 'paragraph', attrs: { textAlign: 'center' } }
  const more = { anchor: (await doc.find('信任')).anchor, save: false }
  expect((await agent.execute(doc.viewId, 'insertContent', [centred], more)).detail).toContain(
    'textAlign',
  )
  expect(await agent.execute(doc.viewId, 'undo', [], { save: false })).toMatchObject({
    applied: true,
  })
  expect((await replace('title: 季度报告', 'a')).error.code).toBe('WRITE_FAILED')
  expect((await replace('华南', 'a\nb')).error.message).toContain('只能写一行')
  expect(await doc.saved()).toBe(edited)
})

test("an agent rewords a link and what stands around a formula, and the user pastes over a link's words", async () => {
  const text = '见[官网](/a)的 $x$ 公式。\n'
  const doc = await open(text)
  const replace = async (query: string, text: string) => {
    const { anchor, hash } = await doc.find(query)
    return doc.call('text_replace', { edits: [{ anchor, originalHash: hash, text }] })
  }
  expect(await replace('官网', '新的主页')).toMatchObject({ saved: true })
  expect(await replace('的 $x$ 公式', '里的 $x$ 算式')).toMatchObject({ saved: true })
  expect((await replace('里的 $x$ 算式', '里的算法')).error.message).toContain('$x$')
  expect(doc.read().toString()).toBe('见[新的主页](/a)里的 $x$ 算式。\n')
  const { anchor } = await doc.find('新的主页')
  await doc.editor.run(`void ${EDITOR}.commands.setTextSelection(${JSON.stringify(anchor)})`)
  await doc.editor.run(`${EDITOR}.view.pasteText('首页')`)
  expect(await doc.saved()).toBe('见[首页](/a)里的 $x$ 算式。\n')
})

test('a link that shows its address leads to the one that it shows, whoever changes it', async () => {
  const doc = await open('Get <https://old.example/a>, ask <me@old.example> or [us](/us).\n')
  const replace = async (query: string, text: string) => {
    const { anchor, hash } = await doc.find(query)
    return doc.call('text_replace', { edits: [{ anchor, originalHash: hash, text }] })
  }
  await replace('https://old.example/a', 'https://new.example/b')
  await replace('me@old.example', 'you@new.example')
  await replace('us', 'https://new.example')
  expect(doc.read().toString()).toBe(
    'Get <https://new.example/b>, ask <you@new.example> or [https://new.example](/us).\n',
  )
  const { anchor } = await doc.find('new.example/b')
  await doc.editor.run(`void ${EDITOR}.commands.setTextSelection(${JSON.stringify(anchor)})`)
  await doc.editor.run(`${EDITOR}.view.pasteText('example.com/c')`)
  expect(await doc.saved()).toMatch('Get <https://example.com/c>, ask')
})

test('a link leads to the address whose end is typed anew, letter by letter, and to its own one when that goes', async () => {
  const doc = await open(
    '<https://a.example/v1>\n\n<info@old.example>\n\n[site.example](https://site.example/)\n',
  )
  const backspace = async (letters: string) => {
    for (const _ of letters) await doc.press('Backspace')
  }
  await doc.caretAfter('/v1')
  await backspace('1')
  await doc.type('25 is new')
  await doc.caretAfter('info@old.example')
  await backspace('old.example')
  await doc.type('new.example, or')
  const { anchor, hash } = await doc.find('site.example')
  await doc.call('text_replace', { edits: [{ anchor, originalHash: hash, text: 'shop.example' }] })
  const text =
    '[https://a.example/v](https://a.example/v25)25 is new\n\n' +
    '[info@](mailto:info@new.example)new.example, or\n\n[shop.example](https://site.example/)\n'
  expect(await doc.saved()).toBe(text)
  await doc.caretAfter('new.example')
  await backspace('@new.example')
  await doc.type(' desk')
  expect(await doc.saved()).toBe(
    text.replace('@](mailto:info@new.example)new.example', '](mailto:info@new.example) desk'),
  )
})

test('Chinese words behind an address are no part of it', async () => {
  const doc = await open('见 <https://a.example/v1>\n\n见 <https://b.example/v1>\n')
  await doc.caretAfter('a.example/v1')
  await doc.press('Backspace')
  await doc.compose(['2'], '2')
  await doc.compose(['x', 'xie'], '谢谢')
  await doc.caretAfter('b.example/v1')
  await doc.press('Backspace')
  await doc.type('2')
  await doc.type('，谢谢')
  expect(await doc.saved()).toBe(
    '见 [https://a.example/v](https://a.example/v2)2谢谢\n\n见 [https://b.example/v](https://b.example/v2)2，谢谢\n',
  )
})

test('the page takes up what others have written also around a user who pauses, and keeps his caret', async () => {
  const table = '| a | b |\n| - | - |\n| 0 | 0 |\n| 0 | 0 |\n'
  const doc = await open(table)
  await doc.click('tr:last-child td:last-child')
  await doc.press('End')
  // Another program that writes slowly.
  fs.writeFileSync(doc.file, '')
  await doc.editor.waitFor(`${EDITOR}?.getText() === ''`)
  fs.writeFileSync(doc.file, `zero\n\n${table}`)
  await doc.editor.waitFor(`${EDITOR}?.getText().startsWith('zero')`)
  await doc.type('!')
  expect(await doc.saved()).toBe(`zero\n\n${table.replace(/0 \|\n$/, '0! |\n')}`)
})

test('while the page takes up what others have written, no click or key is lost, and words of an input method not in silence', async () => {
  const doc = await open('one\n\ntwo\n')
  await doc.caretAfter('one')
  const reload = client.evaluate(async ({ findFrame, user, webContents }, address) => {
    const page = webContents.getAllWebContents().find(one => address.test(one.getURL()))!
    page.debugger.attach()
    await page.debugger.sendCommand('Emulation.setCPUThrottlingRate', { rate: 10 })
    const place = await user.find(findFrame(address)!, '.doc-editor p:last-child')
    await new Promise<void>(resolve => page.once('did-navigate', () => resolve()))
    await user.click(place)
    page.sendInputEvent({ type: 'keyDown', keyCode: 'x' })
    const taken = { type: 'rawKeyDown', key: 'Process', code: 'KeyY' }
    await page.debugger.sendCommand('Input.dispatchKeyEvent', taken)
  }, /modules\/markdown/)
  fs.writeFileSync(doc.file, 'ONE\n\ntwo\n')
  await reload
  const notice = await doc.editor.waitFor(`document.querySelector('.notice')?.textContent`)
  expect(notice).toMatch(/typed/)
  await doc.type('!')
  expect(await doc.saved()).toBe('ONE\n\ntwox!\n')
})

test('what markdown cannot hold is quoted until it is undone, and when the document closes', async () => {
  const doc = await open('a <b\nc>\n=\n')
  // Only headings of the first two levels can have two lines. The editor would refuse this change.
  await doc.editor.run(`{
    const { view } = ${EDITOR}
    const plugins = view.state.plugins.filter(({ spec }) => !spec.filterTransaction)
    view.updateState(view.state.reconfigure({ plugins }))
    view.dispatch(view.state.tr.setNodeAttribute(0, 'level', 3))
  }`)
  const notice = () => doc.editor.text('.notice')
  expect(await doc.save()).toBe(false)
  await expect.poll(notice).toMatch(/Markdown.*a <b/)
  await client.evaluate(({ user }) => {
    user.answerDialog({ button: 'Save' })
    user.answerDialog({ button: 'OK' })
  })
  expect((await office.call('requestClose', doc.viewId)).proceed).toBe(false)
  expect(await client.evaluate(({ user }) => user.dialogs.at(-1))).toMatchObject({
    message: await notice(),
  })
  await doc.editor.run(
    `${EDITOR}.view.dispatch(${EDITOR}.state.tr.setNodeAttribute(0, 'level', 1))`,
  )
  await expect.poll(notice).toBeNull()
})

test("the user can type on after an agent's command that throws", async () => {
  const doc = await open('one\n')
  await doc.editor.run(`{
    const { constructor: Plugin } = ${EDITOR}.state.plugins[0]
    const handleKeyDown = (_, { key }) => { if (key === 'F1') throw new Error(key) }
    void ${EDITOR}.registerPlugin(new Plugin({ props: { handleKeyDown } })) }`)
  expect(
    await agent.execute(doc.viewId, 'keyboardShortcut', ['F1'], { save: false }),
  ).toMatchObject({ error: { code: 'COMMAND_REJECTED' } })
  await doc.caretAfter('one')
  await doc.type('!')
  expect(await doc.saved()).toBe('one!\n')
})

test('the clipboard keeps what the file has, and brings in no other HTML', async () => {
  const text =
    '- a $x$ <b>\n\n- [ ] [007][r] ![1](b.png "c")\n  wrapped\n\n```js x\n```\n\n<hr>\n\n[r]: /r\n'
  const doc = await open(text)
  const copied = await doc.editor.run<string>(`{
    const { view, commands } = ${EDITOR}
    commands.selectAll()
    view.serializeForClipboard(view.state.selection.content()).dom.innerHTML }`)
  await doc.paste(copied.replace('&lt;b&gt;', '&lt;i&gt;').replace('wrapped', 'pasted'))
  expect(await doc.saved()).toBe(text.replace('<b>', '`<i>`').replace('wrapped', 'pasted'))
})

test('a link to a place in the page that it is copied from is pasted as words, except from a note', async () => {
  const text = 'see [b](#b) and [c](c.md)\n'
  const doc = await open(text)
  const { html } = await doc.copy('see ', 'c')
  await doc.press('a', ['control'])
  await doc.paste('<p>said<a href="#_ftn1">[1]</a> in <a href="d.pdf">d</a></p>')
  expect(await doc.saved()).toBe('said[1] in [d](d.pdf)\n')
  await doc.press('a', ['control'])
  await doc.paste(html)
  expect(await doc.saved()).toBe(text)
})

test('programs without HTML get the numbers, ticks and cells of what is copied, and one line without its sign', async () => {
  const doc = await open(
    '1. one\n2. **two**\n   - [x] in\n\n     more\n3. three\n\n| a | b |\n| - | - |\n| c<br>d | |\n\nend\n',
  )
  expect((await doc.copy('two', 'end')).text).toBe(
    '2. two\n   - [x] in\n     more\n3. three\n\na\tb\nc d\t\n\nend',
  )
  expect((await doc.copy('three', 'three')).text).toBe('three')
  const { text } = await doc.copy('two', 'three')
  await doc.caretAfter('end')
  await doc.press('Enter')
  await doc.editor.run(`${EDITOR}.view.pasteText(${JSON.stringify(text)})`)
  expect(await doc.saved()).toMatch(/\n\nend\n\ntwo\n\nin\n\nmore\n\nthree\n$/)
})

test('a list that was copied in Word is one again, and the next list and a clause keep their numbers', async () => {
  const item = (label: string, words: string, level = 1) =>
    `<p class=MsoListParagraph style='text-indent:-18.0pt;mso-list:l0 level${level} lfo1'><![if !supportLists]><span
    style='font-family:Symbol'><span style='mso-list:Ignore'>${label}<span style='font:7.0pt "Times New Roman"'>&nbsp;&nbsp;
    </span></span></span><![endif]>${words}<o:p></o:p></p>\r\n\r\n`
  const doc = await open('end\n')
  const list =
    item('3.', 'Music') + item('4.', 'Drinks') + item('o', 'Beer', 2) + item('1.', 'Food')
  await doc.paste(
    `${list}<p class=MsoNormal>Terms</p>${item('1.', 'Pay')}${item('1.1', 'Cash', 2)}<p>`,
  )
  expect(await doc.saved()).toBe(
    '3. Music\n4. Drinks\n   - Beer\n\n1) Food\n\nTerms\n\n1. Pay\n\n1.1\xa0\xa0 Cash\n\nend\n',
  )
})

test('formulas and footnotes of another file stay what they are, and keep their notes', async () => {
  const copy = (kind: string, source: string) =>
    `<span class="source" data-kind="${kind}">${source}</span>`
  const note = (source: string) =>
    `<pre class="source" data-kind="footnote" data-pm-slice="0 0 []">${source}</pre>`
  const doc = await open('a[^1]\n\n[^1]: old\n')
  await doc.caretAfter('a')
  await doc.editor.run(`void ${EDITOR}.commands.setTextSelection(${EDITOR}.state.doc.content.size)`)
  await doc.paste(
    `<p>b ${copy('formula', '$y$')} c${copy('footnote', '[^1]')} ${copy('formula', '$&lt;i&gt;$')}</p>` +
      `${note('[^1]: new')}${note('[^3]: &lt;script&gt;')}`,
  )
  expect(await doc.saved()).toBe(
    'a[^1]\n\n[^1]: old\n\nb $y$ c[^2] `$<i>$`\n\n[^2]: new\n\n```\n[^3]: <script>\n```\n',
  )
})

test('a whole note that is pasted into a new one begins with its front matter, and elsewhere has it as code', async () => {
  const note = '---\ntitle: <a@b.example>\n---\n\n# Plan\n\nend\n'
  const { editor } = await open(note)
  const copied = await editor.run<string>(`{
    const { view, commands } = ${EDITOR}
    commands.selectAll()
    view.serializeForClipboard(view.state.selection.content()).dom.innerHTML }`)
  const doc = await open('')
  await doc.paste(copied)
  expect(await doc.saved()).toBe(note)
  await doc.caretAfter('end')
  await doc.press('Enter')
  await doc.paste(copied)
  expect(await doc.saved()).toBe(`${note}\n\`\`\`\n${note.replace('---\n\n', '---\n```\n\n')}`)
})

test('the selection toolbar sends the selected text with its anchor', async () => {
  const doc = await open(SAMPLE)
  await office.page.run(`document.querySelector('#overlays-selection').click()`)
  const { anchor } = await doc.find('客户的信任比短期的数字更重要。')
  await doc.editor.waitFor('!!window.orvoOfficeSelectionController')
  await doc.caretAfter('更重要。')
  // Shift+Home, released before the page has told the editor of the new selection.
  await doc.editor.run(`{
    getSelection().modify('extend', 'backward', 'lineboundary')
    ${EDITOR}.view.dom.dispatchEvent(new KeyboardEvent('keyup', { key: 'Home', bubbles: true })) }`)
  await doc.shows('.file-selection:not([hidden])')
  await doc.click('.file-selection__actions button')
  await expect
    .poll(() => office.page.run(`sample.overlays.events.find(event => event.type === 'submit')`))
    .toMatchObject({ request: { selection: { text: '客户的信任比短期的数字更重要。', anchor } } })
})

test('a preview changes nothing', async () => {
  const doc = await open(SAMPLE, 'preview')
  await doc.click('.task-box')
  expect(await doc.editor.run(`${EDITOR}.chain().clearContent().run()`)).toBe(false)
  expect(await doc.editor.run(`document.querySelectorAll('[data-checked=true]').length`)).toBe(1)
})
