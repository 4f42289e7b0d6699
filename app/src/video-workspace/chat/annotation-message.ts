/**
 * Notes on a film as one message of a chat: written when they are sent, and recognised again when the chat shows them.
 * Recognising a message says nothing about who wrote it.
 */
export interface AnnotationNote {
  number: number
  note: string
  /** Where in the film; empty in messages of the older form. */
  location: string
}

export interface AnnotationMessage {
  /**
   * In the order of the message, with numbers that are unique but needn't be consecutive.
   */
  notes: AnnotationNote[]
  /** What stands around the notes. */
  prefix: string
  suffix: string
}

export interface MessageItem {
  /**
   * Without a number, an item gets its position, counted from 1.
   */
  number?: number
  annotation: {
    note: string
    frame: number
    fps: number
    sceneName?: string
    targetLabel?: string
  }
}

export interface AttachmentDescriptor {
  name?: string
  url?: string
  type?: string
  types?: (string | null | undefined)[]
}

/**
 * Holds for writing and reading alike, and for messages of the older form.
 */
const MOST_NOTES = 20
const HIGHEST_NUMBER = 100_000
const LONGEST_TEXT = 12_000
const INDENT = '   '
const LOCATION = `${INDENT}画面定位：`
const FOOTER = '请结合随附的画面定位修改视频。'
const OLDER_LINE = '视频画面修改请求：'
/**
 * The m flag lets a message start below other text, and the g flag is what matchAll demands. Two
 * digits are accepted here; parseMessage then refuses a count above MOST_NOTES.
 */
const HEADER = /^视频修改 · ([1-9]\d?) 条批注\n/gm
const UUID = '[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}'
const CONTEXT_FILE = new RegExp(`^画面批注-(${UUID})\\.json$`, 'i')
const SCREENSHOT = new RegExp(`^(${UUID})\\.png$`, 'i')
const GENERATION_FILE = /^视频生成任务-[A-Za-z0-9_-]{1,128}\.json$/

const onOneLine = (text: unknown) =>
  String(text ?? '')
    .replace(/\s+/g, ' ')
    .trim()
const isNumber = (value: unknown) =>
  Number.isInteger(value) && Number(value) >= 1 && Number(value) <= HIGHEST_NUMBER

/** Every such message holds this. Most messages of a chat don't, and needn't be read any further. */
export const mayHoldNotes = (text: string) => /视频(?:画面)?修改/.test(text)

export function formatMessage(items: readonly MessageItem[]): string {
  if (!Array.isArray(items) || !items.length || items.length > MOST_NOTES)
    throw new Error('批注数量无效，请分批提交')
  const numbers = new Set<number>()
  const notes = items.map(({ number, annotation }: MessageItem, index) => {
    // Given and default numbers share one range. If the first item says 2 and the second says
    // nothing, both claim 2 and the whole message is refused.
    const own = number ?? index + 1
    // A missing annotation becomes an empty object, so it fails the check below with the proper
    // message instead of a TypeError.
    const { note, frame, fps } = annotation ?? {}
    const isValid =
      typeof note === 'string' &&
      note.trim() &&
      isNumber(own) &&
      !numbers.has(own) &&
      Number.isInteger(frame) &&
      frame >= 0 &&
      Number.isFinite(fps) &&
      fps > 0
    if (!isValid) throw new Error('批注内容无效，请重新生成')
    numbers.add(own)
    return { number: own, note, location: locationOf(annotation) }
  })
  return write(notes)
}

function locationOf({ frame, fps, sceneName, targetLabel }: MessageItem['annotation']): string {
  // Rounds the whole time before splitting it, so that a carry reaches the minutes. Frame 59,999
  // at 1000 a second gives 6000 hundredths and thus 01:00.00; rounding the seconds alone would
  // show 60.
  const hundredths = Math.round((frame / fps) * 100)
  const two = (part: number) => String(part).padStart(2, '0')
  const seconds = two(Math.floor(hundredths / 100) % 60)
  const time = `${two(Math.floor(hundredths / 6000))}:${seconds}.${two(hundredths % 100)}`
  return [time, onOneLine(sceneName), onOneLine(targetLabel)].filter(Boolean).join(' · ')
}

/**
 * Indents each further line of a note, which parseMessage depends on. A blank line inside a note
 * becomes a line of three spaces, so a following "2. " can't pass for a new note, nor a quoted
 * footer for the end.
 */
function write(notes: AnnotationNote[]): string {
  const rows = notes.map(
    ({ number, note, location }) =>
      `${number}. ${note.replaceAll('\n', `\n${INDENT}`)}\n${LOCATION}${location}`,
  )
  return [`视频修改 · ${notes.length} 条批注`, ...rows, FOOTER].join('\n\n')
}

/**
 * Strict on purpose: a message that deviates from what write produces yields undefined, never just
 * some of its notes. Text without a header gets a second chance as the older form.
 */
