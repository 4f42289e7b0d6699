/**
 * The window of the pet's task cards. It sends its page numbered layouts; the page measures itself and reports where
 * it paints and takes the pointer. The window is shown only once such a report has come.
 */
import { isDeepStrictEqual } from 'node:util'
import type { BrowserWindow, Display } from 'electron'
import type { PetLayout, PetState } from '../../desktop-pets/records'
import { quietly } from '../../lib/quietly'
import type { Rectangle } from '../../lib/rectangle'
import { CHANNELS } from '../channels'
import type { CardsHost } from '../contracts'
import type { CardsLayoutReport, PetCardsLayout } from '../records'
import { type FloatingServices, isShown } from '../windows/floating-window'
import type { LocalWindows } from '../windows/local-windows'
import { createMouseHitTest, pointInRects } from '../windows/mouse-hit-test'
import { type BallVisibility, pushToPage } from '../windows/page-records'
import {
  cardsWindowBounds,
  type DragTrend,
  followDrag,
  layOutCards,
  MAX_CARDS_HEIGHT,
  PET_CARDS_WIDTH,
  type Placement,
} from './cards-geometry'

const FIRST_HEIGHT = 120
const LAYOUT_RETRIES_MS = [250, 500, 1000]

export interface CardsSurroundings {
  slot: ReturnType<LocalWindows['slot']>
  visibility: Readonly<BallVisibility>
  ballWindow(): BrowserWindow | undefined
  currentDisplay(): Display
  onShown(): void
}

/** What is known of the present list of cards. It is forgotten when the list empties, and with the window. */
const newList = () => ({
  layout: null as PetCardsLayout | null,
  measurement: null as Required<CardsLayoutReport> | null,
  placement: null as Placement | null,
  desiredHeight: FIRST_HEIGHT,
  layoutKey: '',
  contentKey: '',
  /** The window was visible when its layout changed, and stays so while it waits for the measurement. */
  isLayoutPending: false,
  isAnimating: false,
  retries: 0,
})

export type CardsWindow = ReturnType<typeof createCardsWindow>

