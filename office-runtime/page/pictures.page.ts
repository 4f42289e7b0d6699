/** Makes a document's pictures showable. */

/** A part's extension often lies, so its first bytes decide. */
const SIGNATURES: Record<string, RegExp> = {
  'image/png': /^.PNG/s,
  'image/jpeg': /^\xff\xd8\xff/,
  'image/gif': /^GIF8/,
  'image/bmp': /^BM/,
  'image/webp': /^RIFF.{4}WEBP/s,
  'image/avif': /^.{4}ftypavi[fs]/s,
  'image/svg+xml': /^(\xef\xbb\xbf)?\s*(<.*)?<svg[\s>]/s,
}
const HEAD_BYTES = 1024

/** Nothing for what Chromium can't show, such as EMF, WMF and TIFF. The URL lasts as long as the page. */
export function pictureUrl(bytes: Uint8Array): string | undefined {
  const type = pictureType(bytes)
  return type && URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type }))
}

export function pictureType(bytes: Uint8Array): string | undefined {
  const head = String.fromCharCode(...bytes.subarray(0, HEAD_BYTES))
  return Object.keys(SIGNATURES).find(type => SIGNATURES[type]!.test(head))
}
