/** Pictures, videos and sounds that follow the frame clock. */
import {
  type ComponentPropsWithoutRef,
  createElement,
  forwardRef,
  type RefObject,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { flushSync } from 'react-dom'
import { useAnimation } from './animation.ts'
import { heldBy, hold } from './hold.ts'
import { addSound, giveBackAudio, type SoundNow, takeAudio } from './sounds.ts'
import { useFrame, usePlayback, useVideoSize } from './stage.tsx'

interface Timed {
  src: string
  /** Leaves out this much of the source's start, in frames of the video. */
  skip?: number
  rate?: number
  /** 0 to 1, or a function of the frame in the sequence. */
  volume?: number | ((frame: number) => number)
  muted?: boolean
}

/** What only a plain element can do. */
type Plain = Pick<SoundNow, 'loop' | 'isOptional'>

/** A source's frame begins up to half a millisecond after its exact time, as some formats count milliseconds. */
const ROUNDING_SECONDS = 0.001
/** Below this an element that plays is left alone: each correction can be heard. */
const DRIFT_SECONDS = 0.2
/** Up to this it catches up by its speed. Of many clips at once each starts late, and a jump would stop them all. */
const JUMP_SECONDS = 1
const CATCH_UP = 1.2
/** Chromium throws for a speed beyond these. */
const SPEEDS = { least: 1 / 16, most: 16 }
/** An element that runs dry for a shorter time holds up nothing. */
const DRY_MS = 300
/** The `readyState` of an element that can show its frame, and of one that can play on. */
const HAS_FRAME = 2
const CAN_PLAY = 3

/** A picture. The frame waits until it has been loaded. */
export const Picture = forwardRef<HTMLImageElement, ComponentPropsWithoutRef<'img'>>(
  function Picture({ src, ...rest }, outer) {
    const ref = useShared(outer)
    useLayoutEffect(() => {
      const image = ref.current!
      if (!image.complete || !image.naturalWidth) return holdUntilLoaded(image, src)
    }, [src, ref])
    useAnimation(ref, src)
    return <img alt="" decoding="sync" {...rest} src={src} ref={ref} />
  },
)

/** Returns how to wait no longer. */
function holdUntilLoaded(
  image: HTMLImageElement,
  src: string | undefined,
  { onLoaded = async () => {}, isOptional = false } = {},
): () => void {
  const release = hold(`picture ${src}`)
  image.onload = () => void onLoaded().finally(release)
  image.onerror = () => {
    // At once, so that an export hears of it before the frame counts as ready.
    if (!isOptional) reportError(new Error(`This picture cannot be shown: ${src}`))
    release()
  }
  return release
}

/** What an `img` in a film's source becomes. Unlike a picture it neither holds the frame while it loads nor fails. */
export const PlainImage = forwardRef<HTMLImageElement, ComponentPropsWithoutRef<'img'>>(
  function PlainImage(props, outer) {
    const ref = useShared(outer)
    useAnimation(ref, props.src)
    // biome-ignore lint/a11y/useAltText: it has what the film's author gave it.
    return <img {...props} ref={ref} />
  },
)

type ClipProps = Timed & Omit<ComponentPropsWithoutRef<'video'>, keyof Timed>

/**
 * A video. The export gets its frames as pictures from the compositor, each exactly that of its time. With a reference it is
 * an image there: the film may draw it on a canvas, and a video without a source can't be drawn.
 */
export const Clip = forwardRef<HTMLVideoElement, ClipProps>(function Clip(props, outer) {
  const { src, skip, rate = 1, volume, muted, style, ...rest } = props
  const ref = useShared(outer)
  const time = useSourceTime(props)
  const { mode } = usePlayback()
  const shared = { ...rest, style: { objectFit: 'contain', ...style } as const }
  useMix(props, time)
  if (mode === 'export' && outer)
    return <Picture {...(shared as object)} src={frameAddress(src, time)} ref={ref as never} />
  if (mode === 'export') return <DrawnVideo {...shared} src={src} time={time} element={ref} />
  return <PlayedVideo {...props} style={shared.style} time={time} element={ref} />
})

interface DrawnVideoProps extends Omit<ClipProps, keyof Timed> {
  src: string
  time: number
  element: RefObject<HTMLVideoElement>
  plain?: Plain
}

/** Films wait for one of these before they show a video. */
const LOADED = ['loadedmetadata', 'loadeddata', 'canplay', 'canplaythrough']

/**
 * A video in an export. It has no source but a poster, the frame of its time, so that the film's styles for videos apply. A
 * poster tells neither when it is there nor that it is missing, so the frame is loaded as a picture first.
 */
function DrawnVideo({ src, time, element, plain, controls, ...rest }: DrawnVideoProps) {
  const { loop, isOptional } = plain ?? {}
  const address = frameAddress(src, time, loop)
  const loaded = useRef<{ src: string; told: Promise<void> }>()
  useLayoutEffect(() => {
    const video = element.current!
    const image = new Image()
    image.src = address
    const tellLoaded = async () => {
      // Films fit their layout to the size and the length, which an element without a source doesn't know.
      const { naturalWidth, naturalHeight } = image
      const duration = Number(await (await fetch(`${address}&length`)).text())
      Object.defineProperties(video, {
        duration: { value: duration, configurable: true },
        videoWidth: { value: naturalWidth, configurable: true },
        videoHeight: { value: naturalHeight, configurable: true },
      })
      // Drawn at once, before the frame is taken.
      flushSync(() => {
        for (const name of LOADED) video.dispatchEvent(new Event(name))
      })
    }
    const onLoaded = async () => {
      video.poster = address
      if (loaded.current?.src !== src) loaded.current = { src, told: tellLoaded() }
      await loaded.current.told
    }
    return holdUntilLoaded(image, address, { onLoaded, isOptional })
  }, [src, address, element, isOptional])
  return <video {...rest} ref={element} />
}

function frameAddress(src: string, time: number, loop?: boolean): string {
  const frame = new URLSearchParams({
    src: new URL(src, location.href).href,
    time: (time + ROUNDING_SECONDS).toFixed(4),
    ...(loop && { loop: '' }),
  })
  return `${window.lattice_frames}?${frame}`
}

/** The same; the name says that its frames in the export don't come from Chromium's own player. */
export const ExactClip = Clip

function PlayedVideo({
  time,
  element,
  skip,
  rate,
  volume,
  muted,
  ...rest
}: ClipProps & { time: number; element: RefObject<HTMLVideoElement> }) {
  useFollow(element, { src: rest.src, rate, volume, muted }, time)
  return <video preload="auto" playsInline {...rest} ref={element} />
}

type PlainMediaProps = ComponentPropsWithoutRef<'video'> & { tag: 'video' | 'audio' }

/**
 * What a `video` or `audio` without a reference becomes in a film's source. Nothing else can start it, so it follows the
 * film's time from the start of its sequence, if it plays by itself. Unlike a clip it can repeat, and its file be missing.
 */
export function PlainMedia({ tag, src, ...rest }: PlainMediaProps) {
  // "#t=3" names the part of a file that the browser plays.
  const isFile = src && !/^(data|blob):|#/i.test(src)
  if (isFile) return <PlainFile {...rest} tag={tag} src={src} />
  return createElement(tag, { ...rest, src })
}

function PlainFile({ tag, autoPlay, ...props }: PlainMediaProps & { src: string }) {
  const { src, muted, loop, poster } = props
  const element = useRef<HTMLVideoElement>(null)
  const { mode } = usePlayback()
  const now = useFrame() / useVideoSize().fps
  const time = autoPlay ? now : 0
  const plain = { loop, isOptional: true }
  useMix({ src, muted: muted || !autoPlay }, time, plain)
  const isDrawn = mode === 'export' && tag === 'video' && (autoPlay || !poster)
  if (isDrawn) return <DrawnVideo {...props} time={time} element={element} plain={plain} />
  if (mode === 'export' || !autoPlay) return createElement(tag, props)
  return <PlayedFile {...props} tag={tag} time={time} element={element} />
}

function PlayedFile({
  tag,
  time,
  element,
  muted,
  ...rest
}: PlainMediaProps & { src: string; time: number; element: RefObject<HTMLVideoElement> }) {
  useFollow(element, { src: rest.src, muted }, time, rest.loop)
  return createElement(tag, { preload: 'auto', ...rest, ref: element })
}

/** A sound or piece of music. */
export function Sound(props: Timed) {
  const time = useSourceTime(props)
  const { mode } = usePlayback()
  useMix(props, time)
  return mode === 'preview' ? <PlayedSound {...props} time={time} /> : null
}

function PlayedSound({ time, ...props }: Timed & { time: number }) {
  const [element] = useState(takeAudio)
  const ref = useRef(element)
  useLayoutEffect(() => {
    element.preload = 'auto'
    element.src = props.src
  }, [element, props.src])
  useLayoutEffect(() => () => giveBackAudio(element), [element])
  useFollow(ref, props, time)
  return null
}

function useSourceTime({ skip = 0, rate = 1 }: Timed): number {
  return (skip + useFrame() * rate) / useVideoSize().fps
}

/** Tells the export what this element adds to the mix of the present frame. */
function useMix({ src, rate = 1, volume = 1, muted }: Timed, time: number, plain?: Plain) {
  const frame = useFrame()
  const { mode } = usePlayback()
  const entry = useRef<ReturnType<typeof addSound>>()
  useLayoutEffect(() => {
    if (mode !== 'export') return
    entry.current = addSound()
    return () => entry.current?.end()
  }, [mode])
  useLayoutEffect(() => {
    if (!entry.current) return
    const address = new URL(src, location.href).href
    entry.current.now = muted
      ? undefined
      : { src: address, time, rate, volume: loudness(volume, frame), ...plain }
  })
}

function loudness(volume: NonNullable<Timed['volume']>, frame: number): number {
  const wanted = typeof volume === 'function' ? volume(frame) : volume
  return Math.min(1, Math.max(0, wanted || 0)) // an element refuses what is no number
}

/** Keeps an element of the preview at the clock's time: running beside it, or standing exactly at its frame. */
function useFollow(
  ref: RefObject<HTMLMediaElement>,
  props: Timed,
  sourceTime: number,
  loop = false,
) {
  const { src, rate = 1, volume = 1, muted = false } = props
  const period = usePeriod(ref, loop)
  const time = sourceTime % period
  const frame = useFrame()
  const { playing, waiting } = usePlayback()
  const isPlaying = useRef(playing)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another source starts at its beginning.
  useLayoutEffect(() => {
    const element = ref.current!
    isPlaying.current = playing
    const behind = time - element.currentTime
    // One of the two may have begun anew already.
    const late = Math.abs(behind) > period / 2 ? behind - Math.sign(behind) * period : behind
    const isOff = playing && Math.abs(late) > DRIFT_SECONDS
    element.playbackRate = isOff ? catchUp(rate, late) : rate
    element.volume = loudness(volume, frame)
    element.muted = muted || (isSoundRefused && !navigator.userActivation.hasBeenActive)
    // Playing an element that has ended would start it anew.
    const isOver = time >= element.duration
    if (playing && !isOver) {
      if (Math.abs(late) > JUMP_SECONDS) element.currentTime = time
      // Chromium may never fetch the next frames of a paused element, and the film would wait for ever.
      if (waiting && element.readyState >= CAN_PLAY) element.pause()
      else if (element.paused) element.play().catch(noteRefusal)
      return
    }
    element.pause()
    const exact = isOver ? element.duration : time + ROUNDING_SECONDS
    if (Math.abs(element.currentTime - exact) > 1e-4) element.currentTime = exact
  }, [ref, src, time, playing, waiting, rate, volume, muted, frame])

  useEffect(() => {
    const element = ref.current!
    let release: (() => void) | undefined
    let dry: ReturnType<typeof setTimeout> | undefined
    const holdFrame = () => {
      release ??= hold(`media ${src}`)
    }
    const check = () => {
      clearTimeout(dry)
      const { seeking, readyState } = element
      const hasFrame = !seeking && readyState >= HAS_FRAME
      const isRunning = isPlaying.current && !element.ended
      if (element.error || (hasFrame && (readyState >= CAN_PLAY || !isRunning))) {
        release = void release?.()
        if (isRunning && heldBy().length) element.pause()
      } else if (hasFrame || (loop && isRunning)) dry = setTimeout(holdFrame, DRY_MS)
      else holdFrame()
    }
    const events = [
      'loadstart',
      'loadeddata',
      'canplay',
      'seeking',
      'seeked',
      'waiting',
      'playing',
      'pause',
      'ended',
      'error',
    ]
    for (const name of events) element.addEventListener(name, check)
    check()
    return () => {
      for (const name of events) element.removeEventListener(name, check)
      clearTimeout(dry)
      release?.()
    }
  }, [ref, src, loop])
}

/** After how many seconds the source begins anew: never, unless it loops and its length is known. */
function usePeriod(ref: RefObject<HTMLMediaElement>, loop: boolean): number {
  const [period, setPeriod] = useState(Number.POSITIVE_INFINITY)
  useLayoutEffect(() => {
    if (!loop) return
    const element = ref.current!
    const read = () => setPeriod(element.duration || Number.POSITIVE_INFINITY)
    read()
    element.addEventListener('durationchange', read)
    return () => element.removeEventListener('durationchange', read)
  }, [ref, loop])
  return loop ? period : Number.POSITIVE_INFINITY
}

/** A browser may refuse sound until the user clicks into this page; the next frame then plays on without it. */
let isSoundRefused = false
function noteRefusal({ name }: Error) {
  if (name === 'NotAllowedError') isSoundRefused = true // else a pause came first
}

function catchUp(rate: number, late: number): number {
  const speed = late > 0 ? rate * CATCH_UP : rate / CATCH_UP
  return Math.min(SPEEDS.most, Math.max(SPEEDS.least, speed))
}

function useShared<T>(outer: React.ForwardedRef<T>) {
  const ref = useRef<T>(null)
  useImperativeHandle(outer, () => ref.current!)
  return ref
}

declare global {
  interface Window {
    /** Where the compositor serves the frames of videos during an export. */
    lattice_frames?: string
  }
}
