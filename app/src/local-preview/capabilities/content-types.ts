/** What a previewed file counts as, by its extension. The list is closed on purpose: ".xhtml" is never run as a page. */
import path from 'node:path'
import { extensionsWhere } from '../../documents/formats'

export const HTML_EXTENSIONS = ['.htm', '.html']
export const MARKDOWN_EXTENSIONS = extensionsWhere(({ kind }) => kind === 'markdown')
export const PRESENTATION_EXTENSIONS = ['.ppt', '.pptx']
/** Shown in a frame, these run their scripts. */
export const SCRIPTED_EXTENSIONS = [...HTML_EXTENSIONS, '.svg', '.xml']

const UTF8 = '; charset=utf-8'
const OFFICE = 'application/vnd.openxmlformats-officedocument'

/** Each type with its extensions. */
const MIME_TYPES: Record<string, string> = {
  [`text/css${UTF8}`]: '.css',
  [`text/csv${UTF8}`]: '.csv',
  [`text/tab-separated-values${UTF8}`]: '.tsv',
  [`text/html${UTF8}`]: '.htm .html',
  [`text/javascript${UTF8}`]: '.js .mjs',
  [`text/markdown${UTF8}`]: '.md',
  [`text/plain${UTF8}`]: '.text .ts .txt .xhtml',
  [`text/yaml${UTF8}`]: '.yaml .yml',
  [`application/json${UTF8}`]: '.json',
  [`application/manifest+json${UTF8}`]: '.webmanifest',
  [`application/xml${UTF8}`]: '.xml',
  'application/wasm': '.wasm',
  'application/zip': '.zip',
  'application/pdf': '.pdf',
  'application/msword': '.doc',
  [`${OFFICE}.wordprocessingml.document`]: '.docx',
  'application/vnd.ms-excel': '.xls',
  [`${OFFICE}.spreadsheetml.sheet`]: '.xlsx',
  'application/vnd.ms-powerpoint': '.ppt',
  [`${OFFICE}.presentationml.presentation`]: '.pptx',
  'image/avif': '.avif',
  'image/bmp': '.bmp',
  'image/gif': '.gif',
  'image/x-icon': '.ico',
  'image/jpeg': '.jpeg .jpg',
  'image/png': '.png',
  'image/svg+xml': '.svg',
  'image/tiff': '.tif .tiff',
  'image/webp': '.webp',
  'application/vnd.ms-fontobject': '.eot',
  'font/otf': '.otf',
  'font/ttf': '.ttf',
  'font/woff': '.woff',
  'font/woff2': '.woff2',
  'audio/aac': '.aac',
  'audio/flac': '.flac',
  'audio/mp4': '.m4a',
  'audio/mpeg': '.mp3',
  'audio/ogg': '.oga .ogg .opus',
  'audio/wav': '.wav',
  'video/x-msvideo': '.avi',
  'video/quicktime': '.mov',
  'video/mp4': '.mp4',
  'video/mpeg': '.mpeg .mpg',
  'video/ogg': '.ogv',
  'video/webm': '.webm',
}

const TYPE_BY_EXTENSION = new Map(
  Object.entries(MIME_TYPES).flatMap(([type, extensions]) =>
    extensions.split(' ').map(extension => [extension, type] as const),
  ),
)

/** The content types that an asset may have, by what the page loads it as. */
const ASSET_TYPES: Record<string, RegExp> = {
  script: /^text\/javascript/,
  stylesheet: /^text\/css/,
  image: /^image\//,
  font: /^font\/|fontobject$/,
  media: /^(audio|video)\//,
}

export function extensionOf(route: string): string {
  return path.posix.extname(route).toLowerCase()
}

export function mimeTypeForPath(route: string): string {
  return TYPE_BY_EXTENSION.get(extensionOf(route)) ?? 'application/octet-stream'
}

/** Keeps a preview from loading, say, a neighbour's notes as a script. */
export function frameResourceTypeAllowsPath(resourceType: string, route: string): boolean {
  return ASSET_TYPES[resourceType]?.test(mimeTypeForPath(route)) ?? false
}
