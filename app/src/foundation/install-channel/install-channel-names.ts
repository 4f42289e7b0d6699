/** Reads install channels out of file names, and file names out of what the system's tools print. */
import path from 'node:path'

const CHANNEL = '[A-Za-z0-9][A-Za-z0-9._-]{0,63}'
const VERSION = String.raw`\d+(?:\.\d+){1,3}`
/** What browsers and the system append to the name of a repeated download. */
const REPEATED_DOWNLOAD = String.raw`(?: {0,3}(?:\([1-9]\d{0,5}\)|（[1-9]\d{0,5}）))?`

export const CHANNEL_PATTERN = new RegExp(`^${CHANNEL}$`)
const INSTALLER_NAME = new RegExp(
  `^Orvodesk_setup_${VERSION}_(${CHANNEL})${REPEATED_DOWNLOAD}\\.exe$`,
  'i',
)
const DISK_IMAGE_NAME = new RegExp(
  `^Orvodesk-(${VERSION})-(?:arm64|x64)_(${CHANNEL})${REPEATED_DOWNLOAD}\\.dmg$`,
  'i',
)

/** The code pages in which Windows tools write full-width parentheses. */
const EAST_ASIAN_CODE_PAGES = ['gbk', 'big5', 'shift_jis', 'euc-kr']

interface MacDmgCandidate {
  channel: string
  version: bigint[]
}

export function parseInstallerChannel(installerPath: string): string {
  return INSTALLER_NAME.exec(path.win32.basename(installerPath))?.[1] ?? ''
}

export function parseMacDmgChannel(imagePath: string): string {
  return parseMacDmgCandidate(imagePath)?.channel ?? ''
}

export function parseMacDmgCandidate(imagePath: string): MacDmgCandidate | null {
  const match = DISK_IMAGE_NAME.exec(path.posix.basename(imagePath))
  return match && { channel: match[2]!, version: match[1]!.split('.').map(BigInt) }
}

/** The image paths in the output of `hdiutil info`. */
export function parseMountedDmgPaths(listing: string): string[] {
  return Array.from(listing.matchAll(/^image-path[ \t]*:(.*)$/gim), match =>
    match[1]!.trim(),
  ).filter(Boolean)
}

/** One value in the output of `reg query`, or the empty string. */
export function parseRegistryValue(output: string, name: string): string {
  // Line by line: an empty value must not take the next line for its own.
  for (const line of output.split(/\r?\n/)) {
    const [, key, value] = /^\s*(.+?)\s+REG_[A-Z0-9_]+\s+(.*)$/i.exec(line) ?? []
    if (key?.toLowerCase() === name.toLowerCase()) return value!.trim()
  }
  return ''
}

/**
 * Windows tools write in the system's own code page, which Node.js does not tell. Only the right one
 * shows the full-width number of a repeated download; everything else that is read here is ASCII.
 */
export function decodeWindowsToolOutput(output: Buffer): string {
  const text = output.toString()
  if (!text.includes('\uFFFD')) return text
  try {
    const readings = EAST_ASIAN_CODE_PAGES.map(page => new TextDecoder(page).decode(output))
    return readings.find(reading => /（\d+）/.test(reading)) ?? text
  } catch {
    return text // without these code pages the plain values are still there
  }
}
