/** Word files made by hand, spelled as Word spells them. */
import { partsOf, zipOf } from '../package/archives.fixture.ts'
import { NAMESPACES } from '../package/namespaces.ts'

/**
 * The first of the namespaces listed for `r`. `link` puts a part's type after it to get the full
 * type of a relationship.
 */
const RELATIONSHIPS = NAMESPACES.r![0]
/**
 * Goes on the root of each part, so that the fragments built below can use these prefixes without
 * declaring them. A fragment with another prefix would need it added here.
 */
const DECLARATIONS = ['w', 'r', 'wp', 'a', 'pic', 'w14', 'wps', 'mc', 'm']
  .map(prefix => `xmlns:${prefix}="${NAMESPACES[prefix]![0]}"`)
  .join(' ')
/** Two by two pixels in shades of blue. */
const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAIAAAD91JpzAAAAFklEQVR4nGPQzv5cse8Xg7xFSkDPMwArMAY3aQfQUAAAAABJRU5ErkJggg==',
  'base64',
)

/**
 * An element that has only a `w:val`: `on('sz', 28)` gives `<w:sz w:val="28"/>`. The value is not
 * escaped.
 */
const on = (name: string, value: string | number) => `<w:${name} w:val="${value}"/>`
/**
 * The `w:` prefix is added here, so names come without it. `attributes` is raw XML, and the space
 * before it appears only when there are some.
 */
const within = (name: string, content: string, attributes = '') =>
  `<w:${name}${attributes && ` ${attributes}`}>${content}</w:${name}>`
/**
 * A run around raw XML, for content that is not plain text: tabs, breaks, field marks, drawings.
 * The `rPr` is left out when there is no format, and otherwise stands first, where the schema
 * wants it.
 */
const bare = (content: string, format = '') =>
  within('r', (format && within('rPr', format)) + content)
/**
 * The text goes in as XML, so signs must come escaped, as `&lt;` does in the report's bullet.
 * Without `xml:space`, the blanks at the ends of texts like '第 ' could be dropped.
 */
export const run = (text: string, format = '') =>
  bare(within('t', text, 'xml:space="preserve"'), format)
/**
 * `format` is the content of `pPr`, not the element itself. The attribute is on every paragraph
 * made here, so a test can see whether a paragraph's own attributes survive.
 */
export const paragraph = (content: string, format = '') =>
  within('p', (format && within('pPr', format)) + content, 'w:rsidR="00A1B2C3"')
/**
 * '1' is the style's id in `STYLES`, not a level. The numbering comes from that style, so the
 * paragraph itself has no `numPr`.
 */
export const heading = (content: string) => paragraph(content, on('pStyle', '1'))
/**
 * `list` is a `numId` and counts from 1, while `level` counts from 0: `item(text, 1, 1)` is in the
 * second level of the first list.
 */
export const item = (content: string, list: number, level = 0) =>
  paragraph(content, on('pStyle', 'a3') + within('numPr', on('ilvl', level) + on('numId', list)))
/**
 * The content is that of a single paragraph, which is there even when the content is empty, since
 * a cell must end with one. An empty `tcPr` is written too.
 */
const cell = (content: string, format = '') =>
  within('tc', within('tcPr', format) + paragraph(content))
/**
 * One cell of one column for each text, so three texts fill the grid that `table` declares. The
 * texts must be escaped, as for `run`.
 */
export const row = (...texts: string[]) => within('tr', texts.map(text => cell(run(text))).join(''))
/**
 * The grid has three columns whatever the rows hold, so rows of another width disagree with it.
 * The style 'Grid' is defined in `STYLES`.
 */
export const table = (rows: string) =>
  within(
    'tbl',
    within(
      'tblPr',
      `${on('tblStyle', 'Grid')}<w:tblW w:w="0" w:type="auto"/>${on('tblLook', '0420')}`,
    ) +
      within('tblGrid', [2000, 3300, 3000].map(width => `<w:gridCol w:w="${width}"/>`).join('')) +
      rows,
  )

/**
 * The attributes that a tracked change and a comment have in common. The comment in `PARTS` uses
 * id 0, which its range and its reference in the report must repeat.
 */
const by = (id: number) => `w:id="${id}" w:author="李明" w:date="2024-05-06T08:00:00Z"`
/**
 * Both ends carry the same id, by which they are paired. The content needn't be balanced:
 * `_GoBack` in the report encloses nothing but the end of a field.
 */
