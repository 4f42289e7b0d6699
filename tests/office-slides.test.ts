/** The slides editor in the running client, used by a person and by an agent. */
import fs from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { changedParts, partsOf, zipOf } from '../office-runtime/package/archives.fixture.ts'
import { SAMPLE, shapeXml } from '../office-runtime/slides/decks.fixture.ts'
import { HOSTILE_DECKS, makeHostile } from '../office-runtime/slides/hostile.fixture.ts'
import { largePptx } from '../office-runtime/slides/large.fixture.ts'
import { shareClient } from './client.ts'
import { connectAgent, type Payload } from './editor-agent.ts'
import { watchMainThread } from './harness/main-thread.ts'
import { type OfficeDocument, showOffice } from './office.ts'
import { CHANGES } from './office-samples.ts'

const EDITOR = /modules\/slides\/renderer/
const TITLE = '2026 年度业务回顾'

const { workspace, client } = await shareClient({ platform: 'win32', signedIn: true })
const office = await showOffice(workspace, client)
const agent = await connectAgent(workspace)

const shape = (id: string) => `.stage-rel .shape[data-shape="${id}"]`
const thumbnail = (number: number) => `.slide-item:nth-child(${number})`

async function open(bytes: Uint8Array = SAMPLE, mode: 'edit' | 'preview' = 'edit') {
  const doc = await office.open(office.write('deck.pptx', bytes), { mode })
  const fileId = doc.viewId
  const readBox = async (slide: number, elementId: string): Promise<Payload> =>
    (await agent.call('slides_read', { fileId, slide, elementId })).slides[0]?.elements[0]
  /** Resolves once the model has all the page's edits. */
  const settle = () => doc.editor.run<boolean>('slidesApi.isDirty()')

  return {
    ...doc,
    fileId,
    readBox,
    settle,
    shows: (selector: string, text: string) =>
      expect.poll(() => doc.editor.text(selector)).toContain(text),
    part: async (name: string) => String((await partsOf(doc.read()))[`ppt/${name}.xml`]),
    textInModel: (slide: number, id: string) =>
      settle().then(async () => (await readBox(slide, id))?.text),

    textOnStage: (id: string) =>
      doc.editor.run(
        selector =>
          [...document.querySelectorAll(`${selector} p`)]
            .map(paragraph => paragraph.textContent.replaceAll('\n', '\v'))
            .join('\n'),
        shape(id),
      ),

    async frameInModel(slide: number, id: string) {
      await settle()
      const { document } = await agent.call('editor_capabilities', {
        fileId,
        includeDocument: true,
      })
      return document.slides[slide - 1].shapes.find((one: Payload) => one.id === id)?.frame
    },

    async agentWrites(slide: number, elementId: string, text: string, save = false) {
      const { hash: originalHash } = await readBox(slide, elementId)
      const edits = [{ slide, elementId, originalHash, text }]
      return agent.call('slides_set_text', { fileId, edits, save })
    },
  }
}

/** Chromium's own input, which has input methods and returns when the page has handled it. */
function input(method: string, parameters: object) {
  return client.evaluate(
    async ({ webContents }, { address, method, parameters }) => {
      const page = webContents.getAllWebContents().find(one => address.test(one.getURL()))!
      if (!page.debugger.isAttached()) page.debugger.attach()
      await page.debugger.sendCommand(`Input.${method}`, parameters)
    },
    { address: EDITOR, method, parameters },
  )
}

const KEY_CODES: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  End: 35,
  Home: 36,
  Delete: 46,
}
const [CONTROL, SHIFT] = [2, 8]

async function keys(...presses: (string | [key: string, modifiers: number])[]) {
  for (const press of presses) {
    const [key, modifiers] = typeof press === 'string' ? [press, 0] : press
    const event = { key, modifiers, windowsVirtualKeyCode: KEY_CODES[key] }
    const text = key === 'Enter' ? '\r' : undefined
    await input('dispatchKeyEvent', { type: 'keyDown', text, ...event })
    await input('dispatchKeyEvent', { type: 'keyUp', ...event })
  }
}

