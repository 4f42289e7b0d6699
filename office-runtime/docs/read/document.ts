/** Opens a Word file. Headers, notes and pictures are read by the page, which only shows them. */
import { unreadable } from '../../package/failure'
import { createLinkTargets } from '../../package/link-targets'
import { isStrict } from '../../package/namespaces'
import { openPackage } from '../../package/package'
import { loadTheme } from '../../package/theme'
import { child, childrenNamed, type XmlNode } from '../../package/xml'
import type { Bytes } from '../../package/zip'
import { readNumbering } from '../format/numbering'
import { readStyles } from '../format/styles'
import { flag, isOn } from '../format/values'
import type { WordFile } from '../model'
import { readStory } from './blocks'

export async function readWordFile(bytes: Bytes): Promise<WordFile> {
  const file = openPackage(bytes)
  const part = await file.mainPart()
  const related = async (type: string) => {
    const name = await file.related(part, type)
    return name ? file.xml(name) : undefined
  }
  const [root, theme, stylesRoot, numberingRoot, settings] = await Promise.all([
    file.xml(part),
    loadTheme(file, part),
    related('styles'),
    related('numbering'),
    related('settings'),
  ])
  const body = child(root, 'w:body')
  if (root.name !== 'w:document') throw unreadable('type_mismatch', 'it is not a Word document')
  if (!body) throw unreadable('corrupted', 'the document has no body')
  const styles = readStyles(stylesRoot)
  return {
    package: file,
    part,
    root,
    body: readStory(body),
    theme,
    styles,
    numbering: readNumbering(numberingRoot, styles),
    linkTargets: createLinkTargets(),
    pastedPictures: new Map(),
    pastedLinks: new Map(),
    isStrict: Object.values(root.attributes).some(value => isStrict(value ?? '')),
    lock: (await file.isSigned()) ? 'signed' : findLock(root, settings),
    isTracked: !!flag(settings, 'w:trackRevisions'),
  }
}

function findLock(root: XmlNode, settings: XmlNode | undefined): WordFile['lock'] {
  if (isRestricted(settings)) return 'restricted'
  // Only the first one shows, and a save would drop the others.
  return childrenNamed(root, 'w:body').length > 1 ? 'severalBodies' : undefined
}

/**
 * Its author has restricted editing, or set a password to modify it. Each kind of restriction allows only what this
 * editor can't do: comments, form fields, tracked changes.
 */
function isRestricted(settings: XmlNode | undefined): boolean {
  const { 'w:edit': allowed = 'none', 'w:enforcement': enforcement } =
    child(settings, 'w:documentProtection')?.attributes ?? {}
  const password = child(settings, 'w:writeProtection')?.attributes ?? {}
  return (
    (allowed !== 'none' && isOn(enforcement)) || !!(password['w:hashValue'] || password['w:hash'])
  )
}
