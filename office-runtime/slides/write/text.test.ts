/*
 * Checks what edits to a shape's text leave in the saved slide, run by run. Nearly every test
 * builds a deck with extra shapes from raw XML, sends it operations, saves it, and compares the
 * paragraphs of slide1.xml as strings. That makes the order of attributes, the division into runs
 * and even odd spelling part of what is expected. Positions count letters of the whole body, in
 * which a paragraph's end and a line break take one each. The edits of one test build on each
 * other, so later positions refer to the text that earlier ones left.
 */
import { expect, test } from 'vitest'
import { adding, openDeck, settingText, shapeXml } from '../decks.fixture.ts'
import { type Operation, textOfBody } from '../model.ts'

/**
 * Slides count from 0, so this is slides/slide1.xml in the saved file. The id must match the 9
 * that the tests give to shapeXml.
 */
const target = { slide: 0, el: '9' }
/**
 * The style is raw XML and has to stand before a:t, as the format demands.
 */
const run = (text: string, style = '') => `<a:r>${style}<a:t>${text}</a:t></a:r>`
const paragraph = (...content: string[]) => `<a:p>${content.join('')}</a:p>`
const BOLD = '<a:rPr b="1"/>'
/**
 * A struck price counts as having meaning in text-difference.ts, as a link does: where such a run
 * is lost, its look isn't handed to other words by way of a label.
 */
const STRUCK = '<a:rPr strike="sngStrike"/>'
/**
 * The italics are there to tell two results apart: text that loses only the link ends up as
 * UNLINKED, while text that loses its whole format would have no i="1" either.
 */
const LINK = '<a:rPr i="1"><a:hlinkClick r:id="rId9"/></a:rPr>'
/**
 * It names the same relationship as LINK, so the two side by side count as one link with two
 * looks.
 */
const BOLD_LINK = LINK.replace('i=', 'b=')
const UNLINKED = '<a:rPr i="1"/>'
/**
 * These two differ so that a joined, split or moved paragraph shows whose properties it took.
 */
const CENTRED = '<a:pPr algn="ctr"/>'
const INDENTED = '<a:pPr lvl="1"/>'
/**
 * Its text has four letters, so position 4 lies just behind the field and 0 to 1 covers the
 * month's digit.
 */
const DATE = `<a:fld id="{1}" type="datetime1">${BOLD}<a:t>5月1日</a:t></a:fld>`
/**
 * When "1" becomes "P01", the added "P0" doesn't end in a number that starts with 1 to 9, so the
 * field stays. From "P1" to "P21" the added "2" would make a longer number with it, so the field's
 * digit is replaced too and the field goes.
 */
const NUMBER = '<a:fld id="{2}" type="slidenum"><a:t>1</a:t></a:fld>'
/** Written in an unusual way, so that rewriting it would show. */
const ODD = "<a:r ><a:rPr  u='sng'/><a:t>&#20445;留</a:t></a:r>"

/**
 * The letter at the end position is not replaced, so equal positions insert. In two paragraphs "甲"
 * and "保留", 1 to 2 covers just the line feed between them and joins them.
 */
const replacing = (from: number, to: number, text: string): Operation => ({
  op: 'replaceText',
  target,
  from,
  to,
  text,
})

