/** The files and the action that another program hands to the workspace. Checked at the launch, and again beside the page. */
import { codedError } from '../../lib/coded-error'
import { type Fields, fieldsOf, isRecord, textOf } from '../../lib/values'

/**
 * Typed as unknown so that includes accepts the unchecked value.
 */
const FILE_ATTACH_ACTION_KEYS: readonly unknown[] = [
  'extract_text_from_image',
  'translate_image_content',
  'image_zento_work_query',
  'file_zento_work_query',
]
/** The one action that carries a chat text, and needs no files. */
export const DIRECT_FILE_ATTACH_ACTION_KEY = 'direct_zento_work_query'
export const MAX_FILE_ATTACH_PATHS = 20
/**
 * Counted in encoded bytes, not characters: 3000 Chinese characters of three bytes each make 9000
 * and are refused.
 */
export const MAX_DIRECT_QUERY_UTF8_BYTES = 8192

/**
 * The lists are closed: a new payload field must be added here, or normalizePayload refuses each
 * payload that has it.
 */
const FIELDS = ['paths', 'actionKey', 'transmissionParams']
const DIRECT_FIELDS = [...FIELDS, 'query', 'autoSend', 'skills']
/** By the rule of Windows, which POSIX paths pass too. */
const ABSOLUTE_PATH = /^([a-z]:)?[\\/]/i

export interface Skill {
  id: string
  name: string
  label?: string
}

/**
 * What normalizePayload returns. It sets query and autoSend for the direct action and for no
 * other, and there both are required.
 */
export interface FileAttachPayload {
  paths: string[]
  actionKey: string
  query?: string
  autoSend?: boolean
  /** Passed to the page unread. */
  transmissionParams?: Fields
  skills?: Skill[]
}

/** Throws the code of the first rule that the value breaks. */
export function normalizePayload(value: unknown): FileAttachPayload {
  if (!isRecord(value)) throw codedError('INVALID_PAYLOAD')
  const isDirect = value.actionKey === DIRECT_FILE_ATTACH_ACTION_KEY
  if (!isDirect && !FILE_ATTACH_ACTION_KEYS.includes(value.actionKey))
    throw codedError('INVALID_ACTION_KEY')
  const allowed = isDirect ? DIRECT_FIELDS : FIELDS
  // An unknown key is refused, not dropped. The receiver therefore takes off deliveryId, source,
  // types and systemFileOpen before it calls this.
  if (Object.keys(value).some(key => !allowed.includes(key)))
    throw codedError('UNSUPPORTED_PAYLOAD_FIELD')

  // A missing list counts as an empty one, which passes for the direct action and fails as
  // INVALID_PATHS for the others.
  const paths = readPaths('paths' in value ? value.paths : [], isDirect)
  const { transmissionParams } = value
  // Asks for the key and not the value, so a field that is present but undefined is refused as
  // well.
  if ('transmissionParams' in value && !isRecord(transmissionParams))
    throw codedError('INVALID_TRANSMISSION_PARAMS')
  return {
    paths,
    actionKey: textOf(value.actionKey),
    ...(isDirect && readQuery(value)),
    ...(isRecord(transmissionParams) && { transmissionParams }),
    ...('skills' in value && { skills: readSkills(value.skills) }),
  }
}

function readPaths(paths: unknown, mayBeEmpty: boolean): string[] {
  if (!Array.isArray(paths) || !(paths.length || mayBeEmpty)) throw codedError('INVALID_PATHS')
  if (paths.length > MAX_FILE_ATTACH_PATHS) throw codedError('TOO_MANY_FILES')
  if (!paths.every(path => ABSOLUTE_PATH.test(textOf(path)))) throw codedError('INVALID_FILE_PATH')
  // A copy, so that later changes to the caller's array don't reach the checked payload.
  return [...paths]
}

function readQuery({ query, autoSend }: Fields) {
  if (typeof query !== 'string') throw codedError('INVALID_DIRECT_QUERY')
  if (new TextEncoder().encode(query).length > MAX_DIRECT_QUERY_UTF8_BYTES)
    throw codedError('QUERY_TOO_LARGE')
  if (typeof autoSend !== 'boolean') throw codedError('INVALID_DIRECT_AUTO_SEND')
  return { query, autoSend }
}

/**
 * One unsound skill refuses the whole payload. Id and name are trimmed before the test, so a name
 * of blanks counts as missing.
 */
function readSkills(skills: unknown): Skill[] {
  if (!Array.isArray(skills)) throw codedError('INVALID_DIRECT_SKILLS')
  return skills.map(fieldsOf).map(skill => {
    const id = textOf(skill.id).trim()
    const name = textOf(skill.name).trim()
    const hasBadLabel = 'label' in skill && typeof skill.label !== 'string'
    if (!id || !name || hasBadLabel) throw codedError('INVALID_DIRECT_SKILLS')
    // The label key is kept just where it was given, and a label of blanks becomes an empty text.
    return 'label' in skill ? { id, name, label: textOf(skill.label).trim() } : { id, name }
  })
}
