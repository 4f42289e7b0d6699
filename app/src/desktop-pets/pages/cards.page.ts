/**
 * Shows the pet's task cards, as a folded stack or as a list. It changes nothing itself: it asks the main process,
 * and draws the state that comes back.
 */
import type { FloatingBallBridge } from '../../floating-ball/messages/local-bridge'
import type { CardsLayoutReport, CardsState, PetCardsLayout } from '../../floating-ball/records'
import type { PetCard, PetState, TaskIdentity } from '../records'
import { createRow, type Row } from './card-row.page'
import { type CardsView, position, showMode, viewOf } from './cards-view.page'
import { type ListAnimation, prepareListAnimation } from './list-animation.page'
import { measureCards, measureTransition } from './measure.page'

interface Shown {
  pets: PetState
  layout: PetCardsLayout | null
}

const identityOf = ({ taskId, turnId }: TaskIdentity) => ({ taskId, turnId })
/**
 * Encoded as a JSON array, so two different pairs can't run together into one key, as "a" + "bc"
 * and "ab" + "c" would if simply joined.
 */
const keyOf = ({ taskId, turnId }: TaskIdentity) => JSON.stringify([taskId, turnId])
const revisionOf = ({ contextEpoch, activityRevision }: PetState) => ({
  contextEpoch,
  activityRevision,
})
const isExpanded = (pets: PetState) => pets.activityMode === 'expanded'
/**
 * Three collapsed cards give 3, while a single card or an expanded list gives 0. Callers use 0 to
 * mean that each card acts for itself.
 */
const foldedCount = (pets: PetState) =>
  !isExpanded(pets) && pets.cards.length > 1 ? pets.cards.length : 0
/**
 * Leaves out `activityRevision`: a state that differs only in that is stored for later requests
 * but causes no redraw.
 */
const presentationOf = ({ pets, layout }: Shown) =>
  JSON.stringify([pets.contextEpoch, pets.activityMode, pets.cards, layout])
/**
 * Changes when a card is added, removed or moved or the context is new, but not when a card's text
 * or state changes.
 */
const listOf = (pets: PetState) => `${pets.contextEpoch}:${pets.cards.map(keyOf)}`
/**
 * A rejected request counts as a refusal, so callers have one failure path and need no `catch`.
 */
const succeeds = (request: Promise<{ ok: boolean }>) =>
  request.then(
    ({ ok }) => ok,
    () => false,
  )

const { floatingBall } = window as { floatingBall?: FloatingBallBridge }
const cardsContainer = document.getElementById('pet-cards')
if (floatingBall?.surface === 'cards' && cardsContainer)
  startCards(floatingBall, viewOf(cardsContainer))