// Each row holds a name, the paragraphs before, one operation, and the paragraphs after. Rows with
// replacing give exact positions, as typing does. Those with settingText send only the whole new
// text, so the code must find by itself what stayed: from "Speed 50km" to "Speed 60km" just the
// number may change, and the bold "km" keeps its run. Many rows come in pairs that pull in
// opposite directions, so a rule that is loosened for one tends to break its neighbour.
test.each<[string, string[], Operation, string[]]>([
  [
    'typing continues the run before it',
    [paragraph(run('甲', BOLD), ODD)],
    replacing(1, 1, '<&\0'),
    [paragraph(run('甲&lt;&amp;', BOLD), ODD)],
  ],
  [
    'Enter splits a run, and both halves keep their formats',
    [paragraph(CENTRED, run('甲乙', BOLD), ODD)],
    replacing(1, 1, '\n'),
    [paragraph(CENTRED, run('甲', BOLD)), paragraph(CENTRED, run('乙', BOLD), ODD)],
  ],
  [
    'joined paragraphs are like the first',
    [paragraph(CENTRED, run('甲')), paragraph(INDENTED, ODD)],
    replacing(1, 2, ''),
    [paragraph(CENTRED, run('甲'), ODD)],
  ],
  [
    'an emptied paragraph remembers its format',
    [paragraph(CENTRED, run('甲', BOLD))],
    replacing(0, 1, ''),
    [paragraph(CENTRED, '<a:endParaRPr b="1"/>')],
  ],
  [
    'an empty paragraph gives that format to new text',
    [paragraph('<a:endParaRPr b="1"/>')],
    replacing(0, 0, '甲\v乙'),
    [paragraph(run('甲', BOLD), `<a:br>${BOLD}</a:br>`, run('乙', BOLD), '<a:endParaRPr b="1"/>')],
  ],
  [
    'text within a link is linked',
    [paragraph(run('甲乙', LINK))],
    replacing(1, 1, '新'),
    [paragraph(run('甲新乙', LINK))],
  ],
  [
    'a link with bold words is one, and keeps its address with other words',
    [paragraph(run('前'), run('甲', LINK), run('乙', BOLD_LINK), run('后'))],
    settingText(0, '9', '前新后'),
    [paragraph(run('前'), run('新', LINK), run('后'))],
  ],
  [
    'text after a link is not',
    [paragraph(run('甲乙', LINK))],
    replacing(2, 2, '新'),
    [paragraph(run('甲乙', LINK), run('新', UNLINKED))],
  ],
  [
    'text after a field leaves it a field',
    [paragraph(DATE)],
    replacing(4, 4, '晚'),
    [paragraph(DATE, run('晚', BOLD))],
  ],
  [
    'a field that is typed into becomes text',
    [paragraph(DATE)],
    replacing(0, 1, '6'),
    [paragraph(run('6月1日', BOLD))],
  ],
  [
    'a whole new text keeps the runs, fields and links that are still in it',
    [paragraph(run('前'), ODD, run('中'), DATE, run('链接', LINK), run('后'))],
    settingText(0, '9', '头保留腰5月1日链接尾'),
    [paragraph(run('头'), ODD, run('腰'), DATE, run('链接', LINK), run('尾'))],
  ],
  [
    'words that end alike are replaced whole',
    [paragraph(run('Annual report'), run(' for investors', BOLD))],
    settingText(0, '9', 'Annual overview by shareholders'),
    [paragraph(run('Annual overview by shareholders'))],
  ],
  [
    'a valid price between changed words is not struck out',
    [paragraph(run('Was '), run('899 zł', STRUCK), run(' now 749 zł until May'))],
    settingText(0, '9', 'Was 1 099 zł now 749 zł until June'),
    [paragraph(run('Was '), run('1 099 zł', STRUCK), run(' now 749 zł until June'))],
  ],
  [
    'nor is one that follows at once',
    [paragraph(run('$899', STRUCK), run(' $749'))],
    settingText(0, '9', '$1,899 $1,749'),
    [paragraph(run('$1,899', STRUCK), run(' $1,749'))],
  ],
  [
    'only the label of a translated line is bold',
    [
      paragraph(run('Price:', BOLD), run(' from 89 € a month')),
      paragraph(run('Speed', BOLD), run(' – up to 3.5 times')),
    ],
    settingText(0, '9', 'Preis: ab 89 € im Monat\nTempo – bis zu 3,5-mal'),
    [
      paragraph(run('Preis:', BOLD), run(' ab 89 € im Monat')),
      paragraph(run('Tempo', BOLD), run(' – bis zu 3,5-mal')),
    ],
  ],
  [
    'a label that gets a number or a title is bold to its end',
    [
      paragraph(run('Register.', BOLD), run(' Fill in the form')),
      paragraph(run('Tom Fox.', BOLD), run(' Sales')),
    ],
    settingText(0, '9', '1. Register. Fill in the form\nDr. Ann May. Marketing'),
    [
      paragraph(run('1. Register.', BOLD), run(' Fill in the form')),
      paragraph(run('Dr. Ann May.', BOLD), run(' Marketing')),
    ],
  ],
  [
    'what follows a label that is removed does not become bold',
    [
      paragraph(run('Note.', BOLD), run(' Closed today. Back at 5.')),
      paragraph(run('Register.', BOLD), run(' Fill in the form. Then wait.')),
    ],
    settingText(0, '9', 'Back at 5.\nFill in this form. Then wait.'),
    [paragraph(run('Back at 5.')), paragraph(run('Fill in this form. Then wait.'))],
  ],
  [
    'but a new price behind another label is not struck out',
    [paragraph(run('Was:', BOLD), run(' 899 zł', STRUCK))],
    settingText(0, '9', 'Now: 749 €'),
    [paragraph(run('Now: 749 €', BOLD))],
  ],
  [
    'a small word that is equal by chance brings no format into a rewording',
    [paragraph(run('We help '), run('the poor', BOLD), run(' in Asia'))],
    settingText(0, '9', 'Contact the team by phone today'),
    [paragraph(run('Contact the team by phone today'))],
  ],
  [
    'changes next to each other that could form one Chinese word stay apart',
    [paragraph(run('北京'), run('中', BOLD), run('和国'))],
    settingText(0, '9', '北京中共和'),
    [paragraph(run('北京'), run('中共', BOLD), run('和'))],
  ],
  [
    'a word keeps its large initial',
    [paragraph(run('R', BOLD), run('eveneu rose'))],
    settingText(0, '9', 'Revenue rose'),
    [paragraph(run('R', BOLD), run('evenue rose'))],
  ],
  [
    'a bold number gets a digit in front',
    [paragraph(run('营收增长'), run('5%', BOLD), run('，利润持平'))],
    settingText(0, '9', '营收增长15%，利润持平'),
    [paragraph(run('营收增长'), run('15%', BOLD), run('，利润持平'))],
  ],
  [
    'a bold phrase begins with a longer word',
    [paragraph(run('See '), run('our site', BOLD), run(' for more'))],
    settingText(0, '9', 'See your site for more'),
    [paragraph(run('See '), run('your site', BOLD), run(' for more'))],
  ],
  [
    "but the slide's number stays a field",
    [paragraph(NUMBER)],
    settingText(0, '9', 'P01'),
    [paragraph(run('P0'), NUMBER)],
  ],
  [
    'unless it becomes a longer number',
    [paragraph(run('P'), NUMBER)],
    settingText(0, '9', 'P21'),
    [paragraph(run('P21'))],
  ],
  [
    'a number changes before its small unit',
    [paragraph(run('Speed 50'), run('km', BOLD))],
    settingText(0, '9', 'Speed 60km'),
    [paragraph(run('Speed 60'), run('km', BOLD))],
  ],
  [
    'and the paragraphs, wherever others come and go',
    [paragraph(CENTRED, run('去')), paragraph(INDENTED, ODD), paragraph(DATE)],
    settingText(0, '9', '保留\n新\n5月1日'),
    [paragraph(INDENTED, ODD), paragraph(INDENTED, run('新', '<a:rPr u="sng"/>')), paragraph(DATE)],
  ],
  [
    'lines in another order keep their links and looks, also beside one with a new word',
    [
      paragraph(CENTRED, run('甲', LINK)),
      paragraph(INDENTED, run('乙', BOLD), DATE),
      paragraph(run('丙 '), run('old', BOLD)),
      paragraph(run('丁', STRUCK)),
    ],
    settingText(0, '9', '丙 new\n丁\n乙5月1日\n甲'),
    [
      paragraph(run('丙 '), run('new', BOLD)),
      paragraph(run('丁', STRUCK)),
      paragraph(INDENTED, run('乙', BOLD), DATE),
      paragraph(CENTRED, run('甲', LINK)),
    ],
  ],
  [
    'new lines are like the paragraphs they replace, and like their first runs',
    [paragraph(CENTRED, run('甲', BOLD), run('乙')), paragraph(INDENTED, run('丙'))],
    settingText(0, '9', '一\n二\n三'),
    [
      paragraph(CENTRED, run('一', BOLD)),
      paragraph(INDENTED, run('二')),
      paragraph(INDENTED, run('三')),
    ],
  ],
  [
    'the line ends of Windows leave nothing behind',
    [paragraph(run('甲'))],
    settingText(0, '9', '一\r\n二\r'),
    [paragraph(run('一')), paragraph(run('二'), '<a:br/>')],
  ],
  [
    'characters that share half their code are replaced whole',
    [paragraph(run('😀'))],
    settingText(0, '9', '😁'),
    [paragraph(run('😁'))],
  ],
])('%s', async (_, before, op, after) => {
  // The paragraphs go in as raw XML, so that ODD can only come out the same if its source is
  // copied and not written anew.
  const deck = await openDeck(adding(shapeXml(9, '', before.join(''))))
  // Without this, a refused edit would show up only as a puzzling difference in the XML below.
  expect(deck.edit(op).refused).toBeUndefined()
  const slide = (await deck.save()).part('slides/slide1.xml')
  // The first .* is greedy and runs on to the last empty a:bodyPr, so the match is the body of the
  // last such shape, the added one.
  expect(slide.match(/.*<a:bodyPr\/>(.*)<\/p:txBody>/)![1]).toBe(after.join(''))
})

