/** The arguments that several document tools take: how each is advertised, and how it is checked. */
import { sha256 } from '../../lib/sha256'
import { type Fields, fieldsOf } from '../../lib/values'
import { objectSchema } from '../tool'
import { invalidArgument } from './failures'

const MAX_EDITS = 50
const MAX_EDIT_CHARS = 100_000

export const FILE_ID_SCHEMA = {
  type: 'string',
  minLength: 1,
  description: '文件 ID：选区里的 viewId，或 get_pool_status 返回的 fileId',
}
export const SAVE_SCHEMA = {
  type: 'boolean',
  description: '改完是否立即保存到磁盘，默认 true；明确要求只修改编辑器草稿时传 false',
}
export const HASH_SCHEMA = {
  type: 'string',
  description: '原内容指纹：选区里的 originalHash，或读取工具返回的 hash',
}
export const TEXT_SCHEMA = { type: 'string', maxLength: MAX_EDIT_CHARS }

/** Every property of an edit is required. */
export function editsSchema(properties: object) {
  const items = objectSchema(properties, ...Object.keys(properties))
  return { type: 'array', minItems: 1, maxItems: MAX_EDITS, items }
}

/** A write names the content it replaces by this, and is refused when something else stands there now. */
export const fingerprint = sha256

/** True when absent. */
export function boolArg(value: unknown, name: string): boolean {
  if (value === undefined || typeof value === 'boolean') return value ?? true
  throw invalidArgument(`${name} 只能是 true 或 false`)
}

export function intArg(
  value: unknown,
  name: string,
  { minimum = 0, maximum = Number.MAX_SAFE_INTEGER } = {},
): number | undefined {
  if (value === undefined || (isIndex(value) && value >= minimum && value <= maximum)) return value
  throw invalidArgument(`${name} 必须是 ${minimum}～${maximum} 的整数`)
}

export function hashArg(value: unknown, name: string): string {
  if (typeof value === 'string' && /^[0-9a-f]{64}$/i.test(value)) return value.toLowerCase()
  throw invalidArgument(
    `${name} 必填：选区里的 originalHash，或读取工具返回的 hash（64 位十六进制）`,
  )
}

export function textArg(value: unknown, name: string): string {
  if (typeof value !== 'string') throw invalidArgument(`${name} 必须是字符串`)
  if (value.length > MAX_EDIT_CHARS) throw invalidArgument(`${name} 超过 ${MAX_EDIT_CHARS} 字符`)
  return value
}

/** An id may be absent, but not empty. */
export function idArg(value: unknown, message: string): string | undefined {
  if (value === undefined || (typeof value === 'string' && value)) return value
  throw invalidArgument(message)
}

/** `read` gets each edit and its name in messages, such as "edits[0]". */
export function editsArg<Edit>(value: unknown, read: (edit: Fields, name: string) => Edit): Edit[] {
  if (!Array.isArray(value) || value.length === 0 || value.length > MAX_EDITS) {
    throw invalidArgument(`edits 必须是 1～${MAX_EDITS} 项`)
  }
  return value.map((edit, index) => read(fieldsOf(edit), `edits[${index}]`))
}

export function isIndex(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 0
}
