/**
 * The one object through which the client drives the floating ball and quick chat. It puts the controller's modules
 * together over their shared record, and begins and ends their life. Without a supported platform it stays inert.
 *
 * The rest of the client knows quick chat as "entry": so do the operations here that it calls.
 */
import { withoutPictures } from '../../desktop-pets/pictures'
import { quietly } from '../../lib/quietly'
import { createSerialQueue } from '../../lib/serial-queue'
import type {
  Log,
  NativeHooks,
  NativeSide,
  PetSide,
  VoiceSide,
  WindowCallbacks,
  WindowManager,
} from '../contracts'
import {
  type FloatingBallViewState,
  type OpenMainTarget,
  type ProductEvent,
  type Result,
  refusal,
} from '../records'
import { ANONYMOUS_WORK_URL } from '../settings/anonymous-work'
import { withSurfaceFlag } from '../settings/import-actions'
import { deriveProfileKey } from '../settings/profiles'
import { createFloatingBallSettings } from '../settings/settings-store'
import { followAccount } from './account'
import { openActions } from './actions'
import type { Ball } from './ball'
import { holdLaunches } from './held-launches'
import { serveMainAction } from './main-action'
import { offerOpenings } from './openings'
import { petCallbacks } from './pet-callbacks'
import { keepPreferences } from './preferences'
import { errorText, markFailed, reconcile, stopRuntime } from './runtime'
import { hostSpokenMessages } from './spoken-messages'
import { initialState, rulesOf } from './state'
import { hostWorkWindow } from './work-host'

/**
 * What the host's shortcut calls back. `onTrigger` returns nothing, so the controller handles a
 * failed toggle itself.
 */
export interface ShortcutHooks {
  onTrigger(): void
  onUnavailable(accelerator: string): void
}

/**
 * The controller relies on these two operations alone. The generic parameter carries the host's
 * own shortcut type through to the returned `entryShortcut`.
 */
interface Lifecycle {
  start(): unknown
  dispose(): unknown
}

export interface FloatingBallOptions<Shortcut extends Lifecycle> {
  platform: string
  deviceId: string
  installChannel: string
  settingsPath: string
  createWindowManager(callbacks: WindowCallbacks): WindowManager
  createNativeSide(hooks: NativeHooks): NativeSide
  createShortcut(hooks: ShortcutHooks): Shortcut
  onShortcutUnavailable(accelerator: string): void
  voice?: VoiceSide
  /** The signed-in workspace's address, when one is known. */
  getEntryUrl(): string | null
  openMainAction(): number | undefined
  openMain(target: OpenMainTarget): Promise<Result>
  clearMainFiles(): void
  reportProductEvent(event: ProductEvent): unknown
  onStateChanged(state: FloatingBallViewState): void
  log: Log
}

/**
 * Builds the shared `ball` record first, since the modules take it as their argument. Nothing is
 * started here: the shortcut is only created, and `start` sets it going.
 */
