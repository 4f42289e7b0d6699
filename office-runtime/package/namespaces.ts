/** The namespaces that the editors know, each with the prefix that Office gives it. */

const TRANSITIONAL = 'http://schemas.openxmlformats.org'
const STRICT = 'http://purl.oclc.org/ooxml'
const MICROSOFT = 'http://schemas.microsoft.com/office'

const standard = (family: string, name: string) => [
  `${TRANSITIONAL}/${family}/2006/${name}`,
  `${STRICT}/${family}/${name}`,
]

/** The transitional name first, then the strict one. Workbooks and the package's own parts use no prefix. */
export const NAMESPACES: Record<string, string[]> = {
  '': [
    ...standard('spreadsheetml', 'main'),
    `${TRANSITIONAL}/package/2006/relationships`,
    `${TRANSITIONAL}/package/2006/content-types`,
  ],
  w: standard('wordprocessingml', 'main'),
  p: standard('presentationml', 'main'),
  a: standard('drawingml', 'main'),
  c: standard('drawingml', 'chart'),
  pic: standard('drawingml', 'picture'),
  wp: standard('drawingml', 'wordprocessingDrawing'),
  xdr: standard('drawingml', 'spreadsheetDrawing'),
  r: standard('officeDocument', 'relationships'),
  m: standard('officeDocument', 'math'),
  mc: [`${TRANSITIONAL}/markup-compatibility/2006`],
  w14: [`${MICROSOFT}/word/2010/wordml`],
  wps: [`${MICROSOFT}/word/2010/wordprocessingShape`],
  p14: [`${MICROSOFT}/powerpoint/2010/main`],
  x14: [`${MICROSOFT}/spreadsheetml/2009/9/main`],
  v: ['urn:schemas-microsoft-com:vml'],
}

const PREFIXES = new Map(
  Object.entries(NAMESPACES).flatMap(([prefix, names]) => names.map(name => [name, prefix])),
)

/** An unknown namespace keeps the file's prefix, unless that would pass for a known one. */
export function usualPrefix(namespace: string, filePrefix: string): string {
  const isTaken = Object.hasOwn(NAMESPACES, filePrefix)
  return PREFIXES.get(namespace) ?? (isTaken ? `other-${filePrefix}` : filePrefix)
}

export const isStrict = (namespace: string) => namespace.startsWith(STRICT)
