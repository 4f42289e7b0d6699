/**
 * The script that renames the client's pinned tile in the preferences of the macOS Dock. It runs in
 * the system's `osascript`, where `$` reaches the system's own objects.
 *
 * There an empty answer is an object too, which only `isNil` tells, and a method without arguments
 * is called by naming it.
 */

export interface DockNameTarget {
  appBundle: string
  bundleId: string
  displayName: string
}

export interface DockNameResult {
  status:
    | 'skipped'
    | 'invalid-bundle'
    | 'identity-mismatch'
    | 'display-name-mismatch'
    | 'read-failed'
    | 'managed'
    | 'not-pinned'
    | 'unchanged'
    | 'changed-concurrently'
    | 'write-failed'
    | 'verification-failed'
    | 'updated'
    | 'updated-reload-failed'
    | 'failed'
  /** How many tiles were renamed. */
  count?: number
}

/** Its first argument is the target as JSON, and it prints the result as JSON. */
export function createDockNameScript(domain = 'com.apple.dock'): string {
  return `const domain = ${JSON.stringify(domain)}
const relabel = ${relabelPinnedTiles}
function run(argv) {
  return JSON.stringify(relabel(domain, JSON.parse(argv[0])))
}`
}

// biome-ignore lint/suspicious/noExplicitAny: any method of any system class
type SystemObject = any
declare const $: SystemObject
declare const ObjC: { import(framework: string): void; unwrap(value: unknown): unknown }

/**
 * Reaches `osascript` as text, so it names nothing outside itself. Tiles are copied and changed as the system's
 * objects: as JSON they would lose their bookmark data.
 */
function relabelPinnedTiles(
  domain: string,
  { appBundle, bundleId, displayName }: DockNameTarget,
): DockNameResult {
  ObjC.import('Foundation')
  const OLD_LABELS: unknown[] = ['欧沃Desk桌面版', '欧沃 Desk 桌面版']
  const PINNED = 'persistent-apps'

  const bundle = $.NSBundle.bundleWithPath(appBundle)
  if (bundle.isNil() || ObjC.unwrap(bundle.bundleIdentifier) !== bundleId)
    return { status: 'identity-mismatch' }
  if (ObjC.unwrap(bundle.infoDictionary.objectForKey('CFBundleDisplayName')) !== displayName)
    return { status: 'display-name-mismatch' }

  const defaults = $.NSUserDefaults.alloc.initWithSuiteName(domain)
  if (!defaults.synchronize) return { status: 'read-failed' }
  if (defaults.objectIsForcedForKeyInDomain(PINNED, domain)) return { status: 'managed' }
  const before = readPinned()
  if (!isA(before, $.NSArray)) return { status: 'not-pinned' }

  const changed = before.mutableCopy
  const bundlePath = resolvePath(appBundle)
  let count = 0
  for (let index = 0; index < before.count; index++) {
    const tile = before.objectAtIndex(index)
    if (!isOutdated(tile)) continue
    const data = tile.objectForKey('tile-data').mutableCopy
    data.setObjectForKey(displayName, 'file-label')
    const renamed = tile.mutableCopy
    renamed.setObjectForKey(data, 'tile-data')
    changed.replaceObjectAtIndexWithObject(index, renamed)
    count++
  }
  if (count === 0) return { status: 'unchanged' }

  // The preferences are read again: writing an outdated list would undo what the user has changed meanwhile.
  if (!defaults.synchronize) return { status: 'read-failed' }
  const now = readPinned()
  if (!isA(now, $.NSArray) || !now.isEqual(before)) return { status: 'changed-concurrently' }
  if (defaults.objectIsForcedForKeyInDomain(PINNED, domain)) return { status: 'managed' }

  defaults.setObjectForKey(changed, PINNED)
  if (!defaults.synchronize) return { status: 'write-failed' }
  const written = readPinned()
  if (!isA(written, $.NSArray) || !written.isEqual(changed))
    return { status: 'verification-failed' }
  return { status: 'updated', count }

  function readPinned(): SystemObject {
    const preferences = defaults.persistentDomainForName(domain)
    return preferences.isNil() ? preferences : preferences.objectForKey(PINNED)
  }

  function isA(value: SystemObject, type: SystemObject): boolean {
    return !value.isNil() && value.isKindOfClass(type)
  }

  /** Whether the tile belongs to this copy of the application and has an old name. */
  function isOutdated(tile: SystemObject): boolean {
    if (!isA(tile, $.NSDictionary) || ObjC.unwrap(tile.objectForKey('tile-type')) !== 'file-tile')
      return false
    const data = tile.objectForKey('tile-data')
    if (
      !isA(data, $.NSDictionary) ||
      !OLD_LABELS.includes(ObjC.unwrap(data.objectForKey('file-label')))
    )
      return false
    const owner = data.objectForKey('bundle-identifier')
    if (!owner.isNil() && ObjC.unwrap(owner) !== bundleId) return false
    const file = data.objectForKey('file-data')
    return isA(file, $.NSDictionary) && isBundleLocation(file.objectForKey('_CFURLString'))
  }

  /** The Dock writes a file address; plain paths come from other tools. */
  function isBundleLocation(value: SystemObject): boolean {
    const location = ObjC.unwrap(value)
    if (typeof location !== 'string') return false
    if (location.startsWith('/')) return resolvePath(location) === bundlePath
    const url = $.NSURL.URLWithString(location)
    if (url.isNil() || ObjC.unwrap(url.scheme) !== 'file') return false
    const host = ObjC.unwrap(url.host) || 'localhost'
    return host === 'localhost' && resolvePath(ObjC.unwrap(url.path) ?? '') === bundlePath
  }

  function resolvePath(file: unknown): unknown {
    return ObjC.unwrap($(file).stringByStandardizingPath.stringByResolvingSymlinksInPath)
  }
}
