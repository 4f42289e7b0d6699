/** All windows of the floating ball, as one thing for the controller to drive and for the pages to talk to. */
import { isAllowedUrl } from '../../bridge/trusted-hosts'
import { CHANGED, SETTINGS_CHANGED } from '../../desktop-pets/channels'
import { withoutPictures } from '../../desktop-pets/pictures'
import { sameUnderlyingFrame } from '../../intake/image-handoff/work-source'
import { topFrame } from '../../lib/frames'
import type { MessageHandlers } from '../../lib/message-handlers'
import { oncePerBurst } from '../../lib/once-per-burst'
import { quietly } from '../../lib/quietly'
import type { CardsSurroundings, CardsWindow } from '../cards/cards-window'
import { CHANNELS } from '../channels'
import type { MessageHost, WindowManager } from '../contracts'
import { answerWindowMessages } from '../messages/window-messages'
import { imageHandoffAuthorized, prepareImageHandoff } from '../quick-chat/handoff-binding'
import type { QuickChatRecord } from '../quick-chat/quick-chat-record'
import type { QuickChatServices } from '../quick-chat/quick-chat-window'
import { createQuickChatWindows, quickChatVisibility } from '../quick-chat/quick-chat-windows'
import { refusal } from '../records'
import { type BallServices, createBallWindow } from './ball-window'
import { type FloatingServices, isShown } from './floating-window'
import { LOCAL_PARTITION, refuseAllPermissions } from './local-session'
import { createLocalWindows } from './local-windows'
import { createMenuWindow } from './menu-window'
import { type BallVisibility, createPageRecords, pushToPage } from './page-records'
import { createPromptWindow } from './prompt-window'

/** One change of a display comes as many events in a row. */
const DISPLAY_DEBOUNCE_MS = 300

export interface FloatingWindowsOptions extends BallServices, QuickChatServices {
  handlers: MessageHandlers
  /** Called when a pet is first shown. */
  createCardsWindow(services: FloatingServices, surroundings: CardsSurroundings): CardsWindow
}

/**
 * Builds every window helper around one set of page records and one visibility state, and returns
 * the manager that drives them. Nothing is listened to until `start`. From then on the state
 * reaches the pages through `broadcastState`, and page messages come back through the host that
 * `messageHost` makes. After `dispose` it can't be started again, and new quick chats are refused.
 */