/**
 * The figure takes up positions 1 to 4, between two plain letters.
 */
const FIGURE = [run('前'), run('38%', BOLD), run('后')]

// The columns are the name, the runs before, the deleted range, what happens between deleting and
// typing, and the runs after. An empty third step means that the typing follows at once.
test.each([
  ['a deleted figure look like it', FIGURE, [1, 4], '', [run('前'), run('新', BOLD), run('后')]],
  ['one deleted before other work do not', FIGURE, [1, 4], 'other', [run('前新'), run('后')]],
  ['one that is back do not', FIGURE, [1, 4], 'undo', [run('前新'), run('38%', BOLD), run('后')]],
  [
    'deleted plain words are plain',
    [run('前', BOLD), run('后')],
    [1, 2],
    '',
    [run('前', BOLD), run('新')],
  ],
  ["a link's letter are linked", [run('甲乙丙', LINK)], [1, 2], '', [run('甲新丙', LINK)]],
  [
    'a whole link are not',
    [run('前'), run('链接', LINK)],
    [1, 3],
    '',
    [run('前'), run('新', UNLINKED)],
  ],
] as const)('words typed in place of %s', async (_, before, [from, to], burst, after) => {
  const deck = await openDeck(adding(shapeXml(9, '', paragraph(...before))))
  // The second argument names a burst of edits. The format of the deleted text is only picked up
  // by an insertion that continues the same burst at the same place.
  deck.edit(replacing(from, to, ''), 'typing')
  // With "38%" back in place, position 1 is again just the end of "前", so the new letter continues
  // that plain run.
  if (burst === 'undo') deck.call({ type: 'undo' })
  // The deletion has closed the gap, so the new text goes in where the deleted text began. Under
  // another burst name it takes the look of the run before it.
  deck.edit(replacing(from, from, '新'), burst === 'other' ? burst : 'typing')
  const slide = (await deck.save()).part('slides/slide1.xml')
  expect(slide.match(/.*<a:bodyPr\/>(.*)<\/p:txBody>/)![1]).toBe(paragraph(...after))
})

