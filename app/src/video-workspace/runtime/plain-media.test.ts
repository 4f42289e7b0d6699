/** Videos and sounds in the preview's page. */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { openStudio } from './preview.fixture'

/**
 * One second of 30 frames. The fragmented form is needed because the output is a pipe: a usual MP4
 * has its index completed by seeking back. The arguments are split at spaces, so none may contain
 * one.
 */
const clip = () => {
  const source = '-v error -f lavfi -i testsrc=s=64x36:r=30:d=1 -pix_fmt yuv420p -bf 0'
  const output = '-movflags frag_keyframe+empty_moov -f mp4 -'
  return execFileSync('ffmpeg', `${source} ${output}`.split(' '))
}
/**
 * 90 frames at 30 a second make three seconds, longer than the clip, so that its end and its
 * repetition can both be seen.
 */
const scene = { id: 'one', name: '一', durationFrames: 90, elements: [] }
const film = { version: 2 as const, width: 480, height: 270, fps: 30, scenes: [scene] }

const FILM = `
import { asset } from 'lattice'
import { useRef } from 'react'
export default function Film() {
  const own = useRef()
  return <>
    <video id="once" src={asset('second.mp4')} autoPlay muted />
    <video id="again" src={asset('second.mp4')} autoPlay muted loop />
    <video id="still" src={asset('second.mp4')} />
    <video id="own" src={asset('second.mp4')} ref={own} />
    <video id="none" src={asset('none.mp4')} autoPlay />
    <audio src={asset('none.mp3')} autoPlay />
  </>
}`

test("a plain video follows the film's time, and a missing one holds nothing", async () => {
  const files = { 'One.tsx': FILM, 'public/second.mp4': clip() }
  const studio = await openStudio(film, { one: 'One.tsx' }, files)
  onTestFinished(studio.close)
  await studio.open()
  // `seek` returns only when the frame is reported complete, so a missing file that held the
  // picture would make the test time out here.
  const times = async (frame: number) => {
    await studio.seek(frame)
    return studio.inPage(() =>
      Array.from(
        document.querySelectorAll<HTMLVideoElement>('video:not(#none)'),
        ({ id, currentTime }) => `${id} ${currentTime.toFixed(2)}`,
      ),
    )
  }
  // Neither starts by itself: one lacks `autoPlay`, the other has a ref as well. Both stay at
  // their beginning.
  const rest = ['still 0.00', 'own 0.00']
  expect(await times(15)).toEqual(['once 0.50', 'again 0.50', ...rest])
  // Frame 75 is at 2.5 s. The clip of one second has stopped at its end, while the looping one is
  // halfway through its third round.
  expect(await times(75)).toEqual(['once 1.00', 'again 0.50', ...rest])
}, 60_000)

const LATE = `
import { asset, hold } from 'lattice'
import { useEffect, useRef } from 'react'
export default function Late() {
  const box = useRef()
  useEffect(() => {
    const release = hold('the video')
    const video = document.createElement('video')
    video.onloadeddata = () => {
      box.current.append(video)
      release()
    }
    Object.assign(video, { muted: true, preload: 'auto', src: asset('second.mp4') })
  }, [])
  return <div ref={box} />
}`

test('a picture is taken of a film that loads a video before it puts it into the page', async () => {
  const files = { 'Late.tsx': LATE, 'public/second.mp4': clip() }
  const studio = await openStudio(film, { one: 'Late.tsx' }, files)
  onTestFinished(studio.close)
  // While it loads, the video is in no document, so only the film's own `hold` can tell the page
  // to wait for it.
  await studio.open('captureFrame=0')
  await studio.next('frame-ready', { ready: true })
  expect(await studio.inPage(() => document.querySelectorAll('video').length)).toBe(1)
}, 60_000)

const FOOTAGE = `
import { asset, Clip } from 'lattice'
export default () => <Clip src={asset('cut.mp4')} />`

test('a film opens though Chromium cannot decode a clip of it', async () => {
  const folder = scratchFolder()
  const ffmpeg = (args: string) =>
    execFileSync('ffmpeg', ['-v', 'error', ...args.split(' ')], { cwd: folder })
  // With open groups, frames shown just before a keyframe may refer to the group before it.
  // Copying the stream without encoding it anew can then leave frames whose references were cut
  // away.
  const openGroups = '-c:v libx264 -x264-params open-gop=1:keyint=30:min-keyint=30'
  ffmpeg(`-f lavfi -i testsrc=s=320x180:r=30:d=8 -pix_fmt yuv420p ${openGroups} whole.mp4`)
  ffmpeg('-ss 2.7 -i whole.mp4 -t 4 -c copy cut.mp4')
  const files = {
    'One.tsx': FOOTAGE,
    'public/cut.mp4': fs.readFileSync(path.join(folder, 'cut.mp4')),
  }
  const studio = await openStudio(film, { one: 'One.tsx' }, files)
  onTestFinished(studio.close)
  for (const query of ['', 'captureFrame=0']) {
    await studio.open(query)
    await studio.seek(15)
    // Makes sure that the clip really fails to decode; otherwise the completed `seek` above would
    // prove nothing.
    const isBroken = await studio.inPage(() => !!document.querySelector('video')!.error)
    expect(isBroken).toBe(true)
  }
}, 60_000)
