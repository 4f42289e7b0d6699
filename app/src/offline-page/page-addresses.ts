/** Where the client's two failure pages lie, how a frame that shows one is recognised, and what they may load. */
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { isLocalPreviewRequestUrl } from '../local-preview/preview-urls'

export const NETERROR_PAGE_PATH = path.join(__dirname, 'neterror.html')
export const RECOVERY_PAGE_PATH = path.join(__dirname, 'recovery.html')

export function isNeterrorPageUrl(address: string, platform?: NodeJS.Platform): boolean {
  return isFileAt(NETERROR_PAGE_PATH, address, platform)
}

export function isRecoveryPageUrl(address: string, platform?: NodeJS.Platform): boolean {
  return isFileAt(RECOVERY_PAGE_PATH, address, platform)
}

/** `url` is where the page's user wants to go back to. */
export function recoveryPageUrl(url?: string, reason?: string): string {
  const address = pathToFileURL(RECOVERY_PAGE_PATH)
  if (url) address.searchParams.set('url', url)
  if (reason) address.searchParams.set('reason', reason)
  return address.href
}

/** Where a page may take the main window, its failure page may take it again. */
export function isRetryableUrl(address: string | null | undefined): boolean {
  const { protocol = '' } = URL.parse(address ?? '') ?? {}
  return ['http:', 'https:'].includes(protocol) && !isLocalPreviewRequestUrl(address)
}

function isFileAt(filePath: string, address: string, platform = process.platform): boolean {
  const url = URL.parse(address)
  if (url?.protocol !== 'file:') return false
  try {
    const normalise = (text: string) => (platform === 'win32' ? text.toLowerCase() : text)
    return normalise(path.resolve(fileURLToPath(url))) === normalise(filePath)
  } catch {
    return false // an address that names no file of this computer
  }
}
