/*
 * Works on a real temporary folder to show what the stored switch reads as, what is written and
 * when writing fails. Each call of openSettings builds a new object, so a value that a later one
 * sees must have come from the file.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { createNotifySettings } from './notify-settings'

let folder: string
let filePath: string
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'notify-settings-'))
  filePath = path.join(folder, 'desktop', 'notify-settings.json')
  // Vitest runs the returned function after each test.
  return () => fs.rmSync(folder, { recursive: true })
})

const openSettings = () => createNotifySettings(filePath, { log: () => {} })

test('notices are on until the user turns them off, and stay off', () => {
  expect(openSettings().isEnabled()).toBe(true)
  // Reading creates neither the file nor its folder.
  expect(fs.readdirSync(folder)).toEqual([])

  expect(openSettings().setEnabled(false)).toEqual({ version: 1, taskDoneNotifyEnabled: false })
  expect(fs.readFileSync(filePath, 'utf8')).toBe(
    '{\n  "version": 1,\n  "taskDoneNotifyEnabled": false\n}\n',
  )
  expect(openSettings().isEnabled()).toBe(false)
})

// Only a real boolean counts, so the text "false" reads as on, and version 2 comes back as 1.
test.each([
  ['{"version":2,"taskDoneNotifyEnabled":false}', false],
  ['{"taskDoneNotifyEnabled":"false"}', true],
  ['null', true],
  ['{"taskDoneNotifyEnabled":fal', true],
])('reads %s as %s and leaves the file alone', (text, enabled) => {
  fs.mkdirSync(path.dirname(filePath))
  fs.writeFileSync(filePath, text)
  expect(openSettings().read()).toEqual({ version: 1, taskDoneNotifyEnabled: enabled })
  expect(fs.readFileSync(filePath, 'utf8')).toBe(text)
})

test('a switch that cannot be stored is an error', () => {
  // A file where the folder belongs makes the write fail.
  fs.writeFileSync(path.join(folder, 'desktop'), 'no folder')
  expect(() => openSettings().setEnabled(false)).toThrow()
  expect(() => openSettings().setEnabled('true' as never)).toThrow('enabled must be boolean')
})