const type = (text: string) => input('insertText', { text })
const compose = (text: string) =>
  input('imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
const command = (name: string) => input('dispatchKeyEvent', { type: 'keyDown', commands: [name] })

/** From the middle of an element to the middle of another, or by a distance in pixels. */
function drag(
  from: string,
  to: string | { x: number; y: number },
  clickCount = 1,
  { comesBack = false } = {},
) {
  return client.evaluate(
    async ({ findFrame, user }, { address, from, to, clickCount, comesBack }) => {
      const find = (selector: string) => user.find(findFrame(address)!, selector)
      const start = await find(from)
      const end = typeof to === 'string' ? await find(to) : { x: start.x + to.x, y: start.y + to.y }
      await user.press(start, { clickCount })
      await user.moveTo(end)
      if (comesBack) await user.moveTo(start)
      await user.release()
    },
    { address: EDITOR, from, to, clickCount, comesBack },
  )
}

/** Clicks at a place in an element, measured from 0 to 1 on both axes. The last click may be dragged on to the right. */
async function clickAt(selector: string, [x, y]: [x: number, y: number], times = 1, dragged = 0) {
  await client.evaluate(
    async ({ findFrame, user }, { address, selector, x, y, times, dragged }) => {
      const frame = findFrame(address)!
      const middle = await user.find(frame, selector)
      const { width, height } = (await frame.executeJavaScript(
        `document.querySelector(${JSON.stringify(selector)}).getBoundingClientRect().toJSON()`,
      )) as DOMRect
      const point = { x: middle.x + (x - 0.5) * width, y: middle.y + (y - 0.5) * height }
      for (let clickCount = 1; clickCount <= times; clickCount++) {
        await user.press(point, { clickCount })
        if (dragged && clickCount === times)
          await user.moveTo({ x: point.x + dragged * width, y: point.y })
        await user.release()
      }
    },
    { address: EDITOR, selector, x, y, times, dragged },
  )
}

/** From now on the page hears nothing of what agents do, as if the news were still on its way. */
const holdBackNews = ({ editor }: OfficeDocument) =>
  editor.run(() => {
    const { postMessage } = Worker.prototype
    Worker.prototype.postMessage = function (this: Worker, ...message: [unknown]) {
      Worker.prototype.postMessage = postMessage
      const hear = this.onmessage!
      this.onmessage = event => void ('news' in event.data || hear.call(this, event))
      this.postMessage(...message)
    }
  })

test('a title shows where its layout puts it, and looking around changes nothing', async () => {
  const doc = await open()
  const box = await doc.editor.run(selector => {
    const slide = document.querySelector('.stage-rel')!.getBoundingClientRect()
    const { x, y, width } = document.querySelector(selector)!.getBoundingClientRect()
    return [x - slide.x, y - slide.y, width].map(length => Math.round((length * 960) / slide.width))
  }, shape('2'))
  expect(box).toEqual([80, 150, 640])

  await doc.click(`${shape('2')} span`)
  await keys('Home', 'Backspace', 'End', 'Delete', 'Escape', 'Escape', 'PageDown')
  await doc.shows('.slide-counter', '2 / 5')
  await doc.click(shape('4'))
  expect([await doc.settle(), await doc.isDirty()]).toEqual([false, false])
  expect(await doc.save()).toBe(true)
  expect(doc.read().equals(SAMPLE)).toBe(true)
})

test('text that three columns have no room for goes on below them, not beside the box', async () => {
  const lines = '<a:p><a:r><a:t>行</a:t></a:r></a:p>'.repeat(20)
  const place = '<a:xfrm><a:off x="0" y="0"/><a:ext cx="3000000" cy="900000"/></a:xfrm>'
  const box = shapeXml(90, place, lines).replace('<a:bodyPr/>', '<a:bodyPr numCol="3"/>')
  const parts: Record<string, string | Buffer> = await partsOf(SAMPLE)
  const slide = 'ppt/slides/slide1.xml'
  parts[slide] = String(parts[slide]).replace('</p:spTree>', `${box}$&`)
  const doc = await open(await zipOf(parts))
  const [edge, ...runs] = await doc.editor.run(
    selector =>
      [selector, `${selector} span`]
        .flatMap(one => [...document.querySelectorAll(one)])
        .map(element => element.getBoundingClientRect().right),
    shape('90'),
  )
  expect(runs).toHaveLength(20)
  expect(Math.max(...runs)).toBeLessThan(edge!)
})

test('an agent replaces, saves and undoes, and never undoes over the user', async () => {
  const doc = await open()
  const { fileId } = doc
  const first = await doc.agentWrites(1, '2', '新的标题', true)
  expect(first.saved).toBe(true)
  await doc.shows(shape('2'), '新的标题')
  await doc.shows(thumbnail(1), '新的标题')
  expect(await changedParts(SAMPLE, doc.read())).toEqual(['ppt/slides/slide1.xml'])
  expect(await doc.part('slides/slide1')).toContain('typeface="Georgia"/></a:rPr><a:t>新的标题')
  expect(await doc.isDirty()).toBe(false)
  await agent.call('undo_edit', { fileId, editId: first.editId, save: false })
  await doc.shows(shape('2'), TITLE)
  expect(await doc.isDirty()).toBe(true)

  const { editId } = await doc.agentWrites(1, '2', '又一个标题')
  await doc.shows(shape('2'), '又一个标题')
  await doc.click(`${shape('2')} span`)
  await keys(['z', CONTROL])
  await doc.shows(shape('2'), TITLE)
  await type('！')
  expect(await doc.textInModel(1, '2')).toBe(`${TITLE}！`)
  const refused = await agent.call('undo_edit', { fileId, editId })
  expect(refused.error.code).toBe('CHANGED_AFTER_EDIT')

  await keys('Escape', 'Escape')
  await doc.settle()
  const target = { slide: 2, el: '4' }
  expect(await agent.execute(fileId, 'deleteShape', { target })).not.toHaveProperty('error')
  await doc.shows('.slide-counter', '3 / 5')
  expect(await doc.editor.text(shape('4'))).toBe(null)
})

test('Ctrl with End and the like goes to a slide, and with an arrow moves it', async () => {
  const doc = await open()
  await doc.click(thumbnail(2))
  for (const [key, place] of [
    ['End', 5],
    ['PageUp', 4],
    ['Home', 1],
    ['PageDown', 2],
  ] as const) {
    await keys([key, CONTROL])
    await doc.shows('.slide-counter', `${place} / 5`)
  }
  expect(await doc.settle()).toBe(false)
  await keys(['ArrowDown', CONTROL])
  await doc.shows('.slide-counter', '3 / 5')
  expect(await doc.settle()).toBe(true)

  // On the slide he may believe the caret to be in a text.
  expect(await doc.save()).toBe(true)
  await clickAt('.stage-rel', [0.99, 0.99])
  await keys(['ArrowRight', CONTROL])
  await doc.shows('.slide-counter', '4 / 5')
  expect(await doc.settle()).toBe(false)
})

test('a click at the edge of the list moves no slide, though the hand slips a little', async () => {
  const doc = await open(await largePptx())
  await doc.editor.run(selector => {
    const list = document.querySelector<HTMLElement>('.slide-list')!
    const { top, height } = document.querySelector(selector)!.getBoundingClientRect()
    const edge = top + height / 2 + 10
    Object.assign(list.style, { maxHeight: `${edge - list.getBoundingClientRect().top}px` })
  }, thumbnail(2))
  await client.evaluate(
    async ({ findFrame, user }, { address, selector }) => {
      const { x, y } = await user.find(findFrame(address)!, selector)
      await user.press({ x, y })
      await user.moveTo({ x, y: y + 4 })
      await new Promise(resolve => setTimeout(resolve, 100)) // as long as a click lasts
      await user.release()
    },
    { address: EDITOR, selector: thumbnail(2) },
  )
  expect(await doc.settle()).toBe(false)
})

test('a double click on a small text finds its letters below the handles, also below those of the box beside it', async () => {
  const box = (id: number, [x, y, width]: number[], text: string) => {
    const place = `<a:xfrm><a:off x="${x}" y="${y}"/><a:ext cx="${width}" cy="150000"/></a:xfrm>`
    const line = `<a:p><a:r><a:rPr sz="1000"/><a:t>${text}</a:t></a:r></a:p>`
    const noMargins = '<a:bodyPr lIns="0" tIns="0" rIns="0" bIns="0" wrap="none"/>'
    return shapeXml(id, place, line).replace('<a:bodyPr/>', noMargins)
  }
  const boxes = box(90, [9000000, 240000, 200000], '价格') + box(91, [8000000, 0, 2100000], '98%')
  const parts: Record<string, string | Buffer> = await partsOf(SAMPLE)
  const slide = 'ppt/slides/slide1.xml'
  parts[slide] = String(parts[slide]).replace('</p:spTree>', `${boxes}$&`)
  const doc = await open(await zipOf(parts))
  for (const isBesideSelected of [false, true]) {
    if (isBesideSelected) await doc.click(`${shape('91')} span`)
    await clickAt(`${shape('90')} span`, [0.25, 0.2], 2)
    await keys('Backspace')
    expect([await doc.textInModel(1, '90'), await doc.textInModel(1, '91')]).toEqual(['', '98%'])
    await keys(['z', CONTROL], 'Escape', 'Escape')
    await doc.shows(shape('90'), '价格')
  }
})

test('an agent takes the user along to what it writes, unless he has gone to another slide', async () => {
  const doc = await open()
  const chosen = () =>
    doc.editor.run(`document.querySelector('.slide-item[aria-selected=true] .number').textContent`)
  await doc.agentWrites(2, '2', 'Two')
  await expect.poll(chosen).toBe('2')
  await doc.click(thumbnail(1))
  await doc.agentWrites(2, '2', 'Too')
  await doc.shows(thumbnail(2), 'Too')
  expect(await chosen()).toBe('1')

  await doc.editor.run('void (document.hasFocus = () => false)') // he asks in the chat
  await doc.agentWrites(2, '2', 'Two')
  await expect.poll(chosen).toBe('2')
  await doc.editor.run('void delete document.hasFocus') // and comes back to look
  await doc.agentWrites(1, '2', 'One')
  await expect.poll(chosen).toBe('1')
})

test('an agent writes on the slide that it has read, or not at all', async () => {
  const doc = await open()
  const { fileId } = doc
  for (const slide of [1, 2]) await doc.agentWrites(slide, '2', 'Same')
  const { hash: originalHash } = await doc.readBox(2, '2')
  const write = (slide: number, text: string) => {
    const edits = [{ slide, elementId: '2', originalHash, text }]
    return agent.call('slides_set_text', { fileId, edits, save: false })
  }
  await drag(thumbnail(1), thumbnail(2))
  await doc.settle()
  expect((await write(2, 'x')).error.code).toBe('STALE_SELECTION')
  await keys(['z', CONTROL])
  await doc.settle()
  for (const slide of [2, 1]) expect(await write(slide, `on ${slide}`)).toHaveProperty('editId')
})

test('typing, Enter, Shift+Enter, deleting and pasting keep the look of each run', async () => {
  const doc = await open()
  await doc.click(thumbnail(2))
  const rest = (await doc.textInModel(2, '3')).split('\n').slice(2).join('\n')
  await doc.click(`${shape('3')} span:nth-child(2)`)
  await doc.editor.run('getSelection().collapse(getSelection().anchorNode, 2)')
  await type('.5')
  await keys('End', 'Enter', 'Enter', 'Backspace', ['Tab', SHIFT])
  await type('甲')
  await keys(['Enter', SHIFT])
  await type('乙')
  await keys('Delete')
  await doc.editor.run(`addEventListener('copy', event => {
    event.clipboardData.setData('text/html', '<h1>&lt;b>丙</h1><p>10<sup>6</sup> CO<sub>2</sub></p><img src="x">')
    event.clipboardData.setData('text/plain', '<b>丙\\r\\n\\r\\n106 CO2\\r\\n')
    event.preventDefault()
  }), document.execCommand('copy')`)
  await command('paste')
  await command('bold')

  const expected = `营业收入同比增长 38.5%，连续四个季度盈利\n甲\v乙<b>丙\n10⁶ CO₂\n华东与华南贡献了七成新增客户\n${rest}`
  expect(await doc.textInModel(2, '3')).toBe(expected)
  expect(await doc.textOnStage('3')).toBe(expected)
  expect(await doc.save()).toBe(true)
  expect(await changedParts(SAMPLE, doc.read())).toEqual(['ppt/slides/slide2.xml'])
  expect(await doc.part('slides/slide2')).toMatch(/b="1">(?:(?!<a:r>).)*<a:t>38\.5%<\/a:t>/)

  await command('selectAll')
  await keys('Backspace')
  expect(await doc.textInModel(2, '3')).toBe('')
  await compose('kong')
  await type('空')
  expect([await doc.textInModel(2, '3'), await doc.textOnStage('3')]).toEqual(['空', '空'])
})

test('the first click on a paragraph puts the caret there, and one on a cell deletes nothing', async () => {
  const doc = await open()
  await doc.click(thumbnail(2))
  const [first, second, ...rest] = (await doc.textInModel(2, '3')).split('\n')
  const paragraph = `${shape('3')} p:nth-child(2)`
  const places: [place: [number, number], text: string][] = [
    [[0.98, 0.7], `${second}字`], // right of its last letter
    [[0.07, 0.7], `字${second}`], // on its sign
    [[0.98, 0.05], `${second}字`], // in the gap above it
  ]
  for (const [place, text] of places) {
    await clickAt(paragraph, place)
    await type('字')
    expect(await doc.textInModel(2, '3')).toBe([first, text, ...rest].join('\n'))
    await keys('Backspace', 'Escape', 'Escape')
    await doc.settle()
  }

  await clickAt(paragraph, [0.5, 0.7], 3)
  await type('新')
  expect(await doc.textInModel(2, '3')).toBe([first, '新', ...rest].join('\n'))
  await clickAt(paragraph, [0.15, 0.7], 3)
  await compose('xin')
  await type('心')
  expect(await doc.textInModel(2, '3')).toBe([first, '心', ...rest].join('\n'))
  await clickAt(paragraph, [0.15, 0.7], 3)
  await keys('Enter')
  expect(await doc.textInModel(2, '3')).toBe([first, '', ...rest].join('\n'))
  await keys(['z', CONTROL])
  await doc.shows(paragraph, '心')
  await clickAt(paragraph, [0.15, 0.7], 3)
  await keys('Backspace')
  expect(await doc.textInModel(2, '3')).toBe([first, ...rest].join('\n'))

  await doc.click(thumbnail(4))
  await doc.click(`${shape('3')} td`)
  await keys('Backspace', 'Delete')
  expect(await doc.frameInModel(4, '3')).toBeDefined()
  await clickAt('.overlay .edge', [0.3, 0.005])
  await keys('Delete')
  expect(await doc.frameInModel(4, '3')).toBe(undefined)
})

test('after typing in one shape of a group, a click on the next one is enough to type there', async () => {
  const doc = await open()
  await doc.click(thumbnail(3))
  for (const id of ['11', '12', '11']) {
    const text = await doc.textInModel(3, id)
    await doc.click(`${shape(id)} span`)
    await keys('End')
    await type('字')
    expect(await doc.textInModel(3, id)).toBe(`${text}字`)
  }
})

test('a word that is typed over a double-clicked one stays apart from the next', async () => {
  const doc = await open()
  await doc.click(`${shape('2')} span`)
  await command('selectAll')
  await type('Revenue rose')
  await clickAt(`${shape('2')} span`, [0.2, 0.5], 2)
  await type('Income')
  expect(await doc.textInModel(1, '2')).toBe('Income rose')
})

test('a double click on the last letter of a word selects the word, also when it is dragged on', async () => {
  const doc = await open()
  const line = `${shape('2')} span`
  await doc.click(line)
  for (const [text, letters, place, expected, dragged = 0] of [
    ['rose 38%', 'rose 38', 0.98, 'rose x%'],
    ['this year', 'this year', 0.98, 'this x'],
    ['this year', 'this', 1.04, 'thisxyear'], // on the blank
    ['this year.', 'this year.', 1.2, 'this x.'], // behind the line
    ['one two three', 'one', 0.97, 'x three', 0.8],
  ] as const) {
    await command('selectAll')
    await type(text)
    await keys('Enter')
    await type('end')
    const width = await doc.editor.run<number>(`(() => {
      const line = document.querySelector(${JSON.stringify(line)})
      const range = new Range()
      range.setStart(line.firstChild, 0)
      range.setEnd(line.firstChild, ${letters.length})
      return range.getBoundingClientRect().width / line.getBoundingClientRect().width
    })()`)
    await clickAt(line, [width * place, 0.5], 2, width * dragged)
    await type('x')
    expect(await doc.textInModel(1, '2')).toBe(`${expected}\nend`)
  }
})

test('a selection that is dragged out of its box ends at the nearest letter, also below a box that is too small', async () => {
  const place = '<a:xfrm><a:off x="3000000" y="0"/><a:ext cx="3000000" cy="300000"/></a:xfrm>'
  const lines = ['One', 'Two', 'Three'].map(text => `<a:p><a:r><a:t>${text}</a:t></a:r></a:p>`)
  const parts: Record<string, string | Buffer> = await partsOf(SAMPLE)
  const slide = 'ppt/slides/slide1.xml'
  parts[slide] = String(parts[slide]).replace(
    '</p:spTree>',
    `${shapeXml(90, place, lines.join(''))}$&`,
  )
  const doc = await open(await zipOf(parts))
  for (const [line, left, texts] of [
    [1, -100, /^xn?e\nTwo\nThree$/],
    [3, -100, /^One\nTwo\nx\w+$/],
    [3, 400, /^One\nTwo\nT\w+x$/],
  ] as const) {
    await drag(`${shape('90')} p:nth-child(${line}) span`, { x: left, y: 0 })
    await type('x')
    expect(await doc.textInModel(1, '90')).toMatch(texts)
    await keys(['z', CONTROL], 'Escape', 'Escape')
  }
})

test('where the frame of a tight box touches the text, clicks are meant for the letters', async () => {
  const place = '<a:xfrm><a:off x="3000000" y="0"/><a:ext cx="3000000" cy="150000"/></a:xfrm>'
  const line = '<a:p><a:r><a:rPr sz="1600"/><a:t>Revenue</a:t></a:r></a:p>'
  const noMargins = '<a:bodyPr lIns="0" tIns="0" rIns="0" bIns="0"/>'
  const parts: Record<string, string | Buffer> = await partsOf(SAMPLE)
  const slide = 'ppt/slides/slide1.xml'
  const box = shapeXml(90, place, line).replace('<a:bodyPr/>', noMargins)
  parts[slide] = String(parts[slide]).replace('</p:spTree>', `${box}$&`)
  const doc = await open(await zipOf(parts))
  const word = `${shape('90')} span`
  await clickAt(word, [0.5, 0.62], 2) // the first click brings the frame, which crosses the word
  await type('New Income')
  expect(await doc.textInModel(1, '90')).toBe('New Income')
  for (const comesBack of [false, true]) {
    await drag(word, { x: -100, y: 0 }, 2, { comesBack })
    await type('Income')
    expect(await doc.textInModel(1, '90')).toBe('Income')
  }
  await clickAt(word, [-0.03, 0.3])
  await keys('Delete')
  expect(await doc.textInModel(1, '90')).toBe('ncome')
  await clickAt(shape('90'), [0.9, 1])
  await keys('Delete')
  expect(await doc.frameInModel(1, '90')).toBe(undefined)
})

test('a click just before the first letter of a filled box is meant for the text', async () => {
  const look =
    '<a:xfrm><a:off x="0" y="0"/><a:ext cx="3000000" cy="900000"/></a:xfrm>' +
    '<a:solidFill><a:srgbClr val="00FF00"/></a:solidFill>'
  const parts: Record<string, string | Buffer> = await partsOf(SAMPLE)
  const slide = 'ppt/slides/slide1.xml'
  const box = shapeXml(90, look, '<a:p><a:r><a:t>框中文字</a:t></a:r></a:p>')
  parts[slide] = String(parts[slide]).replace('</p:spTree>', `${box}$&`)
  const doc = await open(await zipOf(parts))
  const text = `${shape('90')} span`
  const width = await doc.editor.run<number>(
    `document.querySelector(${JSON.stringify(text)}).getBoundingClientRect().width`,
  )
  await clickAt(text, [-2 / width, 0.5])
  await keys('Backspace')
  await type('在')
  expect(await doc.textInModel(1, '90')).toBe('在框中文字')

  await keys('Escape', 'Escape')
  await clickAt(text, [0.5, 2.5])
  await keys('Delete')
  expect(await doc.frameInModel(1, '90')).toBe(undefined)
})

test('letters below an unfilled placeholder take a click or a touch; the rest of it and its prompt fill it', async () => {
  const place = '<a:xfrm><a:off x="0" y="0"/><a:ext cx="3000000" cy="900000"/></a:xfrm>'
  const lines = ['Above', 'Below'].map(text => `<a:p><a:r><a:t>${text}</a:t></a:r></a:p>`).join('')
  const parts: Record<string, string | Buffer> = await partsOf(SAMPLE)
  const slide = 'ppt/slides/slide1.xml'
  const boxes = shapeXml(90, place, lines) + shapeXml(91, place, '<a:p/>', '<p:ph idx="9"/>')
  parts[slide] = String(parts[slide]).replace('</p:spTree>', `${boxes}$&`)
  const doc = await open(await zipOf(parts))
  const texts = async () => [await doc.textInModel(1, '90'), await doc.textInModel(1, '91')]

  const word = `${shape('90')} p:last-child span`
  const prompt = `${shape('91')} span`
  const clicks: [selector: string, x: number, times: number, texts: string[]][] = [
    [word, 0.5, 2, ['Above\nx', '']],
    [word, 1.5, 1, ['Above\nBelow', 'x']],
    [prompt, 0.1, 2, ['Above\nBelow', 'x']], // it lies on the first line
  ]
  for (const [selector, x, times, expected] of clicks) {
    await clickAt(selector, [x, 0.5], times)
    await type('x')
    expect(await texts()).toEqual(expected)
    await keys(['z', CONTROL], 'Escape', 'Escape')
  }

  await drag(word, { x: 200, y: 0 }) // from its middle to far behind the last letter
  await type('x')
  await clickAt(word, [1.5, 0.5]) // the line that is being typed
  await type('y')
  expect(await texts()).toEqual(['Above\nBelxy', ''])
  await keys('Escape', 'Escape')

  const point = await doc.editor.run(selector => {
    const { x, y, width, height } = document.querySelector(selector)!.getBoundingClientRect()
    return { x: x + width / 2, y: y + height / 2 }
  }, word)
  await doc.click('.slide-counter') // the mouse is elsewhere
  await input('dispatchTouchEvent', { type: 'touchStart', touchPoints: [point] })
  await input('dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  await doc.editor.waitFor(`document.activeElement.matches('[data-shape="90"] > .text')`)
})

test('a text box that was emptied and left takes a click where it was', async () => {
  const doc = await open()
  await doc.click(thumbnail(3))
  await doc.click(`${shape('9')} span`)
  await command('selectAll')
  await keys('Backspace', 'Escape', 'Escape')
  await doc.click(shape('9'))
  await type('字')
  expect(await doc.textInModel(3, '9')).toBe('字')
})

test('so does one on a card, which can still be dragged there, unless it covers the whole card', async () => {
  const box = (id: number, [x, y, width, height]: number[], look = '') =>
    shapeXml(
      id,
      `<a:xfrm><a:off x="${x}" y="${y}"/><a:ext cx="${width}" cy="${height}"/></a:xfrm>${look}`,
    )
  const green = '<a:prstGeom prst="rect"/><a:solidFill><a:srgbClr val="00FF00"/></a:solidFill>'
  const boxes = [
    box(90, [0, 0, 3000000, 1200000], green),
    box(91, [300000, 300000, 2400000, 600000]),
    box(92, [4000000, 300000, 600000, 600000], green),
    box(93, [3900000, 200000, 800000, 800000]),
  ]
  const parts: Record<string, string | Buffer> = await partsOf(SAMPLE)
  const slide = 'ppt/slides/slide1.xml'
  parts[slide] = String(parts[slide]).replace('</p:spTree>', `${boxes.join('')}$&`)
  const doc = await open(await zipOf(parts))
  await doc.click(shape('91'))
  await type('字')
  expect(await doc.textInModel(1, '91')).toBe('字')
  await keys(['z', CONTROL], 'Escape', 'Escape')
  await expect.poll(() => doc.textOnStage('91')).toBe('')

  await drag(shape('91'), { x: 0, y: 30 })
  expect((await doc.frameInModel(1, '90')).y).toBeGreaterThan(0)
  await doc.click(shape('93'))
  await keys('Delete')
  expect(await doc.frameInModel(1, '92')).toBe(undefined)
})

test('the room for such clicks narrows no vertical text and covers no box beside it', async () => {
  const boxAt = (id: number, x: number, body: string) => {
    const place = `<a:xfrm><a:off x="${x}" y="0"/><a:ext cx="1270000" cy="1270000"/></a:xfrm>`
    const line = '<a:p><a:pPr algn="r"/><a:r><a:t>文字</a:t></a:r></a:p>'
    return shapeXml(id, place, line).replace('<a:bodyPr/>', `<a:bodyPr ${body}/>`)
  }
  const bare = 'lIns="0" rIns="0"'
  const boxes = [boxAt(90, 0, bare), boxAt(91, 1270000, bare), boxAt(92, 5080000, 'vert="vert"')]
  const parts: Record<string, string | Buffer> = await partsOf(SAMPLE)
  const slide = 'ppt/slides/slide1.xml'
  parts[slide] = String(parts[slide]).replace('</p:spTree>', `${boxes.join('')}$&`)
  const doc = await open(await zipOf(parts))
  const shapeAtEnd = await doc.editor.run(
    selector => {
      const { right, y, height } = document.querySelector(selector)!.getBoundingClientRect()
      const hit = document.elementFromPoint(right - 2, y + height / 2)
      return hit?.closest<HTMLElement>('.shape')?.dataset.shape
    },
    `${shape('90')} span`,
  )
  expect(shapeAtEnd).toBe('90')
  const lineLength = await doc.editor.run(
    selector => Number.parseFloat(getComputedStyle(document.querySelector(selector)!).height),
    `${shape('92')} p`,
  )
  expect(lineLength).toBeCloseTo(100 - 2 * 3.6, 0)
})

test('what is typed in several places, or deleted after a pause, takes as many undos', async () => {
  const doc = await open()
  await doc.click(`${shape('3')} span`)
  await command('selectAll')
  for (const letter of 'aaxx') await type(letter)
  await delay(600)
  await keys('Backspace', 'Backspace')
  await type('a')
  await keys('Home')
  await type('bbb')
  await keys('End')
  await type('ccc')
  const texts: string[] = []
  for (let undo = 0; undo < 5; undo++) {
    texts.push(await doc.textInModel(1, '3'))
    await keys(['z', CONTROL])
  }
  expect(texts).toEqual(['bbbaaaccc', 'bbbaaa', 'aaa', 'aaxx', '远山科技 · 产品与市场部'])
})

test("each line takes an undo of its own, and a Mac's keys delete no further than its end", async () => {
  const doc = await open()
  await doc.click(`${shape('3')} span`)
  await command('selectAll')
  await type('one')
  await keys('Enter')
  for (const word of ['two', ' words']) await type(word)
  await keys('Enter')
  await type('three')
  await keys(['z', CONTROL])
  expect(await doc.textInModel(1, '3')).toBe('one\ntwo words')
  await keys(['z', CONTROL])
  expect(await doc.textInModel(1, '3')).toBe('one')

  for (const name of ['deleteToEndOfParagraph', 'deleteToEndOfLine']) {
    await command('selectAll')
    await type('one')
    await keys('Enter')
    await type('two words')
    await doc.editor.run(
      selector => getSelection()!.collapse(document.querySelector(selector)!.firstChild, 1),
      `${shape('3')} span`,
    )
    await command(name)
    expect(await doc.textInModel(1, '3')).toBe('o\ntwo words')
    await command(name)
    expect(await doc.textInModel(1, '3')).toBe('otwo words')
  }
})

test('after an undo the selection is as it was, and the next words go where the undone ones were', async () => {
  const doc = await open()
  await doc.click(thumbnail(2))
  const before = await doc.textInModel(2, '3')
  await doc.click(`${shape('3')} span`)
  await keys('Home')
  await keys('Delete', 'Delete', 'Delete', ['z', CONTROL])
  for (const text of ['甲乙', '丙']) {
    await type(text)
    await keys(['z', CONTROL])
    expect(await doc.textInModel(2, '3')).toBe(before)
  }
  await type('丁')
  expect(await doc.textInModel(2, '3')).toBe(`丁${before}`)
  await keys(['z', CONTROL])
  await expect.poll(() => doc.textOnStage('3')).toBe(before)

  await doc.editor.run('getSelection().selectAllChildren(getSelection().anchorNode.parentNode)')
  const selected = await doc.editor.run('String(getSelection())')
  await type('新')
  await keys(['z', CONTROL])
  await doc.editor.waitFor(`String(getSelection()) === ${JSON.stringify(selected)}`)
})

test('an undo or redo takes the caret along to the text that it changes, also on another slide', async () => {
  const doc = await open()
  const before = await doc.textInModel(1, '3')
  await doc.click(`${shape('3')} span`)
  await keys('Home', 'Delete', 'Delete')
  await doc.click(`${shape('2')} span`)
  await keys('End')
  await type('甲')
  await doc.click(thumbnail(2))
  await doc.click(`${shape('2')} span`)
  await keys('End')
  await type('乙')
  const threeTimes = async (key: string) => {
    for (let step = 0; step < 3; step++) await keys([key, CONTROL])
    await doc.settle()
  }
  await threeTimes('z')
  await threeTimes('y')
  await type('丙')
  expect(await doc.textInModel(2, '2')).toMatch(/乙丙$/)
  await keys(['z', CONTROL])
  await threeTimes('z')
  await type('丁')
  expect(await doc.textInModel(1, '3')).toBe(`丁${before}`)
})

test('after a redo the user types on where he was, on the same side of a blank', async () => {
  const doc = await open()
  const select = (from: number, to: number) =>
    doc.editor.run(
      ({ selector, from, to }) => {
        const { firstChild } = document.querySelector(selector)!
        getSelection()!.setBaseAndExtent(firstChild!, from, firstChild!, to)
      },
      { selector: `${shape('3')} span`, from, to },
    )
  const repeat = () => keys(['z', CONTROL], ['y', CONTROL])
  await doc.click(`${shape('3')} span`)
  await command('selectAll')
  await type('runs fast')
  await select(4, 4)
  await type(' and')
  await repeat()
  expect(await doc.textInModel(1, '3')).toBe('runs and fast')
  await type('!')
  expect(await doc.textInModel(1, '3')).toBe('runs and! fast')
  await select(4, 9)
  await keys('Backspace')
  await repeat()
  expect(await doc.textInModel(1, '3')).toBe('runs fast')
  await type(',')
  expect(await doc.textInModel(1, '3')).toBe('runs, fast')
})

test('a cut, and a paste after a pause, take an undo of their own', async () => {
  const doc = await open()
  await doc.click(`${shape('3')} span`)
  await command('selectAll')
  for (const letter of 'ab') await type(letter)
  await keys(['Home', SHIFT])
  await command('cut')
  await keys(['z', CONTROL])
  expect(await doc.textInModel(1, '3')).toBe('ab')
  await keys('End')
  await type('c')
  await delay(600)
  await command('paste')
  expect(await doc.textInModel(1, '3')).toBe('abcab')
  await keys(['z', CONTROL])
  expect(await doc.textInModel(1, '3')).toBe('abc')
})

test('an undo that comes late leaves the caret where the user has clicked since', async () => {
  const doc = await open()
  const text = await doc.textInModel(1, '3')
  const words = `${shape('3')} p`
  await clickAt(words, [0.98, 0.5])
  await keys('Home')
  await type('字')
  await doc.settle()
  await doc.editor.run(() => {
    const { postMessage } = Worker.prototype
    Worker.prototype.postMessage = function (
      this: Worker,
      ...sent: [{ message: { type: string } }]
    ) {
      const send = () => postMessage.apply(this, sent)
      if (sent[0].message.type === 'undo') Object.assign(window, { undo: send })
      else send()
    }
  })
  await keys(['z', CONTROL])
  await clickAt(words, [0.98, 0.5])
  await doc.editor.run('undo()')
  await expect.poll(() => doc.textOnStage('3')).toBe(text)
  await type(' first')
  await keys('Enter')
  await type('second')
  expect(await doc.textInModel(1, '3')).toBe(`${text} first\nsecond`)
})

test('paragraphs that are cut and pasted come back as they were', async () => {
  const doc = await open()
  await doc.click(thumbnail(2))
  const before = await doc.textInModel(2, '3')
  await doc.click(`${shape('3')} span`)
  await command('selectAll')
  await keys('Tab')
  expect(await doc.textInModel(2, '3')).toBe(before)
  await command('cut')
  expect(await doc.textInModel(2, '3')).toBe('')
  await command('paste')
  expect(await doc.textInModel(2, '3')).toBe(before)

  // The end of a line with the line end, which whoever selects a little too far has too.
  await doc.click(`${shape('3')} p:nth-child(2) span`)
  await keys('End')
  await doc.editor.run(`for (const [alter, direction] of [['move', 'backward'], ['extend', 'forward'], ['extend', 'forward']])
    getSelection().modify(alter, direction, 'character')`)
  await command('cut')
  await command('paste')
  expect(await doc.textInModel(2, '3')).toBe(before)
  await keys(['z', CONTROL], ['z', CONTROL])

  // A bullet's words alone don't make the title a bullet.
  await doc.click(`${shape('3')} p:nth-child(2) span`)
  await doc.editor.run('getSelection().selectAllChildren(getSelection().anchorNode.parentNode)')
  await command('copy')
  await doc.click(`${shape('2')} span`)
  await command('selectAll')
  await command('paste')
  expect(await doc.textInModel(2, '2')).toBe(before.split('\n')[1])

  await doc.click(`${shape('3')} span:nth-child(2)`)
  await doc.editor.run('getSelection().selectAllChildren(getSelection().anchorNode.parentNode)')
  await command('copy')
  await keys('End')
  await command('paste')
  expect(await doc.save()).toBe(true)
  const slide = await doc.part('slides/slide2')
  expect(slide.match(/b="1">(?:(?!<a:r>).)*<a:t>38%<\/a:t>/g)).toHaveLength(2)
  expect(slide.match(/<a:pPr[^>]*lvl="1"/g)).toHaveLength(3)
})

test("a selected box gives its words, also to a cut, and stays; marked cells don't move their table", async () => {
  const doc = await open()
  await doc.click(thumbnail(2))
  const points = await doc.textInModel(2, '3')
  await doc.click(`${shape('3')} span`)
  await keys('Escape')
  await command('cut')
  await doc.shows('.notice', 'Only the text was copied.')
  await doc.click(thumbnail(3)) // which the notice covers
  await doc.click(`${shape('2')} span`)
  await command('selectAll')
  await command('paste')
  expect(await doc.textInModel(3, '2')).toBe(points)
  expect(await doc.textInModel(2, '3')).toBe(points)

  await doc.click(thumbnail(4))
  const frame = await doc.frameInModel(4, '3')
  await drag(`${shape('3')} td`, { x: 60, y: 40 })
  expect(await doc.frameInModel(4, '3')).toEqual(frame)
})

test('a composition outlives an agent’s edit of its box, and a save, which takes it in', async () => {
  const doc = await open()
  await doc.click(`${shape('2')} span`)
  await keys('End')
  await compose('zong')
  await doc.agentWrites(1, '2', `远山 ${TITLE}`)
  await doc.shows(thumbnail(1), `远山 ${TITLE}`)
  expect(await doc.textOnStage('2')).toBe(`${TITLE}zong`)
  await compose('zongjie')
  await type('总结')
  expect(await doc.textInModel(1, '2')).toBe(`远山 ${TITLE}总结`)

  await compose('gao')
  expect(await doc.save()).toBe(true)
  expect(await doc.part('slides/slide1')).toContain(`远山 ${TITLE}总结gao<`)
  await compose('gaojian')
  expect(await doc.settle()).toBe(true)
  await type('稿件')
  expect(await doc.textInModel(1, '2')).toBe(`远山 ${TITLE}总结稿件`)
  expect(await doc.textOnStage('2')).toBe(`远山 ${TITLE}总结稿件`)
})

test('edits that cross an agent’s are neither lost silently nor misplaced', async () => {
  const doc = await open()
  await holdBackNews(doc)
  await doc.agentWrites(1, '3', '副标题')
  expect(await doc.textOnStage('3')).not.toBe('副标题')
  expect(await doc.save()).toBe(true)
  expect(await doc.part('slides/slide1')).toContain('<a:t>副标题<')

  await doc.click(`${shape('2')} span`)
  await keys('End')
  await doc.agentWrites(1, '2', `远山 ${TITLE}`)
  await type('甲')
  await type('乙')
  expect(await doc.textInModel(1, '2')).toBe(`远山 ${TITLE}甲乙`)
  expect(await doc.textOnStage('2')).toBe(`远山 ${TITLE}甲乙`)

  await agent.execute(doc.fileId, 'deleteShape', { target: { slide: 0, el: '2' } }, { save: false })
  await type('来不及')
  await doc.shows('.notice', '来不及')
  expect(await doc.editor.text(shape('2'))).toBe(null)

  await keys('Tab')
  await doc.agentWrites(1, '3', '刚写好')
  await keys('Delete')
  expect([await doc.textInModel(1, '3'), await doc.textOnStage('3')]).toEqual(['刚写好', '刚写好'])
})

test('shapes are moved, sized and deleted with mouse and keys, and slides reordered', async () => {
  const doc = await open()
  await doc.click(thumbnail(3))
  const scale = await doc.editor.run<number>(
    `document.querySelector('.stage-rel').clientWidth / 960`,
  )
  const near = (value: number) => expect.closeTo(value, -0.5)
  const star = await doc.frameInModel(3, '8')
  await drag(shape('8'), { x: 0, y: 30 })
  await keys('ArrowRight', 'ArrowRight')
  const y = star.y + 30 / scale
  expect(await doc.frameInModel(3, '8')).toEqual({ ...star, x: near(star.x + 8), y: near(y) })

  // The star is turned: the handle follows the mouse, and the opposite one stays.
  const handle = (place: string) => `.handle[data-handle="${place}"]`
  const corners = () =>
    doc.editor.run(
      selectors =>
        selectors
          .map(one => document.querySelector(one)!.getBoundingClientRect())
          .flatMap(({ x, y }) => [x, y]),
      [handle('-1 1'), handle('1 -1')],
    )
  const before = await corners()
  await drag(handle('1 -1'), { x: 40, y: -20 })
  await doc.settle()
  expect(await corners()).toEqual(before.map((value, at) => near(value + [0, 0, 40, -20][at]!)))

  await keys('Delete')
  expect(await doc.frameInModel(3, '8')).toBe(undefined)
  await keys(['z', CONTROL])
  expect((await doc.frameInModel(3, '8')).width).toBeGreaterThan(star.width)

  // Dragged onto a thumbnail, it stays in sight.
  await drag(shape('8'), thumbnail(1))
  const { x, width } = await doc.frameInModel(3, '8')
  expect(x + width).toBeGreaterThan(0)

  // Delete after typing in a member of a group would take all of them.
  await doc.click(`${shape('11')} span`)
  const group = await doc.frameInModel(3, '10')
  await keys('Escape', 'Delete', 'ArrowRight')
  expect(await doc.frameInModel(3, '10')).toEqual({ ...group, x: near(group.x + 4) })
  await keys('Tab', 'Delete')
  expect(await doc.frameInModel(3, '10')).toBe(undefined)

  // A click on words picks their box out of several.
  await keys(['a', CONTROL])
  await doc.click(`${shape('2')} span`)
  await keys('Backspace')
  expect(await doc.frameInModel(3, '2')).toBe(undefined)

  expect(await doc.save()).toBe(true)
  await drag(thumbnail(1), '.stage-rel')
  expect(await doc.settle()).toBe(false)
  await drag(thumbnail(1), thumbnail(4))
  await doc.shows('.slide-counter', '4 / 5')
  await doc.click('.ribbon button')
  await doc.shows(thumbnail(3), TITLE)
  expect(await doc.save()).toBe(true)
  const order = (await doc.part('presentation')).match(/(?<=<p:sldId id=")\d+/g)
  expect(order).toEqual(['257', '258', '256', '259', '260'])
})

test('the selection toolbar gets a shape or selected text, and its field leaves the edit alone', async () => {
  const doc = await open()
  await office.page.run(`sample.overlays.events.length = 0
    orvoDesktopOfficePreview.configureSelection({ viewId: '${doc.viewId}', ...sample.overlays.menu })`)
  await doc.editor.waitFor('!!window.orvoOfficeSelectionController')
  const toolbarShows = () => doc.editor.waitFor(`!document.querySelector('.file-selection').hidden`)
  const submitted = expect.poll(() =>
    office.page.run(
      `sample.overlays.events.findLast(event => event.type === 'submit')?.request.selection`,
    ),
  )
  await doc.click(thumbnail(4))
  await doc.click(`${shape('3')} td`)
  await toolbarShows()
  await doc.click('.file-selection__actions button')
  const text = expect.stringMatching(/^区域\t客户数.*\n华东\t/)
  await submitted.toMatchObject({ text, anchor: { pageIndex: 3, objectIds: ['3'] } })

  await doc.click(`${shape('2')} span`)
  await keys('End', ['Home', SHIFT])
  await toolbarShows()
  await doc.click('.file-selection__first')
  await type('改短些')
  await keys('Backspace', 'Enter')
  await submitted.toMatchObject({ text: '各区域业绩', anchor: { objectId: '2' } })
  expect(await doc.editor.text('.stage-rel [contenteditable]')).toBe('各区域业绩')
  expect(await doc.settle()).toBe(false)
})

test('a preview changes nothing; its show skips hidden slides, and Escape ends only the show', async () => {
  const parts: Record<string, string | Buffer> = await partsOf(SAMPLE)
  parts['ppt/slides/slide2.xml'] = String(parts['ppt/slides/slide2.xml']).replace(
    '<p:sld ',
    '<p:sld show="0" ',
  )
  const doc = await open(await zipOf(parts), 'preview')
  await doc.click(`${shape('2')} span`)
  await type('字')
  await keys('Delete', 'Enter', ['ArrowDown', CONTROL])
  await drag(thumbnail(1), thumbnail(3))
  expect([await doc.settle(), await doc.textOnStage('2')]).toEqual([false, TITLE])
  expect((await doc.agentWrites(1, '2', '新')).error.code).toBe('READ_ONLY_VIEW')

  const width = await doc.editor.run<number>('innerWidth')
  const fillsWindow = `document.querySelector('.slideshow .slide').clientWidth > ${width}`
  const isOver = `!document.querySelector('.slideshow') && innerWidth === ${width}`
  await keys('F5')
  await doc.shows('.slideshow', TITLE)
  await doc.editor.waitFor(fillsWindow)
  await keys(' ')
  await doc.shows('.slideshow', '从想法到客户')
  await doc.click('.slideshow')
  await keys('ArrowRight', 'ArrowLeft')
  await doc.shows('.slideshow', '各区域业绩')
  await keys('Escape')
  await doc.editor.waitFor(isOver)
  await doc.shows('.slide-counter', '4 / 5')

  await office.call('play', doc.viewId)
  await doc.shows('.slideshow', TITLE)
  await doc.editor.waitFor(fillsWindow)
  await keys('End', ' ', ' ')
  await doc.editor.waitFor(isOver)
})

test('after a look at the slide show, or a search that there is not, the user types on where he was', async () => {
  const doc = await open()
  const width = await doc.editor.run<number>('innerWidth')
  await doc.click(thumbnail(2))
  await clickAt(`${shape('2')} p`, [0.9, 0.5])
  await keys('F5')
  await doc.editor.waitFor(`innerWidth > ${width}`)
  await doc.shows('.slideshow', TITLE)
  await command('selectAll')
  await command('cut')
  await keys('Escape')
  await type('！')
  expect(await doc.textInModel(2, '2')).toBe('今年的三件大事！')
  await doc.editor.waitFor(`innerWidth === ${width}`)

  await keys(['f', CONTROL])
  await doc.editor.waitFor(`!!document.querySelector('.notice:focus')`)
  await keys('Escape')
  await type('？')
  expect(await doc.textInModel(2, '2')).toBe('今年的三件大事！？')
})

test('of a long deck only the thumbnails near the view are drawn', async () => {
  const doc = await open(await largePptx())
  await doc.shows(thumbnail(1), TITLE)
  expect(await doc.editor.text(`${thumbnail(50)} .slide`)).toBe('')
  await keys('End')
  await doc.shows(`${thumbnail(50)} .slide`, '远山科技')
})

test('words that the user types while an agent writes into the same box are never lost', async () => {
  const doc = await open()
  const words = Array.from({ length: 150 }, (_, number) => ` ${number}`)
  let isTyping = true
  await doc.click(`${shape('2')} span`)
  await keys('End')

  async function writeAndUndo() {
    for (let turn = 0; isTyping; turn++) {
      const { text, hash: originalHash } = await doc.readBox(1, '2')
      const edits = [{ slide: 1, elementId: '2', originalHash, text: `${turn}：${text}` }]
      await agent.call('slides_set_text', { fileId: doc.fileId, edits, save: false })
      if (turn % 2) await agent.call('undo_edit', { fileId: doc.fileId, save: false })
    }
  }
  const writing = writeAndUndo()
  for (const word of words) await type(word)
  isTyping = false
  await writing
  const text = await doc.textInModel(1, '2')
  expect(text.slice(text.indexOf(TITLE))).toBe(TITLE + words.join(''))
})

/** The machine may be busy with other tests. Without the worker, each of these decks held the client for seconds. */
const MAX_HOLD_MS = 500

test.each(Object.entries(HOSTILE_DECKS))('%s harm no other document', async (_, hostile) => {
  const longestHold = await watchMainThread(client)
  const doc = await open(await makeHostile(hostile))
  const { fileId } = doc
  const note = office.write('note.txt', '收入')
  const viewId = await office.page.run<string>(`(async () => {
    const request = { localPath: ${JSON.stringify(note)}, requestDirectoryAccess: true }
    const { resourceId } = await orvoDesktopLocalPreview.open(request)
    const look = { kind: 'text', mode: 'edit', surface: 'right-panel' }
    const { viewId } = await orvoDesktopOfficePreview.open({ ...request, resourceId, ...look })
    while ((await orvoDesktopOfficePreview.status({ viewId })).status.state !== 'ready')
      await new Promise(resolve => setTimeout(resolve, 20))
    return viewId
  })()`)

  const [slide] = (await agent.call('slides_read', { fileId, slide: 1 })).slides
  const edits = slide.elements
    .filter((box: Payload) => hostile.boxes.includes(box.elementId))
    .map(({ elementId, hash: originalHash, text }: Payload) => {
      return { slide: 1, elementId, originalHash, text: text.replaceAll('x', 'y') }
    })
  const writing = agent.call('slides_set_text', { fileId, edits })
  await CHANGES.md(agent, { ...doc, viewId }, '改')
  expect((await office.call('save', viewId)).succ).toBe(true)
  expect(fs.readFileSync(note, 'utf8')).toBe('改收入')
  expect(await writing).toMatchObject({ edits: { length: hostile.boxes.length }, saved: true })

  await doc.click(`${shape('3')} span`)
  await type('字')
  expect(await doc.save()).toBe(true)
  expect(await doc.part('slides/slide1')).toContain('字')
  expect(await longestHold()).toBeLessThan(MAX_HOLD_MS)
  await office.call('close', viewId)
})

test("a presentation takes up others' changes around a user who pauses, and keeps his caret", async () => {
  const doc = await open()
  await doc.click(`${shape('2')} span`)
  await keys('Home')
  const parts: Record<string, string | Buffer> = await partsOf(SAMPLE)
  const order = /(<p:sldId [^>]*>)(<p:sldId [^>]*>)/
  const name = 'ppt/presentation.xml'
  expect(String(parts[name])).toMatch(order)
  parts[name] = String(parts[name]).replace(order, '$2$1')
  fs.writeFileSync(doc.file, await zipOf(parts))
  await expect.poll(() => doc.editor.text('.slide-counter')).toMatch(/^2/)
  await type('新')
  await expect.poll(() => doc.textInModel(2, '2')).toBe(`新${TITLE}`)
})