// The number is where the typing starts in "前链接": from 1 it replaces both linked letters, from 2
// only the second.
test.each([
  ['a whole link', 1],
  ["a link's last word", 2],
])('the word that is typed over %s is linked', async (_, from) => {
  const deck = await openDeck(adding(shapeXml(9, '', paragraph(run('前'), run('链接', LINK)))))
  // The first key replaces the selection. From 1, the text then grows from "前n" to "前nex", shrinks
  // to "前ne", and ends as "前new b".
  deck.edit(replacing(from, 3, 'n'), 'typing')
  deck.edit(replacing(from + 1, from + 1, 'ex'), 'typing')
  // This is a backspace over the "x". The link must survive a correction in the middle of the
  // word.
  deck.edit(replacing(from + 2, from + 3, ''), 'typing')
  deck.edit(replacing(from + 2, from + 2, 'w'), 'typing')
  // The blank ends the word that took the link's place, so from here on the text is no longer
  // linked.
  deck.edit(replacing(from + 3, from + 3, ' b'), 'typing')
  const slide = (await deck.save()).part('slides/slide1.xml')
  // The slice is empty when the whole link was replaced, and "链" when its first letter stayed.
  const link = run(`${'链'.slice(0, from - 1)}new`, LINK)
  expect(slide).toContain(paragraph(run('前'), link, run(' b', UNLINKED)))
})

