/** For each kind of document a sample and a small unsaved change, for tests of what all editors have in common. */
import fs from 'node:fs'
import path from 'node:path'
import type { EditorAgent } from './editor-agent.ts'
import type { OfficeDocument } from './office.ts'

const MODULES = {
  docx: 'docs',
  md: 'markdown',
  xlsx: 'sheets',
  pptx: 'slides',
  pdf: 'pdf',
}
/** Of a ZIP archive's last record, which ends with the length of the comment that follows it. */
const ZIP_END_SIZE = 22
const RUNTIME = path.join(import.meta.dirname, '..', 'office-runtime')
export const sample = (extension: Extension) =>
  fs.readFileSync(path.join(RUNTIME, MODULES[extension], 'samples', `sample.${extension}`))

/** The same document in other bytes, as if another program had saved it. */
export function savedElsewhere(bytes: Buffer): Buffer {
  const saved = Buffer.concat([bytes, Buffer.from('\n')])
  const zipEnd = bytes.lastIndexOf('PK\x05\x06')
  const lengthAt = zipEnd + ZIP_END_SIZE
  if (zipEnd >= 0) saved.writeUInt16LE(saved.length - lengthAt, lengthAt - 2)
  return saved
}

export type Extension = keyof typeof CHANGES
type Change = (agent: EditorAgent, document: OfficeDocument, text: string) => Promise<unknown>

const prependText: Change = async (agent, { viewId: fileId }, text) => {
  const query = '收入'
  const [{ anchor, hash }] = (await agent.call('text_find', { fileId, query, limit: 1 })).matches
  const edits = [{ anchor, originalHash: hash, text: text + query }]
  return succeed(agent, 'text_replace', { fileId, edits, save: false })
}

const writeCell: Change = async (agent, { viewId: fileId }, text) => {
  const range = 'B3'
  const { hash } = await agent.call('sheet_read', { fileId, range })
  const values = [[text]]
  return succeed(agent, 'sheet_write', { fileId, range, originalHash: hash, values, save: false })
}

const setTitle: Change = async (agent, { viewId: fileId }, text) => {
  const { slides } = await agent.call('slides_read', { fileId, slide: 1 })
  const [{ elementId, hash }] = slides[0].elements
  const edits = [{ slide: 1, elementId, originalHash: hash, text }]
  return succeed(agent, 'slides_set_text', { fileId, edits, save: false })
}

const fillField: Change = async (_, { editor, click, type }, text) => {
  const field = '.textWidgetAnnotation input'
  await editor.waitFor(`!!document.querySelector('${field}')`)
  await click(field)
  await type(text)
}

/** By extension. */
export const CHANGES = {
  docx: prependText,
  md: prependText,
  xlsx: writeCell,
  pptx: setTitle,
  pdf: fillField,
}

async function succeed(agent: EditorAgent, tool: string, input: Record<string, unknown>) {
  const { error } = await agent.call(tool, input)
  if (error) throw new Error(`${tool}: ${error.code}`)
}
