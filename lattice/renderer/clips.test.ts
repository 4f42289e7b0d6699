/** What an export makes of a clip, beside what the editor's preview shows of it: Chromium's own player. */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { HEADLESS_SHELL } from '../../devshell/chromium/headless-shell.ts'
import { stageCompositor } from '../film.fixture.ts'
import { type Browser, type Send, startChromium } from './chromium.ts'
import { createClipFrames } from './clip-frames.ts'
import { CLIP_PROGRAMS, type Compositor, createCompositor, words } from './compositor.ts'
import { type Site, serveSite } from './site.ts'
import { createMix } from './sound.ts'

interface Seen {
  size: [width: number, height: number]
  /** The number of the frame, which stands in its upper half as eight bits. */
  number: number
  /** Of its lower half. */
  colour: number[]
}

const PAGE = `<!doctype html><script>
  const context = new OffscreenCanvas(16, 4).getContext('2d', { willReadFrequently: true })
  function look(picture, ...size) {
    context.drawImage(picture, 0, 0, 16, 4)
    const colourAt = (x, y) => [...context.getImageData(x, y, 1, 1).data].slice(0, 3)
    const bits = [0, 1, 2, 3, 4, 5, 6, 7].map(bit => (colourAt(2 * bit, 0)[1] > 128) << bit)
    return { size, number: bits.reduce((a, b) => a + b), colour: colourAt(8, 3) }
  }
  async function play(src, times) {
    const video = document.createElement('video')
    video.src = URL.createObjectURL(await (await fetch(src)).blob())
    const seen = []
    for (const time of times) {
      await new Promise((resolve, reject) => {
        video.onseeked = () => requestAnimationFrame(() => requestAnimationFrame(resolve))
        video.onerror = () => reject(new Error(video.error.message))
        video.currentTime = time
      })
      seen.push(look(video, video.videoWidth, video.videoHeight))
    }
    return seen
  }
  async function exportFrames(src, times) {
    const seen = []
    for (const time of times) {
      const image = new Image()
      image.src = 'frames?' + new URLSearchParams({ src: new URL(src, location.href).href, time })
      await image.decode()
      seen.push(look(image, image.naturalWidth, image.naturalHeight))
    }
    return seen
  }
</script>`
const TIMES = [0.001, 0.401, 0.901, 1.301, 1.901, 2.401]

/** Whatever the folder is called, ffmpeg finds its files there. */
const folder = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), "it's [all]; a:b, c\\d ")))
const compositor = createCompositor(stageCompositor(folder))
let site: Site
let browser: Browser
let send: Send

beforeAll(async () => {
  fs.writeFileSync(path.join(folder, 'index.html'), PAGE)
  const clips = createClipFrames(compositor, folder)
  site = await serveSite({ bundle: folder, assets: folder, font: '', clips })
  const profile = path.join(folder, 'profile')
  browser = startChromium({ executable: HEADLESS_SHELL, profile, port: site.port })
  const loaded = Promise.withResolvers<void>()
  send = await browser.open({}, method => method === 'Page.loadEventFired' && loaded.resolve())
  await send('Page.enable')
  await send('Page.navigate', { url: `${site.root}index.html` })
  await loaded.promise

  ffmpeg(`${numbered('320x90')} ${H264} plain.mp4`)
  ffmpeg(`-i plain.mp4 -vf select=mod(n\\,7)*(lt(n\\,40)+gt(n\\,60)) -vsync vfr ${H264} phone.mp4`)
  ffmpeg(`-f lavfi -i ${BEEPS} beeps.m4a`)
})

afterAll(async () => {
  await Promise.all([browser.close(), compositor.stop(), site.close()])
  fs.rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
})

const ffmpeg = (args: string) =>
  execFileSync('ffmpeg', ['-v', 'error', '-y', ...words(args)], { cwd: folder })

const H264 = '-c:v libx264 -preset ultrafast -qp 4 -g 30 -pix_fmt yuv420p'
const BEEPS = 'aevalsrc=0.5*sin(2000*PI*t)*lt(mod(t\\,1)\\,0.1):d=3:s=48000'
/** `size` is that of each half. */
const numbered = (size: string) =>
  `-f lavfi -i color=black:s=${size}:r=30:d=3,format=gray,geq=lum=mod(floor(N/pow(2\\,floor(X*8/W)))\\,2)*255,format=rgb24[a];color=0x20a040:s=${size}:r=30:d=3,format=rgb24[b];[a][b]vstack`

