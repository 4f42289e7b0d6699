/*
 * Runs the real script that refreshMacDockName builds and judges it by its effect on a plain
 * object that stands for the Dock's preferences. The runTool from createMac evaluates the script
 * in a separate context, where doubles of `$` and `ObjC` wrap that object, and hands back the
 * printed JSON; for killall it merely answers with empty output. Because the object outlives a
 * single run, a test can check both the returned status and what was written, and then refresh
 * again. The synchronize and isForced hooks receive the number of synchronizations so far, which
 * lets a test disturb one chosen step.
 */
import { isDeepStrictEqual } from 'node:util'
import vm from 'node:vm'
import { expect, test, vi } from 'vitest'
import { type MacDockNameOptions, refreshMacDockName } from './mac-dock-name'

/**
 * This and NAME have to equal the application's own constants, which refreshMacDockName passes to
 * the script. Otherwise every run would end in one of the two mismatch results.
 */
const BUNDLE_ID = 'com.velk.orvodesk.desktop'
const BUNDLE = '/Applications/欧沃Desk.app'
/**
 * Percent-encoded and with a slash at the end, so a match requires the script to compare the
 * decoded path and not the text.
 */
const BUNDLE_URL = `file://${encodeURI(BUNDLE)}/`
const NAME = '欧沃Desk'
const OLD_NAME = '欧沃Desk桌面版'
const EMPTY = { 'persistent-apps': [] }

test("renames this copy's outdated tiles alone and then restarts this user's Dock", async () => {
  // A round trip through JSON would turn this Buffer into an ordinary object, and the comparison
  // below would fail.
  const bookmark = Buffer.from([1, 0, 255])
  const outdated = {
    GUID: 1234,
    'tile-data': {
      book: bookmark,
      'bundle-identifier': BUNDLE_ID,
      'file-data': { _CFURLString: BUNDLE_URL, _CFURLStringType: 15 },
      'file-label': OLD_NAME,
    },
    'tile-type': 'file-tile',
  }
  // Each of these fails a check of isOutdated: another folder, a foreign host, a scheme other than
  // file, an unusable or absent address, a label that is not an old one, another owner, or an
  // entry of another kind.
  const others = [
    createTile({ location: '/Users/me/Applications/欧沃Desk.app' }),
    createTile({ location: BUNDLE_URL.replace('file://', 'file://server') }),
    createTile({ location: BUNDLE_URL.replace('file:', 'https:') }),
    createTile({ location: 'no address' }),
    createTile({ location: undefined }),
    createTile({ label: 'Mine' }),
    createTile({ label: NAME }),
    createTile({ owner: 'com.example.other' }),
    { ...createTile(), 'tile-type': 'directory-tile' },
    { 'tile-type': 'spacer-tile' },
    'not a tile',
  ]
  // Four tiles qualify: the complete one, one with the other old label, a plain path and no owner,
  // one whose address names localhost, and one whose path leads to the bundle only once links are
  // resolved.
  const mac = createMac({
    tiles: [
      ...others,
      outdated,
      createTile({ label: '欧沃 Desk 桌面版', location: BUNDLE, owner: undefined }),
      createTile({ location: BUNDLE_URL.replace('file://', 'file://localhost') }),
      createTile({ location: '/Alias/欧沃Desk.app' }),
    ],
  })

  expect(await refresh(mac)).toEqual({ status: 'updated', count: 4 })
  // The untouched tiles keep their places among the renamed ones, and the unrelated autohide
  // setting survives the write.
  expect(mac.dock).toEqual({
    'persistent-apps': [
      ...others,
      { ...outdated, 'tile-data': { ...outdated['tile-data'], 'file-label': NAME } },
      createTile({ label: NAME, location: BUNDLE, owner: undefined }),
      createTile({ label: NAME, location: BUNDLE_URL.replace('file://', 'file://localhost') }),
      createTile({ label: NAME, location: '/Alias/欧沃Desk.app' }),
    ],
    autohide: true,
  })
  const limits = { encoding: 'utf8', timeout: 5000, killSignal: 'SIGKILL', maxBuffer: 65536 }
  expect(mac.runTool.mock.calls).toEqual([
    [
      '/usr/bin/osascript',
      ['-l', 'JavaScript', '-e', expect.any(String), expect.any(String)],
      limits,
    ],
    ['/usr/bin/killall', ['-u', '501', 'Dock'], limits],
  ])

  // All labels are right now, so only the script runs again and the Dock is not restarted: 2 calls
  // before plus 1 makes 3.
  expect(await refresh(mac)).toEqual({ status: 'unchanged' })
  expect(mac.runTool).toHaveBeenCalledTimes(3)
})

