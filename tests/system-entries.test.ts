import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import application from '../app/package.json' with { type: 'json' }
import { openWorkspace } from './client.ts'

const ID = 'com.velk.orvodesk.desktop'

function write(file: string, content = '') {
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, content, { mode: 0o755 })
}

function writeBundle(bundle: string, id: string) {
  const values = Object.entries({
    CFBundleIdentifier: id,
    CFBundleShortVersionString: application.version,
  })
  write(
    path.join(bundle, 'Contents/Info.plist'),
    values.map(([key, value]) => `<key>${key}</key><string>${value}</string>`).join(''),
  )
}

test('an installed Mac client registers its extensions, keeps one disabled, and offers its command', async () => {
  const workspace = await openWorkspace({ platform: 'darwin', packaged: true })
  const { resources } = workspace.installation!
  const bundle = path.resolve(resources, '../..')
  const extension = (name: string) =>
    path.join(bundle, `Contents/PlugIns/OrvodeskShare${name}.appex`)
  writeBundle(bundle, ID)
  writeBundle(extension(''), `${ID}.share`)
  for (const name of ['Organize', 'Image'])
    writeBundle(extension(name), `${ID}.share.${name.toLowerCase()}`)
  for (const program of ['install-orvodesk-cli', `bundled-ovcore/darwin-${process.arch}/orvodesk`])
    write(path.join(resources, program))
  workspace.machine.write('applications', { '/Gone/Orvodesk.app': ID })
  workspace.machine.write('extensions', {
    [extension('Image')]: { id: `${ID}.share.image`, version: '1.0.0', mark: '-' },
  })

  const client = await workspace.start()
  await client.written('[system-share] registration=registered')
  expect(workspace.machine.read('applications', {})).toEqual({ [bundle]: ID })
  expect(Object.values(workspace.machine.read('extensions', {}))).toMatchObject([
    { mark: '+' },
    { mark: '+' },
    { mark: '-', version: application.version },
  ])

  expect(await (await client.page()).command('GetOrvodeskCliStatus')).toMatchObject({
    succ: true,
    state: 'missing',
  })
  await client.evaluate(({ mainWindow }) =>
    mainWindow().webContents.sendInputEvent({ type: 'keyDown', keyCode: 'I', modifiers: ['meta'] }),
  )
  await client.written('[orvodesk-cli] shortcut action=cancelled')
})

test('an installed Windows client registers its share target and its Send To shortcut', async () => {
  const workspace = await openWorkspace({ platform: 'win32', packaged: true })
  const programs = ['Target', 'Organize', 'Image', 'Registration'].map(
    name => `OrvodeskShare${name}.exe`,
  )
  const pictures = ['Logo44', 'Logo150', 'StoreLogo'].map(name => `Assets/${name}.png`)
  for (const file of [...programs, ...pictures, 'OrvodeskShare.msix', 'resources.pri'])
    write(path.join(workspace.installation!.resources, 'windows-share', file))
  const client = await workspace.start()
  await client.written('[system-share] target=registered')
  await client.written('[system-share] sendto=registered')
})
