/**
 * The modal surfaces that are open on this page, lowest first: which level each one takes, which of them is on top, and
 * whether there is any. Only the top surface and the popups opened inside it react to Escape.
 */
import {
  createContext,
  useContext,
  useLayoutEffect,
  useMemo,
  useState,
  useSyncExternalStore,
} from 'react'

export interface GlobalModalLayer {
  backdrop: { zIndex: number }
  content: { zIndex: number }
}

/** The layer of the nearest enclosing modal surface, or of a popup inside one. */
export const GlobalModalLayerContext = createContext<GlobalModalLayer | null>(null)

/** Escape presses that a surface cancelled only to stay open itself: a popup above it may still take them. */
export const modalDelegatedEscapeEvents = new WeakSet<KeyboardEvent>()

const BASE_LEVEL = 2000
const LEVELS_PER_DEPTH = 100

const openDepths = new Map<symbol, number>()
const listeners = new Set<() => void>()
let changes = 0

/** True while any modal surface is open. */
export function useGlobalModalObscured(): boolean {
  useSyncExternalStore(subscribe, countChanges, countChanges)
  return openDepths.size > 0
}

/** Keeps a layer registered while `active`. */
export function useGlobalModal(active: boolean): GlobalModalLayer {
  const enclosing = useContext(GlobalModalLayerContext)
  const [registered, setRegistered] = useState<number | null>(null)
  useLayoutEffect(() => {
    if (!active) return
    const key = Symbol()
    const depth = highestDepth() + 1
    openDepths.set(key, depth)
    setRegistered(depth)
    announceChange()
    return () => {
      openDepths.delete(key)
      setRegistered(null)
      announceChange()
    }
  }, [active])
  // A closed surface still gives its trigger a layer: the one around it, or one below every open surface.
  const depth = active ? (registered ?? highestDepth() + 1) : -1
  const own = useMemo(() => layerFrom(BASE_LEVEL + LEVELS_PER_DEPTH * depth), [depth])
  return active ? own : (enclosing ?? own)
}

/** The layer for a popup opened here; null outside modal surfaces. */
export function useModalChildLayer(): GlobalModalLayer | null {
  const level = useContext(GlobalModalLayerContext)?.content.zIndex
  return useMemo(() => (level === undefined ? null : layerFrom(Number(level) + 1)), [level])
}

export function isTopGlobalModalLayer(layer: GlobalModalLayer | null): boolean {
  if (openDepths.size === 0) return true
  if (!layer) return false
  return Number(layer.content.zIndex) > BASE_LEVEL + LEVELS_PER_DEPTH * highestDepth()
}

function layerFrom(level: number): GlobalModalLayer {
  return { backdrop: { zIndex: level }, content: { zIndex: level + 1 } }
}

function highestDepth(): number {
  return Math.max(-1, ...openDepths.values())
}

function subscribe(listener: () => void) {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}

function countChanges() {
  return changes
}

function announceChange() {
  changes++
  for (const listener of listeners) listener()
}
