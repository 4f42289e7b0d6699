import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { isImage, readImageHeader } from './imageHeader'

test.each([
  ['png', '', false],
  ['png', '-f apng', true],
  ['gif', '', false],
  ['gif', '', true],
  ['webp', '', false],
  ['webp', '-lossless 1', false],
  ['webp', '', true],
  ['jpg', '', false],
  ['bmp', '', false],
  ['avif', '', false],
  ['avif', '', true],
])('reads the size of a %s file %s and whether it is animated: %s', (type, how, isAnimated) => {
  const file = path.join(scratchFolder(), `a.${type}`)
  const source = ['-f', 'lavfi', '-i', 'testsrc=size=300x70:rate=5:duration=1']
  const options = [...how.split(' ').filter(Boolean), ...(isAnimated ? [] : ['-frames:v', '1'])]
  execFileSync('ffmpeg', ['-v', 'error', ...source, ...options, file])
  const content = fs.readFileSync(file)
  expect(isImage(content.subarray(0, 16))).toBe(true)
  expect(readImageHeader(content)).toEqual({ width: 300, height: 70, isAnimated })
})

test.each(['', '\x89PNG\r\n\x1a\n', 'GIF89a', '<svg width="9" height="9"/>'])(
  'finds no size in %j',
  text => expect(readImageHeader(Buffer.from(text, 'latin1'))).toBeUndefined(),
)
