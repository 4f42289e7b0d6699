import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { shareWindows } from '../devshell/wine/fixture.ts'
import { changedParts } from '../office-runtime/package/archives.fixture.ts'
import { openWorkspace } from './client.ts'
import { connectAgent } from './editor-agent.ts'
import { showOffice } from './office.ts'
import { CHANGES, sample } from './office-samples.ts'

/** Opens a file for reading and locks it for other programs. Node.js has no name for this flag. */
const FOR_ITSELF = 0x10000000

const windows = await shareWindows()

test('a workbook that another program holds open may become a copy, and is saved once that lets go', async () => {
  const workspace = await openWorkspace({ platform: 'win32', windows })
  const client = await workspace.start({ signedIn: true })
  const office = await showOffice(workspace, client)
  const original = sample('xlsx')
  const file = office.write('销售 #1.xlsx', original)
  const document = { ...(await office.open(windows.path(file))), read: () => fs.readFileSync(file) }
  await CHANGES.xlsx(await connectAgent(workspace), document, '改')

  const reader = await client.evaluate(
    (_, { file, alone }) => process.getBuiltinModule('node:fs').openSync(file, alone),
    { file: document.file, alone: FOR_ITSELF },
  )
  expect([await document.save(), await document.isDirty()]).toEqual([false, true])
  expect(document.read().equals(original)).toBe(true)
  expect(await client.evaluate(({ user }) => user.dialogs.at(-1))).toMatchObject({
    message: expect.stringMatching(/其他程序|another program/),
    buttons: expect.arrayContaining([expect.stringMatching(/副本|copy/)]),
  })

  await client.evaluate(
    (_, reader) => process.getBuiltinModule('node:fs').closeSync(reader),
    reader,
  )
  expect(await document.save()).toBe(true)
  expect(await changedParts(original, document.read())).toContain('xl/worksheets/sheet1.xml')
  expect(fs.readdirSync(path.dirname(file))).toEqual([path.basename(file)])
})