// The script synchronizes before its first reading (1), before reading again (2) and after writing
// (3). Emptying the list at turn 2 looks like a change by the user, at turn 3 like a write that
// did not last. Object.assign returns the dock, which is truthy, so those synchronizations
// themselves still succeed.
test.each<[string, Parameters<typeof createMac>[0]]>([
  ['identity-mismatch', { info: undefined }],
  ['identity-mismatch', { info: { CFBundleIdentifier: 'com.example.other' } }],
  ['display-name-mismatch', { info: { CFBundleIdentifier: BUNDLE_ID } }],
  ['managed', { isForced: () => true }],
  ['managed', { isForced: synchronized => synchronized === 2 }],
  ['not-pinned', { tiles: undefined }],
  ['read-failed', { synchronize: turn => turn !== 1 }],
  ['read-failed', { synchronize: turn => turn !== 2 }],
  [
    'changed-concurrently',
    { synchronize: (turn, dock) => turn !== 2 || Object.assign(dock, EMPTY) },
  ],
  ['write-failed', { synchronize: turn => turn !== 3 }],
  [
    'verification-failed',
    { synchronize: (turn, dock) => turn !== 3 || Object.assign(dock, EMPTY) },
  ],
])('%s leaves the Dock running', async (status, state) => {
  const mac = createMac(state)
  expect(await refresh(mac)).toEqual({ status })
  // The single call is the script; a restart of the Dock would be a second one.
  expect(mac.runTool).toHaveBeenCalledTimes(1)
})

// Each path breaks one rule of macAppBundle: the executable's folder is not MacOS, the folder
// above is not Contents, the bundle lacks the .app ending, or the path is relative.
test.each<[string, Partial<MacDockNameOptions>]>([
  ['skipped', { platform: 'win32' }],
  ['skipped', { isPackaged: false }],
  ['invalid-bundle', { executablePath: `${BUNDLE}/Contents/Frameworks/orvodesk` }],
  ['invalid-bundle', { executablePath: `${BUNDLE}/MacOS/orvodesk` }],
  ['invalid-bundle', { executablePath: '/opt/orvodesk/Contents/MacOS/orvodesk' }],
  ['invalid-bundle', { executablePath: 'Desk.app/Contents/MacOS/orvodesk' }],
])('%s without any tool: %o', async (status, options) => {
  const mac = createMac()
  expect(await refresh(mac, options)).toEqual({ status })
  expect(mac.runTool).not.toHaveBeenCalled()
})

test('no trouble with the tools gets out', async () => {
  const mac = createMac()
  // This output is not JSON, so parsing it throws, which must end in the same result as a tool
  // that rejects.
  mac.runTool.mockResolvedValueOnce({ stdout: 'execution error' })
  expect(await refresh(mac)).toEqual({ status: 'failed' })
  mac.runTool.mockRejectedValueOnce(new Error('timeout'))
  expect(await refresh(mac)).toEqual({ status: 'failed' })

  const updated = { stdout: '{"status":"updated","count":1}\n' }
  mac.runTool.mockResolvedValueOnce(updated).mockRejectedValueOnce(new Error('no such process'))
  expect(await refresh(mac)).toEqual({ status: 'updated-reload-failed' })
  // User 0 is refused before killall is called. The earlier calls are cleared so that the one
  // counted below is the script's.
  mac.runTool.mockClear().mockResolvedValueOnce(updated)
  expect(await refresh(mac, { userId: 0 })).toEqual({ status: 'updated-reload-failed' })
  expect(mac.runTool).toHaveBeenCalledTimes(1)
})

function refresh(mac: ReturnType<typeof createMac>, options: Partial<MacDockNameOptions> = {}) {
  return refreshMacDockName({
    isPackaged: true,
    platform: 'darwin',
    executablePath: `${BUNDLE}/Contents/MacOS/orvodesk`,
    userId: 501,
    runTool: mac.runTool,
    ...options,
  })
}

function createTile(changes: { label?: string; location?: string; owner?: string } = {}) {
  // Spreading lets an explicit undefined replace the default, which is how a tile without owner or
  // location is made. Defaults in the destructuring would put the value back.
  const { label, location, owner } = {
    label: OLD_NAME,
    location: BUNDLE_URL,
    owner: BUNDLE_ID,
    ...changes,
  }
  return {
    'tile-type': 'file-tile',
    'tile-data': {
      'file-label': label,
      'file-data': { _CFURLString: location },
      'bundle-identifier': owner,
    },
  }
}

