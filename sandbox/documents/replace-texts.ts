/** How the sample agent replaces texts in an open document, by the client's tools for its kind. */

export type Change = readonly [from: string, to: string]
type Call = (
  tool: string,
  input: object,
  // biome-ignore lint/suspicious/noExplicitAny: every tool has a payload of its own
) => Promise<any>

/** As much of the shown sheet as a tool reads at once. */
const SHEET_RANGE = 'A1:Z190'

/** By the document's kind. Each returns how many texts it has replaced. */
const replacers: Record<
  string,
  (call: Call, fileId: string, changes: Change[]) => Promise<number>
> = {
  docx: replaceInText,
  markdown: replaceInText,
  text: replaceInText,
  xlsx: replaceInSheet,
  pptx: replaceInSlides,
}

/** Undefined when no document is open that the agent can change. The user watches the changes, and can undo them. */
export async function replaceInDocuments(call: Call, changes: Change[]) {
  const { files } = await call('get_pool_status', {})
  const open = files.filter(({ kind }: { kind: string }) => replacers[kind])
  if (!open.length) return
  let count = 0
  for (const { fileId, kind } of open) count += await replacers[kind]!(call, fileId, changes)
  return count
}

async function replaceInText(call: Call, fileId: string, changes: Change[]): Promise<number> {
  let count = 0
  for (const [query, text] of changes) {
    const { matches } = await call('text_find', { fileId, query })
    if (!matches.length) continue
    const edits = matches.map(({ anchor, hash }: { anchor: object; hash: string }) => ({
      anchor,
      originalHash: hash,
      text,
    }))
    await call('text_replace', { fileId, edits })
    count += matches.length
  }
  return count
}

async function replaceInSheet(call: Call, fileId: string, changes: Change[]): Promise<number> {
  const { sheetId, cells } = await call('sheet_read', { fileId, range: SHEET_RANGE })
  let count = 0
  for (const { row, column, value, formula } of cells.flat()) {
    const wanted = formula ? value : replaceValue(value, changes)
    if (wanted === value) continue
    const range = { startRow: row, endRow: row, startColumn: column, endColumn: column }
    const { hash } = await call('sheet_read', { fileId, sheetId, range })
    const values = [[wanted]]
    await call('sheet_write', { fileId, sheetId, range, originalHash: hash, values })
    count++
  }
  return count
}

async function replaceInSlides(call: Call, fileId: string, changes: Change[]): Promise<number> {
  const { slides } = await call('slides_read', { fileId })
  const edits = []
  for (const { slide, elements } of slides)
    for (const { elementId, text, hash } of elements) {
      const wanted = replaceValue(text, changes)
      if (wanted !== text) edits.push({ slide, elementId, originalHash: hash, text: wanted })
    }
  if (edits.length) await call('slides_set_text', { fileId, edits })
  return edits.length
}

/** A number counts only as a whole, and stays a number. */
function replaceValue(value: unknown, changes: Change[]): unknown {
  if (typeof value === 'string')
    return changes.reduce((text, [from, to]) => text.replaceAll(from, () => to), value)
  const [, to] = changes.find(([from]) => from === String(value)) ?? []
  return to === undefined ? value : Number(to) || to
}
