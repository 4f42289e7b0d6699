/**
 * Tells apart the places where one piece of a project's source is drawn: a component used twice, the items of a list.
 * The engine passes each element of a project through `videoSourceNode`. Changes of a single instance are applied
 * here, while it is drawn, so that the preview, captured frames and the MP4 agree.
 */
import { Clip, Picture, Series, SeriesItem } from 'lattice'
import { PlainImage, PlainMedia, useAnimatedBackground, useStillMoment } from 'lattice/host'
import {
  Children,
  cloneElement,
  createContext,
  createElement,
  Fragment,
  forwardRef,
  isValidElement,
  type ReactElement,
  type ReactNode,
  type Ref,
  useContext,
  useMemo,
} from 'react'
import {
  isInlineVideoTag,
  isSameVideoText,
  isSvgTextTag,
  needsVideoBox,
  parseVideoSourceInstance,
  type VideoDesignPatch,
  type VideoInstanceEdit,
  type VideoSourceInstance,
  videoSourceInstanceKey,
} from '../shared/videoEdit'
import { VIDEO_TYPOGRAPHY_KEYS } from '../shared/videoTypography'

type KnownEdit = VideoInstanceEdit & { isMissing?: boolean }

interface InstanceScope {
  path: VideoSourceInstance['path']
  edits: ReadonlyMap<string, KnownEdit>
  beforeDrawing?(): void
}

const InstanceContext = createContext<InstanceScope>({ path: [], edits: new Map() })

/** Names an instance of a scene whose change isn't to be shown. */
export interface MissingEdit {
  sceneId: string
  instance: string
}

/** Starts the instance paths of a scene. */
export function VideoInstanceRoot(props: {
  sceneId: string
  edits?: VideoInstanceEdit[]
  /** Those of all scenes. */
  missing?: MissingEdit[]
  /** Called whenever React draws part of the scene anew, also when only a component's own state has changed. */
  beforeDrawing?(): void
  children?: ReactNode
}) {
  const { sceneId, edits, missing, beforeDrawing, children } = props
  const scope = useMemo(() => {
    const byInstance = (edits ?? []).map(edit => {
      const name = videoSourceInstanceKey(edit.instance)
      const isMissing = missing?.some(own => own.sceneId === sceneId && own.instance === name)
      return [name, { ...edit, isMissing }] as const
    })
    return { path: [], edits: new Map(byInstance), beforeDrawing }
  }, [sceneId, edits, missing, beforeDrawing])
  return <InstanceContext.Provider value={scope}>{children}</InstanceContext.Provider>
}

type Props = Record<string, unknown>
type AnyElement = ReactElement<Props> & { ref?: Ref<unknown> }

const withProps = (element: AnyElement, props: Props) => cloneElement(element, props) as AnyElement

interface SourceNodeProps {
  __latticeSourceId: string
  __latticeElement: AnyElement
  /** A plain markup element, not a component. */
  __latticeNative: boolean
  /** The list key. */
  __latticeSourceKey?: string
}

/** Returns what is drawn in place of an element of the project's source. */
export function videoSourceNode(
  sourceId: string,
  element: AnyElement,
  native: boolean,
): ReactElement {
  const key = element.key ?? undefined
  const own = { __latticeSourceId: sourceId, __latticeSourceKey: key }
  // A series looks at the type of its children, so it and they stay what they are.
  if (element.type === Series) return element
  if (element.type === SeriesItem) {
    const content = <Fragment>{element.props.children as ReactNode}</Fragment>
    return cloneElement(element, {
      children: <SourceNode {...own} __latticeElement={content} __latticeNative={false} />,
    })
  }
  return createElement(SourceNode, {
    ...element.props,
    ...own,
    key,
    ref: element.ref,
    __latticeElement: element,
    __latticeNative: native,
  })
}

/** Components of the framework that pass their attributes on to the element they draw. */
const MEDIA: unknown[] = [Picture, Clip]

/** Has the properties of the element it draws: a parent that clones its child with others reaches that element. */
export const SourceNode = forwardRef<unknown, SourceNodeProps>(function SourceNode(
  {
    __latticeSourceId: sourceId,
    __latticeElement,
    __latticeNative,
    __latticeSourceKey: key,
    ...rest
  },
  ref,
) {
  const outer = useContext(InstanceContext)
  outer.beforeDrawing?.()
  const { scope, identity, edit } = useMemo(
    () => enter(outer, sourceId, key),
    [outer, sourceId, key],
  )
  const element = withProps(__latticeElement, ref ? { ...rest, ref } : rest)
  const isMarked = __latticeNative || MEDIA.includes(element.type)
  return (
    <InstanceContext.Provider value={scope}>
      {isMarked ? <MarkedNode element={element} identity={identity} edit={edit} /> : element}
    </InstanceContext.Provider>
  )
})

