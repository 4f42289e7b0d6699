import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readTimes } from './animation-times.ts'

test.each([
  ['gif', 'gif', [130, 120, 120]],
  ['png', 'apng', [125, 125, 125]],
  ['webp', 'webp', [125, 125, 125]],
  ['avif', 'avif', [125, 125, 125]],
])('reads how long each frame of a %s file is shown', (type, format, durations) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'times-'))
  onTestFinished(() => fs.rmSync(folder, { recursive: true }))
  const file = path.join(folder, 'file')
  const source = '-v error -f lavfi -i testsrc=s=64x36:r=8 -frames:v 3'
  execFileSync('ffmpeg', [...`${source} -f ${format}`.split(' '), file])
  const data = new Uint8Array(fs.readFileSync(file)).buffer
  expect(readTimes(data)).toEqual({ type: `image/${type}`, durations })
})