// An input method delivers finished words in one edit, unlike the single keys of the test above.
// One sample is as long as the old link text and the other is shorter.
test.each(['计划', '书'])(
  'what follows %s, which an input method wrote over a link, is not linked',
  async words => {
    const deck = await openDeck(adding(shapeXml(9, '', paragraph(run('前'), run('链接', LINK)))))
    deck.edit(replacing(1, 3, words), 'typing')
    // This edit continues the burst right behind the words just written, the very place where a
    // key typed after "n" above would still be linked.
    deck.edit(replacing(1 + words.length, 1 + words.length, '好'), 'typing')
    const slide = (await deck.save()).part('slides/slide1.xml')
    expect(slide).toContain(paragraph(run('前'), run(words, LINK), run('好', UNLINKED)))
  },
)

// The columns are the typed text, its position in "m12", and the run expected at the end of the
// paragraph. Position 3 is behind the number and 2 is between its digits. The name uses %j because
// the quotes make the leading blank visible.
test.each([
  [' b', 3, run(' b', '<a:rPr/>')],
  ['3', 3, run('123', '<a:rPr baseline="30000"/>')],
  ['-', 2, run('1-2', '<a:rPr baseline="30000"/>')],
])('%j at a raised 12 is raised only where it belongs to the number', async (text, at, end) => {
  const raised = '<a:rPr baseline="30000"/>'
  const deck = await openDeck(adding(shapeXml(9, '', paragraph(run('m'), run('12', raised)))))
  deck.edit(replacing(at, at, text))
  // The closing tag in the expected string makes sure that nothing follows the run, such as a
  // separate one for the typed text.
  expect((await deck.save()).part('slides/slide1.xml')).toContain(`${end}</a:p>`)
})

