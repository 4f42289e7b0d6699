/** Animated pictures behind elements and in drawings, on the film's clock. In style sheets they aren't found. */
import {
  cloneElement,
  type ReactElement,
  type Ref,
  type RefObject,
  useCallback,
  useLayoutEffect,
  useRef,
} from 'react'
import { mayBeAnimated, pictureAt } from './animation.ts'
import { hold } from './hold.ts'
import { useFrame, usePlayback, useVideoSize } from './stage.tsx'

type PageElement = ReactElement & { ref?: Ref<unknown> }

/** Addresses in a style, and the one of an SVG's `image`. */
const IN_STYLE = /url\(\s*(["']?)(.*?)\1\s*\)/g
const WHOLE = /^()(.+)$/g

const addressesIn = (text: string, pattern: RegExp) =>
  Array.from(text.matchAll(pattern), ([, , src]) => src!)

/** Returns what is drawn in place of an element of the page. */
export function useAnimatedBackground(element: PageElement): ReactElement {
  const own = useRef<Element | null>(null)
  const { ref: outer } = element
  const ref = useCallback(
    (node: Element | null) => {
      own.current = node
      if (typeof outer === 'function') outer(node)
      else if (outer) (outer as { current: unknown }).current = node
    },
    [outer],
  )
  if (!addressesOf(element).some(mayBeAnimated)) return element
  return (
    <>
      {cloneElement(element, { ref })}
      <BackgroundClock of={own} />
    </>
  )
}

function addressesOf({ type, props }: PageElement): string[] {
  if (type === 'image') return [String(props.href ?? props.xlinkHref)]
  const { background, backgroundImage } = props.style ?? {}
  return addressesIn(`${background} ${backgroundImage}`, IN_STYLE)
}

/** Sets the picture of the present frame in place of the whole animation, each time that React may have set that again. */
function BackgroundClock({ of }: { of: RefObject<Element> }) {
  const time = (useFrame() / useVideoSize().fps) * 1000
  const { playing } = usePlayback()
  /** What React has set, and what is shown instead. */
  const value = useRef({ whole: '', shown: '' })

  useLayoutEffect(() => {
    const { read, write, pattern } = placeIn(of.current!)
    const now = read()
    if (now !== value.current.shown) value.current = { whole: now, shown: now }
    const { whole } = value.current
    let isOver = false
    const show = async () => {
      const animated = addressesIn(whole, pattern).filter(mayBeAnimated)
      const pictures = new Map<string, string>()
      for (const src of animated) pictures.set(src, await pictureAt(src, time))
      if (isOver) return
      const next = whole.replace(pattern, (all, _quote, src) =>
        all.replace(src, () => pictures.get(src) ?? src),
      )
      if (next !== value.current.shown) write(next)
      value.current.shown = read()
    }
    // While the film plays, it doesn't wait for the next picture.
    const release = playing ? () => {} : hold(`animation ${whole}`)
    void show()
      .catch(() => {}) // a picture that can't be read this way stays to the browser
      .finally(release)
    return () => {
      isOver = true
      release()
    }
  })
  return null
}

/** Where the element's pictures are named. */
function placeIn(element: Element) {
  if (element instanceof SVGImageElement) {
    const name = element.hasAttribute('href') ? 'href' : 'xlink:href'
    return {
      pattern: WHOLE,
      read: () => element.getAttribute(name) ?? '',
      write: (address: string) => element.setAttribute(name, address),
    }
  }
  const { style } = element as HTMLElement
  return {
    pattern: IN_STYLE,
    read: () => style.backgroundImage,
    write: (images: string) => {
      style.backgroundImage = images
    },
  }
}
