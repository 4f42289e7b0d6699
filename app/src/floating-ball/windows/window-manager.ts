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
import type { EntryRecord } from '../entry/entry-record'
import type { EntryServices } from '../entry/entry-window'
import { createEntryWindows, entryVisibilityState } from '../entry/entry-windows'
import { imageHandoffAuthorized, prepareImageHandoff } from '../entry/handoff-binding'
import { answerWindowMessages } from '../messages/window-messages'
import { refusal } from '../records'
import { type BallServices, createBallWindow } from './ball-window'
import { type FloatingServices, isShown } from './floating-window'
import { LOCAL_PARTITION, refuseAllPermissions } from './local-session'
import { createLocalWindows } from './local-windows'
import { createMenuWindow } from './menu-window'
import { type BallVisibility, createPageRecords, pushToPage } from './page-records'
import { createPromptWindow } from './prompt-window'

/** Changed metrics arrive in rapid series. */
const DISPLAY_DEBOUNCE_MS = 300

export interface FloatingWindowsOptions extends BallServices, EntryServices {
  handlers: MessageHandlers
  /** Called when a pet is first shown. */
  createCardsWindow(services: FloatingServices, surroundings: CardsSurroundings): CardsWindow
}

export function createFloatingBallWindows(options: FloatingWindowsOptions): WindowManager {
  const { screen, session } = options.electron
  const visibility: BallVisibility = { suppressed: false, requested: false }
  const records = createPageRecords(options, visibility)
  const localWindows = createLocalWindows(options, records)
  const menu = createMenuWindow(options, localWindows, visibility)
  const prompt = createPromptWindow(options, localWindows, visibility)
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
    areDisplaysChanging: () => displayTimer !== undefined,
  })
  const entries = createEntryWindows(options, {
    records,
    isSuppressed: () => visibility.suppressed,
    visibleBall: () => (isShown(ball.window()) ? ball.placement() : undefined),
  })
  const pushPetsToWorkEntrySoon = oncePerBurst(pushPetsToWorkEntry)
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
    openEntry: flags => (isDisposed ? refusal('DISABLED') : entries.open(flags)),
    isEntryOpen: entries.isOpen,
    hideEntry: entries.hide,
    endEntriesUntil: entries.endUntil,
    getEntryWindow: () => entries.current()?.window ?? null,
    enqueueFiles: batch => entries.current()?.fileDrop.enqueue(batch),
    openImageHandoff: (...handoff) =>
      isDisposed ? refusal('DISABLED') : entries.openImageHandoff(...handoff),
    clearImageHandoff: entries.clearImageHandoff,
    revokeImageBinding: entries.revokeImageBinding,

    isPetSender: sender =>
      sender.contents === entries.work()?.page &&
      sameUnderlyingFrame(sender, topFrame(sender.contents)) &&
      isAllowedUrl(sender.url),

    start() {
      if (isDisposed) throw new Error('Floating ball windows are disposed')
      stops ??= [
        refuseAllPermissions(session.fromPartition(LOCAL_PARTITION)),
        answerWindowMessages(options.handlers, messageHost(), options),
        watchDisplays(),
      ]
    },

    showBall(position, trace) {
      visibility.requested = true
      ball.ensure(position, trace)
      placeWindows()
      broadcastState()
      revealBall()
    },

    setSuppressed(value) {
      const suppressed = value === true
      if (suppressed !== visibility.suppressed)
        ball.record()?.diagnostic('suppression', `suppressed=${suppressed}`)
      visibility.suppressed = suppressed
      if (!suppressed) return revealBall()
      ball.window()?.hide()
      updateCards()
      entries.hideWithBall()
      menu.destroy()
      prompt.hide()
    },

    dispose() {
      if (isDisposed) return
      isDisposed = true
      destroyWindows()
      for (const stop of stops ?? []) stop()
    },
  }

  /** The handlers pass on only an entry window's record where one is needed. */
  function messageHost(): MessageHost<EntryRecord> {
    return {
      recordOf: page => records.of(page) as EntryRecord | undefined,
      get cards() {
        return cards?.host
      },
      takeDragMoved: ball.takeDragMoved,
      destroyMenu: menu.destroy,
      isPromptVisible: prompt.isVisible,
      hidePrompt: prompt.hide,
      isEntryOpen: entries.isOpen,
      hideEntry: entries.hide,
      entryVisibilityState,
      resizeEntry: ({ resizer }, phase, edge) =>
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

  /** A display that is added moves nothing. */
  function watchDisplays(): () => void {
    const placeSoon = () => {
      clearTimeout(displayTimer)
      displayTimer = setTimeout(() => {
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
    entries.current()?.constraints.refresh()
    ball.place()
  }

  function revealBall() {
    if (visibility.requested && !visibility.suppressed) ball.window()?.showInactive()
    updateCards()
  }

  function updateCards(): void {
    if (!cards && options.getState().pets?.pet) {
      const slot = localWindows.slot('cards')
      const surroundings = { slot, visibility, ballWindow: ball.window, currentDisplay }
      cards = options.createCardsWindow(options, surroundings)
    }
    cards?.updateCards()
  }

  function currentDisplay() {
    return ball.placement()?.display ?? screen.getPrimaryDisplay()
  }

  function broadcastState() {
    const state = options.getState()
    localWindows.applyWorkspacePolicies()
    ball.updateHitTest()
    for (const record of records.all())
      if (record.surface !== 'cards') pushToPage(record, CHANNELS.STATE_CHANGED, state)
    if (state.pets) pushPetsToWorkEntrySoon()
    updateCards()
  }

  function pushPetsToWorkEntry() {
    const record = entries.work()
    const pets = record && options.getPetState()
    if (!pets) return
    pushToPage(record, CHANGED, withoutPictures(pets))
    if (record.petSettingsRevision !== pets.revision) pushToPage(record, SETTINGS_CHANGED, pets)
    record.petSettingsRevision = pets.revision
  }

  function destroyBallWindows() {
    visibility.requested = false
    menu.destroy()
    prompt.destroy()
    cards?.destroy()
    ball.destroy()
  }

  function destroyWindows(kept?: Parameters<WindowManager['destroyWindows']>[0]) {
    entries.destroyAll(kept)
    destroyBallWindows()
  }
}