export function createCardsWindow(
  { electron, getState, log, platform }: FloatingServices,
  { slot, visibility, ballWindow, currentDisplay, onShown }: CardsSurroundings,
) {
  let list = newList()
  let layoutRevision = 0
  let petHovered = false
  let petDragTrend: DragTrend | undefined
  let retryTimer: NodeJS.Timeout | undefined
  /** What the present window has been given, and whether its page has ever measured. */
  let given = { state: '', shape: '', hasMeasured: false, sampleHitTest() {} }

  const host: CardsHost = {
    state: () => ({ ...getState(), petCardsLayout: list.layout, petHovered }),
    layout: () => list.layout,

    acceptLayout(report) {
      list.measurement = report
      list.desiredHeight = Math.min(MAX_CARDS_HEIGHT, report.contentHeight)
      list.isAnimating = report.transitioning
      list.isLayoutPending = false
      given.hasMeasured = true
      clearCardsLayoutRetry()
      updateCards()
    },

    setHovered(hovered) {
      petHovered = hovered
      updateCards()
    },
  }

  return {
    host,
    updateCards,

    /** On the screen. The window itself is as high as the display. */
    visibleCards(): Rectangle[] {
      const window = slot.record()?.window
      if (!window || !isShown(window)) return []
      const { x, y } = window.getBounds()
      return (list.measurement?.hitRects ?? []).map(card => ({
        ...card,
        x: x + card.x,
        y: y + card.y,
      }))
    },

    drag(phase: 'down' | 'up') {
      const ball = phase === 'down' ? ballWindow()?.getBounds() : undefined
      petDragTrend = ball && { extremeY: ball.y, placement: list.placement }
    },

    destroy() {
      petHovered = false
      destroyWindow()
    },
  }

  function updateCards() {
    const { pets, runtimeStatus } = getState()
    const ball = ballWindow()?.getBounds()
    if (!pets?.pet || pets.collapsed || visibility.suppressed || !visibility.requested || !ball) {
      clearCardsLayoutRetry()
      list.isLayoutPending = list.isAnimating = petHovered = false
      return hideCards(visibility.suppressed ? 'suppressed' : 'pet-unavailable')
    }
    petDragTrend &&= followDrag(petDragTrend, ball.y)

    if (slot.record() && !slot.working()) {
      // A failure is broadcast, and a broadcast calls this function: a page that never works would be loaded for ever.
      if (!given.hasMeasured && runtimeStatus === 'failed') return hideCards('awaiting-layout')
      destroyWindow()
    }
    if (pets.cards.length > 0) return showCards(pets, pets.pet.layout, ball)

    forgetList()
    // Loaded now, so that the first card appears at once.
    ensureCardsWindow({ x: ball.x, y: ball.y, width: PET_CARDS_WIDTH, height: FIRST_HEIGHT })
    hideCards('empty')
    sendCardsState()
  }

  function showCards(pets: PetState, pet: PetLayout, ball: Rectangle) {
    const display = currentDisplay()
    const { maxWidth } = renewLayout(pets, pet, ball, display)
    const { measurement } = list
    const bounds = cardsWindowBounds(ball, display.workArea, measurement?.width ?? maxWidth)
    const window = ensureCardsWindow(bounds)
    if (!isDeepStrictEqual({ ...window.getBounds() }, bounds)) window.setBounds(bounds)
    sendCardsState()

    if (measurement) reveal(window, measurement, display)
    else {
      scheduleCardsLayoutRetry()
      if (!list.isLayoutPending) hideCards('awaiting-layout')
    }
    keepPetAboveCards(window)
    given.sampleHitTest()
  }

  /** A new revision asks the page for a new measurement. A mere move of the anchor needs none. */
  function renewLayout(pets: PetState, pet: PetLayout, ball: Rectangle, display: Display) {
    const identities = pets.cards.map(({ taskId, turnId }) => [taskId, turnId])
    const contentKey = JSON.stringify([pets.contextEpoch, identities, pets.pet?.hash])
    if (contentKey !== list.contentKey) list.isAnimating = false
    list.contentKey = contentKey

    const isStill = electron.systemPreferences.getAnimationSettings().prefersReducedMotion
    const { anchorY, ...room } = layOutCards({
      ball,
      pet,
      workArea: display.workArea,
      action: isStill ? 'idle' : pets.action,
      desiredHeight: list.desiredHeight,
      placement: petDragTrend?.placement ?? list.placement,
      mayFlip: !list.isAnimating,
    })
    const activity = [
      pets.contextEpoch,
      pets.activityRevision,
      pets.activityMode,
      identities.length,
    ]
    const layoutKey = JSON.stringify([activity, room, display.id, display.scaleFactor])
    if (layoutKey !== list.layoutKey) {
      clearCardsLayoutRetry()
      const isLayoutPending = isShown(slot.record()?.window)
      list = { ...list, layoutKey, isLayoutPending, measurement: null, retries: 0 }
      layoutRevision++
    }
    list.placement = room.placement
    list.layout = { revision: layoutRevision, ...room, anchorY }
    return list.layout
  }

  function ensureCardsWindow(bounds: Rectangle): BrowserWindow {
    const existing = slot.record()
    if (existing) return existing.window
    const record = slot.open(bounds)
    const { window } = record
    const hitTest = createMouseHitTest({
      window,
      screen: electron.screen,
      containsPoint: point => pointInRects(point, list.measurement?.inputRects),
      isInteractive: () => !!list.measurement && !list.isLayoutPending && !list.isAnimating,
    })
    given = { state: '', shape: '', hasMeasured: false, sampleHitTest: hitTest.update }
    window.once('ready-to-show', () => slot.record() === record && updateCards())
    // The window has just raised itself, on macOS some time after it was shown.
    window.on('show', () => {
      keepPetAboveCards(window)
      onShown()
    })
    window.once('closed', () => slot.record() || forgetList())
    return window
  }

  function reveal(window: BrowserWindow, measured: CardsLayoutReport, display: Display) {
    const { width, height, hitRects, revision } = measured
    const shape = JSON.stringify([display.id, display.scaleFactor, width, height, hitRects])
    if (platform === 'win32' && shape !== given.shape) quietly(() => window.setShape(hitRects))
    given.shape = shape
    if (window.isVisible()) return
    window.showInactive()
    log(`pet_cards_visibility shown count=${cardCount()} revision=${revision}`)
  }

  function hideCards(reason: string) {
    const window = slot.record()?.window
    if (!window || !isShown(window)) return
    const revision = list.layout?.revision ?? 0
    log(`pet_cards_visibility hidden reason=${reason} count=${cardCount()} revision=${revision}`)
    window.hide()
  }

  function keepPetAboveCards(window: BrowserWindow) {
    try {
      if (isShown(window) && isShown(ballWindow()))
        ballWindow()?.moveAbove(window.getMediaSourceId())
    } catch {
      log('pet overlap ordering unavailable code=UNAVAILABLE')
    }
  }

  function sendCardsState() {
    const record = slot.record()
    const state = host.state()
    // The revision stands for the pet's pictures and shape, which are too large to compare at every move.
    const signature = JSON.stringify([{ ...state.pets, pet: null, selectedPet: null }, list.layout])
    if (!record || signature === given.state) return
    given.state = signature
    pushToPage(record, CHANNELS.STATE_CHANGED, state)
  }

  /** Whatever makes the retry needless (a measurement, another layout, no cards, no pet) cancels its timer. */
  function scheduleCardsLayoutRetry() {
    const { layout } = list
    const delay = LAYOUT_RETRIES_MS[list.retries]
    if (retryTimer || !layout || delay === undefined) return
    retryTimer = setTimeout(() => {
      retryTimer = undefined
      list.layout = { ...(list.layout ?? layout), revision: ++layoutRevision }
      log(
        `pet_cards_layout retry=${++list.retries} revision=${layoutRevision} count=${cardCount()} placement=${layout.placement}`,
      )
      sendCardsState()
      scheduleCardsLayoutRetry()
    }, delay)
  }

  function clearCardsLayoutRetry() {
    clearTimeout(retryTimer)
    retryTimer = undefined
  }

  function forgetList() {
    clearCardsLayoutRetry()
    list = newList()
  }

  function destroyWindow() {
    slot.destroy()
    forgetList()
  }

  function cardCount() {
    return getState().pets?.cards.length ?? 0
  }
}