const bookmark = (id: number, name: string, content: string) =>
  `<w:bookmarkStart w:id="${id}" w:name="${name}"/>${content}<w:bookmarkEnd w:id="${id}"/>`
export const fieldMark = (type: string) => bare(`<w:fldChar w:fldCharType="${type}"/>`)
/**
 * Leaves the field open after its separator. The caller must add `fieldMark('end')`, which may
 * stand in a later paragraph, as it does for the report's table of contents.
 */
export const fieldStart = (code: string) =>
  fieldMark('begin') +
  bare(within('instrText', ` ${code} `, 'xml:space="preserve"')) +
  fieldMark('separate')
/**
 * A complete field inside one paragraph, with `result` as the text that is shown until the field
 * is updated.
 */
export const field = (code: string, result: string) =>
  fieldStart(code) + run(result) + fieldMark('end')
/**
 * `more` joins the id in `sdtPr`: a lock, a binding, a placeholder flag. The content may be runs,
 * paragraphs or a cell, so the same helper serves every level.
 */
export const control = (id: number, content: string, more = '') =>
  within('sdt', within('sdtPr', on('id', id) + more) + within('sdtContent', content))
/**
 * `page` is used twice over, as the page shown and as the number in the bookmark's name: '2' links
 * to `_Toc2`, which the second heading carries. `before` stays outside the link, so the field that
 * spans the whole table of contents can begin in the first entry.
 */
const contents = (text: string, page: string, before = '') =>
  paragraph(
    before +
      within(
        'hyperlink',
        run(text) + bare('<w:tab/>') + field(`PAGEREF _Toc${page} \\h`, page),
        `w:anchor="_Toc${page}"`,
      ),
    '<w:tabs><w:tab w:val="right" w:leader="dot" w:pos="8296"/></w:tabs>',
  )
/**
 * Sizes are in EMUs, 360000 to a centimetre, so 2160000 by 720000 is 6 by 2 cm. `kind` is the
 * prefix whose namespace tells what sort of graphic is inside.
 */
const drawing = (id: number, height: number, kind: string, graphic: string) =>
  within(
    'drawing',
    `<wp:inline><wp:extent cx="2160000" cy="${height}"/><wp:docPr id="${id}" name="图形 ${id}"/><a:graphic><a:graphicData uri="${NAMESPACES[kind]![0]}">${graphic}</a:graphicData></a:graphic></wp:inline>`,
  )
/**
 * The shape's own size repeats the width in `drawing`, and callers pass the same height to both.
 * Change them together, or the frame and the shape differ.
 */
const outline = (height: number) =>
  `<a:xfrm><a:off x="0" y="0"/><a:ext cx="2160000" cy="${height}"/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom>`
/**
 * The ids 'header' and 'footer' are those that `wordFile` gives to the relationships. Lengths are
 * in twentieths of a point: the page is A4, and 11906 less two margins of 1800 leaves 8306, where
 * the header's right tab stands.
 */
const SECTION = `<w:headerReference w:type="default" r:id="header"/><w:footerReference w:type="default" r:id="footer"/><w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:top="1440" w:right="1800" w:bottom="1440" w:left="1800" w:header="851" w:footer="992" w:gutter="0"/><w:docGrid w:type="lines" w:linePitch="312"/>`

/** To the document's title. */
export const BINDING =
  '<w:dataBinding w:xpath="/title" w:storeItemID="{6C3C8BC8-F283-45AE-878A-BAB7291924A1}"/><w:text/>'

