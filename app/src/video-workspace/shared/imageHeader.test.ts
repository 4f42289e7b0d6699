import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { IMAGE_START, isImage, readImageHeader } from './imageHeader'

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
  expect(isImage(content.subarray(0, IMAGE_START))).toBe(true)
  expect(readImageHeader(content)).toEqual({ width: 300, height: 70, isAnimated })
})

test('reads the size of a bitmap of the oldest kind', () => {
  const content = Buffer.from('424d00000000000000001a0000000c0000002c01460001001800', 'hex')
  expect(readImageHeader(content)).toEqual({ width: 300, height: 70, isAnimated: false })
})

test.each([
  '',
  'BMI,weight,height\n21.5,70,180\n',
  '\x89PNG\r\n\x1a\n',
  'GIF89a',
  '<svg width="9" height="9"/>',
])('finds no size in %j', text =>
  expect(readImageHeader(Buffer.from(text, 'latin1'))).toBeUndefined(),
)

test("doesn't follow empty parts to the end of a huge file", () => {
  const read = (start: string, fill: number) => {
    const content = Buffer.alloc(2 ** 24, fill)
    Buffer.from(start, 'hex').copy(content)
    return readImageHeader(content)
  }
  const png = read('89504e470d0a1a0a0000000d494844520000012c00000046', 0)
  expect(png).toEqual({ width: 300, height: 70, isAnimated: false })
  expect(() => read('ffd8ff', 0)).toThrow('too many parts')
  expect(() => read('4749463839612c01460000000021', 1)).toThrow('too many parts')
})
