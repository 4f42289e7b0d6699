/** The tools for docx, markdown and plain text. */
import { randomUUID } from 'node:crypto'
import { type Fields, fieldsOf } from '../../lib/values'
import type { Passage, TextAnchor, TextEdit } from '../page-calls'
import { type EditorTool, objectSchema } from '../tool'
import {
  boolArg,
  editsArg,
  editsSchema,
  FILE_ID_SCHEMA,
  fingerprint,
  HASH_SCHEMA,
  hashArg,
  intArg,
  isIndex,
  SAVE_SCHEMA,
  TEXT_SCHEMA,
  textArg,
} from './arguments'
import type { EditLog } from './edit-log'
import { askTextPage } from './editor-pages'
import { editPosition, failure, invalidArgument } from './failures'
import { saveResult } from './saving'
import {
  type Editors,
  type KindGroup,
  requireEditable,
  requireFileId,
  requireKind,
  requireReady,
  type View,
} from './views'

const TEXT_KINDS: KindGroup = {
  kinds: ['docx', 'markdown', 'text'],
  label: '文字类文件（docx、md、txt）',
}
/**
 * The upper limit for maxChars and also its default, so a read with neither anchor nor maxChars
 * asks for this many characters.
 */
const MAX_READ_CHARS = 20_000
const MAX_FIND = 100
const MAX_QUERY_CHARS = 1000

const CONTEXT_SCHEMA = { type: 'integer', minimum: 0, maximum: 2000 }
const SLICE_SCHEMA = { type: 'integer', minimum: 1, maximum: MAX_READ_CHARS }
const LIMIT_SCHEMA = { type: 'integer', minimum: 1, maximum: MAX_FIND }
const ANCHOR_SCHEMA = {
  type: 'object',
  description:
    'docx/md 用 { from, to }，txt 用 { start, end }；直接用选区里的 anchor 或 text_find 返回的 anchor；Word 表格多单元格选区（anchor 带 cells）不能直接用，先用 text_find 逐格定位',
}

const TEXT_READ = {
  name: 'text_read',
  description:
    '读取 docx、md、txt 的文字。给 anchor 时返回该处原文、hash 和前后文；不给时按 offset/maxChars 分段返回全文纯文本（只用于理解内容，定位请用 text_find）。',
  inputSchema: objectSchema(
    {
      fileId: FILE_ID_SCHEMA,
      anchor: ANCHOR_SCHEMA,
      offset: { type: 'integer', minimum: 0 },
      maxChars: SLICE_SCHEMA,
      contextChars: CONTEXT_SCHEMA,
    },
    'fileId',
  ),
}

const TEXT_FIND = {
  name: 'text_find',
  description:
    '在 docx、md、txt 里按文字查找位置，返回每处的 anchor、hash 和前后文（只在同一段落内匹配）。truncated 为 true 表示后面还有，用 from 接着找。',
  inputSchema: objectSchema(
    {
      fileId: FILE_ID_SCHEMA,
      query: { type: 'string', minLength: 1, maxLength: MAX_QUERY_CHARS },
      limit: LIMIT_SCHEMA,
      from: {
        type: 'integer',
        minimum: 0,
        description:
          '从这个位置往后找（与 anchor 同一坐标）：上次最后一处的结尾；替换之后用 text_replace 返回的最后一处的结尾',
      },
      contextChars: CONTEXT_SCHEMA,
    },
    'fileId',
    'query',
  ),
}

const TEXT_REPLACE = {
  name: 'text_replace',
  description:
    '替换 docx、md、txt 中的文字，改动直接出现在用户打开的编辑器里。每处带 anchor 与 originalHash；原文对不上返回 STALE_SELECTION。多处修改是一步撤销。text 里的换行在 docx/md 中会拆成多个段落；选区跨几段时，新文字保持同样行数（一段一行）才能保住各段的标题、列表格式。只能改文字，不能改颜色、字号等格式。',
  inputSchema: objectSchema(
    {
      fileId: FILE_ID_SCHEMA,
      edits: editsSchema({
        anchor: ANCHOR_SCHEMA,
        originalHash: HASH_SCHEMA,
        text: {
          ...TEXT_SCHEMA,
          description:
            '纯文字，原样写入；HTML、Markdown 标记（如 <span style=...>、**、#）会变成字面字符，不会变成格式',
        },
      }),
      save: SAVE_SCHEMA,
    },
    'fileId',
    'edits',
  ),
}