/** A little of everything that must survive an edit. */
export const REPORT = [
  paragraph(
    control(11, run('年度经营报告'), on('lock', 'contentLocked') + BINDING),
    on('pStyle', 'Title'),
  ),
  control(
    12,
    contents('经营概况', '1', fieldStart('TOC \\o "1-3" \\h')) +
      contents('数据', '2') +
      paragraph(bookmark(8, '_GoBack', fieldMark('end')), within('sectPr', SECTION)),
    within('docPartObj', on('docPartGallery', 'Table of Contents')),
  ),
  heading(bookmark(1, '_Toc1', run('经营概况'))),
  paragraph(
    run('今年的') +
      bookmark(
        2,
        'income',
        run('营业收入', '<w:b/><w:color w:val="C00000"/><w:lang w:eastAsia="zh-CN"/>'),
      ) +
      run('稳步增长') +
      bare('<w:footnoteReference w:id="1"/>', on('vertAlign', 'superscript')) +
      run('，其中') +
      `<w:commentRangeStart w:id="0"/>${run('海外市场')}<w:commentRangeEnd w:id="0"/>${bare('<w:commentReference w:id="0"/>')}` +
      within('del', bare(within('delText', '略有下降')), by(21)) +
      within('ins', run('表现突出'), by(22)) +
      run('，详见 ') +
      within('hyperlink', run('our web site', on('rStyle', 'Link')), 'r:id="site"') +
      run('。统计截至 ') +
      field('DATE \\@ "yyyy-MM-dd"', '2024-12-31') +
      run('。'),
    `<w:ind w:firstLineChars="200" w:firstLine="420"/>${on('jc', 'both')}`,
  ),
  '<w:bookmarkStart w:id="3" w:name="plans"/>',
  item(run('扩大产能'), 1),
  item(run('新建两条生产线', `<w:i/>${within('rPrChange', '<w:rPr/>', by(23))}`), 1, 1),
  item(run('升级设备'), 1, 1),
  item(run('负责人：') + control(13, run('请填写姓名'), '<w:showingPlcHdr/><w:text/>'), 1),
  item(run('A bullet with &lt;signs&gt; &amp; more'), 3),
  '<w:bookmarkEnd w:id="3"/>',
  heading(bookmark(4, '_Toc2', run('数据'))),
  table(
    within('tr', cell(run('地区')) + cell(run('指标'), on('gridSpan', 2))) +
      within(
        'tr',
        cell(bookmark(5, 'east', run('华东')), on('vMerge', 'restart')) +
          cell(run('收入')) +
          cell(run('1,200')),
      ) +
      within(
        'tr',
        within('trPr', `<w:ins ${by(24)}/>`) +
          cell('', '<w:vMerge/>') +
          cell(run('利润')) +
          control(14, cell(run('300'))),
      ) +
      '<w:bookmarkStart w:id="6" w:name="total"/>' +
      within(
        'tr',
        within('trPr', on('gridBefore', 1)) +
          cell(run('合计'), '<w:shd w:val="clear" w:fill="FFF2CC"/>') +
          cell(run('1,500')),
      ) +
      '<w:bookmarkEnd w:id="6"/>',
  ),
  paragraph('', within('rPr', on('sz', 28))),
  paragraph(
    bare(
      drawing(
        1,
        720000,
        'pic',
        `<pic:pic><pic:nvPicPr><pic:cNvPr id="0" name="a.png"/><pic:cNvPicPr/></pic:nvPicPr><pic:blipFill><a:blip r:embed="picture"/><a:stretch><a:fillRect/></a:stretch></pic:blipFill><pic:spPr>${outline(720000)}</pic:spPr></pic:pic>`,
      ),
    ) +
      run(' ') +
      bare(
        drawing(
          2,
          720000,
          'wps',
          `<wps:wsp><wps:cNvSpPr txBox="1"/><wps:spPr>${outline(720000)}<a:ln><a:solidFill><a:srgbClr val="4472C4"/></a:solidFill></a:ln></wps:spPr><wps:txbx>${within('txbxContent', paragraph(run('文本框里的说明')))}</wps:txbx><wps:bodyPr/></wps:wsp>`,
        ),
      ),
    on('jc', 'center'),
  ),
  paragraph(
    `${run('公式 ')}<m:oMath><w:bookmarkStart w:id="7" w:name="sum"/><m:r><m:t>a+b</m:t></m:r></m:oMath><w:bookmarkEnd w:id="7"/>${bare('<w:t>一行</w:t><w:br/><w:t>又一行</w:t>')}`,
    within('pPrChange', '<w:pPr/>', by(25)),
  ),
  paragraph(run('The end.')),
].join('')

/**
 * `name` comes first, as the schema orders it. `more` is added to the attributes as it is, so it
 * must begin with a space.
 */
const style = (type: string, id: string, name: string, content: string, more = '') =>
  within('style', on('name', name) + content, `w:type="${type}" w:styleId="${id}"${more}`)