function enter(outer: InstanceScope, sourceId: string, key: string | undefined) {
  const path = [...outer.path, key === undefined ? { sourceId } : { sourceId, key }]
  const scope = { ...outer, path }
  const identity: Props = { 'data-video-source': sourceId }
  try {
    const instance = parseVideoSourceInstance({ path })
    identity['data-video-instance'] = JSON.stringify(instance)
    return { scope, identity, edit: outer.edits.get(videoSourceInstanceKey(instance)) }
  } catch {
    return { scope, identity } // nested too deep: it can be selected, but not changed alone
  }
}

function MarkedNode(props: { element: AnyElement; identity: Props; edit?: KnownEdit }) {
  const { element, identity, edit } = props
  const { frame, frames } = useStillMoment()
  const marked: AnyElement = cloneElement(element, {
    'data-video-local-frame': Math.floor(frame),
    'data-video-local-duration': Math.ceil(frames),
    ...identity,
    ...(edit && edited(element, edit)),
  })
  const drawn = useAnimatedBackground(marked)
  const { type, props: given, ref } = marked
  if (type === 'img') return <PlainImage {...given} ref={ref as Ref<HTMLImageElement>} />
  if ((type === 'video' || type === 'audio') && !ref) return <PlainMedia {...given} tag={type} />
  return drawn
}

/**
 * Applies the change only to the text that it was made for, which may have got its new words in the source since. Another
 * element may have got the name.
 */
function edited(element: AnyElement, { patch, original, isMissing }: KnownEdit): Props {
  const text = original?.text
  if (text === undefined) return patched(element, patch)
  const drawn = plainText(element)
  const isOwn = [text, patch.text].some(
    words => words !== undefined && drawn !== undefined && isSameVideoText(words, drawn),
  )
  return isOwn && !isMissing ? patched(element, patch) : { 'data-video-missing': text }
}

function patched(element: AnyElement, patch: VideoDesignPatch): Props {
  const isSvgText = isSvgTextTag(String(element.type))
  const style: Props = { ...(element.props.style as object) }
  for (const key of [...VIDEO_TYPOGRAPHY_KEYS, 'fontSize', 'color', 'opacity'] as const)
    if (patch[key] !== undefined) style[key] = patch[key]
  if (patch.color !== undefined)
    if (isSvgText) style.fill = patch.color
    else style.WebkitTextFillColor = 'currentcolor' // a gradient title has a transparent one
  if (needsVideoBox(patch) && isInlineVideoTag(String(element.type)))
    style.display ??= 'inline-block'
  if (patch.text === undefined) return { style }

  if (plainText(element) === undefined)
    throw new Error('文字实例结构已变化，请恢复源码或撤销后重试')
  return { style, children: isSvgText ? patch.text : withBreaks(patch.text) }
}

/** Without its line breaks; undefined for an element that holds more than text. */
function plainText({ props }: AnyElement): string | undefined {
  const children = Children.toArray(props.children as ReactNode)
  const isPlain = children.every(
    child => !isValidElement(child) || isPlainBreak(child as AnyElement),
  )
  if (props.dangerouslySetInnerHTML || !isPlain) return
  return children.filter(child => !isValidElement(child)).join('')
}

function withBreaks(text: string): ReactNode[] {
  const lines = text.replace(/\r\n?/g, '\n').split('\n')
  return lines.flatMap((line, at) =>
    // biome-ignore lint/suspicious/noArrayIndexKey: a break has nothing else to be known by.
    at ? [<br key={`video-text-break-${at}`} />, line] : [line],
  )
}

function isPlainBreak({ type, props, ref }: AnyElement): boolean {
  if (type === SourceNode) {
    const { __latticeElement, __latticeNative, __latticeSourceId, __latticeSourceKey, ...rest } =
      props as Props & SourceNodeProps
    const isPlain = __latticeNative && __latticeElement.key === null && !ref
    return isPlain && isPlainBreak({ ...__latticeElement, props: rest })
  }
  const names = Object.keys(props).filter(name => name !== 'children')
  return (
    type === 'br' &&
    !ref &&
    Children.count(props.children) === 0 &&
    names.every(name => name.startsWith('data-video-'))
  )
}