async function see(how: 'play' | 'exportFrames', file: string): Promise<Seen[]> {
  const expression = `${how}('public/${file}', ${JSON.stringify(TIMES)})`
  const options = { expression, awaitPromise: true, returnByValue: true }
  const { result, exceptionDetails } = await send('Runtime.evaluate', options)
  if (exceptionDetails) throw new Error(exceptionDetails.exception.description)
  return result.value
}

test.each([
  ['of variable rate, trimmed without re-encoding', 'mp4', '-ss 1.2 -i phone.mp4 -c copy'],
  [
    'with a picture that begins after the sound',
    'mp4',
    '-itsoffset 0.5 -i plain.mp4 -i beeps.m4a -c copy',
  ],
  ['that begins late', 'mp4', '-itsoffset 0.5 -i plain.mp4 -c copy'],
  ['with wide pixels', 'mp4', `-i plain.mp4 -vf setsar=4/3 ${H264}`],
  ['with narrow pixels', 'mp4', `-i plain.mp4 -vf setsar=8/9 ${H264}`],
  ['of 720 lines without colour tags', 'mp4', `${numbered('64x360')} ${H264}`],
  [
    'of 720 lines without colour tags, as VP9',
    'webm',
    `${numbered('64x360')} -c:v libvpx-vp9 -deadline realtime -cpu-used 8 -pix_fmt yuv420p`,
  ],
])('a clip %s looks as in Chromium', async (name, type, args) => {
  const file = `${name.replaceAll(/\W/g, '-')}.${type}`
  ffmpeg(`${args} ${file}`)
  const exported = await see('exportFrames', file)
  const rest = ({ size, number }: Seen) => ({ size, number })
  let played: Seen[] = []
  const play = async () => {
    played = await see('play', file)
    return played.map(rest)
  }
  // On a busy machine the player may show a frame only some time after it has told of it.
  await expect.poll(play).toEqual(exported.map(rest))
  const offBy = exported[0]!.colour.map((part, i) => Math.abs(part - played[0]!.colour[i]!))
  expect(Math.max(...offBy)).toBeLessThan(10)
})

test.each([
  ['arib-std-b67', [140, 71, 78]],
  ['smpte2084', [245, 29, 74]],
])('HDR footage of type %s looks as in Chromium on a graphics processor', async (type, shown) => {
  const tags = `-colorspace bt2020nc -color_primaries bt2020 -color_trc ${type} -color_range tv`
  const colour = 'color=0x996666:s=320x180:r=30:d=3,format=rgb24,scale=out_color_matrix=bt2020'
  ffmpeg(`-f lavfi -i ${colour} ${H264} ${tags} ${type}.mp4`)
  const [frame] = await see('exportFrames', `${type}.mp4`)
  const offBy = shown.map((part, i) => Math.abs(part - frame!.colour[i]!))
  expect(Math.max(...offBy)).toBeLessThan(8)
})

/** Stands for ffmpeg, with clips of five minutes at 30 frames a second, and counts what it is asked for. */
function countDecoding(size: string, frames = 9000) {
  const count = { starts: 0, frames: 0 }
  const packets = Array.from({ length: frames }, (_, i) => `packet|pts_time=${i / 30}|flags=K__`)
  const head = Buffer.alloc(54)
  head.writeUInt32LE(head.length + 4, 2)
  const counting: Compositor = {
    ...compositor,
    read: async () => [`stream|${size}|pix_fmt=yuv420p`, ...packets].join('\n'),
    stream(args) {
      count.starts++
      let next = Math.ceil(Number(args[args.indexOf('-ss') + 1]) * 30)
      const take = async (size: number) => {
        if (size === head.length) return head
        count.frames++
        return Buffer.from(Uint32Array.of(next++).buffer)
      }
      return { take, stop: async () => {} }
    },
  }
  const clips = createClipFrames(counting, folder)
  return { clips, count }
}