/** A Mac with one application, whose `osascript` runs the script over plain data. */
function createMac(
  changes: {
    info?: Record<string, string>
    tiles?: unknown[]
    isForced?: (synchronized: number) => boolean
    /** Given how often it was called; a falsy answer is a failure. */
    synchronize?: (turn: number, dock: object) => unknown
  } = {},
) {
  const { info, tiles, isForced, synchronize } = {
    info: { CFBundleIdentifier: BUNDLE_ID, CFBundleDisplayName: NAME },
    tiles: [createTile()],
    isForced: () => false,
    synchronize: () => true,
    ...changes,
  }
  // Kept outside runTool, so a second refresh sees what the first has written.
  const dock: Record<string, unknown> = { 'persistent-apps': tiles, autohide: true }

  const runTool = vi.fn<NonNullable<MacDockNameOptions['runTool']>>(async (_file, args) => {
    // Only the osascript call starts with `-l`; anything else is taken as the restart and
    // succeeds.
    if (args[0] !== '-l') return { stdout: '' }
    let synchronized = 0
    const defaults = {
      // A getter, because the script calls this method by merely naming it. Each reading counts as
      // one synchronization.
      get synchronize() {
        synchronized++
        return Boolean(synchronize(synchronized, dock))
      },
      objectIsForcedForKeyInDomain: () => isForced(synchronized),
      persistentDomainForName: (name: string) =>
        toNative(name === 'com.apple.dock' ? dock : undefined),
      setObjectForKey(list: Native, key: string) {
        dock[key] = list.value
      },
    }
    const bundle = {
      isNil: () => info === undefined,
      bundleIdentifier: toNative(info?.CFBundleIdentifier),
      infoDictionary: toNative(info),
    }
    const $ = Object.assign(toNative, {
      NSArray: Array.isArray,
      NSDictionary: isDictionary,
      NSBundle: {
        bundleWithPath: (file: string) => (file === BUNDLE ? bundle : toNative(undefined)),
      },
      NSUserDefaults: { alloc: { initWithSuiteName: () => defaults } },
      NSURL: { URLWithString: parseAddress },
    })
    const ObjC = {
      import() {},
      // Only strings are unwrapped, so a script that tried to unwrap a tile or a list would get
      // undefined.
      unwrap: ({ value }: Native) => (typeof value === 'string' ? value : undefined),
    }
    // Drops `-l`, `JavaScript`, `-e` and the script itself, which leaves the target's JSON as
    // argv[0].
    const argv = args.slice(4)
    // The new context has just these three names besides the language's own, so a script that
    // referred to anything in its module would throw here.
    return { stdout: `${vm.runInNewContext(`${args[3]}\nrun(argv)`, { $, ObjC, argv })}\n` }
  })
  return { dock, runTool }
}

interface Native {
  value: unknown
  [member: string]: unknown
}

const isDictionary = (value: unknown) =>
  typeof value === 'object' && !Array.isArray(value) && !Buffer.isBuffer(value)

/** Like the system's objects, one without value knows nothing but `isNil`, and only copies change. */
function toNative(value: unknown, isCopy = false): Native {
  // Any other member is missing, so a script that forgets to ask isNil throws, and the test sees
  // `failed` instead of the expected status.
  if (value === undefined) return { value, isNil: () => true }
  const items = value as Record<string | number, unknown>
  const get = (key: string | number) => toNative(items[key])
  // Wrapped items are stored as their plain values, so the dock stays comparable with ordinary
  // data.
  const set = (key: string | number, item: string | Native) => {
    items[key] = typeof item === 'string' ? item : item.value
  }
  return {
    value,
    isNil: () => false,
    // The classes given in `$` are predicates such as Array.isArray, so asking for the kind means
    // calling one.
    isKindOfClass: (isOfClass: (value: unknown) => boolean) => isOfClass(value),
    isEqual: (other: Native) => isDeepStrictEqual(value, other.value),
    count: items.length,
    objectAtIndex: Array.isArray(value) && get,
    objectForKey: isDictionary(value) && get,
    replaceObjectAtIndexWithObject: isCopy && set,
    setObjectForKey: isCopy && ((item: string | Native, key: string) => set(key, item)),
    // The copy is shallow: a nested dictionary is still shared and read-only until it is copied
    // itself, as the script does with `tile-data`.
    get mutableCopy() {
      return toNative(Array.isArray(value) ? [...value] : { ...items }, true)
    },
    get stringByStandardizingPath() {
      return toNative(value)
    },
    get stringByResolvingSymlinksInPath() {
      // Treats /Alias as a link to /Applications, so `/Alias/欧沃Desk.app` resolves to the bundle's
      // path.
      return toNative(String(value).replace(/^\/Alias\//, '/Applications/'))
    },
  }
}

function parseAddress(text: string) {
  const [, scheme, host, file] = /^(\w+):\/\/([^/]*)(\/.*?)\/?$/.exec(text) ?? []
  if (!file) return toNative(undefined)
  const parts = { scheme: toNative(scheme), host: toNative(host || undefined) }
  return { ...toNative(text), ...parts, path: toNative(decodeURIComponent(file)) }
}