export function createFloatingBallController<Shortcut extends Lifecycle>(
  options: FloatingBallOptions<Shortcut>,
) {
  const deviceId = options.deviceId.trim()
  const state = initialState(options.platform, deriveProfileKey('anonymous', deviceId))
  const rules = rulesOf(state)
  const { getViewState } = rules
  const log: Log = message => quietly(() => options.log(message))
  // Undefined until `ensureWindows` has started a manager, and again after `dispose`. The modules
  // therefore get a function that reads it, never the value itself.
  let windows: WindowManager | undefined

  const ball: Ball = {
    state,
    rules,
    transitions: createSerialQueue(),
    store: createFloatingBallSettings(options.settingsPath),
    native: rules.supported
      ? options.createNativeSide({
          state,
          effectiveScreenshotPrompt: rules.effectiveScreenshotPrompt,
          isFullscreenSuppressed: rules.isFullscreenSuppressed,
          pet: rules.profile,
          // The native side is made while `windows` is still undefined, so a plain value passed
          // here would stay undefined for good.
          windows: () => windows,
          broadcast,
          log,
        })
      : undefined,
    windows: () => windows,
    ensureWindows,
    // A rejected promise becomes an ordinary refusal, so callers need to look only at the
    // `Result`.
    openMain: target => options.openMain(target).catch(() => refusal('UNAVAILABLE')),
    broadcast,
    report: event => quietly(() => options.reportProductEvent(event)),
    log,
  }

  // The order matters: openings and launches both open through `actions`, and the preferences need
  // `launches` because hiding the ball also cancels a held launch.
  const actions = openActions(ball, options.openMainAction)
  const openings = offerOpenings(ball, actions)
  const launches = holdLaunches(ball, actions)
  // `persistPosition` is taken out of the spread so that it isn't among the returned operations.
  // Only the window callback for a moved ball uses it.
  const { persistPosition, ...preferences } = keepPreferences(ball, launches)
  const workWindow = hostWorkWindow(ball)
  const spokenMessages = hostSpokenMessages(ball, options.voice)
  const entryShortcut = options.createShortcut({
    onTrigger() {
      openings
        .toggleEntryFromShortcut()
        .catch(() => log('shortcut toggle unavailable code=INTERNAL'))
    },
    onUnavailable(accelerator) {
      log(`shortcut register unavailable accelerator=${accelerator}`)
      quietly(() => options.onShortcutUnavailable(accelerator))
    },
  })

  return {
    start,
    attachPets,
    dispose,
    getViewState,
    // Without an account the answer is an empty string, not undefined.
    getUserId: () => state.context?.userId ?? '',
    entryShortcut,
    ...followAccount(ball, { ...options, deviceId, launches }),
    ...preferences,
    ...openings,
    ...serveMainAction(ball),
    requestOpenEntry: launches.requestOpenEntry,
    requestOpenMainAction: launches.requestOpenMainAction,
    cancelPendingEntry: launches.cancelPendingEntry,
    consumeImage,
    /** For a change of account: what was typed into the last one's quick chats is not for the next. */
    endChatsUntil: (time: number) => windows?.endQuickChatsUntil(time),
    getImageHandoffHost: () => workWindow.host,
    getVoiceHost: () => spokenMessages.host,
  }

  /** The first step of the queue, so that neither an early context nor the quit meets a half-made ball. */
  async function start(): Promise<FloatingBallViewState> {
    if (state.disposed) throw new Error('Floating ball controller is disposed')
    // A second call doesn't wait for the first one's queued step: it returns the state as it
    // stands at that moment.
    if (state.started) return getViewState()
    // Set before the first wait, so that two calls in quick succession can't queue the startup
    // twice.
    state.started = true
    await ball.transitions.run(async () => {
      // The quit may come during this read, which is why `disposed` is looked at again straight
      // after it, before the shortcut or voice input is started.
      if (rules.supported) state.settings = await ball.store.read()
      if (state.disposed) return
      if (rules.supported) {
        state.profileKey = state.anonymousProfileKey
        entryShortcut.start()
        startVoice() // before the ball: a workspace page may soon ask for the microphone
      }
      // A successful `reconcile` has already broadcast through `publish`. The broadcast after it
      // also covers a failed one and the case in which no anonymous ball is shown.
      if (rules.anonymousAvailable()) await reconcile(ball)
      broadcast()
    })
    return getViewState()
  }

  /** The ball works without voice input. */
  function startVoice() {
    // An exception thrown here would otherwise fail the whole startup step, before the ball is
    // brought up.
    try {
      options.voice?.start()
    } catch (error) {
      log(`voice startup unavailable error=${errorText(error)}`)
    }
  }

  /** To be called after `start`, and before any page can have set a context. */
  function attachPets<Pets extends { side: PetSide }>(create: (ball: Ball) => Pets): Pets {
    // The side is stored before its first step is queued. The window callbacks look up
    // `state.pets` at each call, so they reach it from then on, even from windows made earlier.
    const pets = create(ball)
    state.pets = pets.side
    void ball.transitions.run(pets.side.enterAnonymous)
    return pets
  }

  async function dispose() {
    if (state.disposed) return
    // Raised before any wait, because steps still in the queue look at it: a settings change is
    // then refused with `DISABLED`, and `ensureWindows` makes no new manager.
    state.disposed = true
    ball.native?.stopPowerListeners()
    entryShortcut.dispose()
    quietly(() => options.voice?.dispose())
    launches.cancelPendingEntry()
    await state.pets?.dispose()
    // Steps that are already queued run to their end first, so that none of them is still working
    // on the ball while `stopRuntime` takes it down.
    await ball.transitions.whenIdle()
    // This reason is the one that makes `stopRuntime` pass `preserveAnonymousWork: false`. With
    // any other, the quick chat for users without an account may stay.
    await stopRuntime(ball, 'DISPOSED')
    try {
      await ball.native?.dispose()
    } catch {
      // The process is about to end, and the system takes back what is left.
    }
    // Comes after `stopRuntime`, which still destroys windows through the manager. Once the
    // variable is cleared, a late broadcast passes the windows by.
    windows?.dispose()
    windows = undefined
  }

  function broadcast() {
    // Taken once, so that the pets and the host hear of the same state. A failure on the pets'
    // side is logged and doesn't keep the news from the host.
    const viewState = getViewState()
    windows?.broadcastState()
    try {
      if (viewState.pets) state.pets?.onPetChanged(viewState.pets)
    } catch {
      log('pet notification unavailable')
    }
    quietly(() => options.onStateChanged(viewState))
  }

  function ensureWindows(): WindowManager {
    if (windows) return windows
    if (state.disposed) throw new Error('Floating ball controller is disposed')
    // Kept in a local variable until its start has succeeded. If that throws, the half-started
    // manager is disposed, `windows` stays undefined and the next call makes a new one.
    const made = options.createWindowManager(windowCallbacks())
    try {
      made.start()
    } catch (error) {
      quietly(made.dispose)
      throw error
    }
    windows = made
    return made
  }

  function windowCallbacks(): WindowCallbacks {
    return {
      ...petCallbacks(() => state.pets),
      getState() {
        // The windows get the pets by way of `withoutPictures`, while the host and the pet side
        // get the full record. Without pets the key is left out altogether.
        const { pets, ...viewState } = getViewState()
        return { ...viewState, ...(pets && { pets: withoutPictures(pets) }) }
      },
      getPetState: () => state.pets?.getPetState(),
      quickChatUrl,
      onOpenQuickChat: openings.openEntry,
      onOpenMain: ball.openMain,
      onHideUntilRestart: preferences.hideUntilRestart,
      // Goes through the settings and is written to the profile, so it outlasts a restart. Hiding
      // until the restart changes only the state in memory.
      onDisable: () => preferences.setSettings({ enabled: false }),
      // The refusal also answers when there is no native side, as on an unsupported platform.
      onPromptPreview: handle => ball.native?.images.preview(handle) ?? refusal('SOURCE_GONE'),
      onPromptAction: openings.handlePromptAction,
      onConsumeImage: consumeImage,
      // A shallow copy: assigning to its fields doesn't change the shared launch context.
      onGetLaunchContext: () => ({ ...state.launchContext }),
      onVoiceCommand: spokenMessages.onVoiceCommand,
      onCancelImageHandoffs: workWindow.onCancelImageHandoffs,
      reportProductEvent: ball.report,
      onPositionChanged: persistPosition,
      onWindowUnavailable(code) {
        // Marked before the broadcast, so that the news carries the failure. `runBall` also looks
        // at this status after its waits, so a window that fails during startup fails that
        // `reconcile` with the same code.
        markFailed(ball, code)
        log(`runtime stage=window-event outcome=failed code=${code}`)
        broadcast()
      },
      log: message => log(`window ${message}`),
    }
  }

  function quickChatUrl() {
    // The page for users without an account comes first. Otherwise the workspace address gets the
    // flag for the current launch action, and the answer is null while no address is known.
    if (rules.anonymousAvailable()) return ANONYMOUS_WORK_URL
    const url = options.getEntryUrl()
    return url ? withSurfaceFlag(url, state.launchContext.action) : null
  }

  function consumeImage(handle: string) {
    return ball.native?.images.consume(handle) ?? refusal('SOURCE_GONE')
  }
}

export type FloatingBallController<Shortcut extends Lifecycle = Lifecycle> = ReturnType<
  typeof createFloatingBallController<Shortcut>
>
