/*
 * Fills a scratch folder with pictures drawn by ffmpeg and checks which of them `animationsIn`
 * reports, also for a folder that doesn't exist and for files that can't be opened.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { animationsIn } from './animations'

test('finds the pictures that move, in all folders', () => {
  const folder = scratchFolder()
  // A folder with a picture's name passes the filter by extension, so only the `isFile` check
  // keeps it out.
  fs.mkdirSync(path.join(folder, '图片', 'folder.png'), { recursive: true })
  const draw = (...args: string[]) =>
    execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc=s=32x18:d=1', ...args], {
      cwd: folder,
    })
  draw('-frames:v', '1', 'still.png')
  draw('-f', 'apng', 'moving.png')
  draw('图片/moving.webp')
  fs.writeFileSync(path.join(folder, 'empty.png'), '')
  expect(animationsIn(folder)).toEqual(['moving.png', '图片/moving.webp'])
  expect(animationsIn(path.join(folder, 'none'))).toEqual([])

  // `statSync` still succeeds, so the error comes up at the opening and must turn both moving
  // pictures into still ones.
  const open = vi.spyOn(fs, 'openSync').mockImplementation(() => {
    throw new Error('EBUSY: resource busy or locked')
  })
  const found = animationsIn(folder)
  open.mockRestore()
  expect(found).toEqual([])
})
