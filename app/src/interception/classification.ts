/** Tests a request's address, so that the router can choose a route. An invalid address passes no test. */
import { deployment } from '../foundation/deployment'
import { isReadOnly, type RequestHeaders } from './forwarder'
import { isSubpageHost } from './page-hosts'

const hosts = deployment()

export const WORK_BOOTSTRAP_HOST = hosts.bootstrapEntryHost
const NO_CACHE_HOSTS = new Set(hosts.loginHosts)
const WEB_OFFICE_HOSTS = new Set([hosts.webOfficeHost])
const WEB_OFFICE_PATH_PREFIX = '/weboffice/weboffice-static/'
const VKPASS_PSP_JUMP_HOSTS = new Set([hosts.mainWebHost, hosts.workHost, WORK_BOOTSTRAP_HOST])
const VKPASS_PSP_JUMP_PATH = '/psp_jump.html'
const DOWNLOAD_HOSTS = new Set(hosts.downloadHosts)
const DOWNLOAD_PATH_PREFIXES = ['/typ/', '/pyp/']
const INSTALL_CHANNEL_BUSINESS_API_HOSTS = new Set(hosts.cloudApiHosts)
const FAQ_API_HOSTS = new Set([hosts.faqApiHost])
const PUSH_PLATFORM_HOSTS = new Set(hosts.pushPlatformHosts)
const UPLOAD_PATH_PATTERNS = ['/s3/upload', '/api/s3/upload', '/orvo/api/s3/upload']
const USER_INFO_PATHS = ['/api/user/info', '/orvo/api/user/employee']
const HASHED_ASSET_PATH_RE = /\/assets\/[^/]+-[\w-]{8}\.(js|css)$/
/** What is usually saved. A server's own pages have endings too, such as ".jhtml". */
const SAVED_EXTENSIONS = new Set(
  `pdf doc docx docm dot dotx xls xlsx xlsm xlsb ppt pptx pptm pps ppsx odt ods odp wps et dps ofd
   csv tsv txt md rtf epub json ics vcf sql xmind vsd vsdx mpp dwg dxf step stp stl psd eps ttf otf
   zip 7z rar tar gz tgz bz2 xz iso jar exe msi msix dmg pkg deb rpm apk ipa
   png jpg jpeg gif webp svg bmp tif tiff heic
   mp3 m4a wav aac flac ogg opus wma mp4 m4v mov avi mkv webm wmv flv srt`.split(/\s+/),
)
const MEDIA_EXTENSIONS = new Set(
  'mp4 m4v mov webm mkv avi ogv ts m3u8 mp3 m4a aac wav ogg oga flac opus'.split(' '),
)
const IMAGE_EXTENSIONS = new Set(
  'png jpg jpeg gif webp bmp ico avif svg tiff tif heic heif'.split(' '),
)
const FILE_NAME_KEYS = [
  'attname',
  'file_name',
  'ov_name',
  'filename',
  'response-content-disposition',
]
const EXTENSION_TOKEN = /(?<=\.)[a-z\d]{2,5}(?![a-z\d])/gi

/** Added to the workspace's requests, unless the page has set these headers itself. */
export const WORK_SITE_HEADERS: RequestHeaders = {
  origin: `https://${hosts.workHost}`,
  referer: `https://${hosts.workHost}/`,
}

/** The help centre's API refuses a request without these. */
export const FAQ_INJECT_HEADERS: RequestHeaders = {
  origin: hosts.faqPageOrigin,
  referer: `${hosts.faqPageOrigin}/`,
  'sec-fetch-site': 'same-site',
  'sec-fetch-mode': 'cors',
  'sec-fetch-dest': 'empty',
}