export function parseMessage(text: unknown): AnnotationMessage | undefined {
  if (typeof text !== 'string' || text.length > LONGEST_TEXT) return
  const [header, ...others] = text.matchAll(HEADER)
  if (!header) return parseOlderMessage(text)
  const count = Number(header[1])
  // A second header makes it unclear which block is meant, so neither is read.
  if (others.length || count > MOST_NOTES) return
  const start = header.index + header[0].length
  const end = text.indexOf(`\n\n${FOOTER}`, start)
  if (end < 0) return
  const rows = text
    .slice(start, end)
    .trim()
    .split(/\n\n(?=\d+\. )/)
  const notes = rows.map(readRow)
  const numbers = new Set(notes.map(note => note?.number))
  // The rows must be as many as the header says, all readable, and numbered without duplicates.
  if (rows.length !== count || notes.includes(undefined) || numbers.size !== count) return
  // The 2 in the suffix skips the blank line that was searched for along with the footer.
  return {
    notes: notes as AnnotationNote[],
    prefix: text.slice(0, header.index).trim(),
    suffix: text.slice(end + 2 + FOOTER.length).trim(),
  }
}

function readRow(row: string): AnnotationNote | undefined {
  const [first, ...rest] = row.split('\n')
  // Only the very last line is taken as the location, so a note may itself contain a line that
  // looks like one. A row of a single line leaves nothing to pop and is refused.
  const last = rest.pop()
  // The s flag lets the text hold a carriage return, which a plain dot would not match. Six digits
  // pass here, and isNumber then cuts them off at HIGHEST_NUMBER.
  const [, digits, begin] = /^([1-9]\d{0,5})\. (.*)$/s.exec(first!) ?? []
  const number = Number(digits)
  if (begin === undefined || !isNumber(number) || !last?.startsWith(LOCATION)) return
  if (!rest.every(line => line.startsWith(INDENT))) return
  const note = [begin, ...rest.map(line => line.slice(INDENT.length))].join('\n')
  if (note.trim()) return { number, note, location: last.slice(LOCATION.length) }
}

/**
 * One request a line, numbered by position. A single other line, even an empty one at the end,
 * makes the whole text unrecognised.
 */
function parseOlderMessage(text: string): AnnotationMessage | undefined {
  const lines = text.split('\n')
  const isOlder = (line: string) =>
    line.startsWith(OLDER_LINE) && line.slice(OLDER_LINE.length).trim() !== ''
  if (lines.length > MOST_NOTES || !lines.every(isOlder)) return
  const notes = lines.map((line, index) => ({
    number: index + 1,
    note: line.slice(OLDER_LINE.length),
    location: '',
  }))
  return { notes, prefix: '', suffix: '' }
}

/**
 * A page may show the message with its line breaks collapsed. The notes are then read from the message's source, but
 * only if the page shows all of them, once: what it hides stays hidden.
 */
export function parseVisibleMessage(
  visible: unknown,
  source: unknown,
): AnnotationMessage | undefined {
  // A text that kept its line breaks is read directly, and the source isn't consulted.
  const message = parseMessage(visible)
  if (message) return message
  if (typeof visible !== 'string' || visible.length > LONGEST_TEXT) return
  const original = parseMessage(source)
  if (!original) return
  const text = onOneLine(visible)
  // Rebuilt from the notes alone, so whatever surrounds them in the source plays no part. Both
  // sides are collapsed the same way before they are compared.
  const block = onOneLine(write(original.notes))
  const start = text.indexOf(block)
  const end = start + block.length
  if (start < 0 || text.includes(block, end)) return
  // The notes keep their line breaks from the source, while prefix and suffix come from what the
  // page shows.
  return {
    notes: original.notes,
    prefix: text.slice(0, start).trim(),
    suffix: text.slice(end).trim(),
  }
}

const idIn = (name: string | undefined, pattern: RegExp) =>
  pattern.exec(name ?? '')?.[1]?.toLowerCase()

/** Whether the files are those of the notes, and nothing else. */
export function matchesAttachments(notes: unknown, attachments: unknown): boolean {
  if (!Array.isArray(notes) || !Array.isArray(attachments)) return false
  const files: AttachmentDescriptor[] = attachments
  const contexts = files.flatMap(({ name }) => idIn(name, CONTEXT_FILE) ?? [])
  const ids = new Set(contexts)
  // Exactly one context file for each note, each with its own id. Ids are compared in lower case,
  // so two spellings of one id count as a duplicate.
  if (contexts.length !== notes.length || ids.size !== contexts.length) return false
  // A screenshot is optional, but it has to share its id with a context file; otherwise it counts
  // as a foreign file.
  const others = files.filter(({ name }) => {
    const picture = idIn(name, SCREENSHOT)
    return !CONTEXT_FILE.test(name ?? '') && !(picture && ids.has(picture))
  })
  return others.length <= 1 && others.every(isGenerationFile)
}

function isGenerationFile({ name, type, types }: AttachmentDescriptor): boolean {
  // The list of types takes precedence over the single type. Empty entries are dropped, and a file
  // that declares no type passes by its name alone. Parameters after a semicolon are ignored, as
  // in application/json; charset=utf-8.
  const declared = (types ?? [type]).filter(Boolean)
  return (
    GENERATION_FILE.test(name ?? '') &&
    declared.every(
      one =>
        typeof one === 'string' && one.split(';')[0]!.trim().toLowerCase() === 'application/json',
    )
  )
}