export function createFloatingBallWindows(options: FloatingWindowsOptions): WindowManager {
  const { screen, session } = options.electron
  // The helpers hold this same object and read it at the time of each event, so it must be changed
  // in place and never replaced. They get it typed as read-only: only the code here sets the two
  // flags.
  const visibility: BallVisibility = { suppressed: false, requested: false }
  const records = createPageRecords(options, visibility)
  const localWindows = createLocalWindows(options, records)
  const menu = createMenuWindow(options, localWindows, visibility)
  const prompt = createPromptWindow(options, localWindows, visibility)
  // These callbacks reach `cards`, `displayTimer` and `quickChats`, which are declared further
  // down. They may therefore run only after this function has got past those declarations; a call
  // during `createBallWindow` itself would throw.
  const ball = createBallWindow(options, localWindows, {
    onFirstPaint() {
      revealBall()
      if (options.getState().screenshotPromptSupported !== false) prompt.ensure(currentDisplay())
    },
    onContextMenu: (): void => menu.openBeside(ball.placement()!),
    onMoved: updateCards,
    onClosed() {
      menu.destroy()
      cards?.drag('up')
    },
    // True from the first display event until the timer fires, which is just before the windows
    // are placed.
    areDisplaysChanging: () => displayTimer !== undefined,
  })
  const quickChats = createQuickChatWindows(options, {
    records,
    isSuppressed: () => visibility.suppressed,
    visibleBall() {
      const placement = isShown(ball.window()) && ball.placement()
      // A hidden or missing ball makes `placement` false or undefined, and both end as undefined
      // for the quick chats.
      return placement ? { ...placement, cards: cards?.visibleCards() ?? [] } : undefined
    },
  })
  const pushPetsToWorkChatSoon = oncePerBurst(pushPetsToWorkChat)
  let cards: CardsWindow | undefined
  let displayTimer: NodeJS.Timeout | undefined
  /** Set by `start`. */
  let stops: (() => void)[] | undefined
  let isDisposed = false

  return {
    broadcastState,
    currentDisplay,
    destroyBallWindows,
    destroyWindows,
    showPrompt: ({ handle }) => prompt.show(handle, currentDisplay()),
    hidePrompt: prompt.hide,
    getBallNativeWindowHandle: () => ball.window()?.getNativeWindowHandle() ?? null,
    openQuickChat: flags => (isDisposed ? refusal('DISABLED') : quickChats.open(flags)),
    isQuickChatOpen: quickChats.isOpen,
    hideQuickChat: quickChats.hide,
    dismissQuickChat: quickChats.dismiss,
    endQuickChatsUntil: quickChats.endUntil,
    getQuickChatWindow: () => quickChats.current()?.window ?? null,
    enqueueFiles: batch => quickChats.current()?.fileDrop.enqueue(batch),
    openImageHandoff: (...handoff) =>
      isDisposed ? refusal('DISABLED') : quickChats.openImageHandoff(...handoff),
    clearImageHandoff: quickChats.clearImageHandoff,
    revokeImageBinding: quickChats.revokeImageBinding,

    // All three must hold: the sender is the page of the present work chat, it speaks from that
    // page's top frame and not from an embedded one, and its address is allowed.
    isPetSender: sender =>
      sender.contents === quickChats.work()?.page &&
      sameUnderlyingFrame(sender, topFrame(sender.contents)) &&
      isAllowedUrl(sender.url),

    start() {
      if (isDisposed) throw new Error('Floating ball windows are disposed')
      // A second call changes nothing, so the handlers and display listeners are not registered
      // twice.
      stops ??= [
        refuseAllPermissions(session.fromPartition(LOCAL_PARTITION)),
        answerWindowMessages(options.handlers, messageHost(), options),
        watchDisplays(),
      ]
    },

    showBall(position, trace) {
      // Set before `ensure`, because the first paint of a new ball calls `revealBall`, which shows
      // nothing while this is false.
      visibility.requested = true
      ball.ensure(position, trace)
      // Comes before the reveal, so that the ball does not appear at an outdated place and then
      // jump.
      placeWindows()
      broadcastState()
      revealBall()
    },

    setSuppressed(value) {
      // Anything but a literal true lifts the suppression.
      const suppressed = value === true
      if (suppressed !== visibility.suppressed)
        ball.record()?.diagnostic('suppression', `suppressed=${suppressed}`)
      // Has to be set before the windows are touched, since the cards, the prompt and the menu
      // read it to decide whether they may show. This and the steps below run even when the value
      // is unchanged; only the diagnostic is limited to changes.
      visibility.suppressed = suppressed
      // Lifting it brings back the ball and updates the cards. The menu and the prompt stay away
      // until they are asked for again.
      if (!suppressed) return revealBall()
      ball.window()?.hide()
      updateCards()
      quickChats.hideWithBall()
      menu.destroy()
      prompt.hide()
    },

    dispose() {
      if (isDisposed) return
      // Set first, so that a quick chat asked for during the teardown is already refused.
      isDisposed = true
      destroyWindows()
      // Without a `start` there is nothing to undo.
      for (const stop of stops ?? []) stop()
    },
  }

  /** Every record is typed as a quick chat's: the handlers that need its further fields serve no other window. */
  function messageHost(): MessageHost<QuickChatRecord> {
    return {
      recordOf: page => records.of(page) as QuickChatRecord | undefined,
      // A getter, because the cards window is usually created after this host: a plain property
      // would stay undefined for good.
      get cards() {
        return cards?.host
      },
      takeDragMoved: ball.takeDragMoved,
      destroyMenu: menu.destroy,
      isPromptVisible: prompt.isVisible,
      hidePrompt: prompt.hide,
      isQuickChatOpen: quickChats.isOpen,
      hideQuickChat: quickChats.hide,
      dismissQuickChat: quickChats.dismiss,
      quickChatVisibility,
      // A chat without a resizer gets NOT_READY, and so does a call for which the resizer returns
      // nothing.
      resizeQuickChat: ({ resizer }, phase, edge) =>
        resizer?.handle(phase, edge) ?? refusal('NOT_READY'),
      fileDropOf: record => record.fileDrop,
      imageHandoffAuthorized,
      prepareImageHandoff: record => prepareImageHandoff(record),
      dragBall(phase) {
        if (phase === 'down') {
          menu.destroy()
          prompt.hide()
        }
        cards?.drag(phase)
        ball.drag(phase)
      },
    }
  }

  /** Places the windows anew when a display has gone or changed. One that is added needs nothing. */
  function watchDisplays(): () => void {
    const placeSoon = () => {
      // Each event starts the wait again. Events at 0, 100 and 250 ms lead to a single placement
      // at about 550 ms.
      clearTimeout(displayTimer)
      displayTimer = setTimeout(() => {
        // Cleared before placing, so that `areDisplaysChanging` is already false while the ball is
        // placed.
        displayTimer = undefined
        quietly(placeWindows) // without any display the ball stays where it is
      }, DISPLAY_DEBOUNCE_MS)
    }
    screen.on('display-removed', placeSoon).on('display-metrics-changed', placeSoon)
    return () => {
      clearTimeout(displayTimer)
      screen.off('display-removed', placeSoon).off('display-metrics-changed', placeSoon)
    }
  }

  function placeWindows() {
    quickChats.current()?.constraints.refresh()
    ball.place()
  }

  // Shows the ball without taking the focus, and only when it is both requested and not
  // suppressed. The cards are updated in either case, since they may have to hide.
  function revealBall() {
    if (visibility.requested && !visibility.suppressed) ball.window()?.showInactive()
    updateCards()
  }

  function updateCards(): void {
    // The cards window is made at most once, when the state first names a pet. If the pet goes
    // away later, the same object is still updated.
    if (!cards && options.getState().pets?.pet) {
      const slot = localWindows.slot('cards')
      const surroundings = {
        slot,
        visibility,
        ballWindow: ball.window,
        currentDisplay,
        onShown: quickChats.stayOnTop,
      }
      cards = options.createCardsWindow(options, surroundings)
    }
    cards?.updateCards()
  }

  function currentDisplay() {
    // Before the ball has a placement, the primary display stands in.
    return ball.placement()?.display ?? screen.getPrimaryDisplay()
  }

  function broadcastState() {
    const state = options.getState()
    localWindows.applyWorkspacePolicies()
    ball.updateHitTest()
    for (const record of records.all())
      if (record.surface !== 'cards') pushToPage(record, CHANNELS.STATE_CHANGED, state)
    if (state.pets) pushPetsToWorkChatSoon()
    updateCards()
  }

  function pushPetsToWorkChat() {
    const record = quickChats.work()
    // Undefined without a work chat, in which case the pet state is not even asked for.
    const pets = record && options.getPetState()
    if (!pets) return
    pushToPage(record, CHANGED, withoutPictures(pets))
    // The full settings are sent only when their revision differs from the one this page was last
    // told. A new record has none and gets both messages; a second push at revision 3 sends only
    // the first, and revision 4 sends both again.
    if (record.petSettingsRevision !== pets.revision) pushToPage(record, SETTINGS_CHANGED, pets)
    record.petSettingsRevision = pets.revision
  }

  function destroyBallWindows() {
    // Cleared first, so that nothing that runs during the teardown can reveal the ball again.
    visibility.requested = false
    menu.destroy()
    prompt.destroy()
    cards?.destroy()
    ball.destroy()
  }

  function destroyWindows(kept?: Parameters<WindowManager['destroyWindows']>[0]) {
    quickChats.destroyAll(kept)
    destroyBallWindows()
  }
}