test('copied text keeps its style, without links and picture bullets, until the next copy', async () => {
  // The bullet's picture hangs on a relationship of the slide, like a link, so a copy must not
  // carry it along.
  const picture = '<a:buBlip><a:blip r:embed="rId9"/></a:buBlip>'
  const source = [
    paragraph(`<a:pPr lvl="1">${picture}</a:pPr>`, run('甲', BOLD), '<a:br/>', run('乙', LINK)),
    paragraph(CENTRED, run('丙丁', BOLD)),
    paragraph(run('戊')),
  ]
  // The body starts with an empty paragraph, which the first paste fills. The second one shows
  // what happens to text behind a paste.
  const place = [paragraph(INDENTED), paragraph(INDENTED, run('己'))]
  const shapes = shapeXml(8, '', source.join('')) + shapeXml(9, '', place.join(''))
  const deck = await openDeck(adding(shapes))
  // The name is what a later edit gives as copied, to say which copy its text comes from.
  const copy = (name: string, from: number, text: string) =>
    deck.call({ type: 'copy', name, target: { slide: 0, el: '8' }, from, text })
  // It saves after each paste and returns the whole body. The pastes add up, so each expectation
  // includes the earlier ones.
  const paste = async (name: string, from: number, to: number, text: string) => {
    deck.edit({ op: 'replaceText', target, from, to, text, copied: name })
    const slide = (await deck.save()).part('slides/slide1.xml')
    return slide.match(/.*<a:bodyPr\/>(.*)<\/p:txBody>/)![1]
  }
  const [first, second] = [
    paragraph(INDENTED, run('甲', BOLD), '<a:br/>', run('乙', UNLINKED)),
    paragraph(CENTRED, run('丙丁', BOLD)),
  ]
  copy('one', 0, '甲\v乙\n丙丁\n')
  // The pasted text isn't quite the copied one: the line break comes back as a line feed and the
  // last line feed is missing. The text must still be recognised, and its a:br restored.
  expect(await paste('one', 0, 0, '甲\n乙\n丙丁')).toBe(first + second + place[1])
  // Single words look like the box where they are pasted.
  copy('two', 4, '丙丁')
  // The body now reads "甲", a break, "乙", a line feed, "丙丁", a line feed and "己", which puts
  // position 7 right before "己".
  expect(await paste('two', 7, 7, '丙丁')).toBe(first + second + paragraph(INDENTED, run('丙丁己')))
  // The copy named "two" has displaced "one", so this paste has no styles to draw on. It replaces
  // the "丙丁" at 7 to 9, and each line becomes a plain paragraph like the one it lands in.
  expect(await paste('one', 7, 9, '甲\n乙\n丙丁')).toBe(
    first + second + ['甲', '乙', '丙丁己'].map(line => paragraph(INDENTED, run(line))).join(''),
  )
})

/**
 * The body reads "甲乙", a line feed and "丙丁": position 1 is behind the bold letter, 2 ends the
 * first paragraph, and 4 lies within the link.
 */
const WORDS = [run('甲', BOLD), run('乙')]
const LINKED = [run('丙丁', LINK)]

// What follows the position in a row are the two paragraphs expected, which the rest parameter
// gathers.
test.each([
  ['plain ones behind bold ones', '乙', 1, [run('甲', BOLD), run('乙'), run('乙')], LINKED],
  ['of several looks', '甲乙', 2, [...WORDS, ...WORDS], LINKED],
  ['unless they become part of a link', '甲', 4, WORDS, [run('丙甲丁', LINK)]],
])('words that are pasted in their own box keep their look: %s', async (_, text, at, ...after) => {
  const deck = await openDeck(adding(shapeXml(9, '', paragraph(...WORDS) + paragraph(...LINKED))))
  // The copy is taken from the same shape, where "甲乙" starts at 0, so the index in that string is
  // also the position in the body.
  deck.call({ type: 'copy', name: 'words', target, from: '甲乙'.indexOf(text), text })
  deck.edit({ op: 'replaceText', target, from: at, to: at, text, copied: 'words' })
  const slide = (await deck.save()).part('slides/slide1.xml')
  const expected = after.map(one => paragraph(...one)).join('')
  expect(slide.match(/.*<a:bodyPr\/>(.*)<\/p:txBody>/)![1]).toBe(expected)
})

