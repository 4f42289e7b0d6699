/** Deploys the runtimes in a real Windows process, with its paths, its 7-Zip and its programs. */
import fs from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { hasWindowsCompiler, shareWindows } from '../devshell/wine/fixture.ts'
import { openWorkspace, quit } from './client.ts'
import { withSampleRuntimes } from './runtimes.ts'

const CORE_SCRIPT = path.join(import.meta.dirname, '..', 'sandbox', 'core', 'main.ts')

const windows = await shareWindows()

async function install(packaged: boolean) {
  const workspace = await openWorkspace({ platform: 'win32', windows, packaged })
  const sample = await withSampleRuntimes(workspace, { windowsNode: windows.path(windows.node) })
  return { workspace, ...sample }
}

test.skipIf(!hasWindowsCompiler)('a first start ends with a core (needs mingw-w64)', async () => {
  const { workspace, executable, platformDir, managed, health } = await install(false)
  // The core is Node.js, which takes its sub-command for a script in the working folder.
  fs.copyFileSync(windows.node, executable)
  // The windows option makes a file URL of a drive path although the test itself runs elsewhere.
  // import needs that form on Windows, where a bare drive letter would be read as a URL scheme.
  const script = pathToFileURL(windows.path(CORE_SCRIPT), { windows: true })
  // Node.js has used up the word daemon as the script's name, so it is put back at index 2: [node,
  // script, ...rest] becomes [node, script, 'daemon', ...rest], which is where a program's own
  // arguments begin.
  const daemon = `process.argv.splice(2, 0, 'daemon'); import(${JSON.stringify(script)})`
  fs.writeFileSync(path.join(platformDir, 'daemon.js'), daemon)

  const client = await workspace.start()
  await client.written('stage=core-lifecycle duration_ms')
  expect(client.output()).toContain(`node.7z directly to ${windows.path(managed)}\\node`)
  expect(await health()).toBeDefined()
  await client.written('into shared venv')
  expect(await quit(client)).toBe(0)
})

test.skipIf(!hasWindowsCompiler)(
  "the installer's prewarm deploys, and leaves its receipt (needs mingw-w64)",
  async () => {
    const { workspace, runtimeHome } = await install(true)
    const { home, stateFolder } = workspace
    // The name has a space and Chinese characters, so the check also covers the quoting and
    // encoding of the argument on its way into the process.
    const receipt = path.join(home, '身份 结果.ini')
    const args = ['--prewarm-resources', `--install-identity-result=${windows.path(receipt)}`]
    expect((await workspace.launch(...args)).code).toBe(0)

    // The line ends are matched as CRLF, and the section has to open the file.
    expect(fs.readFileSync(receipt, 'utf8')).toMatch(/^\[identity\]\r\nschema=1\r\ncode=0\r\n/)
    expect(fs.existsSync(path.join(stateFolder, 'identity', 'device.json'))).toBe(true)
    // Each star stands for one folder, so a tree that lacks its marker lowers the count below
    // five.
    const markers = ['managed/*/.archive-ready.json', 'shared/python/*/.orvodesk-shared-env.json']
    expect(fs.globSync(markers, { cwd: runtimeHome })).toHaveLength(5)
  },
)
