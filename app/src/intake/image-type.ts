/** Tells an image's type by its first bytes, whatever its name claims. */

export const SNIFF_BYTES = 4096

/** Matched against the bytes read as Latin-1. */
const SIGNATURES: [RegExp, string][] = [
  [/^\xff\xd8\xff/, 'image/jpeg'],
  // biome-ignore lint/suspicious/noControlCharactersInRegex: part of the signature
  [/^\x89PNG\r\n\x1a\n/, 'image/png'],
  [/^BM/, 'image/bmp'],
  [/^GIF8[79]a/, 'image/gif'],
  [/^RIFF.{4}WEBP/s, 'image/webp'],
]
/** `\s` also takes a byte-order mark. */
const SVG_START = /^\s*(<\?xml[^>]*>\s*)?<svg[\s>]/i

export function sniffMime(bytes: Buffer): string | undefined {
  const isSvg = () => SVG_START.test(bytes.toString('utf8', 0, SNIFF_BYTES))
  return signedType(bytes) ?? (isSvg() ? 'image/svg+xml' : undefined)
}

/** False for SVG, which has no signature. */
export function matchesSignature(bytes: Buffer, mime: string): boolean {
  return signedType(bytes) === mime
}

function signedType(bytes: Buffer): string | undefined {
  const head = bytes.toString('latin1', 0, 12)
  return SIGNATURES.find(([signature]) => signature.test(head))?.[1]
}