// The link's address belongs to a relationship of its slide, and a cut link may be put back only
// once. The three pastes try another slide, then another shape, then the old place.
test('a link that was cut moves along within its slide, once', async () => {
  const item = paragraph(run('甲'), run('乙', LINK))
  const deck = await openDeck(
    adding(shapeXml(8, '', paragraph(run('丙')) + item) + shapeXml(9, '', paragraph(run('丁')))),
  )
  const source = { slide: 0, el: '8' }
  // The text starts with a line feed, so pasting at the end of a line adds a paragraph below it.
  const paste = (place: typeof source, from: number) =>
    deck.edit({ op: 'replaceText', target: place, from, to: from, text: '\n甲乙', copied: 'item' })
  deck.call({ type: 'copy', name: 'item', target: source, from: 1, text: '\n甲乙' })
  // Copying first and then deleting the same range, 1 to 4 in "丙", line feed, "甲乙", is what makes
  // this a cut.
  deck.edit({ op: 'replaceText', target: source, from: 1, to: 4, text: '' })
  // This paste comes first to show that one on another slide gets no link and doesn't use up the
  // move either.
  paste({ slide: 1, el: '2' }, 0)
  paste(target, 1)
  // The link already went to the other shape, so even its old place gets only the unlinked look.
  paste(source, 1)
  const { part } = await deck.save()
  expect(part('slides/slide2.xml')).not.toContain('rId9')
  const unlinked = paragraph(run('甲'), run('乙', UNLINKED))
  // Here the match is lazy, so that each body is found by itself. The last two are those of the
  // added shapes.
  const bodies = part('slides/slide1.xml').matchAll(/<a:bodyPr\/>(.*?)<\/p:txBody>/g)
  expect(Array.from(bodies, ([, body]) => body).slice(-2)).toEqual([
    paragraph(run('丙')) + unlinked,
    paragraph(run('丁')) + item,
  ])
})

// Random texts try combinations that the tables above don't list. What counts here is only the
// text, not the looks.
test('whatever text is set is the text afterwards', async () => {
  const deck = await openDeck(adding(shapeXml(9, '', paragraph(ODD, run('ab', BOLD), DATE))))
  // Several pieces occur in the shape's own text, so that runs are often found again. The line
  // feed stands twice to come up more often, and the two emoji share the first half of their code.
  const pieces = ['a', 'ab', '保留', '5月1日', '\n', '\n', '\v', '😀', '😁']
  // The fixed start gives the same texts in each run, so a failure can be repeated.
  let seed = 1
  const pick = (count: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % count
  }
  for (let round = 0; round < 1000; round++) {
    // Between none and eight pieces are joined, so the empty text is among the cases.
    const text = Array.from({ length: pick(9) }, () => pieces[pick(pieces.length)]).join('')
    deck.edit(settingText(0, '9', text))
    expect(textOfBody(deck.shape(0, '9').text!)).toBe(text)
    // About a third of the edits are undone, so the next one also starts from states that undo has
    // restored.
    if (!pick(3)) deck.call({ type: 'undo' })
  }
})

// The last column is "linked" or "deleted" if the edit should go through, and otherwise the words
// of the link that the refusal must name. "For details visit or call." only leaves words out, so
// the link may go. In "For the ice." the "ice" is no whole word of the old text, so it counts as
// new wording and is refused.
test.each([
  ['a translation', 'Näheres auf unserer Website oder im Büro.', 'our web site'],
  ['one that ends like the link', 'Auf unserer Website site or call the office.', 'our web site'],
  [
    'new words for the link alone',
    'For details visit unsere Website or call the office.',
    'linked',
  ],
  ['new words around the link', 'Näheres hier: our web site, oder im Büro.', 'linked'],
  ['the text without the link', 'For details visit or call the office.', 'deleted'],
  ['just what stands around it', 'For details visit  or call the office.', 'deleted'],
  ['new words whose letters all stand in it', 'For the ice.', 'our web site'],
  ['still less of the text', 'For details visit or call.', 'deleted'],
])('of a text with a link, an agent can write %s, or hears why not', async (_, text, outcome) => {
  const words = [run('For details visit '), run('our web site', LINK), run(' or call the office.')]
  const deck = await openDeck(adding(shapeXml(9, '', paragraph(...words))))
  const answer = deck.agent.applyTxn([settingText(0, '9', text)])
  const slide = (await deck.save()).part('slides/slide1.xml')
  // An applied edit is judged by the saved slide, a refused one by its advice. A refusal where
  // "linked" or "deleted" was expected fails too, since the advice quotes the link's words
  // instead.
  if (answer.applied) expect(slide.includes('hlinkClick') ? 'linked' : 'deleted').toBe(outcome)
  else expect(answer.advice).toContain(`“${outcome}”`)
})
