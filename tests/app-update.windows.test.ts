/** A packaged client on Windows runs the installer through a copy of the managed runtime's Node.js. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { hasWindowsCompiler, shareWindows } from '../devshell/wine/fixture.ts'
import updates, { updateEnvironment } from '../sandbox/services/updates.ts'
import { openWorkspace, until } from './client.ts'
import { withSampleCore } from './core.ts'

const VERSION = '99.0.0'

const windows = await shareWindows()

/** Fails the first time with exit code 5; the second time it gives the installation its new version. */
function compileInstaller(resources: string) {
  const inResources = (name: string) => JSON.stringify(windows.path(path.join(resources, name)))
  const source = `#include <direct.h>
    #include <stdio.h>
    #include <string.h>
    int main(int count, char **arguments) {
      if (count != 2 || strcmp(arguments[1], "-UPDATE=1")) return 1;
      if (_mkdir(${inResources('app')}) == 0) return 5;
      fputs("{\\"version\\":\\"${VERSION}\\"}", fopen(${inResources('app/package.json')}, "w"));
    }`
  return fs.readFileSync(windows.compile('setup.exe', source))
}

test.skipIf(!hasWindowsCompiler)(
  'the shell package is preferred, comes back after a failed installer, and is installed by the retry (needs mingw-w64)',
  async () => {
    const workspace = await openWorkspace({ platform: 'win32', windows, packaged: true })
    const { home, stateFolder } = workspace
    const core = withSampleCore(workspace)
    windows.compile(core.executable, 'int main(void) { return 1; }') // a broken core must not stop an update
    const installer = compileInstaller(core.resources)
    const managed = path.join(stateFolder, 'runtime', `win32-${process.arch}`, 'managed')
    fs.copyFileSync(windows.node, path.join(managed, 'node', 'node.exe'))
    for (const appName of ['orvodesk', 'ovdesktop'])
      workspace.stateOf(updates).offer(appName, installer, { version: VERSION })
    Object.assign(workspace.env, updateEnvironment(workspace, home), {
      DEVSHELL_SWITCHES: JSON.stringify(workspace.args), // the helper starts the client without arguments
      DEVSHELL_DIALOG_ANSWERS: '[{"button":"立即重试"}]',
    })

    const client = workspace.open({ signedIn: true })
    // On Windows every later process inherits this one's output, and would keep it open.
    client.process.on('exit', () => {
      for (const stream of client.process.stdio) stream?.destroy()
    })
    const page = await client.devicePage()
    await page.command('CheckUpdates')
    await page.click('#updates-install')
    expect(await client.ended).toBe(0)
    const failure = /桌面壳 未能完成更新\s+\w+NONZERO（安装器退出码 5） -> 立即重试/
    await until('the failure dialog', () => failure.test(client.log()))
    const [, pid] = (await until('the new version', () =>
      client
        .log()
        .split('stage=single-instance')
        .at(-1)!
        .match(/pid=(\d+).*outcome=completed.*stage=window-ready/s),
    ))!
    onTestFinished(async () => void (await windows.run((_, pid) => process.kill(pid), Number(pid))))
    const folder = path.join(stateFolder, 'desktop', 'app-updates', 'ovdesktop')
    await until('the clean-up', () => fs.readdirSync(folder).join() === 'install-helper.log')
    const fetched = workspace.requests.map(({ url }) => String(url).split('/updates/')[1])
    expect(fetched.filter(Boolean)).toEqual([`ovdesktop-${VERSION}`])
  },
  240_000, // three starts
)