export const isNoCacheHost = urlTest(url => NO_CACHE_HOSTS.has(url.hostname))
export const isPushPlatformRequest = urlTest(url => PUSH_PLATFORM_HOSTS.has(url.hostname))
export const isFaqApiRequest = urlTest(url => FAQ_API_HOSTS.has(url.hostname))
export const isWorkspaceSubdomain = urlTest(url => isBelowWorkHost(url.hostname))
export const isHashedAssetUrl = urlTest(url => HASHED_ASSET_PATH_RE.test(url.pathname))
export const isUserInfoUrl = urlTest(url => hasSegmentPrefix(url.pathname, USER_INFO_PATHS))
export const isJsonDataRequest = urlTest(url => url.pathname.includes('/api/'))
export const isImageAttachmentUrl = urlTest(url => hasExtension(fileNames(url), IMAGE_EXTENSIONS))

export const isMediaUrl = urlTest(url =>
  hasExtension([url.pathname, ...fileNames(url)], MEDIA_EXTENSIONS),
)

/** Whether the address itself says that a file may be saved from there. */
export const namesFile = urlTest(
  url =>
    isDownloadRequest(url.href) ||
    fileNames(url).some(Boolean) ||
    SAVED_EXTENSIONS.has(url.pathname.split('.').at(-1)!.toLowerCase()),
)

export const isUploadRequest = urlTest(url =>
  UPLOAD_PATH_PATTERNS.some(pattern => url.pathname.includes(pattern)),
)

export const isDownloadRequest = urlTest(
  url =>
    DOWNLOAD_HOSTS.has(url.hostname) ||
    DOWNLOAD_PATH_PREFIXES.some(prefix => url.pathname.startsWith(prefix)),
)

export const isWebOfficeRequest = urlTest(
  url => isSecureOn(url, WEB_OFFICE_HOSTS) && url.pathname.startsWith(WEB_OFFICE_PATH_PREFIX),
)

export function isVkpassPspJumpRequest(text: string, method = 'GET'): boolean {
  const url = URL.parse(text)
  if (url?.pathname !== VKPASS_PSP_JUMP_PATH) return false
  return isReadOnly(method) && isSecureOn(url, VKPASS_PSP_JUMP_HOSTS)
}

/** The install channel reaches the product's own business APIs and nobody else. */
export const shouldAttachInstallChannelHeader = urlTest(url => {
  if (!isWebUrl(url) || isUploadRequest(url.href)) return false
  if (isWorkBusinessApiHost(url.hostname)) return /^(\/orvo)?\/api\//.test(url.pathname)
  return INSTALL_CHANNEL_BUSINESS_API_HOSTS.has(url.hostname) && url.pathname.startsWith('/api/')
})

export function isWorkBusinessApiHost(host: string): boolean {
  return host === hosts.workHost || host === WORK_BOOTSTRAP_HOST || isBelowWorkHost(host)
}

export const isVmPageHost = (host: string) => isSubpageHost(host, [hosts.workHost])

export const isWebUrl = (url: URL) => url.protocol === 'https:' || url.protocol === 'http:'

export function hasSegmentPrefix(pathname: string, prefixes: readonly string[]): boolean {
  return prefixes.some(prefix => pathname === prefix || pathname.startsWith(`${prefix}/`))
}

export function urlTest(holds: (url: URL) => boolean) {
  return (text: string): boolean => {
    const url = URL.parse(text)
    return url !== null && holds(url)
  }
}

function isBelowWorkHost(host: string): boolean {
  return host.endsWith(`.${hosts.workHost}`)
}

function isSecureOn(url: URL, allowed: ReadonlySet<string>): boolean {
  return url.protocol === 'https:' && !url.port && allowed.has(url.hostname)
}

function fileNames(url: URL): string[] {
  return url.search ? FILE_NAME_KEYS.map(key => url.searchParams.get(key) ?? '') : []
}

function hasExtension(texts: string[], extensions: ReadonlySet<string>): boolean {
  return texts.some(text =>
    text.match(EXTENSION_TOKEN)?.some(token => extensions.has(token.toLowerCase())),
  )
}