export function createTextTools(manager: Editors, log: EditLog): EditorTool[] {
  async function read(args: Fields) {
    const view = requireKind(requireReady(manager, requireFileId(args)), TEXT_KINDS)
    const fileId = view.viewId
    const contextChars = intArg(args.contextChars, 'contextChars', CONTEXT_SCHEMA) ?? 200
    // With an anchor, offset and maxChars are ignored and the passage comes back with a hash that
    // text_replace accepts. Without one, the page's slice is passed on as it is and no hash is
    // added here.
    if (args.anchor !== undefined) {
      const anchor = anchorArg(view, args.anchor, 'anchor')
      return { fileId, ...withHash(await askTextPage(view, { op: 'read', contextChars, anchor })) }
    }
    const offset = intArg(args.offset, 'offset') ?? 0
    const maxChars = intArg(args.maxChars, 'maxChars', SLICE_SCHEMA) ?? MAX_READ_CHARS
    return { fileId, ...(await askTextPage(view, { op: 'read', contextChars, offset, maxChars })) }
  }

  async function find(args: Fields) {
    const view = requireKind(requireReady(manager, requireFileId(args)), TEXT_KINDS)
    const { query } = args
    // The limits in the schema are enforced here as well. The length is counted in UTF-16 units,
    // so an emoji outside the basic plane counts as 2 of the 1000.
    if (typeof query !== 'string' || !query || query.length > MAX_QUERY_CHARS) {
      throw invalidArgument(`query 必须是 1～${MAX_QUERY_CHARS} 字的文字`)
    }
    const limit = intArg(args.limit, 'limit', LIMIT_SCHEMA) ?? 20
    const contextChars = intArg(args.contextChars, 'contextChars', CONTEXT_SCHEMA) ?? 80
    const from = intArg(args.from, 'from') ?? 0
    const input = { op: 'find', query, limit, from, contextChars } as const
    const { matches, truncated } = await askTextPage(view, input)
    // truncated appears only when it is true, since spreading false adds no key.
    return {
      fileId: view.viewId,
      matches: matches.map(withHash),
      ...(truncated && { truncated }),
    }
  }

  async function replace(args: Fields) {
    const view = requireKind(requireEditable(manager, args), TEXT_KINDS)
    const save = boolArg(args.save, 'save')
    // All edits are parsed, and overlaps refused, before the page is asked about any of them. The
    // name carries the edit's place in the list into the error messages.
    const wanted = editsArg(args.edits, (edit, name) => ({
      anchor: anchorArg(view, edit.anchor, `${name}.anchor`),
      hash: hashArg(edit.originalHash, `${name}.originalHash`),
      text: textArg(edit.text, `${name}.text`),
    }))
    refuseOverlap(wanted.map(({ anchor }) => anchor))

    // The page compares what was hashed once more as it writes, since the user may type meanwhile.
    const edits: TextEdit[] = []
    // Every comparison comes before the single replace, so all anchors refer to the same unedited
    // document and no edit has to allow for another's shift. One stale passage refuses the whole
    // call with nothing written.
    for (const [index, { anchor, hash, text }] of wanted.entries()) {
      const { hashed } = await askTextPage(view, { op: 'compare', anchor })
      if (fingerprint(hashed) !== hash) throw failure('STALE_SELECTION', editPosition(index))
      // Passes on the text the page reported, not the agent's hash, because the page needs the
      // text itself for its own comparison.
      edits.push({ anchor, hashed, text })
    }
    const editId = randomUUID()
    // The editId doubles as the page's token for this step. That is why the log entry holds only
    // the type 'page' and no old text, unlike the entries for sheets and slides.
    const { anchors, hashed } = await askTextPage(view, { op: 'replace', token: editId, edits })
    log.remember(view, { editId, summary: `替换文字 ${edits.length} 处`, undo: { type: 'page' } })
    // The page returns anchors and hashed texts as parallel lists. The new anchors matter because
    // replacing 2 characters by 5 moves everything after them by 3.
    return {
      fileId: view.viewId,
      editId,
      edits: anchors.map((anchor, index) => ({ anchor, hash: fingerprint(hashed[index]!) })),
      ...(await saveResult(manager, view, save)),
    }
  }

  return [
    { ...TEXT_READ, handler: read },
    { ...TEXT_FIND, handler: find },
    { ...TEXT_REPLACE, handler: replace },
  ]
}

/**
 * The hash is made from hashed and not from text, which is a separate field. replace compares
 * against the hashed text of the page too, so a hash of text might not match.
 */
function withHash({ anchor, text, hashed, before, after }: Passage) {
  return { anchor, text, hash: fingerprint(hashed), before, after }
}

/** The result has its two fields in order, the lower first. */
function anchorArg({ kind }: View, value: unknown, name: string): TextAnchor {
  const anchor = fieldsOf(value)
  // The positions of such a selection cover one cell, while its hash covers all of them.
  if (Array.isArray(anchor.cells) && anchor.cells.length > 0) {
    throw failure('MULTI_CELL_SELECTION', name)
  }
  // Plain text names its positions start and end, the other kinds from and to. An anchor of the
  // wrong sort has neither expected field and is refused below.
  const [first, second] = kind === 'text' ? (['start', 'end'] as const) : (['from', 'to'] as const)
  const { [first]: from, [second]: to } = anchor
  // Equal positions are allowed and mark an insertion point. Building a new object drops other
  // fields and fixes the order of the two keys, whatever order the agent sent.
  if (isIndex(from) && isIndex(to) && from <= to) return { [first]: from, [second]: to }
  throw invalidArgument(`${name} 必须是 { ${first}, ${second} } 整数坐标（直接用选区里的 anchor）`)
}

/** Ranges may touch, and several insertions may share a point. */
function refuseOverlap(anchors: TextAnchor[]) {
  const ranges = anchors.map((anchor, index) => {
    // Relies on the key order that anchorArg sets, so it works for both pairs of names without
    // knowing the kind.
    const [from, to] = Object.values(anchor) as [number, number]
    return { from, to, index }
  })
  // Sorts the list made above, not the anchors, so the edits keep the agent's order. Each range
  // carries its original index for the error message.
  ranges.sort((one, other) => one.from - other.from)
  // The direct predecessor is enough: as long as no overlap has been found, the ends rise along
  // with the starts. Given 5–8, 1–5 and 7–9, the sorted order is 1–5, 5–8, 7–9. 5 < 5 is false, so
  // touching passes, but 7 < 8 reports the third edit. The first range has no predecessor and is
  // measured against 0.
  const overlapping = ranges.find((range, at) => range.from < (ranges[at - 1]?.to ?? 0))
  if (overlapping) throw failure('OVERLAPPING_EDITS', editPosition(overlapping.index))
}
