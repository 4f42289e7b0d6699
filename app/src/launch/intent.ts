/** What the parsers of launch intents have in common. */
import { decodeCanonicalBase64Utf8 } from '../lib/canonical-base64'
import { codedError, publicErrorCode } from '../lib/coded-error'
import { optionValues } from '../lib/command-line'
import { parseJson } from '../lib/values'

const MAX_PAYLOAD_BASE64_LENGTH = 32_768

/** An intent that the arguments name. An invalid one is refused with its code and takes no other route. */
export type Intent<Content> =
  ({ ok: true } & Content) | { ok: false; error: string; hasTooManyFiles?: boolean }

/** Turns the coded error of a parser into the refusal. */
export function readIntent<Content extends object>(read: () => Content): Intent<Content> {
  try {
    return { ok: true, ...read() }
  } catch (error) {
    return { ok: false, error: publicErrorCode(error, 'INVALID_PAYLOAD') }
  }
}

/** The JSON value that an option carries once, in base64. Throws the code of the first rule that it breaks. */
export function readPayloadOption(argv: readonly string[], option: string): unknown {
  const [encoded, another] = optionValues(argv, option)
  if (!encoded || another) throw codedError('INVALID_PAYLOAD_ARGUMENT')
  if (encoded.length > MAX_PAYLOAD_BASE64_LENGTH) throw codedError('PAYLOAD_TOO_LARGE')
  const value = parseJson(decodeCanonicalBase64Utf8(encoded))
  if (value === undefined) throw codedError('INVALID_JSON')
  return value
}
