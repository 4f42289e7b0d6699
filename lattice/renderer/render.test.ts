import { execFileSync, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { findChromium } from '../../devshell/chromium/chromium.ts'
import { HEADLESS_SHELL } from '../../devshell/chromium/headless-shell.ts'
import { bundleFilm, renderFilm } from '../film.fixture.ts'

const ffmpeg = (...args: string[]) =>
  execFileSync('ffmpeg', ['-v', 'error', '-y', ...args], { maxBuffer: 2 ** 28 })

/** The brightness of each frame at a place, as one of these steps; videos are allowed to be a little off. */
const STEP = 12
function readSteps(film: string, width: number, height: number) {
  const pixels = ffmpeg('-i', film, '-vf', 'format=gray', '-f', 'rawvideo', '-')
  return (x: number, y: number) =>
    numbers(pixels.length / width / height).map(frame =>
      Math.round(pixels[(frame * height + y) * width + x]! / STEP),
    )
}

const numbers = (count: number) => [...Array(count).keys()]

test('each frame shows what belongs to it, in order, complete, and sounds on time', async () => {
  const frames = 20
  const film = await bundleFilm(
    `import { asset, Clip, hold, Picture, ramp, Sequence, Sound, useFrame } from 'lattice'
    import { useEffect, useLayoutEffect, useRef, useState } from 'react'

    const box = (left, background) => ({ position: 'absolute', left, width: 40, height: 180, background })
    const gray = step => \`rgb(\${step * ${STEP}},\${step * ${STEP}},\${step * ${STEP}})\`

    /** Draws the right thing only after a while. */
    function Late({ frame }) {
      const [shown, setShown] = useState(-1)
      useLayoutEffect(() => {
        const release = hold('late')
        setTimeout(() => { setShown(frame); release() }, 5)
        return release
      }, [frame])
      return <div style={box(40, gray(shown))} />
    }

    /** Draws a clip on a canvas, as films do to change its colours. */
    function Copy() {
      const [clip, canvas] = [useRef(), useRef()]
      useEffect(() => {
        requestAnimationFrame(function draw() {
          canvas.current.getContext('2d').drawImage(clip.current, 0, 0)
          requestAnimationFrame(draw)
        })
      }, [])
      return <>
        <Clip src={asset('numbers.mp4')} ref={clip} hidden />
        <canvas ref={canvas} width="40" height="36" style={box(200)} />
      </>
    }

    /** Draws once the frame has been laid out and shown, as films do that measure their words. */
    function Settled({ frame }) {
      const canvas = useRef()
      useEffect(() => {
        const draw = () => {
          const context = canvas.current.getContext('2d')
          context.fillStyle = gray(frame)
          context.fillRect(0, 0, 40, 180)
        }
        requestAnimationFrame(() => requestAnimationFrame(draw))
      }, [frame])
      return <canvas ref={canvas} width="40" height="180" style={box(240)} />
    }

    export function Film() {
      const frame = useFrame()
      return <>
        <Copy />
        <Settled frame={frame} />
        <div style={box(0, gray(frame))} />
        <Late frame={frame} />
        <style>{'.clip video { width: 100%; height: 100% }'}</style>
        <div className="clip" style={box(80)}>
          <Clip src={asset('numbers.mp4')} style={{ objectFit: 'fill' }} controls />
        </div>
        <div style={box(120, \`url(\${asset('white.png')})\`)} />
        <Sequence start={4}><Picture src={asset('white.png')} style={box(160)} /></Sequence>
        <svg style={box(280)}>
          <rect width="40" height="180"><animate attributeName="fill" from="#000" to="#fff" dur="1s" repeatCount="indefinite" /></rect>
        </svg>
        <Sequence start={6} frames={12}>
          <Sound src={asset('tone.wav')} volume={now => ramp(now, [0, 6, 11], [1, 1, 0])} />
        </Sequence>
      </>
    }`,
    { size: { width: 320, height: 180, fps: 30, frames } },
  )
  const file = (name: string) => path.join(film.project, 'public', name)
  const numbered = `color=s=64x36:r=30:d=1,format=yuv420p,geq=lum='16+N*${STEP}*219/255':cb=128:cr=128`
  ffmpeg('-f', 'lavfi', '-i', numbered, '-c:v', 'libx264', '-qp', '1', file('numbers.mp4'))
  ffmpeg('-f', 'lavfi', '-i', 'color=white:s=40x180', '-frames:v', '1', file('white.png'))
  ffmpeg(
    '-f',
    'lavfi',
    '-i',
    'sine=1000:d=2,volume=6,aformat=channel_layouts=stereo',
    file('tone.wav'),
  )

  const output = await renderFilm(film)
  const stepsAt = readSteps(output, 320, 180)
  expect(stepsAt(16, 80)).toEqual(numbers(frames))
  expect(stepsAt(56, 80)).toEqual(numbers(frames))
  expect(stepsAt(96, 80)).toEqual(numbers(frames))
  expect(stepsAt(216, 80)).toEqual(numbers(frames))
  expect(stepsAt(256, 80)).toEqual(numbers(frames))
  expect(stepsAt(136, 80)).toEqual(numbers(frames).map(() => 21))
  expect(new Set(stepsAt(296, 80)).size, 'an animation of SVG moves').toBeGreaterThan(1)
  expect(stepsAt(176, 80)).toEqual(numbers(frames).map(frame => (frame < 4 ? 0 : 21)))

  const pcm = ffmpeg('-i', output, '-ac', '1', '-ar', '48000', '-f', 'f32le', '-')
  const samples = new Float32Array(pcm.buffer.slice(pcm.byteOffset, pcm.byteOffset + pcm.length))
  const loudest = (from: number, to: number) =>
    Math.max(...samples.subarray(from * 1600, to * 1600).map(Math.abs))
  const start = samples.findIndex(sample => Math.abs(sample) > 0.1) / 48
  expect(start).toBeGreaterThan(199)
  expect(start).toBeLessThan(201)
  const full = loudest(8, 11)
  expect(loudest(14, 15) / full).toBeCloseTo(0.6, 1)
  expect(loudest(18.5, 20) / full).toBeLessThan(0.02)
  expect(fs.existsSync(`${output}.partial`)).toBe(false)
})

test('what a film shows once it is loaded is in every frame', async () => {
  const frames = 40
  const film = await bundleFilm(
    `import { asset, Sound, useFrame } from 'lattice'
    import { useEffect, useState } from 'react'
    const box = left => ({ position: 'absolute', left, width: 80, height: 180 })

    function Photo({ src }) {
      const [isLoaded, setLoaded] = useState(false)
      return <img src={src} onLoad={() => setLoaded(true)} style={{ ...box(0), opacity: isLoaded ? 1 : 0 }} />
    }
    function Data({ src }) {
      const [data, setData] = useState()
      useEffect(() => void fetch(src).then(answer => answer.json()).then(setData), [])
      return data ? <><div style={{ ...box(80), ...data.style }} /><Sound src={asset(data.sound)} /></> : null
    }
    export function Film() {
      const frame = useFrame()
      return <>
        <Photo key={'photo' + frame} src={asset('photo.jpg') + '?' + frame} />
        <Data key={'data' + frame} src={asset('data.json') + '?' + frame} />
      </>
    }`,
    { size: { width: 320, height: 180, fps: 30, frames } },
  )
  const file = (name: string) => path.join(film.project, 'public', name)
  // A large one, since the film often hears of a small one in time.
  const photo = 'color=white:s=1600x1000,noise=alls=60'
  ffmpeg('-f', 'lavfi', '-i', photo, '-frames:v', '1', '-q:v', '2', file('photo.jpg'))
  ffmpeg('-f', 'lavfi', '-i', 'sine=1000:d=2', file('tone.wav'))
  fs.writeFileSync(file('data.json'), '{"style":{"background":"white"},"sound":"tone.wav"}')

  const output = await renderFilm(film)
  const stepsAt = readSteps(output, 320, 180)
  for (const x of [40, 120]) expect(stepsAt(x, 90).filter(step => step < 15)).toEqual([])
  const pcm = ffmpeg('-i', output, '-ac', '1', '-f', 'u8', '-')
  expect(Math.max(...pcm)).toBeGreaterThan(135)
})

test('plain videos and sounds play and repeat, and a missing one leaves its place empty', async () => {
  const frames = 20
  const film = await bundleFilm(
    `import { asset } from 'lattice'
    import { PlainMedia } from 'lattice-source'
    import { useState } from 'react'
    const box = left => ({ position: 'absolute', left, width: 80, height: 180, objectFit: 'fill' })
    function Late({ src }) {
      const [look, setLook] = useState()
      const onLoadedMetadata = ({ currentTarget: { duration, videoWidth } }) =>
        duration < 1 && setLook({ width: videoWidth })
      const onLoadedData = () => setLook(look => look && { ...look, opacity: 1 })
      const style = { ...box(240), opacity: 0, ...look }
      return <PlainMedia tag="video" src={src} autoPlay loop {...{ style, onLoadedMetadata, onLoadedData }} />
    }
    export const Film = () => <div style={{ width: 320, height: 180, background: 'white' }}>
      <Late src={asset('recording.webm')} />
      <PlainMedia tag="video" src={asset('steps.mp4')} autoPlay loop muted style={box(0)} />
      <PlainMedia tag="video" src={asset('steps.mp4')} style={box(80)} />
      <PlainMedia tag="video" src={asset('none.mp4')} autoPlay style={box(160)} />
      <PlainMedia tag="audio" src={asset('beep.wav')} autoPlay loop />
    </div>`,
    { size: { width: 320, height: 180, fps: 30, frames } },
  )
  const file = (name: string) => path.join(film.project, 'public', name)
  const steps = `color=s=64x36:r=30,format=yuv420p,geq=lum='16+N*${STEP}*219/255':cb=128:cr=128`
  const encoding = ['-frames:v', '8', '-c:v', 'libx264', '-qp', '1']
  ffmpeg('-f', 'lavfi', '-i', steps, ...encoding, file('steps.mp4'))
  ffmpeg('-f', 'lavfi', '-i', 'aevalsrc=0.5*lt(t\\,0.1):d=0.25:s=48000', file('beep.wav'))
  // What is written to a pipe doesn't begin with its length.
  const recording = ['-frames:v', '8', '-c:v', 'libvpx-vp9', '-lossless', '1', '-f', 'webm', '-']
  fs.writeFileSync(file('recording.webm'), ffmpeg('-f', 'lavfi', '-i', steps, ...recording))

  const output = await renderFilm(film)
  const stepsAt = readSteps(output, 320, 180)
  expect(stepsAt(40, 90)).toEqual(numbers(frames).map(frame => frame % 8))
  expect(stepsAt(120, 90)).toEqual(numbers(frames).map(() => 0))
  expect(stepsAt(200, 90)).toEqual(numbers(frames).map(() => 21))
  const asInChromium = numbers(frames).map(frame => frame % 7) // the last frame's time is the length
  expect(stepsAt(280, 90)).toEqual(asInChromium)
  const silence = ['-af', 'silencedetect=n=-20dB:d=0.1', '-f', 'null', '-']
  const { stderr } = spawnSync('ffmpeg', ['-i', output, ...silence], { encoding: 'utf8' })
  const beeps = [...stderr.matchAll(/silence_end: ([\d.]+)/g)].map(([, time]) => Number(time))
  expect(beeps).toEqual([expect.closeTo(0.25, 2), expect.closeTo(0.5, 2)])
})

test('animated pictures follow the film, and what is transparent in them or in a clip stays so', async () => {
  const frames = 20
  const film = await bundleFilm(
    `import { asset, Clip, Layer, Picture, Sequence } from 'lattice'
    import { useAnimatedBackground } from 'lattice-source'
    const box = left => ({ position: 'absolute', left, width: 80, height: 180, objectFit: 'fill' })
    const Native = ({ children }) => useAnimatedBackground(children)
    const behind = 'url("' + asset('steps.gif') + '") 0 0 / 100% 100%'
    export const Film = () => <div style={{ width: 320, height: 180, background: 'white' }}>
      <Sequence start={2}><Picture src={asset('steps.gif')} style={box(0)} /></Sequence>
      <Picture src={asset('damaged.gif')} style={{ ...box(0), top: 100 }} />
      <Clip src={asset('steps.webm')} style={box(80)} />
      <Picture src={asset('steps.png')} style={box(160)} />
      <Picture src={asset('steps.webp')} style={box(240)} />
      <Sequence start={2}><Layer style={{ ...box(0), height: 40, background: behind }} /></Sequence>
      <svg style={box(160)}>
        <Native><image href={asset('steps.webp')} width="80" height="40" /></Native>
      </svg>
    </div>`,
    {
      size: { width: 320, height: 180, fps: 30, frames },
      animations: ['steps.png', 'steps.webp'],
    },
  )
  const steps = (name: string, rate: number, filter: string, ...encoding: string[]) => {
    const source = `color=s=64x36:r=${rate}:d=0.66,format=rgba,geq=r='N*${STEP}':g='N*${STEP}':b='N*${STEP}':a='255*lt(X,32)'`
    const file = path.join(film.project, 'public', name)
    ffmpeg('-f', 'lavfi', '-i', source, '-vf', filter, ...encoding, file)
  }
  const palette = 'split[a][b];[a]palettegen[p];[b][p]paletteuse=dither=none'
  steps('steps.gif', 10, palette)
  const folder = path.join(film.project, 'public')
  const whole = fs.readFileSync(path.join(folder, 'steps.gif'))
  fs.writeFileSync(path.join(folder, 'damaged.gif'), whole.fill(1, whole.length - 250))
  steps('steps.webm', 30, 'format=yuva420p', '-c:v', 'libvpx-vp9', '-lossless', '1')
  steps('steps.png', 10, 'null', '-f', 'apng', '-plays', '0')
  steps('steps.webp', 10, 'null', '-lossless', '1', '-loop', '0')

  const stepsAt = readSteps(await renderFilm(film), 320, 180)
  const white = numbers(frames).map(() => 21)
  const fromSecond = numbers(frames).map(frame => (frame < 2 ? 21 : Math.floor((frame - 2) / 3)))
  expect(stepsAt(20, 90)).toEqual(fromSecond)
  expect(stepsAt(20, 20), 'behind a layer').toEqual(fromSecond)
  const threeSteps = numbers(frames).map(frame => Math.min(2, Math.floor((frame % 12) / 3)))
  expect(stepsAt(20, 140), 'a damaged end repeats the frame before it').toEqual(threeSteps)
  expect(stepsAt(60, 90)).toEqual(white)
  expect(stepsAt(100, 90)).toEqual(numbers(frames))
  expect(stepsAt(140, 90)).toEqual(white)
  const everyThird = numbers(frames).map(frame => Math.floor(frame / 3))
  expect(stepsAt(180, 90)).toEqual(everyThird)
  expect(stepsAt(180, 20), 'in a drawing').toEqual(everyThird)
  expect(stepsAt(260, 90)).toEqual(everyThird)
})

describe('an export fails with the reason', () => {
  test.each([
    ['a picture is missing', `<Picture src={asset('none.png')} />`, 'This picture cannot be shown'],
    [
      'a sound is missing',
      `<Sound src={asset('none.mp3')} />`,
      'This file is missing: public/none.mp3',
    ],
    [
      'a sound lies elsewhere',
      `<Sound src="https://example.com/a.mp3" />`,
      'Not a file of this project',
    ],
    ['a component throws', `<Series><p /></Series>`, 'A Series takes only SeriesItem elements'],
    [
      'a component throws many lines',
      `{(() => { throw new Error('no' + '\\n'.repeat(400_000) + 'end') })()}`,
      /^no\n+end$/,
    ],
  ])('%s', async (_name, content, message) => {
    const film = await bundleFilm(`
      import { asset, Picture, Series, Sound } from 'lattice'
      export const Film = () => <>${content}</>`)
    await expect(renderFilm(film, { browsers: 1 })).rejects.toThrow(message)
    expect(fs.readdirSync(film.folder)).not.toContain('film.mp4')
  })

  test('the frames of a clip would take all memory', async () => {
    const film = await bundleFilm(`
      import { asset, Clip } from 'lattice'
      export const Film = () => <Clip src={asset('vast.mov')} />`)
    const source = 'color=s=8208x8208:r=1:d=1,format=gray'
    const file = path.join(film.project, 'public', 'vast.mov')
    ffmpeg('-f', 'lavfi', '-i', source, '-c:v', 'mjpeg', '-strict', '-2', file)
    await expect(renderFilm(film, { browsers: 1 })).rejects.toThrow(/cannot be shown.*vast.mov/)
  })
})

test('a film reaches no other address, not even on this computer', async () => {
  const asked = vi.fn()
  const server = http.createServer((request, response) => {
    asked(request.url)
    response.end()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  const { port } = server.address() as AddressInfo
  const film = await bundleFilm(`
    import { hold } from 'lattice'
    const release = hold('the answer')
    const addresses = ['http://127.0.0.1:${port}', 'http://localhost:${port}', 'https://example.com']
    Promise.allSettled(addresses.map(address => fetch(address, { mode: 'no-cors' }))).then(results => {
      if (results.some(({ status }) => status === 'fulfilled')) throw new Error('reached')
      release()
    })
    export const Film = () => null`)
  await renderFilm(film, { browsers: 1 })
  expect(asked).not.toHaveBeenCalled()
})

test.each([HEADLESS_SHELL, findChromium()])(
  'a film opens no pages, stores nothing and downloads nothing in %s',
  async browser => {
    const film = await bundleFilm(`
      import { hold } from 'lattice'
      const release = hold('what it stores')
      const blob = new Blob(['a program'])
      const link = { href: URL.createObjectURL(blob), download: 'tool.exe' }
      Object.assign(document.createElement('a'), link).click()
      const isOpen = !!window.open('about:blank')
      const opening = indexedDB.open('store')
      opening.onupgradeneeded = () => opening.result.createObjectStore('store')
      opening.onsuccess = () => {
        const change = opening.result.transaction('store', 'readwrite')
        change.objectStore('store').put(blob, 1)
        change.oncomplete = () => { throw new Error('stored') }
        change.onabort = release
      }
      opening.onerror = release
      if (isOpen) throw new Error('opened')
      export const Film = () => null`)
    vi.stubEnv('HOME', film.folder)
    onTestFinished(() => void vi.unstubAllEnvs())
    await renderFilm(film, { browsers: 1, browser })
    expect(fs.globSync('**/tool.exe*', { cwd: film.folder })).toEqual([])
  },
)

test('a sound is heard that is shorter than a frame', async () => {
  const film = await bundleFilm(
    `import { asset, Sound } from 'lattice'
    export const Film = () => <Sound src={asset('tone.wav')} />`,
    { size: { width: 320, height: 180, fps: 0.2, frames: 2 } },
  )
  ffmpeg('-f', 'lavfi', '-i', 'sine=d=3', path.join(film.project, 'public', 'tone.wav'))
  const pcm = ffmpeg('-i', await renderFilm(film), '-ac', '1', '-ar', '8000', '-f', 'u8', '-')
  const heard = [...pcm].map(sample => sample !== 128)
  expect(heard.lastIndexOf(true) / 8000).toBeCloseTo(3, 0)
})

test('stopping ends a film whose script never does, and leaves no process or file', async () => {
  const film = await bundleFilm(
    `import { useFrame } from 'lattice'
    export function Film() {
      while (useFrame() >= 15);
      return null
    }`,
    { size: { width: 320, height: 180, fps: 30, frames: 20 } },
  )
  const stop = new AbortController()
  const onProgress = () => stop.abort(new Error('enough'))
  const rendered = renderFilm(film, { browsers: 1, signal: stop.signal, onProgress })
  await expect(rendered).rejects.toThrow('enough')
  expect(fs.readdirSync(film.folder).filter(name => name.startsWith('film'))).toEqual([])
  const processes = () => spawnSync('pgrep', ['-f', film.folder], { encoding: 'utf8' }).stdout
  await vi.waitFor(() => expect(processes()).toBe(''))
})

test('many clips and sounds run no more programs than there are cores, which end at once when stopped', async () => {
  const cores = os.availableParallelism()
  const film = await bundleFilm(`
    import { asset, Clip, Sound } from 'lattice'
    const many = Array.from({ length: ${cores + 1} }, (_, i) => i)
    export const Film = () => many.flatMap(i => [
      <Clip key={'clip' + i} src={asset(i + '.mp4')} />,
      <Sound key={'sound' + i} src={asset('0.mp4')} skip={i} />,
    ])`)
  const files = numbers(cores + 1).map(i => path.join(film.project, 'public', `${i}.mp4`))
  const sources = 'testsrc=s=64x36:r=30:d=1[out0];sine=d=1[out1]'
  ffmpeg('-f', 'lavfi', '-i', sources, '-pix_fmt', 'yuv420p', files[0]!)
  for (const file of files.slice(1)) fs.copyFileSync(files[0]!, file)

  const programs = () => {
    const { stdout } = spawnSync('pgrep', ['-f', `^${film.folder}/compositor`], {
      encoding: 'utf8',
    })
    return stdout.split('\n').length - 1
  }
  const counts: number[] = []
  const stop = new AbortController()
  let ended: Promise<void> | undefined
  const onProgress = (progress: number) => {
    counts.push(programs())
    if (progress < 1) return
    stop.abort(new Error('enough'))
    ended = vi.waitFor(() => expect(programs()).toBe(0), { timeout: 2000 })
  }
  const rendered = renderFilm(film, { browsers: 1, signal: stop.signal, onProgress })
  await expect(rendered).rejects.toThrow('enough')
  await ended
  expect(Math.max(...counts)).toBeGreaterThan(1)
  expect(Math.max(...counts)).toBeLessThanOrEqual(cores)
})

test('the memory of an export does not grow with its length', async () => {
  const film = await bundleFilm(
    `import { asset, Picture, useFrame } from 'lattice'
    export const Film = () => <Picture src={asset('noise.png')} style={{ marginLeft: useFrame() }} />`,
    { size: { width: 640, height: 360, fps: 30, frames: 45 } },
  )
  const noise = path.join(film.project, 'public', 'noise.png')
  ffmpeg('-f', 'lavfi', '-i', 'nullsrc=s=640x360,geq=random(1)*255', '-frames:v', '1', noise)
  setFlagsFromString('--expose-gc')
  const collectGarbage = runInNewContext('gc')
  const used: number[] = []
  const onProgress = () => {
    collectGarbage()
    const { heapUsed, arrayBuffers } = process.memoryUsage()
    used.push((heapUsed + arrayBuffers) / 2 ** 20)
  }
  await renderFilm(film, { browsers: 1, onProgress })
  expect(used.at(-1)! - used[15]!).toBeLessThan(5)
})

test('a browser that cannot draw on command takes pictures', async () => {
  const film = await bundleFilm(`
    import { useFrame } from 'lattice'
    const gray = step => \`rgb(\${step * ${STEP}},\${step * ${STEP}},\${step * ${STEP}})\`
    export const Film = () => <div style={{ height: 180, background: gray(useFrame()) }} />`)
  const output = await renderFilm(film, { browsers: 1, browser: findChromium() })
  expect(readSteps(output, 320, 180)(99, 99)).toEqual(numbers(12))
})
