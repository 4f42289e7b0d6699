/** Animated pictures on the film's clock: browsers play them on one of their own. */
import { type RefObject, useLayoutEffect, useRef } from 'react'
import { readTimes } from './animation-times.ts'
import { asset } from './assets.ts'
import { hold } from './hold.ts'
import { useFrame, usePlayback, useVideoSize } from './stage.tsx'

interface Animation {
  /** When each frame ends, in milliseconds. */
  ends: number[]
  plays: number
  /** Resolves to the address of a picture that is shown at once. */
  picture(frame: number): Promise<string>
}

/** Those files in `public` that are animated pictures: a constant of the bundle. GIFs may be left out. */
declare const LATTICE_ANIMATIONS: string[] | undefined

/** Browsers show frames that claim to be this short for a tenth of a second. */
const TOO_SHORT = 10
const INSTEAD = 100

const animations = new Map<string, Promise<Animation | undefined>>()
const sources = new WeakMap<Element, string>()

/** The address of the whole animation, of which the element shows a single frame. */
export const animationSource = (element: Element) => sources.get(element)

/** Lets an image that is animated show the frame of its time, counted from the start of its sequence. */
export function useAnimation(ref: RefObject<HTMLImageElement>, src = '') {
  const time = (useFrame() / useVideoSize().fps) * 1000
  const { playing } = usePlayback()
  const wanted = useRef<string>()
  const mayMove = mayBeAnimated(src)

  useLayoutEffect(() => {
    if (!mayMove) return
    const image = ref.current!
    sources.set(image, new URL(src, location.href).href)
    return () => {
      wanted.current = undefined
      sources.delete(image)
    }
  }, [ref, src, mayMove])

  useLayoutEffect(() => {
    if (!mayMove) return
    const show = async () => {
      const animation = await animationOf(src)
      if (!animation) return
      const frame = frameAt(animation, time)
      wanted.current = `${frame} ${src}`
      const picture = await animation.picture(frame)
      if (wanted.current === `${frame} ${src}` && ref.current) ref.current.src = picture
    }
    // While the film plays, it doesn't wait for the next picture.
    const release = playing ? () => {} : hold(`animation ${src}`)
    // A picture that can't be read this way stays to the browser, which also tells when it is missing.
    void show()
      .catch(() => {})
      .finally(release)
    return release
  }, [ref, src, mayMove, time, playing])
}

export const mayBeAnimated = (src: string) => isGif(src) || isAnimation(src)

/** What an animated picture in a style shows after so many milliseconds; the address itself when it is a still one. */
export async function pictureAt(src: string, time: number): Promise<string> {
  const animation = await animationOf(src, true)
  return animation ? animation.picture(frameAt(animation, time)) : src
}

const isGif = (src: string) => /^data:image\/gif[;,]|^[^?#]*\.gif([?#]|$)/i.test(src)

/** Still pictures, nearly all there are, stay to the browser and are loaded only once. */
function isAnimation(src: string): boolean {
  if (typeof LATTICE_ANIMATIONS === 'undefined' || src.startsWith('data:')) return false
  addresses ??= new Set(LATTICE_ANIMATIONS.map(file => addressOf(asset(file))))
  return addresses.size > 0 && addresses.has(addressOf(src))
}

/** Those of the animations. */
let addresses: Set<string> | undefined

const addressOf = (src: string) =>
  URL.canParse(src, location.href) ? new URL(src, location.href).href.replace(/[?#].*/, '') : ''

function frameAt({ ends, plays }: Animation, time: number): number {
  const length = ends.at(-1)!
  // Film and picture round their times differently.
  const at = time + 1
  const isOver = at >= length * plays
  return isOver ? ends.length - 1 : ends.findIndex(end => at % length < end)
}

function animationOf(src: string, isInStyle = false) {
  const key = `${isInStyle} ${src}`
  if (!animations.has(key)) animations.set(key, readAnimation(src, isInStyle))
  return animations.get(key)!
}

async function readAnimation(src: string, isInStyle: boolean): Promise<Animation | undefined> {
  const data = await (await fetch(src)).arrayBuffer()
  const { type, durations } = readTimes(data)
  const decoder = new ImageDecoder({ data, type, preferAnimation: true })
  await decoder.tracks.ready
  const { frameCount, repetitionCount } = decoder.tracks.selectedTrack!
  const ends: number[] = []
  for (const duration of durations.slice(0, frameCount))
    ends.push((ends.at(-1) ?? 0) + (duration > TOO_SHORT ? duration : INSTEAD))
  if (ends.length < 2) return
  const pictures = new Map<number, Promise<HTMLImageElement>>()
  const pictureOf = (frame: number): Promise<HTMLImageElement> => {
    const picture =
      pictures.get(frame) ??
      readPicture(decoder, frame, isInStyle).catch(error => {
        if (!frame) throw error
        return pictureOf(frame - 1) // a damaged end repeats its last frame
      })
    pictures.set(frame, picture)
    return picture
  }
  return {
    ends,
    plays: repetitionCount + 1,
    picture: async frame => (await pictureOf(frame)).src,
  }
}

/** An element that takes over the address of a loaded picture shows it without a gap. */
async function readPicture(
  decoder: ImageDecoder,
  frame: number,
  isInStyle: boolean,
): Promise<HTMLImageElement> {
  const { image } = await decoder.decode({ frameIndex: frame })
  const canvas = new OffscreenCanvas(image.displayWidth, image.displayHeight)
  canvas.getContext('2d')!.drawImage(image, 0, 0)
  image.close()
  const picture = new Image()
  // Styles load without CORS, whatever a page has `Image` do, and Chromium would load the picture again.
  if (isInStyle) picture.crossOrigin = null
  picture.src = URL.createObjectURL(await canvas.convertToBlob())
  await picture.decode()
  return picture
}
