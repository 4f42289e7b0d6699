/** The slides editor's page. It draws what the model in its worker holds, and sends it every edit. */
import { html } from '../page/dom.page'
import { ICONS } from '../page/icons.page'
import { lockNotice, SIGNED } from '../page/lock-notice.page'
import { startEditor } from '../page/shell.page'
import { button, type Control, separator } from '../page/toolbar.page'
import type { SlidesFile } from './model'
import { loadDeck } from './page/deck.page'
import { picturesLoaded } from './page/draw/fills.page'
import { followKeys } from './page/keys.page'
import { LABELS } from './page/labels.page'
import { callModel } from './page/model-calls.page'
import { followMouse } from './page/mouse.page'
import { createSlideShow } from './page/show.page'
import { createSlideList } from './page/slide-list.page'
import { createStage } from './page/stage.page'
import './page/slides.css'

const PLAY_ICON = 'M2 2.5h12v9H2zM5.5 14h5M6.8 5.2v3.6L9.9 7z'

startEditor<SlidesFile>('pptx', async shell => {
  const deck = await loadDeck(shell.content)
  const stage = createStage(deck, shell)
  // The list knows the final position, whereas keys and buttons know only a number of steps.
  // `moveSlide` therefore takes a function from the old position to the new one.
  const list = createSlideList({ deck, stage, moveSlide: (id, to) => moveSlide(id, () => to) })
  const show = createSlideShow(deck, endShow)
  const { lock } = deck
  // Read once, since no operation adds or removes a slide. One that did would make the counter,
  // the limits of moves and the play button wrong.
  const count = deck.slides().length
  const position = () => deck.positionOf(stage.slideId())
  const isTyping = () => !!stage.typing()?.hasUnsent()

  // As soon as the stage is in the page, the client takes the document for visible. So its pictures are loaded first.
  stage.select([])
  await picturesLoaded()
  shell.main.append(html('div', { className: 'slides' }, list.element, stage.element))
  // Only now, because an element outside the document has no size to measure.
  stage.fit()
  followMouse(stage)
  followKeys({ deck, stage, play: show.start, moveSlideBy })
  // Waits for the edits under way first, and also counts typed text that hasn't been sent.
  const slidesApi = { isDirty: () => deck.settle().then(() => deck.isDirty() || isTyping()) }
  // Called from outside the page by these names. `orvoSlidesModel` must match the script that
  // `ask` in backend.ts runs, which passes the call as JSON text.
  Object.assign(window, {
    slidesApi,
    orvoOfficeReadSlideSelection: stage.readSelection,
    // Without an `elementId`, this `read` notes every text box of the current slide as told to
    // agents, so that their later edits can be checked against it.
    orvoOfficeTellOfSelection: () =>
      callModel({ type: 'agent', name: 'read', args: [{ slide: position() }] }),
    /** For agents, whose calls come from the main process. */
    orvoSlidesModel: (call: string) => callModel({ type: 'agent', ...JSON.parse(call) }),
  })

  return {
    isDirty: deck.isDirty,
    takeDraft: deck.takeDraft,
    history: deck.history,
    isExact: true,
    place: stage.place,
    goTo: stage.returnTo,
    focusText: () => (stage.typing() ?? stage.element).focus(),
    isTyping,
    // Sends the text being composed before it waits, so that the wait includes that edit.
    finishTyping() {
      stage.typing()?.sendComposed()
      return deck.settle()
    },
    viewControls: [
      counter(),
      button({
        label: LABELS.play,
        icon: PLAY_ICON,
        isEnabled: () => count > 0,
        run: () => show.start(stage.slideId()),
      }),
    ],
    editControls: lock ? [lockNotice(lock === 'signed' ? SIGNED : LABELS.locked)] : editControls(),
  }

  function editControls() {
    return [
      button({
        label: LABELS.moveEarlier,
        isEnabled: () => position() > 0,
        run: () => moveSlideBy(-1),
      }),
      button({
        label: LABELS.moveLater,
        isEnabled: () => position() < count - 1,
        run: () => moveSlideBy(1),
      }),
      separator(),
      button({
        label: LABELS.deleteShape,
        icon: ICONS.remove,
        // One deletable shape in the selection is enough.
        isEnabled: () => stage.selected().some(shape => shape.can.delete),
        run: stage.deleteSelected,
      }),
    ]
  }

  /** After a mere look the user types on where he was. Otherwise a key too many must not change anything. */
  function endShow(lastId: string | undefined, hasPaged: boolean) {
    const typing = stage.typing()
    if (typing && !hasPaged) return typing.focus()
    stage.select([])
    if (lastId) stage.visit(lastId)
  }

  // Stops at both ends. With 5 slides, a step of 1 from position 4 gives min(5, 4) = 4, and
  // `moveSlide` then has nothing to do.
  function moveSlideBy(steps: number) {
    return moveSlide(stage.slideId(), from => Math.min(Math.max(from + steps, 0), count - 1))
  }

  // Takes the id and looks up the position only inside the edit, since other moves may have
  // shifted the slide.
  async function moveSlide(id: string, destination: (from: number) => number) {
    const refusal = await deck.edit(() => {
      const slide = deck.positionOf(id)
      const to = destination(slide)
      // An empty list when the slide would stay, so that no move is asked for.
      return to === slide ? [] : [{ op: 'moveSlide', target: { slide }, to }]
    })
    // A refusal is the key of the message that the user sees.
    if (refusal) shell.notify(LABELS.refused[refusal])
  }

  /** Refreshes the list too, since it shows the same numbers. */
  function counter(): Control {
    const element = html('span', { className: 'slide-counter' })
    return {
      element,
      // Position and order can change without a new count, so both are drawn from the present
      // state at each refresh.
      refresh() {
        element.textContent = `${position() + 1} / ${count}`
        list.refresh()
      },
    }
  }
})
