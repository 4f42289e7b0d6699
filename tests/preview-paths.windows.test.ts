import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { shareWindows } from '../devshell/wine/fixture.ts'

const windows = await shareWindows()

test("none of Windows' spellings of a path leaves its root", async () => {
  for (const name of ['Downloads/AI_OutPut/a.txt', 'preferred/b.txt', 'secret-document.txt']) {
    fs.mkdirSync(path.dirname(path.join(windows.folder, name)), { recursive: true })
    fs.writeFileSync(path.join(windows.folder, name), '')
  }
  const home = windows.path(windows.folder)
  const root = `${home}\\Downloads\\AI_OutPut`
  fs.mkdirSync(path.join(windows.folder, '.orvodesk'))
  fs.writeFileSync(
    path.join(windows.folder, '.orvodesk', 'storage-settings.json'),
    JSON.stringify({ preferredArtifactRoot: `\\\\?\\${home}\\preferred` }),
  )
  const admitted = [`${root}\\a.txt`, `${root.toUpperCase()}/a.txt`, `${home}\\preferred\\b.txt`]
  const refused = [
    ...['..\\..\\secret-document.txt', '..\\..\\SECRET~1.TXT', '.. \\.. \\secret-document.txt'],
    ...['a.txt:stream', 'a.txt::$DATA', 'NUL', 'CON.txt', 'COM1'],
  ].map(name => `${root}\\${name}`)

  const opened = await windows.run(
    async ({ load }, { home, paths }) => {
      const policy = load<typeof import('../app/src/local-preview/paths/path-policy.ts')>(
        'src/local-preview/paths/path-policy',
      )
      const options = { env: { USERPROFILE: home } }
      const outcomes = await Promise.allSettled(
        paths.map(value => policy.resolveLocalPreviewPath(value, options)),
      )
      return paths.filter((_, index) => outcomes[index]?.status === 'fulfilled')
    },
    {
      home,
      paths: [...admitted, ...refused, `\\\\?\\${root}\\a.txt`, '/Downloads/AI_OutPut/a.txt'],
    },
  )
  expect(opened).toEqual(admitted)
})
