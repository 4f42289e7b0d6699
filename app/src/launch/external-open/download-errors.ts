/** What the user is told when a link could not be opened. */

const BAD_LINK = '文件下载失败：请提供有效的 HTTPS 文件直链，重定向也须使用 HTTPS。'
const NO_FILE = '文件下载失败：无法识别支持的文件名或类型，请提供无需登录即可下载的文件直链。'
const FAILED = '文件下载失败，请检查网络及链接是否可直接下载后重试。'
const MESSAGES: Record<string, string> = {
  INVALID_URL: BAD_LINK,
  DOWNLOAD_REDIRECT: BAD_LINK,
  DOWNLOAD_HTTP: FAILED,
  DOWNLOAD_NOT_FILE: NO_FILE,
  INVALID_FILENAME: NO_FILE,
  UNSUPPORTED_TYPE: NO_FILE,
  DOWNLOAD_TIMEOUT: '文件下载超时，请检查网络后重试。',
}

export function isDownloadCode(code: string): boolean {
  return code in MESSAGES || code === 'FILE_TOO_LARGE'
}

/** Undefined for a download that was called off. */
export function downloadErrorMessage(code: string, maxBytes: number): string | undefined {
  if (code === 'DOWNLOAD_CANCELLED') return
  if (code === 'FILE_TOO_LARGE')
    return `文件下载失败：文件大小超过 ${maxBytes / 1_048_576} MiB 上限。`
  return MESSAGES[code] ?? FAILED
}