test.each([
  ['small', 'width=64|height=36', 2],
  ['large', 'width=1920|height=1080', 1],
])(
  'with one clip more on the screen than decoders, most decoders go on: %s frames',
  async (_name, size, rate) => {
    const { clips, count } = countDecoding(size)
    const files = Array.from({ length: CLIP_PROGRAMS + 1 }, (_, i) => `${i}.mp4`)
    for (let frame = 0; frame < 300; frame++)
      for (const file of files) await clips.at(file, (frame * rate + 0.1) / 30)
    expect(count.starts).toBeLessThan(8 * files.length)
  },
)

test('clips that play again and again start no more decoders the longer the film is', async () => {
  const { clips, count } = countDecoding('width=1280|height=720', 60)
  const files = Array.from({ length: CLIP_PROGRAMS + 1 }, (_, i) => `${i}.mp4`)
  const frames = 3000
  for (let frame = 0; frame < frames; frame++)
    for (const file of files) await clips.at(file, ((frame % 60) + 0.1) / 30)
  expect(count.starts).toBeLessThan(frames / 2)
})

test('with many more clips on the screen than decoders, each frame is decoded once', async () => {
  const { clips, count } = countDecoding('width=1920|height=1080')
  const files = Array.from({ length: 4 * (CLIP_PROGRAMS + 1) }, (_, i) => `${i}.mp4`)
  const frames = 50
  for (let frame = 0; frame < frames; frame++)
    await Promise.all(files.map(file => clips.at(file, (frame + 0.1) / 30)))
  expect(count.frames).toBeLessThan(1.5 * files.length * frames)
})

test('a clip that is on the screen many times, each at another time, is decoded once for each', async () => {
  const { clips, count } = countDecoding('width=1920|height=1080')
  const places = Array.from({ length: CLIP_PROGRAMS + 1 }, (_, i) => 150 * i)
  const frames = 100
  for (let frame = 0; frame < frames; frame++)
    for (const place of places) {
      const [, pixels] = await clips.at('one.mp4', (place + frame + 0.1) / 30)
      expect(pixels.readUInt32LE()).toBe(place + frame)
    }
  expect(count.frames).toBeLessThan(1.5 * places.length * frames)
})

/** Returns the left side of the mix. */
async function mix(
  sources: string[],
  { fps = 30, rate = 1, start = 0, volume = 1 },
): Promise<Float32Array> {
  const file = path.join(folder, 'mix')
  const fileOf = async (src: string) => path.join(folder, src)
  const mix = createMix({ file, fps, compositor, fileOf })
  for (let frame = 0; frame < 3 * fps; frame++) {
    const time = ((frame - start) * rate) / fps
    mix.add(time < 0 ? [] : sources.map(src => ({ src, time, rate, volume })))
  }
  await mix.finish()
  mix.close()
  return new Float32Array(new Uint8Array(fs.readFileSync(file)).buffer).filter(
    (_, i) => i % 2 === 0,
  )
}

test('a mono sound that begins late is heard late, and as loud as its source', async () => {
  ffmpeg('-i plain.mp4 -itsoffset 0.28 -i beeps.m4a -c copy late-sound.mp4')
  const samples = await mix(['late-sound.mp4'], {})
  expect(samples.findIndex(sample => sample > 0.1) / 48_000).toBeCloseTo(0.28, 2)
  expect(samples.reduce((a, b) => Math.max(a, b))).toBeGreaterThan(0.45)
})

test('slow motion that begins at an odd frame does not crackle', async () => {
  ffmpeg('-f lavfi -i sine=200:d=3:r=48000 tone.wav')
  const samples = await mix(['tone.wav'], { fps: 24, rate: 0.5, start: 9 })
  const steps = samples.map((sample, i) => Math.abs(sample - (samples[i - 1] ?? 0)))
  expect(steps.reduce((a, b) => Math.max(a, b))).toBeLessThan(0.01)
})

test('sounds make the same film in whichever order they are mixed', async () => {
  const sources = [200, 300, 500].map(pitch => `${pitch}.wav`)
  for (const name of sources) ffmpeg(`-f lavfi -i sine=${parseInt(name, 10)}:d=3:r=48000 ${name}`)
  const one = await mix(sources, { volume: 0.3 })
  const other = await mix(sources.reverse(), { volume: 0.3 })
  expect(Buffer.compare(Buffer.from(one.buffer), Buffer.from(other.buffer))).toBe(0)
})
