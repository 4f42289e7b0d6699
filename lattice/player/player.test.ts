import { execFileSync } from 'node:child_process'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { HEADLESS_SHELL } from '../../devshell/chromium/headless-shell.ts'
import { bundleFilm } from '../film.fixture.ts'
import { startChromium } from '../renderer/chromium.ts'
import { createClipFrames } from '../renderer/clip-frames.ts'
import { createCompositor } from '../renderer/compositor.ts'
import { serveSite } from '../renderer/site.ts'

/** A page that plays a film; runs scripts there, which find `player`, `hold` and `until`. */
async function openPlayer(source: string, frames = 30) {
  const film = await bundleFilm(source, {
    size: { width: 320, height: 180, fps: 30, frames },
    page: `
      import { createElement, createRef } from 'react'
      import { flushSync } from 'react-dom'
      import { createRoot } from 'react-dom/client'
      import { Player } from '@lattice/player'
      import { hold } from 'lattice'
      import { Film } from 'film'
      const ref = createRef()
      const root = createRoot(document.getElementById('root'))
      flushSync(() => root.render(createElement(Player, { ref, component: Film, input: {}, ...SIZE })))
      const until = async condition => {
        while (!condition()) await new Promise(requestAnimationFrame)
      }
      Object.assign(window, { player: ref.current, hold, until })`,
  })
  const clips = createClipFrames(createCompositor('/usr/bin'), film.folder)
  const site = await serveSite({ bundle: film.bundle, assets: '', font: '', clips })
  const profile = path.join(film.folder, 'profile')
  const browser = startChromium({ executable: HEADLESS_SHELL, profile, port: site.port })
  onTestFinished(async () => {
    await browser.close()
    site.close()
  })
  let tellLoaded = () => {}
  const loaded = new Promise<void>(resolve => {
    tellLoaded = resolve
  })
  const send = await browser.open({}, (method, { name }) => {
    if (method === 'Runtime.bindingCalled' && name === 'loaded') tellLoaded()
  })
  await send('Runtime.enable')
  await send('Runtime.addBinding', { name: 'loaded' })
  await send('Page.addScriptToEvaluateOnNewDocument', {
    source: `addEventListener('load', () => 'player' in window && loaded(''))`,
  })
  await send('Page.enable')
  await send('Page.navigate', { url: `${site.root}index.html` })
  await loaded
  return async (script: string) => {
    const expression = `(async () => { ${script} })()`
    const how = { expression, awaitPromise: true, returnByValue: true }
    const { result, exceptionDetails } = await send('Runtime.evaluate', how)
    if (exceptionDetails) throw new Error(exceptionDetails.exception.description)
    return result.value
  }
}

test('the clock follows real time, and stands while something holds the frame', async () => {
  const run = await openPlayer(`
    import { useFrame } from 'lattice'
    export const Film = () => <p>{useFrame()}</p>`)
  expect(await run(`player.seek(7); return document.querySelector('p').textContent`)).toBe('7')
  const { events, frames } = await run(`
    const events = []
    for (const name of ['play', 'waiting', 'resume', 'pause', 'ended']) player.on(name, () => events.push(name))
    let now = 0
    let draw
    performance.now = () => now
    window.requestAnimationFrame = callback => void (draw = callback)
    const frameAfter = milliseconds => {
      now += milliseconds
      draw()
      return player.frame
    }
    player.play()
    const frames = [frameAfter(110)]
    const release = hold('a test')
    frames.push(frameAfter(5000))
    release()
    frames.push(frameAfter(110), frameAfter(5000))
    return { events, frames }`)
  expect(frames).toEqual([10, 10, 13, 29])
  expect(events).toEqual(['play', 'waiting', 'resume', 'ended'])
})

test('a sound that gets another source keeps its audio element', async () => {
  const run = await openPlayer(`
    import { Sequence, Sound, useFrame } from 'lattice'
    window.elements = []
    window.Audio = class extends Audio {
      constructor() {
        super()
        elements.push(this)
      }
    }
    export const Film = () => <>
      <Sound src={useFrame() < 10 ? 'data:,first' : 'data:,second'} />
      <Sequence start={15}><Sound src="data:,other" /></Sequence>
    </>`)
  const sources = await run(`
    player.seek(10)
    player.seek(15)
    return elements.map(element => element.src)`)
  expect(sources).toEqual(['data:,second', 'data:,other'])
})

test('a film with a sound at the highest speed goes on when that is late', async () => {
  const run = await openPlayer(`
    import { Sound } from 'lattice'
    export const Film = () => <><Sound src="data:,none" rate={16} /><p>film</p></>`)
  const text = await run(`
    player.play()
    await until(() => player.frame > 5)
    return document.querySelector('p')?.textContent`)
  expect(text).toBe('film')
})

test('a clip that stands shows its frame, and holds the film until it does', async () => {
  const source = '-f lavfi -i testsrc=s=64x36:r=30:d=20 -pix_fmt yuv420p'
  const output = '-movflags frag_keyframe+empty_moov -f mp4 -'
  const clip = execFileSync('ffmpeg', `-v error ${source} ${output}`.split(' '))
  const run = await openPlayer(
    `
    import { Clip, Sequence } from 'lattice'
    const src = 'data:video/mp4;base64,${clip.toString('base64')}'
    export const Film = () => <Sequence start={5}><Clip src={src} skip={3} rate={2} /></Sequence>`,
    300,
  )
  const time = await run(`
    player.seek(10)
    window.clip = document.querySelector('video')
    await until(() => clip.readyState >= 2 && !clip.seeking)
    return clip.currentTime`)
  expect(time).toBeCloseTo((3 + 5 * 2) / 30 + 0.001, 4)
  await run(`
    const waiting = new Promise(resolve => player.on('waiting', resolve))
    clip.currentTime = 0 // as if it had fallen behind
    player.play()
    await waiting
    player.pause()`)
  const seeks = await run(`
    player.seek(5)
    await until(() => clip.readyState === 4 && !clip.seeking)
    let [seeks, isFast] = [0, false]
    clip.onseeking = () => player.isPlaying && seeks++
    clip.onratechange = () => { isFast ||= clip.playbackRate > 2 }
    player.play()
    const now = performance.now.bind(performance)
    let late = 150 // the clip, which plays at double speed, is late by 0.3 seconds
    performance.now = () => now() + late
    player.on('resume', () => { late += 150 }) // on a busy machine the film has waited for the clip
    await until(() => (isFast || seeks) && clip.playbackRate === 2)
    return seeks`)
  expect(seeks, 'a clip that is a little late catches up without a stop').toBe(0)
})
