/*
 * Checks the macOS command-line link and the two ways of asking for it, the page's command and the
 * install dialog. `setUp` builds a small application bundle in a scratch folder, with a shell
 * script as its installer, so real links are made and removed without touching the system's own
 * place. Tests vary that script, the options or what already lies at the link's path.
 */
import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import { scratchFolder } from '../../../lib/scratch-folder.fixture'
import { createMacCliRegistrationManager, type MacCliOptions } from './cli-link'
import { cliLinkCommands, createCliInstallPrompt } from './cli-offer'

/**
 * Relative, as the installer script links to it; it resolves against the link's folder to the very
 * path that the manager expects.
 */
const PROGRAM = 'Orvodesk.app/Contents/Resources/bundled-ovcore/darwin-arm64/orvodesk'
/**
 * Like the real installer, it is called with `--remove` or with no argument.
 */
const INSTALLER = `rm -f "$LINK"; [ "$1" = --remove ] || ln -s ${PROGRAM} "$LINK"`

function setUp(script = INSTALLER, options: Partial<MacCliOptions> = {}) {
  const folder = scratchFolder()
  const resourcesPath = path.join(folder, 'Orvodesk.app/Contents/Resources')
  const linkPath = path.join(folder, 'orvodesk')
  fs.mkdirSync(path.dirname(path.join(folder, PROGRAM)), { recursive: true })
  fs.writeFileSync(path.join(folder, PROGRAM), '', { mode: 0o755 })
  fs.writeFileSync(
    path.join(resourcesPath, 'install-orvodesk-cli'),
    `#!/bin/sh\nLINK="${linkPath}"\n${script}\n`,
    { mode: 0o755 },
  )
  const link = createMacCliRegistrationManager({
    isPackaged: true,
    platform: 'darwin',
    arch: 'arm64',
    resourcesPath,
    linkPath,
    ...options,
  })
  return { link, linkPath }
}

describe.skipIf(process.platform === 'win32')('the command-line link (needs POSIX)', () => {
  test("another copy's link is replaced, and the own one removed", async () => {
    const { link, linkPath } = setUp()
    // Points into an application that doesn't exist, but its ending is that of a managed link, so
    // it is stale rather than foreign.
    fs.symlinkSync(`/Old/${PROGRAM}`, linkPath)
    expect(link.getStatus().state).toBe('stale')
    expect(await link.install()).toMatchObject({ state: 'installed', enabled: true })
    expect(await link.remove()).toMatchObject({ state: 'missing', enabled: false })
  })

  test.each([
    ['FOREIGN_SYMLINK', (at: string) => fs.symlinkSync('/bin/sh', at)],
    ['LINK_PATH_OCCUPIED', (at: string) => fs.writeFileSync(at, '')],
  ])("%s is somebody else's and stays", async (code, occupy) => {
    const { link, linkPath } = setUp()
    occupy(linkPath)
    await expect(link.install()).rejects.toMatchObject({ code })
    await expect(link.remove()).rejects.toMatchObject({
      code,
      status: { state: 'conflict', reason: code },
    })
    expect(link.getStatus().reason).toBe(code)
  })

  // The rows follow the order of the checks: each passes those before its own. The last one fails
  // because the scratch bundle holds only an arm64 program.
  test.each<[string, Partial<MacCliOptions>]>([
    ['UNSUPPORTED_PLATFORM', { platform: 'win32' }],
    ['UNPACKAGED_APP', { isPackaged: false }],
    ['INVALID_APP_BUNDLE', { resourcesPath: '/opt/Contents/Resources' }],
    [
      'APP_ON_READ_ONLY_VOLUME',
      { resourcesPath: '/Volumes/Image/Orvodesk.app/Contents/Resources' },
    ],
    ['UNSUPPORTED_ARCH', { arch: 'ia32' }],
    ['BUNDLED_CLI_MISSING', { arch: 'x64' }],
  ])('%s installs nothing', async (code, options) => {
    await expect(setUp(INSTALLER, options).link.install()).rejects.toMatchObject({
      code,
      status: { supported: false },
    })
  })

  // An exit code is handed on as a number. A script that kills itself has none, so the general
  // code takes its place. `true` ends well but makes no link, which only the look afterwards
  // reveals.
  test.each([
    [INSTALLER, { succ: true, state: 'installed' }],
    ['exit 3', { succ: false, state: 'missing', error: { code: 3 } }],
    ['kill $$', { succ: false, error: { code: 'CLI_REGISTRATION_UPDATE_FAILED' } }],
    ['true', { succ: false, error: { code: 'CLI_INSTALL_VERIFY_FAILED' } }],
  ])('the page hears how installer %$ ended', async (script, answer) => {
    const { SetOrvodeskCliEnabled } = cliLinkCommands(setUp(script).link)
    expect(await SetOrvodeskCliEnabled!({ text: '{"enabled":true}' } as never)).toMatchObject(
      answer,
    )
  })

  // Response 0 agrees to the installation and 1 declines. What the installer writes to stderr
  // decides between a cancelled authorization, which shows no error, and a failure, whose trimmed
  // text is shown.
  test.each([
    [INSTALLER, 0, 'installed', []],
    [INSTALLER, 1, 'cancelled', []],
    ['echo "User canceled." >&2; exit 1', 0, 'authorization-cancelled', []],
    ['echo " no rights " >&2; exit 1', 0, 'install-failed', ['no rights']],
    ['true', 0, 'install-failed', ['CLI link state after installation: missing']],
  ])('prompt %$, asked twice, shows one dialog', async (script, response, action, errors) => {
    const showMessageBox = vi.fn().mockResolvedValue({ response })
    const window = {} as never
    const { promptForInstall } = createCliInstallPrompt(setUp(script).link, { showMessageBox })
    // Both calls are made before either ends, so they must share one dialog and one outcome.
    expect(await Promise.all([promptForInstall(window), promptForInstall(window)])).toMatchObject([
      { action },
      { action },
    ])
    // The first box is the question; those after it report errors.
    expect(showMessageBox.mock.calls.slice(1).map(([, box]) => box.detail)).toEqual(errors)
  })
})