const line = (side: string) => `<w:${side} w:val="single" w:sz="4" w:color="8EAADB"/>`
/**
 * Styles build on each other so that a lookup has a chain to follow. 'heading 1' has its size,
 * spacing and list itself, bold and colour from 'Base', and the space after it from the defaults.
 * Its `numId` 2 leads to the second entry of `LISTS`, whose level names the style '1' in return.
 */
const STYLES = [
  within(
    'docDefaults',
    within(
      'rPrDefault',
      within(
        'rPr',
        `<w:rFonts w:asciiTheme="minorHAnsi" w:hAnsiTheme="minorHAnsi" w:eastAsia="宋体"/>${on('sz', 21)}`,
      ),
    ) + within('pPrDefault', '<w:pPr><w:spacing w:after="120"/></w:pPr>'),
  ),
  style('paragraph', 'a', 'Normal', '<w:qFormat/>', ' w:default="1"'),
  style(
    'paragraph',
    'Base',
    'Heading Base',
    on('basedOn', 'a') +
      within('rPr', `<w:rFonts w:eastAsia="黑体"/><w:b/>${on('color', '1F3864')}`),
  ),
  style(
    'paragraph',
    'Title',
    'Title',
    `${on('basedOn', 'Base')}<w:qFormat/>${within('pPr', on('jc', 'center'))}${within('rPr', on('sz', 44))}`,
  ),
  style(
    'paragraph',
    '1',
    'heading 1',
    `${on('basedOn', 'Base')}${on('next', 'a')}<w:qFormat/>${within('pPr', `${within('numPr', on('numId', 2))}<w:spacing w:before="240"/>`)}${within('rPr', on('sz', 30))}`,
  ),
  style(
    'paragraph',
    'a3',
    'List Paragraph',
    on('basedOn', 'a') + within('pPr', '<w:contextualSpacing/>'),
  ),
  style('character', 'Link', 'Hyperlink', within('rPr', on('color', '0563C1') + on('u', 'single'))),
  style(
    'table',
    'Grid',
    'Grid Table',
    within('pPr', '<w:spacing w:after="0"/>') +
      within(
        'tblPr',
        within(
          'tblBorders',
          ['top', 'left', 'bottom', 'right', 'insideH', 'insideV'].map(line).join(''),
        ),
      ) +
      within(
        'tblStylePr',
        within('rPr', `<w:b/>${on('color', 'FFFFFF')}`) +
          within('tcPr', '<w:shd w:val="clear" w:fill="4472C4"/>'),
        'w:type="firstRow"',
      ) +
      within(
        'tblStylePr',
        within('tcPr', '<w:shd w:val="clear" w:fill="D9E2F3"/>'),
        'w:type="band1Horz"',
      ),
  ),
].join('')

/**
 * Each level is indented by a further 420: level 0 has its text at 420 and level 1 at 840, with
 * the number hanging 420 to the left of it.
 */
const level = (index: number, format: string, text: string, more = '') =>
  within(
    'lvl',
    `${on('start', 1)}${on('numFmt', format)}${more}${on('lvlText', text)}<w:pPr><w:ind w:left="${420 * (index + 1)}" w:hanging="420"/></w:pPr>`,
    `w:ilvl="${index}"`,
  )
/**
 * An entry's place is its `abstractNumId`, so a new one belongs at the end. In the first list, the
 * second level shows its parent's number too, as in '1.a)'.
 */
const LISTS = [
  level(0, 'decimal', '%1.') + level(1, 'lowerLetter', '%1.%2)'),
  level(0, 'chineseCountingThousand', '%1、', on('pStyle', '1') + on('suff', 'nothing')),
  level(0, 'bullet', '\uf0b7'),
]
/** The fourth and fifth list share the first one's definition; the fifth restarts it. */
const NUMBERING = [
  ...LISTS.map((levels, id) => within('abstractNum', levels, `w:abstractNumId="${id}"`)),
  ...[0, 1, 2, 0].map((id, index) =>
    within('num', on('abstractNumId', id), `w:numId="${index + 1}"`),
  ),
  within(
    'num',
    on('abstractNumId', 0) + within('lvlOverride', on('startOverride', 1), 'w:ilvl="0"'),
    'w:numId="5"',
  ),
].join('')

/**
 * Font sizes are in half points, so this is 9 pt.
 */