function startCards(bridge: FloatingBallBridge, view: CardsView) {
  const { container, toolbar, collapse, list, stack, rows } = view
  const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')
  const sizes = new ResizeObserver(measure)
  let current: Shown | undefined
  let animation: ListAnimation | undefined
  let submittedText = ''

  // Subscribed before the first question is asked, so no change can slip through between the
  // answer and the subscription.
  const unsubscribe = bridge.onStateChanged(receive)
  void readState()
  collapse.addEventListener('click', () => setMode('collapsed'))
  list.addEventListener('scroll', measure)
  window.addEventListener('resize', measure)
  sizes.observe(container)
  sizes.observe(toolbar)
  // Turning reduced motion on in the middle of an animation jumps straight to its end.
  reducedMotion.addEventListener('change', () => reducedMotion.matches && settle())
  window.addEventListener('pagehide', () => {
    stopAnimation()
    unsubscribe()
    sizes.disconnect()
  })

  async function readState() {
    const answer = await bridge.getState().catch(() => undefined)
    if (answer?.ok) receive(answer.value)
  }

  function receive({ pets, petCardsLayout: layout = null }: Partial<CardsState>) {
    const previous = current
    if (!pets) return
    // The answer to the first question can come after a newer push.
    if (previous && pets.contextEpoch < previous.pets.contextEpoch) return
    // An older layout discards the whole message, its cards included. A message without a layout
    // passes and sets the layout to null.
    if (layout && previous?.layout && layout.revision < previous.layout.revision) return
    current = { pets, layout }
    if (!previous || presentationOf(previous) !== presentationOf(current)) render(current, previous)
  }

  function render({ pets, layout }: Shown, previous: Shown | undefined) {
    const hasSameCards = !!previous && listOf(previous.pets) === listOf(pets)
    // Text or state changes that arrive during an animation only refresh the rows. A new card
    // list, mode, placement or width makes the measured shapes stale, so the animation is dropped
    // and the page drawn again.
    const keepsAnimation =
      hasSameCards &&
      animation?.isExpanding === isExpanded(pets) &&
      animation.layout.placement === layout?.placement &&
      animation.layout.maxWidth === layout.maxWidth
    position(view, layout)
    if (keepsAnimation) return refreshRows(pets)

    // Read before `stopAnimation` and `showMode` touch the list and before `scrollTop` is reset
    // below; a folding animation starts from this offset.
    const { scrollTop } = list
    const isNewContext = previous?.pets.contextEpoch !== pets.contextEpoch
    stopAnimation()
    // Rows never outlive their context, even if a card in the new one has the same key.
    if (isNewContext) rows.clear()
    if (!hasSameCards) arrangeRows(pets.cards)
    refreshRows(pets)
    container.dataset.placement = layout?.placement ?? 'above'
    showMode(view, isExpanded(pets))
    if (isNewContext || !isExpanded(pets)) list.scrollTop = 0
    // Forgets the last report, so that cards appearing later are reported even if they measure
    // exactly the same.
    if (rows.size === 0) submittedText = ''

    // Only a pure change of mode is animated. `settle` passes the same state twice, which makes
    // this false, so its render ends in `measure` and can't start another animation.
    const changesMode = hasSameCards && isExpanded(previous.pets) !== isExpanded(pets)
    if (changesMode && layout && rows.size > 1 && !reducedMotion.matches)
      void animate(prepareListAnimation(view, { isExpanding: isExpanded(pets), layout, scrollTop }))
    else measure()
  }

  // Rows are reused by key and put in the order of `cards`, so a card that stays keeps its
  // element, its listeners and its `isOpening` flag.
  function arrangeRows(cards: PetCard[]) {
    const kept = new Map(rows)
    rows.clear()
    for (const card of cards) rows.set(keyOf(card), kept.get(keyOf(card)) ?? newRow(card))
    stack.replaceChildren(...[...rows.values()].map(({ element }) => element))
  }

  function refreshRows(pets: PetState) {
    for (const card of pets.cards) rows.get(keyOf(card))?.refresh(card, foldedCount(pets))
  }

  async function animate(started: ListAnimation) {
    animation = started
    // The window's shape must have made room before anything moves.
    await submit(measureTransition(view, started.layout, started.contentHeight))
    // A render during the wait may have stopped this animation or put another in its place; then
    // it must not run. A refused report doesn't hold it back.
    if (animation === started) started.run(settle)
  }

  function settle() {
    stopAnimation()
    if (current) render(current, current)
  }

  function stopAnimation() {
    animation?.stop()
    animation = undefined
  }

  /** At once, never in an animation frame: the window is hidden until this is answered, and gets none. */
  function measure() {
    // While an animation is set, the transition report stays in force; `settle` measures again
    // when it is over.
    if (current?.layout && rows.size > 0 && !animation)
      void submit(measureCards(view, current.layout, bridge.platform))
  }

  async function submit(report: CardsLayoutReport) {
    const text = JSON.stringify(report)
    if (report.hitRects.length === 0 || text === submittedText) return
    // Recorded before the answer, so that the observer, scroll and resize events don't send the
    // same report again meanwhile. A refusal clears it to allow another try, unless a newer report
    // has taken its place.
    submittedText = text
    const isAccepted = await succeeds(bridge.resizePetCards(report))
    if (!isAccepted && submittedText === text) submittedText = ''
  }

  /** The collapse button is disabled for as long as a change is under way. */
  async function setMode(mode: 'expanded' | 'collapsed') {
    // Folding and unfolding both come through here, so the disabled button also blocks a click on
    // the stack while a request is pending.
    if (collapse.disabled || animation || !current) return
    collapse.disabled = true
    const isChanged = await succeeds(
      bridge.setPetActivityMode({ mode, ...revisionOf(current.pets) }),
    )
    toolbar.title = isChanged ? '' : '暂时无法切换活动显示，请重试'
    // Reads the state again after a failure, so that the next try carries the current epoch and
    // revision.
    if (!isChanged) await readState()
    collapse.disabled = false
  }

  // The listeners are attached once and the row is reused, so they look up `current` and
  // `row.card` at the time of the click.
  function newRow(card: PetCard): Row {
    const row = createRow(card)
    row.element.addEventListener('click', () =>
      foldedCount(current!.pets) ? setMode('expanded') : openTask(row),
    )
    row.close.addEventListener('click', event => {
      // Without this the click would also reach the card's own listener and open the task or
      // unfold the stack.
      event.stopPropagation()
      row.close.blur()
      const { pets } = current!
      if (foldedCount(pets))
        void bridge.dismissPetTasks({ identities: pets.cards.map(identityOf), ...revisionOf(pets) })
      else void bridge.dismissPetTask(identityOf(row.card))
    })
    return row
  }

  /** A finished task's card has done its job once the user has opened it. */
  async function openTask(row: Row) {
    if (row.isOpening) return
    row.isOpening = true
    const epoch = current?.pets.contextEpoch
    // Checked before and after opening. A task that succeeded but runs again by the time the
    // request is answered keeps its card, as does one whose context has been replaced.
    const isFinished = () => row.card.state === 'success' && current?.pets.contextEpoch === epoch
    const wasFinished = isFinished()
    const isOpened = await succeeds(bridge.openPetTask(identityOf(row.card)))
    if (!isOpened) row.showProgress('暂时无法打开此任务，请从主窗口查看')
    else if (wasFinished && isFinished()) void bridge.dismissPetTask(identityOf(row.card))
    row.isOpening = false
  }
}