const SMALL = on('sz', 18)
/** By the type of their relationship: the root's name, and the content. */
const PARTS: Record<string, [string, string]> = {
  settings: ['settings', '<w:documentProtection w:enforcement="0"/>'],
  styles: ['styles', STYLES],
  numbering: ['numbering', NUMBERING],
  header: [
    'hdr',
    paragraph(
      run('示例公司', SMALL) + bare('<w:tab/>') + run('内部资料', SMALL),
      '<w:pBdr><w:bottom w:val="single" w:sz="6" w:space="1"/></w:pBdr><w:tabs><w:tab w:val="right" w:pos="8306"/></w:tabs>',
    ),
  ],
  footer: ['ftr', paragraph(run('第 ') + field('PAGE', '1') + run(' 页'), on('jc', 'center'))],
  footnotes: [
    'footnotes',
    within(
      'footnote',
      paragraph(
        bare('<w:footnoteRef/>', on('vertAlign', 'superscript')) + run(' 未经审计。', SMALL),
      ),
      'w:id="1"',
    ),
  ],
  comments: ['comments', within('comment', paragraph(run('请核对')), by(0))],
}
/**
 * Kept apart from `PARTS` because its root is in the drawing namespace and its content type is not
 * one of WordprocessingML. The defaults in `STYLES` name the theme's minor font, which is found
 * here.
 */
const THEME = `<a:theme ${DECLARATIONS}><a:themeElements><a:fontScheme name="Usual"><a:minorFont><a:latin typeface="Calibri"/></a:minorFont></a:fontScheme></a:themeElements></a:theme>`

/** Without `withParts` the file has a body and nothing else. */
export function wordFile(body: string, withParts = true) {
  // The content types and the files below both come from this list, so an empty one leaves out the
  // declarations along with the parts.
  const parts = withParts ? Object.entries(PARTS) : []
  const xml = (root: string, content: string) =>
    `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n${within(root, content, DECLARATIONS)}`
  // For the parts, the id is the part's own name, and so `r:id="header"` in `SECTION` finds its
  // target. `more` must begin with a space.
  const link = (id: string, type: string, target: string, more = '') =>
    `<Relationship Id="${id}" Type="${RELATIONSHIPS}/${type}" Target="${target}"${more}/>`
  const links = (content: string) =>
    `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${content}</Relationships>`
  // The default type suits parts whose type is named like the file, such as styles. The main
  // document and the theme pass their own.
  const override = (name: string, type = `wordprocessingml.${name}`) =>
    `<Override PartName="/word/${name}.xml" ContentType="application/vnd.openxmlformats-officedocument.${type}+xml"/>`
  // A section refers to the header and footer, so it is only written when their relationships are
  // there. The report also has a section inside its table of contents, and so needs the parts.
  const section = withParts ? within('sectPr', SECTION) : ''
  // The keys are paths in the archive. Spreading `false` adds nothing, which is how the theme, the
  // picture and the relationships drop out of a bare file.
  return zipOf({
    '[Content_Types].xml': `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="png" ContentType="image/png"/>${override('document', 'wordprocessingml.document.main')}${parts.map(([name]) => override(name)).join('')}${withParts ? override('theme', 'theme') : ''}</Types>`,
    '_rels/.rels': links(link('main', 'officeDocument', 'word/document.xml')),
    'word/document.xml': xml('document', within('body', body + section)),
    ...Object.fromEntries(parts.map(([name, content]) => [`word/${name}.xml`, xml(...content)])),
    ...(withParts && {
      'word/theme.xml': THEME,
      'word/media/a.png': PICTURE,
      'word/_rels/document.xml.rels': links(
        [...Object.keys(PARTS), 'theme'].map(name => link(name, name, `${name}.xml`)).join('') +
          link('picture', 'image', 'media/a.png') +
          link('site', 'hyperlink', 'https://example.com/', ' TargetMode="External"'),
      ),
    }),
  })
}

/** The report with other settings. */
export async function withSettings(settings: string) {
  // The finished file is unpacked again, and the later key replaces the settings part while the
  // rest stays. `settings` is the content of the root, not the root itself.
  const parts = await partsOf(await wordFile(REPORT))
  return zipOf({ ...parts, 'word/settings.xml': within('settings', settings, DECLARATIONS) })
}
